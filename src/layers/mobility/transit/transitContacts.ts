import type { DetectableObject, DetectionRequest } from '../../../data/layerHooks.ts';
import { FNV_OFFSET_BASIS, fnv1a } from '../../../lib/fnv1a.ts';
import type { VehicleMarker, VehicleMarkers } from './drawing/vehicleMarkers.ts';
import { transitDetectClass, transitDetectLabel, transitDetectMetric } from './transitTexts.ts';

/** The shown vehicles, for Detection. The same seed keeps choosing the same ones while others come and go. */
export function transitContacts(
  { visible }: VehicleMarkers,
  selected: VehicleMarker | null,
  { maxCount = Number.POSITIVE_INFINITY, seed = 0 }: DetectionRequest,
): DetectableObject[] {
  const limit = Math.max(1, Math.floor(maxCount));
  const shown = [...visible].filter(({ billboard }) => billboard);
  const chosen =
    shown.length <= limit
      ? shown
      : shown
          .map((marker) => ({ marker, rank: fnv1a(marker.vehicle.key, FNV_OFFSET_BASIS ^ seed) }))
          .sort((a, b) => a.rank - b.rank)
          .slice(0, limit)
          .map(({ marker }) => marker);
  return chosen.map((marker) => {
    const { vehicle, position, icon } = marker;
    const bracket = Math.ceil(icon.sizePx / 2) + 2;
    return {
      position,
      bracketHalfWidth: bracket,
      bracketHalfHeight: bracket,
      sourceId: vehicle.key,
      id: transitDetectLabel(vehicle.record),
      type: 'VEH',
      klass: transitDetectClass(vehicle),
      get metric() {
        return transitDetectMetric(vehicle);
      },
      tier: `transit_${vehicle.mode}`,
      skipLabel: marker === selected,
    };
  });
}
