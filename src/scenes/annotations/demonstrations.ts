/** For the browser's console: `__zlmAnnotations.demo()` and `.tour()`. */

import { Cartesian3 } from '@cesium/engine';
import { radians } from '../../../contract/geo.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { pause } from '../../lib/abort.ts';
import type { AnnotationSpec } from './annotation.ts';

const PALACE = 'Palace of Fine Arts, San Francisco';
const HIGHLIGHT = { type: 'highlight', target: PALACE, label: 'Palace of Fine Arts', color: 'amber' };
const PRESIDIO = { type: 'area', target: 'Presidio of San Francisco', color: 'green', footprint: true };
const CAMPUS = { type: 'pin', latitude: 37.7996, longitude: -122.4497, label: 'Presidio campus' };
const ARROW = { type: 'arrow', target: PALACE, label: 'next to the Marina' };

export const DEMO_SPECS: readonly AnnotationSpec[] = [
  HIGHLIGHT,
  { ...PRESIDIO, label: 'The Presidio (former Army base)' },
  { ...CAMPUS, color: 'cyan' },
  { ...ARROW, toTarget: 'Marina District, San Francisco' },
];

/** The signal ends it. */
export async function playTour(
  { camera }: GlobeViewer,
  annotate: (spec: AnnotationSpec) => Promise<unknown>,
  signal: AbortSignal,
): Promise<{ ok: boolean; steps?: number }> {
  const fly = (lon: number, lat: number, heightM: number, heading: number, pitch: number) =>
    camera.flyTo({
      destination: Cartesian3.fromDegrees(lon, lat, heightM),
      orientation: { heading: radians(heading), pitch: radians(pitch), roll: 0 },
      duration: 3,
    });
  const shoreline = [PALACE, 'Crissy Field, San Francisco', 'Fort Point, San Francisco'].map((target) => ({ target }));
  const steps: [waitMs: number, step: () => unknown][] = [
    [3_200, () => annotate(HIGHLIGHT)],
    [2_600, () => annotate({ ...ARROW, toTarget: 'Marina Green, San Francisco', color: 'cyan' })],
    [2_600, () => fly(-122.4545, 37.788, 1_500, 18, -32)],
    [3_200, () => annotate({ ...PRESIDIO, label: 'The Presidio — a former Army base' })],
    [2_800, () => annotate({ ...CAMPUS, color: 'red' })],
    [2_600, () => annotate({ type: 'route', points: shoreline, label: 'Crissy Field shoreline', color: 'amber' })],
  ];
  if (!signal.aborted) fly(-122.4486, 37.796, 520, 0, -26);
  for (const [waitMs, step] of steps) {
    await pause(waitMs, signal).catch(() => {});
    if (!signal.aborted) await step();
  }
  return signal.aborted ? { ok: false } : { ok: true, steps: steps.length };
}
