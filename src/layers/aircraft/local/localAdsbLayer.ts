import { METRES_PER_FOOT } from '../../../../contract/units.ts';
import type { DataLayer, LayerParams, LayerStats } from '../../../data/dataLayer.ts';
import type { AnalystRecord, DetectableObject, DetectionRequest } from '../../../data/layerHooks.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { countLocalAircraftHeard } from '../../../sdr/heardAircraft.ts';
import { SdrReceiver } from '../../../sdr/sdrReceiver.ts';
import type { LookupSource } from '../lookupQueue.ts';
import { createDecoderFeedPoller, type DecoderFeedPoller } from './decoderFeeds.ts';
import { entryIdOf, LOCAL_ADSB_ID, LOCAL_ADSB_NAME } from './localAircraft.ts';
import { createLocalAircraftEnrichment } from './localEnrichment.ts';
import { type LocalFleet, type LocalFleetOptions, showLocalFleet } from './localFleet.ts';
import { mergeLocalAircraft, type ReceptionMemory } from './localRecords.ts';
import { describeLocalAdsbStatus, USB_SOURCE } from './localStatus.ts';
import { labelOf } from './localTexts.ts';

const REFRESH_MS = 1_000;
/** A busy receiver changes sixty times a second. */
const INPUT_DELAY_MS = 200;

export interface LocalAdsbLayerOptions
  extends Omit<LocalFleetOptions, 'viewer' | 'lifetime' | 'lookups' | 'onRejectedFixes' | 'displayParams' | 'now'> {
  receiver?: SdrReceiver;
  feeds?: DecoderFeedPoller | null;
  /** Looks up types and routes. */
  enrichment?: LookupSource | null;
  /** Whether and how far away aircraft get 3D models. */
  displayParams?: () => LayerParams | null;
  now?: () => number;
}

export type LocalAdsbLayer = ReturnType<typeof createLocalAdsbLayer>;

/** The aircraft that the user's own dongle and decoders hear. They are pushed, so the data manager doesn't poll it. */
export function createLocalAdsbLayer({
  receiver = new SdrReceiver(),
  feeds = createDecoderFeedPoller(),
  enrichment,
  displayParams = () => null,
  now = () => Date.now(),
  ...services
}: LocalAdsbLayerOptions) {
  const memory: ReceptionMemory = new Map();
  const lookups = createLocalAircraftEnrichment({
    source: enrichment,
    onChange: () => on?.fleet.applyEnrichment(),
    now,
  });
  let on: { readonly fleet: LocalFleet; readonly lifetime: Lifetime } | null = null;
  let pendingRefresh: number | null = null;
  let rejectedFixes = 0;

  const merge = () =>
    mergeLocalAircraft([...receiver.getState().aircraft, ...(feeds?.getState().records ?? [])], memory, now());
  const shown = (limit: number) => on?.fleet.aircraft().slice(0, limit) ?? [];

  function refresh(): void {
    on?.lifetime.cancelTimeout(pendingRefresh);
    pendingRefresh = null;
    on?.fleet.refresh(merge());
  }

  function refreshSoon(): void {
    pendingRefresh ??= on?.lifetime.timeout(refresh, INPUT_DELAY_MS) ?? null;
  }

  function disable(): true {
    const ending = on;
    on = null;
    pendingRefresh = null;
    ending?.lifetime.destroy();
    if (ending) services.markSourcesChanged('local-adsb-disabled');
    return true;
  }

  function getAllPositions(limit = 500) {
    return shown(limit).map(({ record, position, lat, lon, heightM }) => ({
      id: record.icao,
      label: labelOf(record),
      callsign: record.callsign,
      position: position.clone(),
      latitude: lat,
      longitude: lon,
      altitudeM: heightM,
    }));
  }

  const layer = {
    id: LOCAL_ADSB_ID,
    name: LOCAL_ADSB_NAME,
    icon: '📡',
    source: USB_SOURCE,
    updateInterval: 0,
    statsRefreshInterval: 1_000,

    async enable(viewer: GlobeViewer): Promise<true> {
      disable();
      const lifetime = new Lifetime();
      const onRejectedFixes = (count: number) => {
        rejectedFixes += count;
      };
      on = {
        lifetime,
        fleet: showLocalFleet({ ...services, viewer, lifetime, lookups, displayParams, onRejectedFixes, now }),
      };
      lifetime.add(lookups.dropWaiting);
      lifetime.interval(refresh, REFRESH_MS);
      lifetime.add(receiver.subscribe(refreshSoon));
      if (feeds) {
        lifetime.add(feeds.stop);
        lifetime.add(feeds.subscribe(refreshSoon));
        feeds.start();
      }
      if (receiver.getState().mode !== 'adsb') await receiver.setMode('adsb');
      refresh();
      return true;
    },

    /** The receiver keeps running. */
    disable,

    update(): true {
      refresh();
      on?.fleet.frame();
      return true;
    },

    async destroy(): Promise<void> {
      disable();
      feeds?.destroy();
      lookups.destroy();
      await receiver.destroy();
    },

    getStats(): LayerStats {
      const records = merge();
      const { heard, positioned } = countLocalAircraftHeard(records, now());
      return {
        count: positioned,
        lastUpdate: records.length > 0 ? Math.max(...records.map(({ lastMessageAt }) => lastMessageAt)) : null,
        rejectedPositions: receiver.getState().positionsRejected + rejectedFixes,
        ...describeLocalAdsbStatus({ receiver: receiver.getState(), feedState: feeds?.getState() ?? null, heard }),
      };
    },

    getAllPositions,

    getDetectableObjects: ({ maxCount = 500 }: DetectionRequest = {}): DetectableObject[] =>
      shown(maxCount).map((aircraft) => ({
        position: aircraft.position.clone(),
        sourceId: aircraft.record.icao,
        id: aircraft.record.callsign ?? '',
        type: 'AIR',
        skipLabel: aircraft === on?.fleet.selected(), // it has a card
      })),

    getAnalystRecords: (limit = Number.POSITIVE_INFINITY): AnalystRecord<'local-adsb'>[] =>
      shown(limit).map(({ lat, lon, record: { icao, callsign, altitudeFt, groundSpeedKt, trackDeg, onGround } }) => ({
        id: callsign ?? icao,
        icao24: icao,
        callsign,
        lat,
        lon,
        altitudeM: altitudeFt && Math.round(altitudeFt * METRES_PER_FOOT),
        speedKts: groundSpeedKt,
        heading: trackDeg,
        onGround,
      })),
  } satisfies DataLayer;

  return { ...layer, receiver, feeds, selectAircraft: (icao: string) => on?.fleet.select(entryIdOf(icao)) ?? false };
}
