/**
 * Declares the import scanner to TypeScript, without the set that `reachOf` hands on to itself.
 */
export function sourceFiles(...folders: string[]): string[];
export function importsOf(path: string, code?: string): { target: string; isType: boolean }[];
export function reachOf(path: string): Set<string>;
