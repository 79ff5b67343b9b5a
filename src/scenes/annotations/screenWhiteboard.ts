import { Cartesian3, Cartographic } from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { listenToScene } from '../../engine/sceneEvents.ts';
import { WindowProjector } from '../../engine/windowProjector.ts';
import { clamp } from '../../lib/clamp.ts';
import { element, svg } from '../../lib/element.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { ANNOTATION_COLORS } from '../../overlay/annotations/annotationStyle.ts';
import { onGroundArrival } from '../../overlay/annotations/groundArrival.ts';
import type { LabelRect } from '../../overlay/labels/labelGrid.ts';
import { StyleLens } from '../../overlay/styleLens.ts';
import { Horizon } from '../../overlay/world/horizon.ts';
import { keepOverlayClear } from '../../overlay/world/worldOverlay.ts';
import { sampleGroundHeight } from '../../places/view/screenPicks.ts';
import { isGroundHeight } from './markGeometry.ts';
import { trackedExclusionBox } from './trackedExclusion.ts';
import { type MarkView, WhiteboardMark } from './whiteboardMark.ts';
import { type GroundPoint, SKETCH_FILTER_ID } from './whiteboardOutline.ts';

const CALLOUTS_OWNER = 'whiteboard';
const LEAVE_MS = 360;
const DRAW_ON_MS = 1_000;
const CALLOUT_GAP = { x: 6, y: 5 } as const;
/** A faded mark comes back only when it is well clear, or it would flicker at the edge. */
const FADED_MARGIN_PX = 18;
/** Terrain is looked up; 3D tiles take a render pass for every point. */
const MEASUREMENTS_PER_FRAME = { terrain: 16, tiles: 1 } as const;

/** A transparent SVG over the globe, whose marks are projected again after every frame. */
export function createScreenWhiteboard(viewer: GlobeViewer, { exclusionBox = trackedExclusionBox } = {}) {
  const { scene, camera, canvas } = viewer;
  const lifetime = new Lifetime();
  const board = svg('svg', { class: 'zlm-screen-whiteboard-svg' }, definitions());
  const layer = document.body.appendChild(element('div', { class: 'zlm-screen-whiteboard' }, board));
  const marks = new Map<string, WhiteboardMark>();
  const projector = new WindowProjector();
  const lens = new StyleLens();
  const horizon = new Horizon();
  const withCallouts: WhiteboardMark[] = [];
  let groundArrivals = 0;
  let measurementsLeft = 0;
  let width = 0;
  let height = 0;

  lifetime.add(() => layer.remove());
  lifetime.add(() => keepOverlayClear(CALLOUTS_OWNER, []));
  lifetime.add(onGroundArrival(scene, () => groundArrivals++));
  lifetime.add(listenToScene(scene.postRender, 'Whiteboard', reproject));

  /** Adds a mark, or draws it anew in place. */
  function show(view: MarkView): void {
    const mark = new WhiteboardMark(view);
    const { group } = mark;
    const former = marks.get(view.record.id);
    marks.set(view.record.id, mark);
    if (former) former.group.replaceWith(group);
    else board.append(group);
    if (former) group.classList.add('zlm-in');
    else lifetime.frame(() => group.classList.add('zlm-in'));
    const drawnOn = group.querySelector('.zlm-draw');
    if (drawnOn) lifetime.timeout(() => drawnOn.classList.remove('zlm-draw'), DRAW_ON_MS);
  }

  function remove(id: string): void {
    const group = marks.get(id)?.group;
    if (!group) return;
    marks.delete(id);
    if (marks.size === 0) keepOverlayClear(CALLOUTS_OWNER, []);
    group.classList.remove('zlm-in');
    group.classList.add('zlm-out');
    lifetime.timeout(() => group.remove(), LEAVE_MS);
  }

  function reproject(): void {
    if (marks.size === 0) return;
    projector.setView(viewer);
    lens.read(scene);
    horizon.setCamera(camera.positionWC);
    width = canvas.clientWidth;
    height = canvas.clientHeight;
    measurementsLeft = MEASUREMENTS_PER_FRAME[scene.globe.show ? 'terrain' : 'tiles'];
    const scale = 1 - 0.68 * clamp((camera.positionCartographic.height - 800) / 5_200, 0, 1);
    const exclusion = exclusionBox(viewer, projector);

    withCallouts.length = 0;
    for (const mark of marks.values()) {
      mark.setShown(mark.project(project));
      if (!mark.isShown) continue;
      mark.place(scale);
      if (mark.callout.w > 0) withCallouts.push(mark);
    }
    separateCallouts(withCallouts);
    for (const mark of marks.values()) {
      if (!mark.isShown) continue;
      fadeAround(mark, exclusion);
      mark.commit();
    }
    // The names on the globe lie below the marks.
    keepOverlayClear(
      CALLOUTS_OWNER,
      withCallouts.filter(({ fade }) => fade > 0.5).map(({ callout }) => callout),
    );
  }

  /** False when the point can't be seen, or lies far outside the window. */
  function project(point: GroundPoint): boolean {
    if (!horizon.isPointVisible(point.position)) return false;
    if (point.measuredAt !== groundArrivals && measurementsLeft-- > 0) measure(point);
    const at = projector.project(point.position, point.screen);
    if (at) lens.moveToSeen(at, width, height);
    return at !== null && at.x >= -width && at.x <= 2 * width && at.y >= -height && at.y <= 2 * height;
  }

  /** Again each time that finer ground has arrived: from afar it is off by hundreds of metres. */
  function measure(point: GroundPoint): void {
    const { lon, lat } = point.place;
    const heightM = scene.globe.show
      ? scene.globe.getHeight(Cartographic.fromDegrees(lon, lat))
      : sampleGroundHeight(viewer, lon, lat) || undefined;
    point.measuredAt = groundArrivals;
    if (isGroundHeight(heightM)) Cartesian3.fromDegrees(lon, lat, heightM, undefined, point.position);
  }

  return { show, remove, sync: reproject, destroy: () => lifetime.destroy() };
}

