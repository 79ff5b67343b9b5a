import type { Cohort } from '../../layers/globalContext/cohorts.ts';

export const AWARENESS_PAGE_SIZE = 3;

export type CohortPages = ReturnType<typeof createCohortPages>;

/** Which three contacts of each cohort are on show, in the panel and on the compass alike. */
export function createCohortPages() {
  const shown = new Map<string, number>();

  function pageOf({ id, nearest }: Cohort) {
    const pages = Math.max(1, Math.ceil(nearest.length / AWARENESS_PAGE_SIZE));
    const page = Math.min(shown.get(id) ?? 0, pages - 1);
    shown.set(id, page);
    return { page, pages, items: nearest.slice(page * AWARENESS_PAGE_SIZE, (page + 1) * AWARENESS_PAGE_SIZE) };
  }

  return {
    pageOf,
    turn(cohorts: readonly Cohort[]): void {
      for (const cohort of cohorts) {
        const { page, pages } = pageOf(cohort);
        shown.set(cohort.id, (page + 1) % pages);
      }
    },
    reset: () => shown.clear(),
  };
}
