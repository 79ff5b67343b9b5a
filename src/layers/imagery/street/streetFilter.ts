const MAX_SINCE_DAYS = 36_500;
const PANO_CHOICES = ['all', 'pano', 'flat'] as const;

export interface StreetFilter {
  readonly pano: (typeof PANO_CHOICES)[number];
  /** 0 for any age. */
  readonly sinceDays: number;
}

/** The same filter at one moment. */
export interface ProviderFilter {
  readonly pano: StreetFilter['pano'];
  readonly sinceMs: number | null;
}

export const DEFAULT_STREET_FILTER: StreetFilter = { pano: 'all', sinceDays: 0 };

/** What is missing or makes no sense stays as in `base`. */
export function normalizeStreetFilter(raw: { pano?: unknown; sinceDays?: unknown }, base: StreetFilter): StreetFilter {
  const days = Number(raw.sinceDays);
  return {
    pano: PANO_CHOICES.find((choice) => choice === raw.pano) ?? base.pano,
    sinceDays: Number.isInteger(days) && days >= 0 ? Math.min(days, MAX_SINCE_DAYS) : base.sinceDays,
  };
}

export function toProviderFilter({ pano, sinceDays }: StreetFilter, nowMs = Date.now()): ProviderFilter {
  return { pano, sinceMs: sinceDays > 0 ? nowMs - sinceDays * 86_400_000 : null };
}

export function matchesProviderFilter(image: { isPano: boolean; capturedAt: number }, filter: ProviderFilter): boolean {
  const isOfKind = filter.pano === 'all' || image.isPano === (filter.pano === 'pano');
  return isOfKind && (filter.sinceMs === null || image.capturedAt >= filter.sinceMs);
}
