import {
  BillboardCollection,
  Cartesian2,
  Cartesian3,
  Color,
  Ellipsoid,
  NearFarScalar,
  PointPrimitiveCollection,
  PrimitiveCollection,
} from '@cesium/engine';
import type { RadioStation } from '../../../contract/radio.ts';
import type { LayerServices } from '../../data/layerServices.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { WindowProjector } from '../../engine/windowProjector.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { cameraHorizonOccluder, cameraPoseSignature } from '../../overlay/sprites/spritePass.ts';
import type { WorldOverlayEntry } from '../../overlay/worldOverlayEntry.ts';
import { RADIO_GLOBAL_VIEW_HEIGHT_M } from './radioCamera.ts';
import {
  radioCategoryColor,
  radioClusterBadgeText,
  radioClusterCategoryId,
  radioStationCategoryId,
} from './radioCategories.ts';
import { type Cluster, createClusterer, type OnScreen } from './radioClusters.ts';
import { radioGlobeLabel } from './radioLabel.ts';

const RADIO_OVERLAY_SOURCE = 'radio';
const RADIO_ENTITY_PREFIX = 'radio:';
const RADIO_MAX_DISTANCE_M = 50_000_000;
const SCAN_INTERVAL_MS = 250;
const MAX_LABELS = 64;
const ON_TOP = { disableDepthTestDistance: Number.POSITIVE_INFINITY };
const LABEL = {
  verticalOnly: true,
  placement: 'above',
  maxDistance: RADIO_MAX_DISTANCE_M,
  collisionGroup: 'ambient-label',
} as const;
const STATION_LOOK = {
  ...ON_TOP,
  pixelSize: 13,
  outlineColor: Color.fromCssColorString('#071b25'),
  outlineWidth: 1,
  scaleByDistance: new NearFarScalar(100_000, 1.15, 12_000_000, 1),
};

export type RadioMarkerServices = Pick<LayerServices, 'surface' | 'overlay' | 'render' | 'clicks'>;

export interface RadioPicture {
  readonly stations: readonly RadioStation[];
  readonly filter: string;
  /** The selected station, or the one under the tuner's needle. */
  readonly presented: RadioStation | null;
}

interface Seen extends OnScreen {
  readonly station: RadioStation;
  readonly position: Cartesian3;
}

