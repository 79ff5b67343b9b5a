import { ToolError } from '../../runtime/toolError.ts';

/** Keys, paid model calls, the host's own channel, and a development server's insides. */
const PANEL_BLOCKED_PATHS = [/^\/api\/(setup|realtime|openai)($|[/.])/i, /^\/mcp($|[/.])/i, /^\/(@|__)/];

/** The path and query that the panel may have. */
export function checkPanelPath(path: string | undefined, baseUrl: string): string {
  const refuse = (message: string) => new ToolError('invalid_arguments', message);
  if (!path?.startsWith('/')) throw refuse('path must start with /');
  if (!URL.canParse(path, baseUrl)) throw refuse('path is not a valid path');
  const { origin, pathname, search } = new URL(path, baseUrl);
  // "/.//host/x" resolves to the path "//host/x", which names another server when it is fetched.
  if (origin !== new URL(baseUrl).origin || pathname.startsWith('//'))
    throw refuse("path must stay on the app's server");

  let decoded: string;
  try {
    decoded = decodeURIComponent(pathname);
  } catch {
    throw refuse('path is not a valid path');
  }
  if (
    [pathname, decoded, simplified(decoded)].some((form) => PANEL_BLOCKED_PATHS.some((blocked) => blocked.test(form)))
  ) {
    throw refuse(`${pathname} is not available`);
  }
  return pathname + search;
}

/** As the most forgiving server or proxy would read a path: without empty and dot segments, whichever slash it has. */
function simplified(path: string): string {
  const segments: string[] = [];
  for (const segment of path.split(/[/\\]/)) {
    if (segment === '..') segments.pop();
    else if (segment !== '' && segment !== '.') segments.push(segment);
  }
  return `/${segments.join('/')}`;
}
