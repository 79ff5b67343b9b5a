import {
  Cartesian3,
  CircleGeometry,
  ClassificationType,
  type ConstantProperty,
  CustomDataSource,
  type Entity,
  GeometryInstance,
  GroundPrimitive,
  MaterialAppearance,
  Matrix4,
  PolylineCollection,
  PrimitiveCollection,
} from '@cesium/engine';
import { radians } from '../../../../../contract/geo.ts';
import type { GlobeViewer } from '../../../../engine/globeViewer.ts';
import { orbitFrameModelMatrix } from '../../orbits/propagation.ts';
import type { Mission, MissionFlight } from '../mission.ts';
import type { MissionView } from '../missionView.ts';
import { isBehindEarth, missionAnchorHorizonVisible } from './horizon.ts';
import { createMissionEntities } from './missionEntities.ts';
import {
  createLaunchPadZoneMaterial,
  createMissionOrbitPatternMaterial,
  drawHoverReticle,
} from './missionMaterials.ts';

const PAD_ZONE = { radiusM: 500, maxCameraHeightM: 120_000, maxCameraDistanceM: 180_000 };

interface Drawn {
  readonly marker: Entity;
  readonly elements: readonly Entity[];
  /** The orbit of a payload that was found among the satellites. */
  readonly ring: PolylineCollection | null;
  /** Made when the camera first comes close. */
  padZone?: GroundPrimitive;
}

const scratch = new Cartesian3();

/** The missions on the globe. Its owner puts `dataSource` and `primitives` into the viewer. */
export class MissionScene {
  readonly dataSource = new CustomDataSource('rocket-launches');
  readonly primitives = new PrimitiveCollection();
  readonly #drawn = new Map<Mission, Drawn>();
  readonly #byEntityId = new Map<string, Mission>();
  #reticle: string | undefined;

  missionOf(entityId: string | null): Mission | undefined {
    return this.#byEntityId.get(entityId ?? '');
  }

  markerOf(mission: Mission): Entity | undefined {
    return this.#drawn.get(mission)?.marker;
  }

  draw(missions: readonly Mission[]): void {
    const { entities } = this.dataSource;
    // Not while events are suspended: the engine would keep the old entity of an id that comes again.
    entities.removeAll();
    this.primitives.removeAll();
    this.#drawn.clear();
    this.#byEntityId.clear();
    entities.suspendEvents();
    // Of many on one pad, the first lies on top. It is the latest, so that a click finds the mission that is named there.
    for (const mission of missions.toSorted((a, b) => launchMs(b) - launchMs(a))) {
      this.#reticle ??= drawHoverReticle();
      const { marker, elements } = createMissionEntities(mission, this.#reticle);
      for (const entity of [marker, ...elements]) {
        entity.show = false;
        this.#byEntityId.set(entity.id, mission);
        if (entity === marker) entities.add(entity);
      }
      this.#drawn.set(mission, { marker, elements, ring: this.#addRing(mission.flight) });
    }
    entities.resumeEvents();
  }

  /** Without a selection, all markers and rings; with one, everything of that mission and nothing of the others. */
  present({ selected }: MissionView): void {
    const { entities } = this.dataSource;
    for (const [mission, { marker, elements, ring, padZone }] of this.#drawn) {
      const isSelected = mission === selected;
      marker.show = isSelected || !selected;
      if (ring) ring.show = marker.show;
      if (padZone && !isSelected) padZone.show = false;
      for (const element of elements) {
        element.show = isSelected;
        // The engine builds lines even when they are hidden, so it gets them only once they are wanted.
        if (isSelected && !entities.contains(element)) entities.add(element);
      }
    }
  }

  turnRings(date: Date): void {
    for (const [{ flight }, { ring }] of this.#drawn) {
      if (!ring || !flight?.track) continue;
      orbitFrameModelMatrix(flight.track.gmstAtBake, date, ring.modelMatrix);
      Matrix4.multiplyByPoint(ring.modelMatrix, flight.ascentPath.at(-1)!, flight.orbitLabelPosition);
    }
  }

  /** In every frame: hides the points behind the Earth, and shows the pad's zone from close by. */
  update({ camera, clock }: GlobeViewer, { selected, hoveredId }: MissionView): void {
    const eye = camera.positionWC;
    for (const [{ launch, site }, { marker }] of this.#drawn) {
      const isVisible = missionAnchorHorizonVisible(eye, site);
      setGraphicVisibility(marker.point!, isVisible);
      setGraphicVisibility(marker.billboard!, isVisible && launch.id === hoveredId);
    }
    const drawn = selected && this.#drawn.get(selected);
    if (!drawn) return;
    for (const { point, position } of drawn.elements) {
      if (point) setGraphicVisibility(point, !isBehindEarth(eye, position!.getValue(clock.currentTime, scratch)!));
    }
    const isClose =
      camera.positionCartographic.height <= PAD_ZONE.maxCameraHeightM &&
      Cartesian3.distance(eye, selected.site) <= PAD_ZONE.maxCameraDistanceM;
    if (isClose) drawn.padZone ??= this.primitives.add(createLaunchPadZonePrimitive(selected));
    if (drawn.padZone) drawn.padZone.show = isClose;
  }

  #addRing(flight: MissionFlight | null): PolylineCollection | null {
    if (!flight?.track) return null;
    const ring = new PolylineCollection();
    ring.add({ positions: [...flight.orbitPath], width: 3, material: createMissionOrbitPatternMaterial() });
    return this.primitives.add(ring);
  }
}

const launchMs = ({ launch }: Mission) => Date.parse(launch.launchTime);

function setGraphicVisibility(graphic: { show: unknown }, isVisible: boolean): void {
  if (((graphic.show as ConstantProperty | undefined)?.getValue() ?? true) !== isVisible) graphic.show = isVisible;
}

function createLaunchPadZonePrimitive({ launch, site }: Mission): GroundPrimitive {
  return new GroundPrimitive({
    geometryInstances: new GeometryInstance({
      id: `rocket-pad-zone:${launch.id}`,
      // Finer triangles left wedges of the disc undrawn.
      geometry: new CircleGeometry({ center: site, radius: PAD_ZONE.radiusM, granularity: radians(0.5) }),
    }),
    appearance: new MaterialAppearance({ material: createLaunchPadZoneMaterial(), translucent: true, flat: true }),
    classificationType: ClassificationType.BOTH,
    allowPicking: false,
  });
}
