import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { posix } from 'node:path';

/**
 * Every TypeScript file under these folders, by its path from the project's root.
 * @param {string[]} folders
 */
export function sourceFiles(...folders) {
  return folders.flatMap((folder) =>
    readdirSync(folder, { recursive: true, encoding: 'utf8' })
      .map((name) => posix.join(folder, name.replaceAll('\\', '/')))
      .filter((path) => path.endsWith('.ts')),
  );
}

/**
 * The files of ours that a file imports, whether at once, on demand or as a worker.
 * @param {string} path
 */
export function importsOf(path, code = readFileSync(path, 'utf8')) {
  const statements = /(?:\b(?:import|export)( type)?\s[^;'()]*?\bfrom |\bimport ?\(?\s*|new URL\(\s*)'(\.[^'?]+)/g;
  return [...code.matchAll(statements)].map(([, type, target = '']) => ({
    target: posix.join(posix.dirname(path), target),
    isType: type !== undefined,
  }));
}

/**
 * A file and all the code of ours that runs with it.
 * @param {string} path
 * @param {Set<string>} reached
 */
export function reachOf(path, reached = new Set()) {
  if (reached.has(path) || !path.endsWith('.ts') || !existsSync(path)) return reached;
  reached.add(path);
  for (const { target, isType } of importsOf(path)) if (!isType) reachOf(target, reached);
  return reached;
}
