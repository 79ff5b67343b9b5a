import type { Records } from '../files/records.ts';
import type { Route } from '../http/route.ts';
import type { Log } from '../log.ts';
import type { Settings } from '../settings.ts';
import type { Upstream } from '../upstream/upstream.ts';

/** Everything a feed may use. A feed holds no timer and no cache of its own unless its service pushes. */
export interface FeedServices {
  readonly settings: Settings;
  /** The only way to an outside service. */
  readonly upstream: Upstream;
  /** Small records that outlive a restart. */
  readonly records: Records;
  /** Ground heights, in a folder of limited size. Ask `groundElevations` for them. */
  readonly heightRecords: Records;
  readonly log: Log;
  /** Milliseconds since 1970. */
  readonly now: () => number;
  /** Ends when the feeds are rebuilt with new keys, or the server stops. */
  readonly signal: AbortSignal;
  /** Ends only when the server stops: for a standing connection. */
  readonly serverSignal: AbortSignal;
}

/** One outside service, or a group that answers together: its addresses, its shape, our shape. */
export type Feed = (services: FeedServices) => readonly Route[];
