import { type Cartesian3, Color, type PointPrimitive, PointPrimitiveCollection } from '@cesium/engine';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { listenToScene } from '../../../engine/sceneEvents.ts';
import { cameraHorizonOccluder, cameraPoseSignature } from '../../../overlay/sprites/spritePass.ts';
import { siteOverlayCard } from '../siteCard.ts';
import { colorFor, detailsOf, INSTALLATIONS_LAYER_ID, type InstallationRecord } from './installationRecord.ts';
import { NAMED_SITES_CAP } from './namesPack.ts';

const NAMED_MARKER_CAPACITY = 24;

export type NamedMarkers = ReturnType<typeof createNamedMarkers>;

/** A point and a card for each of the largest named sites, and for the selected one. */
export function createNamedMarkers(
  { scene, camera, canvas }: GlobeViewer,
  overlay: LayerServices['overlay'],
  positionOf: (record: InstallationRecord) => Cartesian3,
) {
  const collection = scene.primitives.add(new PointPrimitiveCollection()) as PointPrimitiveCollection;
  const points = new Map<string, PointPrimitive>();
  let pointsOnScreen = 0;
  let seenFrom = '';

  function refresh(): void {
    const view = `${cameraPoseSignature(camera)}:${canvas.clientWidth}:${canvas.clientHeight}`;
    if (view === seenFrom) return;
    seenFrom = view;
    const horizon = cameraHorizonOccluder(camera);
    pointsOnScreen = 0;
    for (const point of points.values()) {
      point.show = horizon.isPointVisible(point.position);
      const at = point.show ? scene.cartesianToCanvasCoordinates(point.position) : undefined;
      if (at && at.x >= 0 && at.x < canvas.clientWidth && at.y >= 0 && at.y < canvas.clientHeight) pointsOnScreen += 1;
    }
  }
  const stopListening = listenToScene(scene.preRender, 'installation-names', refresh);

  return {
    sync(records: readonly InstallationRecord[], selected: InstallationRecord | undefined): void {
      const marked = records
        .filter((record) => record.namedArea || record === selected)
        .sort((a, b) => Number(b === selected) - Number(a === selected) || (b.areaM2 ?? 0) - (a.areaM2 ?? 0))
        .slice(0, NAMED_SITES_CAP);
      collection.removeAll();
      points.clear();
      for (const record of marked) {
        const look =
          record === selected
            ? { color: Color.WHITE, pixelSize: 13 }
            : { color: Color.fromCssColorString(colorFor(record)), pixelSize: 7 };
        const outline = {
          outlineColor: Color.BLACK,
          outlineWidth: 1,
          disableDepthTestDistance: Number.POSITIVE_INFINITY,
        };
        if (record.namedArea)
          points.set(record.id, collection.add({ id: record.id, position: positionOf(record), ...look, ...outline }));
      }
      const cards = marked.map((record) => {
        const { id, name: title, areaM2: priority } = record;
        const card = siteOverlayCard({ id, position: positionOf(record), title, accent: colorFor(record), priority });
        return record === selected
          ? { ...card, variant: 'selected' as const, selected: true, details: detailsOf(record) }
          : card;
      });
      overlay.setEntries(INSTALLATIONS_LAYER_ID, cards, {
        cohortLimit: NAMED_SITES_CAP,
        collisionCapacity: NAMED_MARKER_CAPACITY,
        maxVisible: NAMED_MARKER_CAPACITY - (selected ? 1 : 0),
        moving: false,
      });
      seenFrom = '';
      refresh();
    },
    visit(visitor: (installationId: string, point: PointPrimitive) => void): void {
      for (const [id, point] of points) visitor(id, point);
    },
    stats: () => ({ namedMarkers: points.size, pointsOnScreen, labelCap: NAMED_MARKER_CAPACITY }),
    destroy(): void {
      stopListening();
      scene.primitives.remove(collection);
      overlay.clearSource(INSTALLATIONS_LAYER_ID);
    },
  };
}
