import { Cartesian3 } from '@cesium/engine';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import type { Trail } from '../../../overlay/sprites/trails.ts';
import { ellipsoidHeightM, LOCAL_ADSB_COLOR, LOCAL_ADSB_ID, type LocalAircraft } from './localAircraft.ts';
import { localAircraftLabelModel } from './localTexts.ts';

export interface LocalSelectionOptions extends Pick<LayerServices, 'context' | 'readout' | 'trails' | 'render'> {
  viewer: GlobeViewer;
  now: () => number;
}

/** The selected aircraft has a card and a trail. The camera stays where it is. */
export function createLocalSelection({ viewer, context, readout, trails, render, now }: LocalSelectionOptions) {
  let selected: { readonly aircraft: LocalAircraft; readonly trail: Trail; lastFix?: Cartesian3 } | null = null;

  function refreshTrail(): void {
    if (!selected) return;
    const { aircraft, trail } = selected;
    const points = aircraft.motion.fixes.map((fix) =>
      Cartesian3.fromDegrees(fix.lon, fix.lat, ellipsoidHeightM(aircraft, fix)),
    );
    trail.setPositions(points);
    selected.lastFix = points.at(-1);
  }

  function forget(): void {
    selected?.trail.destroy();
    selected = null;
  }

  return Object.freeze({
    current: () => selected?.aircraft ?? null,
    refreshTrail,

    select(aircraft: LocalAircraft): void {
      if (selected?.aircraft !== aircraft) {
        forget();
        selected = { aircraft, trail: trails.createTrail(viewer, { color: LOCAL_ADSB_COLOR, width: 2.5 }) };
        refreshTrail();
      }
      aircraft.entity.zlmLabelModel = localAircraftLabelModel(aircraft, now());
      context.selectEntityContext(aircraft.entity);
      render.governorRequestRender('local-adsb-selection');
    },

    clear({ evicted = false } = {}): void {
      if (!selected) return;
      forget();
      context.clearSelectedEntityContextForLayer(LOCAL_ADSB_ID, { evicted });
      render.governorRequestRender('local-adsb-selection');
    },

    /** Renews the card, or lets go when the user has selected something else. */
    refresh(): void {
      if (context.getSelectedEntityContext()?.id !== selected?.aircraft.id) forget();
      if (!selected) return;
      const { aircraft } = selected;
      aircraft.entity.zlmLabelModel = localAircraftLabelModel(aircraft, now());
      readout.refreshTrackedReadout(aircraft.entity);
    },

    frame: () => selected?.trail.setHead(selected.lastFix, selected.aircraft.position),
  });
}
