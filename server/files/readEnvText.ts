/** Null for text that is neither UTF-8 nor UTF-16: saved again, its umlauts would be lost. */
export function readEnvText(bytes: Uint8Array): string | null {
  // Older versions of Windows PowerShell write UTF-16, always with this mark.
  const encoding = bytes[0] === 0xff && bytes[1] === 0xfe ? 'utf-16le' : 'utf-8';
  try {
    return new TextDecoder(encoding, { fatal: true }).decode(bytes);
  } catch {
    return null;
  }
}
