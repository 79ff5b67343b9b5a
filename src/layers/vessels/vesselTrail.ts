import { Cartesian3 } from '@cesium/engine';
import type { Trail } from '../../overlay/sprites/trails.ts';
import type { VesselRecord } from './vesselStore.ts';
import type { VesselsSource } from './vesselsSource.ts';

const AIS_TRAIL_MAX_POINTS = 400;
const AIS_TRAIL_MIN_STEP_M = 25;
export const AIS_TRAIL_LOOK = { color: '#39ffd5', width: 2.5 };

export interface VesselTrailOptions {
  line: Trail;
  source: VesselsSource;
  seaPosition(lat: number, lon: number): Cartesian3;
}

/** The way of the selected vessel: its history from the server, then the fixes that arrive while it is selected. */
export function startVesselTrail(record: VesselRecord, { line, source, seaPosition }: VesselTrailOptions) {
  const ending = new AbortController();
  let points = [seaPosition(record.lat, record.lon)];

  function show(next: Cartesian3[]): void {
    points = next.slice(-AIS_TRAIL_MAX_POINTS);
    line.setPositions(points);
  }

  async function backfill(): Promise<void> {
    // The server may know newer fixes than the arrow shows; with them the line would run ahead and back again.
    const shownAtMs = (record.lastPositionEpoch ?? Number.POSITIVE_INFINITY) * 1000;
    const track = await source.getTrack?.(record.reference, { signal: ending.signal }).catch(() => null);
    if (!track || ending.signal.aborted) return;
    const history = track.records.filter(({ observedAtMs }) => (observedAtMs ?? 0) <= shownAtMs);
    show([...history.map(({ latitude, longitude }) => seaPosition(latitude, longitude)), ...points]);
  }

  void backfill();
  return {
    appendFix(): void {
      const point = seaPosition(record.lat, record.lon);
      if (Cartesian3.distance(point, points.at(-1)!) > AIS_TRAIL_MIN_STEP_M) show([...points, point]);
    },
    destroy(): void {
      ending.abort();
      line.destroy();
    },
  };
}

export type VesselTrail = ReturnType<typeof startVesselTrail>;
