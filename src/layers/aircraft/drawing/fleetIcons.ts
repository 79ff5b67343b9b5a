import { type Billboard, BillboardCollection, Cartesian3, Color, NearFarScalar } from '@cesium/engine';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { keepBuffers } from '../../../engine/spriteBuffers.ts';
import { readSonarBaseAlpha } from '../../../overlay/sonar/sonarTint.ts';
import { aircraftIconScale } from '../aircraftClasses.ts';
import {
  AIRCRAFT_ICON_LARGE_PX,
  type AircraftIconKind,
  aircraftIconUrl,
  cockpitContactDotUrl,
} from '../aircraftIcons.ts';
import type { Aircraft, AircraftRecord } from '../fleet/aircraft.ts';
import type { FleetState } from '../fleet/fleetState.ts';
import type { CockpitContacts } from './cockpitContacts.ts';
import type { FleetLook } from './fleetLook.ts';

export const ICON_SIZE_PX = 20;
const FAR_SIZE_PX = 6;
const GROUND_SCALE = 0.8;

const USUAL_PX = 64;
const LARGE_ABOVE_PX = 76;
const LARGE_UNTIL_PX = 56;
const SMALL_PX = 20;
const SMALL_BELOW_PX = 20;
const SMALL_UNTIL_PX = 26;

export const ICON_SCALE_BY_DISTANCE = Object.freeze(new NearFarScalar(1_000, 3, 8_000_000, 0.5));
const FAR_SCALE_BY_DISTANCE = Object.freeze(new NearFarScalar(1_000, 1.15, 8_000_000, 0.65));

export interface FleetIconsOptions extends Pick<LayerServices, 'sprites' | 'aircraftPresentation'> {
  state: FleetState;
  look: FleetLook;
  cockpit: CockpitContacts;
}

export type FleetIcons = ReturnType<typeof createFleetIcons>;

/** The icons of the fleet: one billboard for each aircraft. */
export function createFleetIcons({ state, look, cockpit, sprites, aircraftPresentation }: FleetIconsOptions) {
  const { fleet, rules } = state;
  let collection: BillboardCollection | null = null;
  /** Hidden, one for each picture: the engine would draw a picture as small as the first icon that shows it. */
  const pictures = new Map<string, Billboard>();

  /** False while the engine is still drawing the picture. */
  function preparePicture(url: string): boolean {
    let picture = pictures.get(url);
    if (!picture) {
      picture = collection!.add({ position: Cartesian3.ZERO, image: url, show: false });
      pictures.set(url, picture);
    }
    return picture.ready;
  }

  function iconKind({ id, record }: Aircraft): AircraftIconKind {
    return aircraftPresentation.tr3bIconKind(id, record.klass, { hot: state.display.irBoost });
  }

  function iconScale({ record }: Aircraft): number {
    return look.iconScale * aircraftIconScale(record.klass) * (record.onGround ? GROUND_SCALE : 1);
  }

  /** An icon keeps its old picture until the new one is ready. */
  function showPicture({ billboard, pictureUrl }: Aircraft): void {
    if (preparePicture(pictureUrl) || !billboard.ready) billboard.image = pictureUrl;
  }

  function pictureOf(aircraft: Aircraft): string {
    if (aircraft.isDrawnFar) return cockpitContactDotUrl();
    return aircraftIconUrl(iconKind(aircraft), aircraft.picturePx);
  }

  return Object.freeze({
    iconKind,

    attach(viewer: GlobeViewer): void {
      collection = keepBuffers(new BillboardCollection({ scene: viewer.scene }));
      viewer.scene.primitives.add(collection);
      collection.show = false;
      sprites.registerSpriteCollection(rules.layerId, collection);
      sprites.restoreSpriteOrder(viewer);
    },
    detach(viewer: GlobeViewer): void {
      if (!viewer.isDestroyed() && collection) viewer.scene.primitives.remove(collection);
      sprites.unregisterSpriteCollection(rules.layerId, collection);
      pictures.clear();
      collection = null;
    },
    isShown: () => collection?.show === true,
    setShown(shown: boolean): void {
      if (collection) collection.show = shown;
    },

    createBillboard(id: string, _record: AircraftRecord, position: Cartesian3): Billboard {
      return collection!.add({ id, position, disableDepthTestDistance: Number.POSITIVE_INFINITY });
    },
    remove({ billboard }: Aircraft): void {
      collection?.remove(billboard);
    },

    /** Everything but place and visibility anew. */
    present(aircraft: Aircraft): void {
      const { billboard, id } = aircraft;
      const isFar = cockpit.isFar(aircraft);
      aircraft.isDrawnFar = isFar;
      aircraft.color = isFar ? look.farColorOf(id) : look.colorOf(id);
      aircraft.iconScale = isFar ? 1 : iconScale(aircraft);
      aircraft.pictureUrl = pictureOf(aircraft);
      showPicture(aircraft);
      billboard.width = billboard.height = isFar ? FAR_SIZE_PX : ICON_SIZE_PX;
      billboard.scale = aircraft.iconScale * aircraft.recession;
      billboard.scaleByDistance = isFar ? FAR_SCALE_BY_DISTANCE : ICON_SCALE_BY_DISTANCE;
      billboard.color = Color.fromAlpha(aircraft.color, readSonarBaseAlpha(billboard), scratchColor);
      if (isFar) billboard.rotation = 0;
    },

    /** Gives an icon the picture for its size on the screen, in device pixels: a larger one would look grainy. */
    fitPicture(aircraft: Aircraft, sizePx: number): void {
      const { picturePx } = aircraft;
      const isLarge = sizePx > (picturePx === AIRCRAFT_ICON_LARGE_PX ? LARGE_UNTIL_PX : LARGE_ABOVE_PX);
      const isSmall = sizePx < (picturePx === SMALL_PX ? SMALL_UNTIL_PX : SMALL_BELOW_PX);
      const wantedPx = isLarge ? AIRCRAFT_ICON_LARGE_PX : isSmall ? SMALL_PX : USUAL_PX;
      if (wantedPx === picturePx) return;
      aircraft.picturePx = wantedPx;
      aircraft.pictureUrl = pictureOf(aircraft);
    },
    showPicture,

    /** After news of who is military. */
    recolor(): void {
      for (const aircraft of fleet.values()) {
        const color = aircraft.isDrawnFar ? look.farColorOf(aircraft.id) : look.colorOf(aircraft.id);
        if (color === aircraft.color) continue;
        aircraft.color = color;
        const { billboard } = aircraft;
        billboard.color = Color.fromAlpha(color, readSonarBaseAlpha(billboard), scratchColor);
      }
    },
  });
}

const scratchColor = new Color();