/** From the top down, a callout that covers an earlier one moves below it. */
function separateCallouts(marks: WhiteboardMark[]): void {
  marks.sort(byCalloutTop);
  for (let index = 1; index < marks.length; index++) {
    const mark = marks[index]!;
    const box = mark.callout;
    for (let earlier = 0; earlier < index; earlier++) {
      const other = marks[earlier]!.callout;
      if (box.y >= other.y + other.h || box.y + box.h <= other.y) continue;
      if (box.x < other.x + other.w + CALLOUT_GAP.x && box.x + box.w + CALLOUT_GAP.x > other.x)
        mark.pushCalloutTo(other.y + other.h + CALLOUT_GAP.y);
    }
  }
}

function byCalloutTop(a: WhiteboardMark, b: WhiteboardMark): number {
  return a.callout.y - b.callout.y;
}

function fadeAround(mark: WhiteboardMark, exclusion: LabelRect | null): void {
  const target = exclusion && mark.meets(exclusion, mark.fade < 0.5 ? FADED_MARGIN_PX : 0) ? 0 : 1;
  mark.fade += (target - mark.fade) * 0.22;
  if (Math.abs(target - mark.fade) < 0.02) mark.fade = target;
}

/** The wobble of a sketch, and an arrowhead for each colour. */
function definitions(): SVGDefsElement {
  const sketch = svg(
    'filter',
    { id: SKETCH_FILTER_ID, x: '-20%', y: '-20%', width: '140%', height: '140%' },
    svg('feTurbulence', { type: 'fractalNoise', baseFrequency: 0.014, numOctaves: 2, seed: 7 }),
    svg('feDisplacementMap', { in: 'SourceGraphic', scale: 2.2, xChannelSelector: 'R', yChannelSelector: 'G' }),
  );
  const head = {
    viewBox: '0 0 10 10',
    refX: 8,
    refY: 5,
    markerWidth: 7,
    markerHeight: 7,
    orient: 'auto-start-reverse',
  };
  const heads = Object.entries(ANNOTATION_COLORS).map(([key, fill]) =>
    svg('marker', { id: `zlm-arrow-${key}`, ...head }, svg('path', { d: 'M0 0L10 5L0 10z', fill })),
  );
  return svg('defs', {}, sketch, ...heads);
}
