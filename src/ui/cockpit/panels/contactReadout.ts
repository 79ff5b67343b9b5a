import { Cartographic } from '@cesium/engine';
import { bearingDeg, degrees } from '../../../../contract/geo.ts';
import { INSTALLATIONS } from '../../../layers/globalContext/contextSources.ts';
import { contactLabel, NO_TEXT } from '../../../layers/globalContext/contextText.ts';
import { directionMarkerStatus, type GlobalContextSnapshot } from '../../../layers/globalContext/snapshots.ts';
import { byId, setText } from '../../../lib/dom.ts';
import { signedHeadingDelta } from '../camera/cameraSteps.ts';
import { formatDistance, formatRelativeBearing, formatUtcTime } from '../hud/readoutFormats.ts';
import type { TrackedAircraftInfo } from '../trackedAircraft.ts';
import { describeUnknownInputs, type LiveSignals } from './liveSignals.ts';

/** Shows what the Global Context sees round its subject, in the contact panel and the live signals. */
export function updateContext(
  snapshot: GlobalContextSnapshot | null,
  { info, heading, signals }: { info: TrackedAircraftInfo; heading: number; signals: LiveSignals },
): void {
  const panel = byId('cockpit-context');
  const uncertainty = byId('cockpit-context-uncertainty');
  panel.hidden = !snapshot;
  byId('cockpit-hud').classList.toggle('context-active', snapshot !== null);
  if (!snapshot) {
    const detail = 'ENABLE GLOBAL CONTEXT FOR PROXIMITY PINGS';
    signals.pushCockpitSignal({ key: 'context-status', tone: 'info', title: 'CONTEXT STANDBY', detail });
    return;
  }

  const { subject, cohorts, navigation, radiusM } = snapshot;
  const { contactLost, aircraftRelative } = directionMarkerStatus({ snapshot, info });
  const coverage = cohorts.find(({ id }) => id === INSTALLATIONS)?.coverage;
  setText(byId('cockpit-context-subject'), contextWindowCaption(subject.label || info.icao24, radiusM, coverage));
  byId<HTMLButtonElement>('cockpit-context-previous').disabled = !navigation.canPrevious;
  byId<HTMLButtonElement>('cockpit-context-next').disabled = !navigation.canNext;
  if (contactLost) {
    panel.dataset.state = 'lost';
    setText(uncertainty, 'CONTACT LOST · LAST KNOWN READOUT · NOT AN ALL-CLEAR');
    signals.pushCockpitSignal({
      key: 'context-status',
      tone: 'warning',
      title: `CONTACT LOST · ${subject.label || subject.id || 'SUBJECT'}`,
      detail: 'SUBJECT LEFT ITS FEED · READOUT HOLDING LAST KNOWN',
    });
    return;
  }

  for (const { id, count, relationship, source } of cohorts) {
    const chip = panel.querySelector<HTMLElement>(`[data-context-cohort="${id}"]`)!;
    setText(chip.firstElementChild!, String(count ?? '?'));
    chip.classList.toggle('unknown', relationship === 'UNKNOWN');
    chip.title = source;
  }
  showNearest(snapshot, aircraftRelative ? info : null, heading);
  const unknownCount = cohorts.filter(({ count }) => count === null).length;
  const inputs = unknownCount > 0 ? describeUnknownInputs(unknownCount) : 'AVAILABLE INPUTS CURRENT';
  setText(uncertainty, `${inputs} · NOT AN ALL-CLEAR`);
  setText(byId('cockpit-context-updated'), formatUtcTime(snapshot.evaluatedAt));
  panel.dataset.state = unknownCount > 0 ? 'uncertain' : 'current';
  signals.updateCockpitSignals(snapshot);
}

export function syncWeatherToggle(enabled: boolean): void {
  const button = byId('cockpit-weather-toggle');
  button.ariaPressed = String(enabled);
  button.title = `${enabled ? 'Disable' : 'Enable'} cockpit weather effects`;
  button.ariaLabel = `WX ${enabled ? 'ON' : 'OFF'}: ${button.title}`;
  setText(byId('cockpit-weather-state'), enabled ? 'ON' : 'OFF');
}

function contextWindowCaption(subject: string, radiusM: number, coverage: string | null | undefined): string {
  const window = `${subject.trim() || NO_TEXT} · ${Math.round(radiusM / 1_000)} KM AIR/SEA WINDOW`;
  return coverage ? `${window} · INSTALLATIONS ${coverage}` : window;
}

/** Without `aircraft`, the context is about something else, and a bearing from this seat would mislead. */
function showNearest({ cohorts }: GlobalContextSnapshot, aircraft: TrackedAircraftInfo | null, heading: number): void {
  const [nearest] = cohorts
    .flatMap(({ label, nearest: items }) => items.map((item) => ({ label, item })))
    .sort((a, b) => a.item.distanceM - b.item.distanceM);
  const name = nearest ? `${nearest.label.toUpperCase()} · ${contactLabel(nearest.item)}` : 'NO AVAILABLE EXAMPLE';
  const distance = byId('cockpit-context-distance');
  setText(byId('cockpit-context-nearest-label'), name);
  setText(distance, nearest ? formatDistance(nearest.item.distanceM) : NO_TEXT);
  distance.ariaLabel = nearest ? null : 'Unavailable';

  let relative: number | null = null;
  if (aircraft && nearest) {
    const { latitude, longitude } = Cartographic.fromCartesian(nearest.item.position);
    const bearing = bearingDeg(aircraft.latitude, aircraft.longitude, degrees(latitude), degrees(longitude));
    relative = signedHeadingDelta(bearing, heading);
  }
  const arrow = byId('cockpit-context-direction');
  arrow.style.rotate = `${relative ?? 0}deg`;
  arrow.classList.toggle('unknown', relative === null);
  setText(byId('cockpit-context-bearing'), formatRelativeBearing(relative));
}
