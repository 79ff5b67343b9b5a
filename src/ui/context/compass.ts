import { Cartesian2, Cartesian3, Cartographic, Matrix4 } from '@cesium/engine';
import { bearingDeg, degrees, radians } from '../../../contract/geo.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { WindowProjector } from '../../engine/windowProjector.ts';
import type { NearContact } from '../../layers/globalContext/cohorts.ts';
import { contactLabel, formatAwarenessDistance, NO_TEXT } from '../../layers/globalContext/contextText.ts';
import { element } from '../../lib/element.ts';
import { assignChanged } from '../../lib/reconcile.ts';
import { celestialScreenAngle, getKeyholeGeometry } from '../../overlay/keyhole.ts';
import type { LabelRect } from '../../overlay/labels/labelGrid.ts';
import { Horizon } from '../../overlay/world/horizon.ts';
import { keepOverlayClear } from '../../overlay/world/worldOverlay.ts';
import { AWARENESS_PAGE_SIZE } from './cohortPages.ts';
import { arrangePlates } from './compassPlates.ts';

const CARDINALS = ['N', 'E', 'S', 'W'];
const CARDINAL_INSET_PX = 17;
const HEADING_OFFSET_PX = 39;
const LABEL_INSET_PX = 56;
const LABEL_GAP_PX = 28;
const CARDINAL_SIZE_PX = { w: 16, h: 16 };
const READOUT_SIZE_PX = { w: 76, h: 16 };
const ARROW_SIZE_PX = { w: 18, h: 18 };
/** Above the followed contact, so that its card has a place whichever way the others are. */
const CARD_ROOM_PX = { w: 260, h: 72 };
const CARD_OFFSET_PX = 69;
const BRACKET_SIZE_PX = { w: 88, h: 88 };
/** In a smaller ring, as above the sheet of a phone, texts would lie over the followed contact or push its card away. */
const MIN_RADIUS_WITH_TEXT_PX = 170;

type Point = readonly [x: number, y: number];

/** An arrow on the ring, with a label about its contact. */
interface Marker {
  readonly box: HTMLElement;
  readonly arrow: HTMLElement;
  readonly label: HTMLElement;
  angle: number;
  tip: Point;
  /** Of the label, measured when its text changes. */
  size: Pick<LabelRect, 'w' | 'h'>;
}

/** How bright the sonar's sweep leaves a point of the canvas; null while there is no sweep. */
export type SweepReader = (width: number, height: number) => ((x: number, y: number) => number) | null;

/**
 * A ring in the middle of the view, or round the contact that is followed, which turns with the camera. Its arrows point
 * towards the listed contacts.
 */
