import { bearingDeg } from '../../../../contract/geo.ts';
import { KNOTS_PER_MPS } from '../../../../contract/units.ts';
import { clamp } from '../../../lib/clamp.ts';
import { byId, setText } from '../../../lib/dom.ts';
import { element } from '../../../lib/element.ts';
import type { CockpitVisionMode } from '../../../styles/settings/cockpitVision.ts';
import { signedHeadingDelta } from '../camera/cameraSteps.ts';
import type { CockpitCamera } from '../camera/cockpitCamera.ts';
import { aircraftName, type RouteEnd, type TrackedAircraftInfo } from '../trackedAircraft.ts';
import {
  altitudeFeet,
  altitudeTapeTicks,
  compassTapeTicks,
  compassTickLabel,
  formatAltitudeReadout,
  formatHeading,
  formatPosition,
  formatThreeDigits,
  formatUtcTime,
  speedTapeTicks,
  type TapeTick,
  tapeCurveOffset,
} from './readoutFormats.ts';
import { setRollingReadout } from './rollingReadout.ts';

const MAX_ARROW_ANGLE_DEG = 120;
/** A tick so close to the middle would stand behind the readout. */
const NEAR_SLOT = 0.8;
const SURFACE_TEXTS = { known: null, acquiring: 'ACQUIRING SURFACE', fallback: 'SURFACE FALLBACK' };
const VISION_TEXTS: Readonly<Record<CockpitVisionMode, readonly [label: string, name: string]>> = {
  optical: ['NORMAL', 'Normal'],
  crt: ['CRT', 'CRT'],
  nvg: ['NVG', 'Night vision'],
  thermal: ['FLIR', 'Thermal'],
  anime: ['ANIME', 'Anime'],
  noir: ['NOIR', 'Noir'],
  snow: ['SNOW', 'Snow'],
};

/** Writes the readouts, the tapes and the route. `immediate` shows the numbers without rolling them. */
export function updateHud(
  info: TrackedAircraftInfo,
  { heading, surface }: Pick<CockpitCamera, 'heading' | 'surface'>,
  immediate = false,
): void {
  const knots = info.velocityMps === null ? null : info.velocityMps * KNOTS_PER_MPS;
  const feet = altitudeFeet(info.altitudeM, info.onGround);
  // `|| 0`, since a rounded -0.3 would be written "-0".
  const feetText = feet === null ? '-----' : (Math.round(feet) || 0).toLocaleString('en-US');
  setRollingReadout(byId('cockpit-speed-value'), formatThreeDigits(knots), knots, { immediate });
  setRollingReadout(byId('cockpit-altitude-value'), feetText, feet, { immediate });
  setRollingReadout(byId('cockpit-heading-value'), formatHeading(heading), heading, { immediate, circularRange: 360 });
  showTape('speed', knots, speedTapeTicks(knots), formatThreeDigits);
  showTape('altitude', feet, altitudeTapeTicks(feet), formatAltitudeReadout);
  showCompass(heading);

  const kind = info.layerId === 'military' ? 'MILITARY' : 'COMMERCIAL';
  const state = SURFACE_TEXTS[surface] ?? (info.stale ? 'STALE FEED' : 'LIVE TRACK');
  setText(byId('cockpit-callsign'), aircraftName(info));
  setText(byId('cockpit-aircraft-meta'), `${kind} · ${state} · COURSE ALIGNED`);
  setText(byId('cockpit-clock'), formatUtcTime(Date.now()));
  setText(byId('cockpit-position'), formatPosition(info));
  updateRoute(info, heading);
  byId('cockpit-hud').dataset.layer = info.layerId;
}

export function showVisionMode(mode: CockpitVisionMode): void {
  const [label, name] = VISION_TEXTS[mode];
  const button = byId('cockpit-vision-current');
  button.dataset.cockpitVision = mode;
  button.ariaLabel = `Current cockpit vision style: ${name}. Activate for next style.`;
  button.title = `Current style: ${name} — click for next`;
  setText(byId('cockpit-vision-current-label'), label);
}

function showTape(
  name: string,
  value: number | null,
  ticks: readonly TapeTick[],
  format: typeof formatThreeDigits,
): void {
  const tape = byId(`cockpit-${name}-rim`);
  tape.classList.toggle('unavailable', value === null);
  setText(byId(`cockpit-${name}-rim-value`), format(value));
  for (const [index, mark] of tape.querySelectorAll<HTMLElement>('.rim-tick').entries()) {
    const tick = ticks[index];
    // The scale ends at zero: the ticks below it would all read zero.
    mark.hidden = !tick || ticks[index + 1]?.value === 0;
    if (!tick) continue;
    const { slot, major } = tick;
    mark.style.cssText = `--slot:${slot.toFixed(4)};--depth:${Math.abs(slot).toFixed(4)};--curve:${tapeCurveOffset(slot).toFixed(5)}`;
    mark.classList.toggle('major', major);
    mark.classList.toggle('near', Math.abs(slot) < NEAR_SLOT);
    setText(mark.firstElementChild!, format(tick.value));
  }
}

function showCompass(heading: number): void {
  const tape = byId('cockpit-compass-tape');
  const ticks = compassTapeTicks(heading);
  if (tape.dataset.ticks === ticks.join()) return;
  tape.dataset.ticks = ticks.join();
  const marks = ticks.map((tick, index) => {
    const mark = element('span', { class: index === 3 && 'active' }, compassTickLabel(tick));
    mark.style.cssText = `--slot:${index - 3};--depth:${Math.abs(index - 3)}`;
    return mark;
  });
  tape.replaceChildren(...marks);
}

function updateRoute({ route, latitude, longitude }: TrackedAircraftInfo, heading: number): void {
  const { origin, destination } = route ?? {};
  const { lat, lon } = destination ?? {};
  const bearing = lat != null && lon != null ? bearingDeg(latitude, longitude, lat, lon) : null;
  const arrow = byId('cockpit-route-direction');
  byId('cockpit-route').hidden = !origin && !destination;
  setText(byId('cockpit-route-from'), describeEnd(origin));
  setText(byId('cockpit-route-to'), describeEnd(destination));
  setText(byId('cockpit-route-status'), bearing === null ? 'ROUTE DATA UNAVAILABLE' : 'ARROW · ESTIMATED DIRECTION');
  arrow.hidden = bearing === null;
  if (bearing === null) return;
  const angle = clamp(signedHeadingDelta(bearing, heading), -MAX_ARROW_ANGLE_DEG, MAX_ARROW_ANGLE_DEG);
  arrow.style.setProperty('--route-angle', `${angle.toFixed(2)}deg`);
  setText(byId('cockpit-route-direction-label'), `DEST ${formatHeading(bearing)}°`);
}

function describeEnd(end: RouteEnd | undefined): string {
  return [end?.code, end?.name].filter(Boolean).join(' · ') || 'UNKNOWN';
}
