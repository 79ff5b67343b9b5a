import { compassName } from '../../../../contract/geo.ts';
import { safeNumber } from '../../../../contract/values.ts';
import { latLonOf } from '../../../engine/inDegrees.ts';
import type { SatellitesLayer } from '../../../layers/space/satellites/satellitesLayer.ts';
import { pointOf, textOf } from '../args.ts';
import { layerOf } from '../contacts.ts';
import type { ToolArgs, VoiceToolResult } from '../toolCall.ts';
import { refusal, type ToolHandler, type ToolPage } from '../toolContext.ts';

const DEFAULT_MIN_ELEVATION_DEG = 10;

type Observer = ReturnType<typeof observerOf>;
type Prediction = ReturnType<SatellitesLayer['getNextIssPass']>;

export const handleNextIssPass: ToolHandler = (args, context) => {
  const observer = observerOf(args, context);
  return passAnswer('ISS', observer, satellitesOf(context)?.getNextIssPass(observer));
};

export const handleNextSatellitePass: ToolHandler = (args, context) => {
  const layer = satellitesOf(context);
  const match = layer?.resolveSatelliteForPass(textOf(args.target));
  if (match?.status === 'ambiguous') {
    return refusal('Several loaded satellites match. Choose a NORAD ID from candidates.', match);
  }
  if (!layer || match?.status !== 'ok') {
    const error = 'No loaded satellite matches. Enable satellites and use an exact name or NORAD ID.';
    return refusal(error, { status: 'not-found' });
  }

  const { noradId, name } = match;
  const visibleOnly = args.visibleOnly === true;
  const observer = observerOf(args, context);
  const prediction = layer.getNextSatellitePass(noradId, { ...observer, requireVisible: visibleOnly });
  const answer = {
    ...passAnswer(name || String(noradId), observer, prediction),
    noradId,
    name,
    visibleOnly,
    horizonHours: 24,
  };
  if (answer.ok || !visibleOnly) return answer;
  return { ...answer, error: `${answer.error} Search required estimated illumination under a dark sky.` };
};

function satellitesOf({ dataManager }: ToolPage) {
  return layerOf<SatellitesLayer>(dataManager, 'satellites');
}

function observerOf(args: ToolArgs, { viewer }: ToolPage) {
  const { lat, lon } = pointOf(args.latitude, args.longitude) ?? latLonOf(viewer.camera.positionCartographic);
  return { latDeg: lat, lonDeg: lon, minElevDeg: safeNumber(args.minElevationDeg) ?? DEFAULT_MIN_ELEVATION_DEG };
}

function passAnswer(name: string, observer: Observer, prediction: Prediction | undefined): VoiceToolResult {
  if (prediction?.status === 'none') {
    return refusal(`No ${name} pass above ${observer.minElevDeg}° in the next 24 hours for this location.`);
  }
  if (prediction?.status !== 'ok') {
    return refusal(`${name} orbital elements not loaded yet — enable the satellites layer once, then ask again.`);
  }
  const { riseMs, setMs, maxElevMs, maxElevDeg, riseAzDeg, visible } = prediction.pass;
  return {
    ok: true,
    observer: { latitude: observer.latDeg, longitude: observer.lonDeg },
    riseIso: new Date(riseMs).toISOString(),
    minutesFromNow: Math.round((riseMs - Date.now()) / 60_000),
    durationMin: Math.max(1, Math.round((setMs - riseMs) / 60_000)),
    peakElevationDeg: Math.round(maxElevDeg),
    riseDirection: compassName(riseAzDeg),
    visible: visible ?? null,
    visibilityNote:
      'Geometric illumination estimate only; weather, brightness and orbital-element age affect actual visibility.',
    setIso: new Date(setMs).toISOString(),
    peakIso: new Date(maxElevMs).toISOString(),
  };
}
