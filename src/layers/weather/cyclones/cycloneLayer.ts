import type { CycloneSnapshot, StormRecord } from '../../../../contract/cyclones.ts';
import { messageOf } from '../../../../contract/messageOf.ts';
import type { DataLayer, LayerParams } from '../../../data/dataLayer.ts';
import { type AnalystRecord, wholeLimit } from '../../../data/layerHooks.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { NewestRequest } from '../../../lib/newestRequest.ts';
import { openLink } from '../../../lib/openLink.ts';
import { flyToFreeView } from '../../../overlay/camera/freeView.ts';
import { isClickGesture } from '../../../overlay/picking/clickGesture.ts';
import { flyToWeather, LayerLinks } from '../layerLinks.ts';
import { cycloneRowControls, describeStorm } from './cycloneCard.ts';
import { CYCLONE_LAYER_ID, type CycloneRendering, createCycloneRendering } from './cycloneRendering.ts';
import { ADVISORY_AREA, type CyclonesSource } from './cyclonesSource.ts';
import { stormIdFromEntryId } from './stormLook.ts';
import { basinOf, classificationOf } from './stormWords.ts';

export interface CycloneLayerOptions extends Pick<LayerServices, 'overlay' | 'render' | 'clicks' | 'navigation'> {
  source: CyclonesSource;
}

const SOURCE = 'NOAA NHC / CPHC';
const UNAVAILABLE = 'Cyclone advisories unavailable';

/** Tropical cyclones with their forecast track and cone. One is selected until the user clears the selection. */
export function createCycloneLayer({ source, overlay, render, clicks, navigation }: CycloneLayerOptions) {
  const links = new LayerLinks();
  const request = new NewestRequest();
  let on: { viewer: GlobeViewer; drawing: CycloneRendering; stopClicks(): void } | null = null;
  let snapshot: CycloneSnapshot | null = null;
  let error: string | null = null;
  let selectedId: string | null = null;
  let selectionIntent: 'auto' | 'user' | 'cleared' = 'auto';

  const storms = () => snapshot?.storms ?? [];
  const selected = () => storms().find(({ id }) => id === selectedId);

  function show(): void {
    if (!selected()) selectedId = selectionIntent === 'cleared' ? null : (storms()[0]?.id ?? null);
    on?.drawing.show(storms(), selectedId);
    links.notify();
  }

  /** An old advisory can mislead, so a failure takes the storms off the globe. The server bridges short outages. */
  async function update(caller: AbortSignal | null): Promise<boolean> {
    if (!on) return false;
    const { signal, finish } = request.start(caller);
    links.notify();
    const answer = await source.getSnapshot({ signal }).catch((cause: unknown) => messageOf(cause) || UNAVAILABLE);
    finish();
    if (signal.aborted) return false;
    if (typeof answer === 'string') [snapshot, error] = [null, answer];
    else [snapshot, error] = [answer, answer.unavailable ? (answer.reason ?? UNAVAILABLE) : null];
    show();
    return true;
  }

  function setParams({ stormId, clear, focus, advisory }: LayerParams): void {
    if (!on) return;
    const chosen = storms().find(({ id }) => id === stormId);
    if (clear === true || stormId === null) [selectionIntent, selectedId] = ['cleared', null];
    else if (chosen) [selectionIntent, selectedId] = ['user', chosen.id];
    show();
    const { viewer, drawing } = on;
    const sphere = focus === true && drawing.getFocusSphere(selectedId);
    if (sphere) flyToWeather(navigation, (duration) => flyToFreeView(viewer, sphere, { duration }));
    const url = advisory === true && selected()?.advisoryUrl;
    if (url) openLink(url);
  }

  function disable(): void {
    request.cancel();
    on?.stopClicks();
    on?.drawing.destroy();
    [on, snapshot, error, selectedId, selectionIntent] = [null, null, null, null, 'auto'];
  }

  return {
    id: CYCLONE_LAYER_ID,
    name: 'Cyclone advisories',
    icon: '◉',
    source: SOURCE,
    updateInterval: 300_000,

    enable(viewer) {
      disable();
      const drawing = createCycloneRendering({
        viewer,
        overlay,
        render,
        onActivate: (stormId) => setParams({ stormId }),
      });
      const stopClicks = clicks.listenForGlobeClicks(viewer, {
        layerId: CYCLONE_LAYER_ID,
        owns: drawing.ownsPickId,
        onClick: ({ id }) => setParams({ stormId: stormIdFromEntryId(id) }),
        onGroundClick: ({ gesture }) => setParams({ clear: isClickGesture(gesture) }),
      });
      on = { viewer, drawing, stopClicks };
    },
    update: (_viewer, { signal }) => update(signal),
    disable,
    destroy: disable,

    attachShellServices(services) {
      links.shell = services;
    },
    setParams,
    getRowControls: () => cycloneRowControls({ snapshot, selected: selected(), loading: request.isRunning, error }),
    setRowControlsListener: links.setRowControlsListener,
    getLoadedArea: () => ADVISORY_AREA,
    describeThing(id) {
      const storm = storms().find((each) => each.id === stormIdFromEntryId(id));
      return storm && describeStorm(storm);
    },
    getAnalystRecords: (limit) => storms().slice(0, wholeLimit(limit)).map(toAnalystRecord),
    getStats() {
      const advisoryAt = selected()?.issuedAt ?? null;
      return {
        count: storms().length,
        lastUpdate: advisoryAt ? Date.parse(advisoryAt) : (snapshot?.fetchedAt ?? null),
        loading: request.isRunning,
        error,
        stale: snapshot?.stale ?? false,
        source: SOURCE,
        advisoryAt,
        empty: snapshot?.unavailable === false && storms().length === 0,
      };
    },
    getDiagnostics: () => ({ ...on?.drawing.getDiagnostics(), enabled: on !== null, selectedId, selectionIntent }),
  } satisfies DataLayer & { getDiagnostics: unknown };
}

function toAnalystRecord(storm: StormRecord): AnalystRecord<'weather-cyclones'> {
  const { name, position, windKt, pressureHpa } = storm;
  return {
    id: name,
    name,
    classification: classificationOf(storm),
    basin: basinOf(storm),
    lat: position.latitude,
    lon: position.longitude,
    windKt,
    pressureHpa,
  };
}
