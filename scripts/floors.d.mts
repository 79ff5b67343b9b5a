/**
 * Types for TypeScript callers; an empty array means nothing forbidden.
 */
export function faultsOf(path: string, code?: string): string[];
