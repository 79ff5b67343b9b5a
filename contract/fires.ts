import type { LonLatRing } from './rings.ts';

/** `GET /api/firms`: what satellites saw burning in the last 24 hours. */
export interface FirmsSnapshot {
  readonly fetchedAt: number;
  readonly stale: boolean;
  readonly sources: readonly { readonly source: string; readonly ok: boolean }[];
  readonly fires: readonly FireRow[];
}

export interface FireRow {
  readonly lat: number;
  readonly lon: number;
  /** Fire radiative power in MW. */
  readonly frp: number;
  /** "low", "nominal", "high", or a percentage. */
  readonly confidence: string;
  readonly brightness: number;
  readonly daynight: 'D' | 'N';
  /** 2026-01-31 */
  readonly acqDate: string;
  /** HHMM in UTC. */
  readonly acqTime: string;
  readonly instrument: string;
  readonly satellite: string;
}

/** A row of `GET /api/fire-perimeters`. */
export interface PerimeterRecord {
  /** Unique, and without ":". */
  readonly stableId: string;
  /** Each with its outline first, then its holes; rings are closed. */
  readonly polygons: readonly (readonly LonLatRing[])[];
  readonly name?: string;
  readonly containedPct?: number;
  readonly acres?: number;
  /** Such as US-CA. */
  readonly state?: string;
  readonly county?: string;
  readonly category?: string;
  readonly cause?: string;
  readonly behavior?: string;
  readonly complexity?: string;
  readonly complexName?: string;
  readonly personnel?: number;
  /** In US dollars. */
  readonly costToDate?: number;
  readonly discoveredTime?: number;
  readonly updatedTime?: number;
}

/** A row of `GET /api/fire-perimeters/inciweb/index`. */
export interface IncidentIndexEntry {
  readonly incident_id: number | string;
  readonly incident_title: string;
  /** Begins with the code of the state. */
  readonly tau: string;
}

/** `GET /api/fire-perimeters/inciweb/publication/<id>` */
export interface IncidentPublication {
  readonly createdMs: number | null;
  readonly changedMs: number | null;
}