/** The stations on this side of the Earth, as points and clusters with their labels. */
export function createRadioMarkers(
  viewer: GlobeViewer,
  services: RadioMarkerServices,
  onClick: (stationId: string) => void,
) {
  const { surface, overlay, render, clicks } = services;
  const { scene, camera, canvas } = viewer;
  const lifetime = new Lifetime();
  const root = scene.primitives.add(new PrimitiveCollection()) as PrimitiveCollection;
  const points = root.add(new PointPrimitiveCollection()) as PointPrimitiveCollection;
  const brackets = root.add(new BillboardCollection()) as BillboardCollection;
  const projector = new WindowProjector();
  const cluster = createClusterer<Seen>();
  let picture: RadioPicture = { stations: [], filter: 'all', presented: null };
  let positions: Cartesian3[] = [];
  let seenFrom = '';
  let used = 0;

  function markerPosition({ lat, lon }: RadioStation, liftM = 2.5): Cartesian3 {
    return Cartesian3.fromDegrees(lon, lat, (surface.groundFloor.cachedGroundFloor(lat, lon) ?? 0) + liftM);
  }

  /** The engine's points are used again from scan to scan. */
  function drawPoint(station: RadioStation, position: Cartesian3, css: string, alpha: number, look: object = {}): void {
    const point = used < points.length ? points.get(used) : points.add();
    used += 1;
    Object.assign(point, STATION_LOOK, look, {
      id: RADIO_ENTITY_PREFIX + station.id,
      position,
      show: true,
      color: Color.fromCssColorString(css).withAlpha(alpha),
    });
  }

  /** Also those just beyond the edge of the screen, so that clusters there stay what they are while the globe turns. */
  function stationsInSight(): Seen[] {
    const horizon = cameraHorizonOccluder(camera);
    const [width, height, at] = [canvas.clientWidth, canvas.clientHeight, new Cartesian2()];
    projector.setView(viewer);
    return picture.stations.flatMap((station, index) => {
      const position = positions[index]!;
      if (station.id === picture.presented?.id || !horizon.isPointVisible(position) || !projector.project(position, at))
        return [];
      return Math.abs(at.x - width / 2) < width && Math.abs(at.y - height / 2) < height
        ? [{ id: station.id, x: at.x, y: at.y, station, position }]
        : [];
    });
  }

  function drawCluster({ id, members }: Cluster<Seen>): WorldOverlayEntry {
    const count = members.length;
    const categoryId = radioClusterCategoryId(
      members.map(({ station }) => station),
      picture.filter,
    );
    const accent = radioCategoryColor(categoryId);
    const sum = members.reduce((total, { position }) => Cartesian3.add(total, position, total), new Cartesian3());
    const position = Ellipsoid.WGS84.scaleToGeocentricSurface(sum);
    const middle = members.reduce((a, b) =>
      Cartesian3.distance(b.position, position) < Cartesian3.distance(a.position, position) ? b : a,
    );
    drawPoint(middle.station, position, accent, 0.9, {
      pixelSize: Math.min(26, 12 + 1.6 * Math.log2(count)),
      outlineWidth: 2,
    });
    return {
      ...LABEL,
      id: `cluster:${id}`,
      position,
      title: radioClusterBadgeText(categoryId, count),
      accent,
      priority: count,
      anchorRadiusPx: Math.min(13, 6 + 0.8 * Math.log2(count)),
      minAnchorGapPx: 4,
      gapPx: 6,
      stateless: true,
      edgeFade: 'none',
      distanceScale: { near: 100_000, nearValue: 1.08, far: RADIO_MAX_DISTANCE_M, farValue: 0.92 },
    };
  }

  function drawSingles(singles: Seen[], room: number): WorldOverlayEntry[] {
    for (const { station, position } of singles) drawPoint(station, position, colorOf(station), 0.86);
    const { height } = camera.positionCartographic;
    const limit = Math.min(room, height >= RADIO_GLOBAL_VIEW_HEIGHT_M ? 16 : height >= 250_000 ? 32 : 48);
    const distanceOf = ({ position }: Seen) => Cartesian3.distanceSquared(position, camera.positionWC);
    return singles
      .sort((a, b) => distanceOf(a) - distanceOf(b))
      .slice(0, limit)
      .map(({ station, position }, rank, { length }) => ({
        ...LABEL,
        id: `station:${station.id}`,
        position,
        title: radioGlobeLabel(station),
        accent: colorOf(station),
        priority: 2 - rank / (length + 1),
        anchorRadiusPx: 9,
        minAnchorGapPx: 4,
        gapPx: 5,
        stateless: true,
        distanceScale: { near: 100_000, nearValue: 1, far: RADIO_MAX_DISTANCE_M, farValue: 0.86 },
      }));
  }

  function drawPresented(station: RadioStation | null): WorldOverlayEntry[] {
    brackets.removeAll();
    if (!station) return [];
    const [position, accent] = [markerPosition(station, 5), colorOf(station)];
    if (cameraHorizonOccluder(camera).isPointVisible(position)) {
      // Not quite opaque: the engine would draw it before the others, and so under them.
      drawPoint(station, position, accent, 0.99, { pixelSize: 14, outlineWidth: 2 });
      const scaleByDistance = new NearFarScalar(100_000, 1, 12_000_000, 0.72);
      const bracket = brackets.add({ ...ON_TOP, id: RADIO_ENTITY_PREFIX + station.id, position, scaleByDistance });
      bracket.setImage(`radio-brackets-${accent}`, radioSelectionBrackets(accent));
    }
    const selected = {
      variant: 'selected',
      selected: true,
      priority: Number.MAX_SAFE_INTEGER,
      anchorRadiusPx: 20,
      minAnchorGapPx: 8,
      gapPx: 8,
    } as const;
    return [{ ...LABEL, ...selected, id: `selected:${station.id}`, position, title: radioGlobeLabel(station), accent }];
  }

  function scan(): void {
    const view = `${cameraPoseSignature(camera)}:${canvas.clientWidth}:${canvas.clientHeight}`;
    if (view === seenFrom) return;
    seenFrom = view;
    used = 0;
    const { clusters, singles } = cluster(stationsInSight());
    const badges = clusters.map(drawCluster).slice(0, MAX_LABELS);
    const entries = [
      ...badges,
      ...drawSingles(singles, MAX_LABELS - badges.length),
      ...drawPresented(picture.presented),
    ];
    for (let index = used; index < points.length; index++) points.get(index).show = false;
    overlay.setEntries(RADIO_OVERLAY_SOURCE, entries, {
      cohortLimit: MAX_LABELS,
      collisionCapacity: 96,
      moving: false,
    });
    render.governorRequestRender('radio-horizon');
  }

  function redraw(): void {
    seenFrom = '';
    scan();
  }

  lifetime.add(() => {
    scene.primitives.remove(root);
    overlay.clearSource(RADIO_OVERLAY_SOURCE);
    render.governorRequestRender('radio-horizon');
  });
  lifetime.interval(scan, SCAN_INTERVAL_MS);
  lifetime.add(
    clicks.listenForGlobeClicks(viewer, {
      layerId: 'radio',
      owns: (id) => id.startsWith(RADIO_ENTITY_PREFIX),
      onClick: ({ id }) => onClick(id!.slice(RADIO_ENTITY_PREFIX.length)),
    }),
  );

  let warming: number | null = null;
  return {
    show(next: RadioPicture): void {
      const { stations, presented } = picture;
      if (next.stations === stations && next.presented === presented) return;
      picture = next;
      if (next.stations !== stations) positions = next.stations.map((station) => markerPosition(station));
      redraw();
      // A station that stays marked is put on its ground, once that is known.
      lifetime.cancelTimeout(warming);
      const place = next.presented;
      if (place)
        warming = lifetime.timeout(
          () =>
            surface.anchors.warmFireAnchorFloors([place]).then(
              (isNew) => isNew && !lifetime.destroyed && redraw(),
              () => {},
            ),
          400,
        );
    },
    destroy: () => lifetime.destroy(),
  };
}

function colorOf(station: RadioStation): string {
  return radioCategoryColor(radioStationCategoryId(station));
}

function radioSelectionBrackets(strokeStyle: string): HTMLCanvasElement {
  const canvas = Object.assign(document.createElement('canvas'), { width: 40, height: 40 });
  const pen = Object.assign(canvas.getContext('2d')!, { strokeStyle, lineWidth: 2, lineCap: 'square' });
  pen.stroke(new Path2D('M2 13V2h11M27 2h11v11M38 27v11H27M13 38H2V27'));
  return canvas;
}
