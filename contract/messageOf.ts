/** The words of whatever was thrown; empty when nothing was. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error ?? '');
}
