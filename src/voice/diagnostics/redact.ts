/** Takes keys, secrets and images out of whatever is logged, stored or shown. */

const MAX_DEPTH = 10;
const MAX_TEXT_LENGTH = 50_000;
const SENSITIVE_KEY = /api[_-]?key|authorization|bearer|token|secret|password/i;

export function redactForLog(value: unknown, depth = 0): unknown {
  if (depth > MAX_DEPTH) return '[MaxDepth]';
  if (value == null || typeof value === 'number' || typeof value === 'boolean') return value;
  if (typeof value !== 'object') return redactText(String(value));
  if (Array.isArray(value)) return value.map((item) => redactForLog(item, depth + 1));
  return Object.fromEntries(
    Object.entries(value).map(([name, field]) => [
      name,
      SENSITIVE_KEY.test(name) ? '[Redacted]' : redactForLog(field, depth + 1),
    ]),
  );
}

function redactText(text: string): string {
  if (text.startsWith('data:image/')) return `[Redacted image data URL, ${text.length} chars]`;
  const clean = text
    .replace(/sk-[\w-]{20,}/g, '[Redacted OpenAI API key]')
    .replace(/Bearer\s+[\w.~+/-]+=*/gi, 'Bearer [Redacted]')
    .replace(/"client_secret"\s*:\s*"[^"]+"/gi, '"client_secret":"[Redacted]"')
    // Not only as a JSON value: the service's error messages quote the secret that they refuse.
    .replace(/\bek_[\w-]+/gi, '[Redacted ephemeral key]');
  const excess = clean.length - MAX_TEXT_LENGTH;
  return excess > 0 ? `${clean.slice(0, MAX_TEXT_LENGTH)}...[Truncated ${excess} chars]` : clean;
}