export function createCompass(viewer: GlobeViewer, readSweep?: SweepReader) {
  const { container, canvas, camera } = viewer;
  const part = (name: string, ...children: (Node | string)[]) =>
    element('div', { class: `military-awareness-${name}` }, ...children);
  const cardinals = CARDINALS.map((letter) => part(`compass-label cardinal-${letter.toLowerCase()}`, letter));
  const [ring, readout] = [part('compass-ring'), part('compass-heading')];
  const markers = Array.from({ length: AWARENESS_PAGE_SIZE }, (): Marker => {
    const [arrow, label] = [part('direction-arrow', '➜'), part('direction-label')];
    const box = part('direction-marker', arrow, label);
    return { box, arrow, label, angle: 0, tip: [0, 0], size: { w: 0, h: 0 } };
  });
  const root = element('div', { id: 'military-awareness-direction-overlay', 'aria-hidden': 'true', hidden: true });
  root.append(...cardinals, ring, readout, ...markers.map(({ box }) => box));
  container.append(root);
  const [projector, horizon] = [new WindowProjector(), new Horizon()];

  function placeInView(position: Cartesian3): Cartesian2 | null {
    horizon.setCamera(camera.positionWC);
    const place = projector.setView({ camera, canvas }).project(position, new Cartesian2());
    return place && projector.isNearCanvas(place) && horizon.isPointVisible(position) ? place : null;
  }

  /** Of the contact that the camera follows, which an open panel may keep from the middle of the view. */
  function followedPlace(): Point | null {
    const place = viewer.trackedEntity && placeInView(Matrix4.getTranslation(camera.transform, new Cartesian3()));
    // To half a pixel, so that labels round the ring don't move with every error of rounding.
    return place ? [Math.round(2 * place.x) / 2, Math.round(2 * place.y) / 2] : null;
  }

  function update(from: Cartesian3 | undefined, contacts: readonly NearContact[]): void {
    const keyhole = getKeyholeGeometry(canvas.clientWidth, canvas.clientHeight);
    root.hidden = !from || !(keyhole.radius > 0);
    // The cockpit hides it, too.
    if (!from || !root.checkVisibility()) {
      keepOverlayClear(root.id, []);
      return;
    }
    const followed = followedPlace();
    const [centerX, centerY] = followed ?? [keyhole.centerX, keyhole.centerY];
    // What pushes the contact aside takes as much of the room round it.
    const asidePx = Math.hypot(centerX - keyhole.centerX, centerY - keyhole.centerY);
    const roomPx = Math.min(keyhole.radius - 48, 0.66 * keyhole.radius, canvas.clientWidth / 2 - 16);
    const radius = Math.max(120, roomPx - asidePx);
    const hasText = !followed || radius >= MIN_RADIUS_WITH_TEXT_PX;
    const at = (angle: number, outPx: number): Point => [
      centerX + Math.cos(angle) * outPx,
      centerY + Math.sin(angle) * outPx,
    ];
    const heading = camera.heading ?? 0;

    root.classList.toggle('without-text', !hasText);
    place(ring, [centerX, centerY]);
    ring.style.width = `${2 * radius}px`;
    ring.style.setProperty('--compass-rotation', `${-Math.round(degrees(heading))}deg`);
    const readoutPlace = [centerX, centerY - radius + HEADING_OFFSET_PX] satisfies Point;
    place(readout, readoutPlace);
    assignChanged(readout, { textContent: `HDG ${threeDigits(degrees(heading))}` });

    const taken = [rectAround(readoutPlace, READOUT_SIZE_PX)];
    for (const [index, cardinal] of cardinals.entries()) {
      const cardinalPlace = at(radians(90 * index - 90) - heading, radius - CARDINAL_INSET_PX);
      place(cardinal, cardinalPlace);
      taken.push(rectAround(cardinalPlace, CARDINAL_SIZE_PX));
    }

    const sweep = readSweep?.(canvas.clientWidth, canvas.clientHeight);
    // Round another part of the globe the arrows would seem to tell what is near there.
    const shown = placeInView(from) ? contacts : [];
    const pointing = markers.filter((marker, index) => {
      const contact = shown[index];
      marker.box.hidden = !contact || Cartesian3.distance(contact.position, from) <= 1;
      if (!contact || marker.box.hidden) return false;
      aim(marker, from, contact);
      marker.tip = at(marker.angle, radius);
      place(marker.box, marker.tip);
      const brightness = sweep?.(...marker.tip) ?? 1;
      marker.arrow.style.opacity = String(brightness);
      marker.label.style.opacity = String((1 + brightness) / 2);
      taken.push(rectAround(marker.tip, ARROW_SIZE_PX));
      return true;
    });
    const followedRoom = followed
      ? [rectAround([centerX, centerY - CARD_OFFSET_PX], CARD_ROOM_PX), rectAround(followed, BRACKET_SIZE_PX)]
      : [];
    keepOverlayClear(root.id, hasText ? [...taken, ...placeLabels(pointing, [...taken, ...followedRoom])] : []);
  }

  function aim(marker: Marker, from: Cartesian3, contact: NearContact): void {
    const way = Cartesian3.subtract(contact.position, from, new Cartesian3());
    Cartesian3.normalize(way, way);
    const [toRight, up] = [Cartesian3.dot(way, camera.rightWC), Cartesian3.dot(way, camera.upWC)];
    const { angle, opacity } = celestialScreenAngle(toRight, up, marker.angle);
    marker.angle = angle;
    marker.box.style.opacity = String(opacity);
    marker.arrow.style.rotate = `${angle}rad`;
    const text = describe(from, contact);
    if (marker.label.textContent === text && marker.size.w > 0) return;
    marker.label.textContent = text;
    marker.size = { w: marker.label.offsetWidth, h: marker.label.offsetHeight };
  }

  /** Several contacts in one direction have their labels beside each other. Returns where they stand. */
  function placeLabels(pointing: readonly Marker[], taken: readonly LabelRect[]): LabelRect[] {
    const wanted = pointing.map(({ angle, size, tip: [x, y] }) => {
      // At the sides a label is pushed in by its own width, so that it never covers its arrow.
      const inX = Math.cos(angle) * (LABEL_GAP_PX + size.w / 2);
      return rectAround([x - inX, y - Math.sin(angle) * LABEL_INSET_PX], size);
    });
    const plates = arrangePlates(wanted, taken, canvas.clientHeight);
    for (const [index, { label, tip }] of pointing.entries()) {
      const plate = plates[index];
      label.style.visibility = plate ? '' : 'hidden';
      if (plate) label.style.translate = `${(plate.x - tip[0]).toFixed(1)}px ${(plate.y - tip[1]).toFixed(1)}px`;
    }
    return plates.filter((plate) => plate !== null);
  }

  return {
    update,
    destroy(): void {
      root.remove();
      keepOverlayClear(root.id, []);
    },
  };
}

function place({ style }: HTMLElement, [x, y]: Point): void {
  style.translate = `calc(${x.toFixed(1)}px - 50%) calc(${y.toFixed(1)}px - 50%)`;
}

function rectAround([x, y]: Point, { w, h }: Pick<LabelRect, 'w' | 'h'>): LabelRect {
  return { x: x - w / 2, y: y - h / 2, w, h };
}

function describe(from: Cartesian3, contact: NearContact): string {
  const [a, b] = [from, contact.position].map((position) => Cartographic.fromCartesian(position)) as [
    Cartographic,
    Cartographic,
  ];
  const isAbove = a.latitude === b.latitude && a.longitude === b.longitude;
  const bearing = bearingDeg(degrees(a.latitude), degrees(a.longitude), degrees(b.latitude), degrees(b.longitude));
  const course = typeof contact.track === 'number' ? ` · CRS ${threeDigits(contact.track)}` : '';
  return `${contactLabel(contact)} · ${formatAwarenessDistance(contact.distanceM)}\nBRG ${isAbove ? NO_TEXT : threeDigits(bearing)}${course}`;
}

function threeDigits(angleDeg: number): string {
  return `${String((Math.round(angleDeg) + 360) % 360).padStart(3, '0')}°`;
}
