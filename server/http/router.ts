import type { Route } from './route.ts';

export interface Match {
  readonly route: Route;
  readonly segments: Readonly<Record<string, string>>;
}

export interface Router {
  /** The routes of this path by method; empty for an unknown path. */
  match(path: string): ReadonlyMap<string, Match>;
}

/**
 * Compares the raw path, segment by segment, and decodes only what a route names. Nothing is folded: a filter in front
 * of this server that blocks a path by name must see every path that leads there.
 */
export function createRouter(routes: readonly Route[]): Router {
  const patterns = routes.map((route) => ({ route, parts: route.path.split('/') }));
  // Where two routes fit, the one that names more of the path wins.
  patterns.sort((a, b) => a.parts.filter(isName).length - b.parts.filter(isName).length);

  return {
    match(path) {
      const given = path.split('/');
      const matches = new Map<string, Match>();
      for (const { route, parts } of patterns) {
        const segments = matches.has(route.method) ? undefined : matchParts(parts, given);
        if (segments) matches.set(route.method, { route, segments });
      }
      return matches;
    },
  };
}

const isName = (part: string) => part.startsWith(':');

function matchParts(parts: readonly string[], given: readonly string[]): Record<string, string> | undefined {
  if (parts.length !== given.length) return undefined;
  const segments: Record<string, string> = {};
  for (const [index, part] of parts.entries()) {
    const raw = given[index]!;
    if (!isName(part)) {
      if (part !== raw) return undefined;
      continue;
    }
    const value = decodeSegment(raw);
    if (!value) return undefined;
    segments[part.slice(1)] = value;
  }
  return segments;
}

export function decodeSegment(raw: string): string | undefined {
  try {
    return decodeURIComponent(raw);
  } catch {
    return undefined;
  }
}
