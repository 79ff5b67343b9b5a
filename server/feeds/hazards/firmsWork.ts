import type { FireRow } from '../../../contract/fires.ts';
import { type PackedJson, packJson } from '../../http/packedJson.ts';

export interface FireTable {
  readonly source: string;
  readonly csv: Uint8Array;
}

const CONFIDENCES: Readonly<Record<string, string>> = { l: 'low', n: 'nominal', h: 'high' };
const SATELLITES: Readonly<Record<string, string>> = { T: 'Terra', A: 'Aqua' };

/** Runs in a worker thread: a busy day has several hundred thousand rows. */
export function packFires(tables: readonly FireTable[], sinceMs: number): PackedJson {
  return packJson({ fires: tables.flatMap((table) => readFires(table, sinceMs)) });
}

/** Columns are found by name, since they differ between instruments. A bad row costs only itself. */
export function readFires({ source, csv }: FireTable, sinceMs: number): FireRow[] {
  const [header = '', ...lines] = new TextDecoder().decode(csv).split(/\r?\n/);
  const columns = new Map(header.split(',').map((name, index) => [name.trim(), index]));
  const fires: FireRow[] = [];
  for (const line of lines) {
    const cells = line.split(',');
    const cell = (name: string) => cells[columns.get(name) ?? -1] ?? '';
    const [lat, lon] = [Number.parseFloat(cell('latitude')), Number.parseFloat(cell('longitude'))];
    const [acqDate, acqTime] = [cell('acq_date'), cell('acq_time').replace(':', '').padStart(4, '0')];
    const seenAt = Date.parse(`${acqDate}T${acqTime.slice(0, 2)}:${acqTime.slice(2)}Z`);
    if (!(Math.abs(lat) <= 90 && Math.abs(lon) <= 180 && seenAt >= sinceMs)) continue;
    fires.push({
      lat,
      lon,
      frp: finite(cell('frp')),
      confidence: CONFIDENCES[cell('confidence')] ?? cell('confidence'),
      brightness: finite(cell('bright_ti4') || cell('brightness')),
      daynight: cell('daynight') === 'N' ? 'N' : 'D',
      acqDate,
      acqTime,
      instrument: cell('instrument') || source.split('_')[0]!,
      satellite: SATELLITES[cell('satellite')] ?? cell('satellite'),
    });
  }
  return fires;
}

const finite = (text: string) => (Number.isFinite(Number(text)) ? Number(text) : 0);
