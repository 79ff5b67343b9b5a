import { element } from '../../../../lib/element.ts';
import { type LaunchRecord, nameOf } from '../launchRecord.ts';
import type { Mission, StageRecovery } from '../mission.ts';

const MAX_PAYLOAD_ROWS = 5;

export function payloadRows({ payloads, orbit }: LaunchRecord): HTMLElement[] {
  if (payloads.length === 0) return [noteRow('PAYLOAD DATA UNAVAILABLE')];
  const rows = payloads.slice(0, MAX_PAYLOAD_ROWS).map((payload) => {
    const { name, amount, manufacturer, operator, massKg } = payload;
    const notes = [
      manufacturer,
      operator !== manufacturer && operator,
      massKg !== null && `${massKg.toLocaleString()} KG`,
    ];
    return row(
      cell(amount > 1 ? `${name} ×${amount}` : name, ...notes),
      cell(payload.type ?? 'UNSPECIFIED'),
      cell(payload.destination ?? nameOf(orbit) ?? 'UNAVAILABLE'),
    );
  });
  const more = payloads.length - rows.length;
  return more > 0 ? [...rows, noteRow(`+${more} additional payload records`)] : rows;
}

export function stageRows({ launch, recoveries }: Mission): HTMLElement[] {
  if (recoveries.length === 0) return [noteRow('NO STAGE RE-ENTRY / RECOVERY DATA')];
  return recoveries.map((recovery) => {
    const { name, flightNumber, reused, recoveryType, status, destination } = recovery.stage;
    const atPad = recovery.endpoint?.accuracy === 'PAD / RTLS';
    return row(
      cell(name, flightNumber !== null && `FLIGHT ${flightNumber}`, reused && 'REUSED', recoveryType),
      cell(status),
      cell(destination ?? (atPad ? launch.launchSite : 'UNAVAILABLE'), finalPosition(recovery)),
    );
  });
}

function finalPosition({ endpoint, stage: { downrangeKm } }: StageRecovery): string {
  if (endpoint) return `${endpoint.lat.toFixed(2)}, ${endpoint.lon.toFixed(2)} · ${endpoint.accuracy}`;
  return downrangeKm !== null && downrangeKm > 0
    ? `${downrangeKm.toLocaleString()} KM DOWNRANGE`
    : 'POSITION UNAVAILABLE';
}

const row = (...cells: HTMLElement[]) => element('tr', {}, ...cells);
const noteRow = (text: string) => row(element('td', { class: 'mission-table-empty', colspan: '3' }, text));
const cell = (text: string, ...notes: (string | false | null)[]) =>
  element('td', {}, text, element('small', {}, notes.filter(Boolean).join(' · ')));
