import type { LayerServices } from '../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { nearFarScalarValueAtDistance } from '../../../overlay/sprites/spriteFocus.ts';
import { aircraftIconScale } from '../aircraftClasses.ts';
import type { Aircraft } from '../fleet/aircraft.ts';
import type { FleetRendering } from '../fleet/fleetParts.ts';
import { type FleetState, trackedAircraft } from '../fleet/fleetState.ts';
import { createFleetMotion } from '../motion/fleetMotion.ts';
import { createTrackedMotion, type TrackedMotion } from '../motion/trackedMotion.ts';
import { TRACKED_ICON_PX } from '../tracking/trackedIcon.ts';
import { createCockpitContacts } from './cockpitContacts.ts';
import { createFleetIcons, ICON_SCALE_BY_DISTANCE } from './fleetIcons.ts';
import type { FleetLook } from './fleetLook.ts';
import { createFleetModels } from './fleetModels.ts';
import { createFleetTick } from './fleetTick.ts';
import { createTrackedModel } from './trackedModel.ts';

export interface FleetDrawingOptions extends LayerServices {
  state: FleetState;
  look: FleetLook;
  onModelWanted: (aircraft: Aircraft) => void;
  getTrackedEntity: () => object | null;
}

export type FleetDrawing = ReturnType<typeof createFleetDrawing>;

/** Everything that shows the fleet: icons, models, and where both of them are. */
export function createFleetDrawing(options: FleetDrawingOptions) {
  const { state, look, surface, onModelWanted, getTrackedEntity } = options;
  const { fleet } = state;
  const notGround = () => [...fleet.keys(), getTrackedEntity()];

  const cockpit = createCockpitContacts({ state, getRange: () => models.range() });
  const icons = createFleetIcons({ ...options, cockpit });
  const models = createFleetModels({ ...options, isCockpit: cockpit.isActive, notGround, onWanted: onModelWanted });
  const rendering: FleetRendering = {
    createBillboard: icons.createBillboard,
    applyFleetBillboardPresentation: icons.present,
    modelOwnsVisual: ({ model }) => model.isRendering,
    groundSampleExclusions: notGround,
    removeAircraft(aircraft) {
      models.release(aircraft);
      icons.remove(aircraft);
    },
    requestRotationPass: () => tick.requestRotationPass(),
  };
  const motion = createFleetMotion({ state, groundFloor: surface.groundFloor, rendering });
  const tick = createFleetTick({ state, motion, icons, models, cockpit });
  const trackedModel = createTrackedModel({
    ...options,
    models,
    isCockpit: cockpit.isActive,
    getMotion: () => trackedMotion,
  });
  const trackedMotion: TrackedMotion = createTrackedMotion({
    state,
    motion,
    getModelView: trackedModel.getView,
    standingPlace: models.standingPlace,
    iconSizePx(distanceM) {
      const klass = trackedAircraft(state)?.record.klass ?? '';
      const scale = look.iconScale * aircraftIconScale(klass);
      return TRACKED_ICON_PX * scale * nearFarScalarValueAtDistance(ICON_SCALE_BY_DISTANCE, distanceM);
    },
  });

  return Object.freeze({
    icons,
    models,
    cockpit,
    tick,
    motion,
    trackedMotion,
    trackedModel,
    rendering,

    attach(viewer: GlobeViewer): void {
      models.attach(viewer);
      icons.attach(viewer);
    },
    setShown(shown: boolean): void {
      icons.setShown(shown);
      if (!shown) models.releaseAll();
      models.setShown(shown);
    },
    detach(viewer: GlobeViewer): void {
      icons.detach(viewer);
      models.detach(viewer);
    },
  });
}
