import { clamp } from '../../lib/clamp.ts';

const INSET_PX = 7;
const MIN_PITCH_PX = 14;
const SPEED_FACTOR = 5;
const OVERSCAN = 2;
const LABEL_STEP = 6;
/** Closer to the current channel, a number would touch that one's. */
const MIN_LABEL_DISTANCE = 3;

/** Where on the band a pointer is; between two stations the number isn't whole. */
export function radioTunerPointerPosition(clientX: number, left: number, width: number, count: number): number {
  return clamp((clientX - left - INSET_PX) / Math.max(1, width - 2 * INSET_PX), 0, 1) * Math.max(0, count - 1);
}

/** The needle crosses the dial once for the whole band, while the scale slides under it faster, so that channels stay apart. */
export function radioTunerScale(coordinate: number, count: number, width: number) {
  const innerPx = Math.max(0, width - 2 * INSET_PX);
  const ratio = count > 1 ? coordinate / (count - 1) : 0.5;
  const needleX = INSET_PX + innerPx * ratio;
  const pitchPx = Math.max(MIN_PITCH_PX, count > 1 ? (innerPx / (count - 1)) * SPEED_FACTOR : 0);
  const first = Math.max(0, Math.ceil(coordinate - needleX / pitchPx - OVERSCAN));
  const last = Math.min(count - 1, Math.floor(coordinate + (width - needleX) / pitchPx + OVERSCAN));
  const ticks = Array.from({ length: Math.max(0, last - first + 1) }, (_, offset) => {
    const index = first + offset;
    const channel = index + 1;
    const current = index === Math.round(coordinate);
    const isApart = Math.abs(index - Math.round(coordinate)) >= MIN_LABEL_DISTANCE;
    const isNamed = current || (isApart && (channel === 1 || channel === count || channel % LABEL_STEP === 0));
    const label = isNamed ? String(channel).padStart(Math.max(2, String(count).length), '0') : '';
    return { id: String(index), xPx: needleX + pitchPx * (index - coordinate), current, label };
  });
  return { ticks, needleX, pitchPx, ratio };
}
