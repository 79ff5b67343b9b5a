import {
  ArcType,
  Cartesian2,
  Cartesian3,
  Color,
  ColorGeometryInstanceAttribute,
  GeometryInstance,
  HeightReference,
  Material,
  MaterialAppearance,
  PerInstanceColorAppearance,
  PolygonGeometry,
  PolygonHierarchy,
  PolylineCollection,
  Primitive,
  Rectangle,
  RectangleGeometry,
} from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { raceWithAbort } from '../../lib/abort.ts';
import { element } from '../../lib/element.ts';
import { upToHorizon } from '../../overlay/annotations/annotationShapes.ts';
import type { DataPackFormat, FeatureTarget } from '../document/sceneProject.ts';
import type { PackAdapter, PackInput } from './dataPackLoader.ts';
import { checkPackFile, MAX_IMAGE_SIDE_PX, type PackPosition, readPackGeoJson } from './packFiles.ts';
import { type FeatureTargets, PackHandle } from './packHandle.ts';

const FILL = Color.CYAN.withAlpha(0.35);

/** One adapter for each format. A pack that fails half-way leaves nothing behind. */
export function createPackAdapters(viewer: GlobeViewer, targets: FeatureTargets): Record<DataPackFormat, PackAdapter> {
  const adapter =
    (show: (input: PackInput, handle: PackHandle, viewer: GlobeViewer) => unknown): PackAdapter =>
    async (input) => {
      const handle = new PackHandle(viewer, input.pack, targets);
      const dispose = () => handle.dispose();
      input.signal.addEventListener('abort', dispose);
      try {
        input.signal.throwIfAborted();
        checkPackFile(input.pack.format, input.asset);
        await show(input, handle, viewer);
        input.signal.throwIfAborted();
        handle.card();
        return handle;
      } catch (error) {
        dispose();
        throw error;
      } finally {
        input.signal.removeEventListener('abort', dispose);
      }
    };
  return { geojson: adapter(showGeoJson), image: adapter(showImage), media: adapter(showMedia) };
}

function showGeoJson({ pack, asset }: PackInput, handle: PackHandle, { camera }: GlobeViewer): void {
  let lines: PolylineCollection | undefined;
  const polygons: GeometryInstance[] = [];
  // Without the second, the ground hides the lower half of a point.
  const onGround = { heightReference: HeightReference.CLAMP_TO_GROUND, disableDepthTestDistance: upToHorizon(camera) };
  for (const { id, type, coordinates } of readPackGeoJson(asset.bytes)) {
    const target = { packId: pack.id, featureId: id };
    const name = `${pack.id} / ${id}`;
    let pickId: object = target;
    if (type === 'Point') {
      const look = { pixelSize: 12, color: Color.CYAN, outlineColor: Color.BLACK, outlineWidth: 2 };
      const point = hasHeight(coordinates) ? look : { ...look, ...onGround };
      pickId = handle.add({ name, position: toCartesian(coordinates), point });
    } else if (type === 'LineString' && !coordinates.some(hasHeight)) {
      const positions = coordinates.map(toCartesian);
      pickId = handle.add({ name, polyline: { positions, width: 4, material: Color.CYAN, clampToGround: true } });
    } else if (type === 'Polygon' && !coordinates.flat().some(hasHeight)) {
      pickId = handle.add({ name, polygon: { hierarchy: hierarchyOf(coordinates), material: FILL } });
    } else if (type === 'LineString') {
      lines ??= handle.primitive(new PolylineCollection());
      const material = Material.fromType(Material.ColorType, { color: Color.CYAN });
      lines.add({ id: target, positions: coordinates.map(toCartesian), width: 4, material });
    } else {
      polygons.push(polygonInstance(target, coordinates));
    }
    handle.feature(target, pickId);
  }
  if (polygons.length === 0) return;
  const appearance = new PerInstanceColorAppearance({ translucent: true, flat: true, closed: false });
  handle.primitive(new Primitive({ geometryInstances: polygons, appearance, asynchronous: false }));
}

function polygonInstance(id: FeatureTarget, rings: PackPosition[][]): GeometryInstance {
  const geometry = new PolygonGeometry({
    polygonHierarchy: hierarchyOf(rings),
    perPositionHeight: true,
    arcType: ArcType.GEODESIC,
    vertexFormat: PerInstanceColorAppearance.FLAT_VERTEX_FORMAT,
  });
  const color = ColorGeometryInstanceAttribute.fromColor(FILL);
  return new GeometryInstance({ id, geometry, attributes: { color } });
}

function hierarchyOf(rings: PackPosition[][]): PolygonHierarchy {
  const [outline, ...holes] = rings.map((ring) => ring.map(toCartesian));
  return new PolygonHierarchy(
    outline,
    holes.map((hole) => new PolygonHierarchy(hole)),
  );
}

async function showImage({ pack, asset, signal }: PackInput, handle: PackHandle): Promise<void> {
  const image = element('img', { src: handle.url(asset) });
  await raceWithAbort(image.decode(), signal).catch((error) => {
    image.removeAttribute('src');
    throw error;
  });
  if (image.naturalWidth * image.naturalHeight > MAX_IMAGE_SIDE_PX ** 2)
    throw new Error('Image dimensions exceed limit');

  const geometry = new RectangleGeometry({
    rectangle: Rectangle.fromDegrees(...pack.placement.bounds!),
    height: pack.placement.height,
    vertexFormat: MaterialAppearance.MaterialSupport.TEXTURED.vertexFormat,
  });
  const material = Material.fromType(Material.ImageType, { image });
  const appearance = new MaterialAppearance({ material, flat: true, faceForward: true, translucent: true });
  const geometryInstances = new GeometryInstance({ id: { packId: pack.id }, geometry });
  handle.primitive(new Primitive({ geometryInstances, appearance }), material);
}

function showMedia({ pack, asset, anchors }: PackInput, handle: PackHandle): void {
  const anchor = anchors.find(({ id }) => id === pack.placement.anchorId);
  if (!anchor) throw new Error('Missing media anchor');
  handle.add({
    name: pack.id,
    position: toCartesian([anchor.lon, anchor.lat, anchor.alt]),
    point: { pixelSize: 16, color: Color.YELLOW },
    label: { text: pack.id, font: '14px sans-serif', pixelOffset: new Cartesian2(0, -24) },
  });
  const tag = asset.mimeType.startsWith('video/') ? 'video' : 'audio';
  handle.card().append(element(tag, { controls: true, preload: 'none', src: handle.url(asset) }));
}

function hasHeight([, , height]: PackPosition): boolean {
  return height !== undefined;
}

function toCartesian([lon, lat, height]: PackPosition): Cartesian3 {
  return Cartesian3.fromDegrees(lon, lat, height);
}
