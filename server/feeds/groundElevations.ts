import * as v from 'valibot';
import type { Records } from '../files/records.ts';
import type { Point } from '../http/query.ts';
import { noteCache } from '../upstream/cacheNotes.ts';
import { UpstreamError } from '../upstream/upstreamError.ts';
import type { FeedServices } from './feed.ts';

export interface GroundElevations {
  /** Metres above the sea for each place, in the same order. The open sea is 0. */
  find(points: readonly Point[]): Promise<number[]>;
}

/** Mountains stay where they are: what was learnt once is kept on disk, for whichever feed asks. */
export function groundElevations(services: Services): GroundElevations {
  const known = elevationsOf.get(services.heightRecords) ?? createGroundElevations(services);
  elevationsOf.set(services.heightRecords, known);
  return known;
}
const elevationsOf = new WeakMap<Records, GroundElevations>();

type Services = Pick<FeedServices, 'settings' | 'upstream' | 'heightRecords' | 'now'>;

/** The heights within one degree each way, by place; the longest known first. */
type Cell = Map<string, number>;

interface Question {
  readonly key: string;
  readonly answer: Promise<number>;
  resolve(elevationM: number): void;
  reject(reason: unknown): void;
}

const MAX_CELLS_IN_MEMORY = 500;
const MAX_PLACES_IN_CELL = 5000;
/** The service loads a tile for each place that lies apart, so many more of them could outlast the time limit. */
export const MAX_PLACES_IN_CALL = 32;
const CALLS_AT_ONCE = 2;
const TIME_LIMIT_MS = 20_000;
/** After a failed call, unknown places fail at once for so long. */
const FAILURE_MS = 10_000;

function createGroundElevations({ settings, upstream, heightRecords: records, now }: Services): GroundElevations {
  const cells = new Map<string, Promise<Cell>>();
  const questions = new Map<string, Question>();
  const waiting: Question[] = [];
  let underWay = 0;
  let failure: { error: UpstreamError; at: number } | undefined;

  function cellOf(key: string): Promise<Cell> {
    const name = cellName(key);
    const cell = cells.get(name) ?? records.read(name).then(readCell);
    cells.delete(name);
    cells.set(name, cell);
    if (cells.size > MAX_CELLS_IN_MEMORY) cells.delete(cells.keys().next().value!);
    return cell;
  }

  function ask(key: string): Promise<number> {
    let question = questions.get(key);
    if (!question) {
      question = createQuestion(key);
      questions.set(key, question);
      waiting.push(question);
    }
    return question.answer;
  }

  /** While calls are under way, questions gather and go out together. */
  function callNext(): void {
    if (underWay >= CALLS_AT_ONCE || waiting.length === 0) return;
    underWay++;
    void call(waiting.splice(0, MAX_PLACES_IN_CALL)).finally(() => {
      underWay--;
      callNext();
    });
    callNext();
  }

  async function call(asked: readonly Question[]): Promise<void> {
    try {
      const answer = await upstream.fetch({
        url: `${settings.addresses.terrainHeights}/heights.json?points=${asked.map(({ key }) => key).join(';')}`,
        timeLimitMs: TIME_LIMIT_MS,
      });
      const elevations = readElevations(answer.json(), asked.length);
      const changed = new Map<string, Cell>();
      for (const [i, { key }] of asked.entries()) {
        const cell = await cellOf(key);
        cell.set(key, elevations[i]!);
        if (cell.size > MAX_PLACES_IN_CELL) cell.delete(cell.keys().next().value!);
        changed.set(cellName(key), cell);
      }
      for (const [name, cell] of changed) void records.write(name, [...cell]);
      for (const [i, { resolve }] of asked.entries()) resolve(elevations[i]!);
    } catch (cause) {
      const error =
        cause instanceof UpstreamError
          ? cause
          : new UpstreamError('unreadable', 'The terrain service sent something unexpected.', { cause });
      failure = { error, at: now() };
      for (const { reject } of asked) reject(error);
    } finally {
      for (const { key } of asked) questions.delete(key);
    }
  }

  return {
    async find(points) {
      const keys = points.map(({ lat, lon }) => `${Number(lon.toFixed(5))},${Number(lat.toFixed(5))}`);
      const places = await Promise.all(keys.map(cellOf));
      const known = keys.map((key, i) => places[i]!.get(key));
      if (failure && Math.abs(now() - failure.at) < FAILURE_MS && known.includes(undefined)) throw failure.error;
      const elevations = keys.map((key, i) => known[i] ?? ask(key));
      callNext();
      noteCache({ state: known.includes(undefined) ? 'MISS' : 'HIT', fetchedAt: now() });
      return Promise.all(elevations);
    },
  };
}

function createQuestion(key: string): Question {
  let settle!: Pick<Question, 'resolve' | 'reject'>;
  const answer = new Promise<number>((resolve, reject) => {
    settle = { resolve, reject };
  });
  return { key, answer, ...settle };
}

function cellName(key: string): string {
  const [lon, lat] = key.split(',').map((degrees) => Math.floor(Number(degrees)));
  return `ground heights ${lon} ${lat}`;
}

const readCell = (record: unknown): Cell =>
  new Map(v.parse(v.fallback(v.array(v.tuple([v.string(), v.number()])), []), record));

function readElevations(json: unknown, count: number): number[] {
  const { results } = v.parse(v.object({ results: v.array(v.object({ elevation: v.nullable(v.number()) })) }), json);
  if (results.length !== count) throw new Error(`${results.length} heights for ${count} places`);
  // It has no tiles over the open sea.
  return results.map(({ elevation }) => elevation ?? 0);
}
