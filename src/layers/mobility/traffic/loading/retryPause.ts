const FIRST_RETRY_MS = 1_500;
const LAST_RETRY_MS = 60_000;

/** How long to leave a service alone that has failed again after so many failures in a row. */
export function retryPauseMs(failures: number): number {
  return Math.min(LAST_RETRY_MS, FIRST_RETRY_MS * 2 ** failures);
}
