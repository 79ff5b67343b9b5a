import { Cartesian3, Cartographic } from '@cesium/engine';
import { bearingDeg, degrees, radians } from '../../../contract/geo.ts';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { NearContact } from '../../layers/globalContext/cohorts.ts';
import { contactLabel, formatAwarenessDistance, NO_TEXT } from '../../layers/globalContext/contextText.ts';
import { element } from '../../lib/element.ts';
import { assignChanged } from '../../lib/reconcile.ts';
import { celestialScreenAngle, getKeyholeGeometry } from '../../overlay/keyhole.ts';
import { AWARENESS_PAGE_SIZE } from './cohortPages.ts';

const CARDINALS = ['N', 'E', 'S', 'W'];
const CARDINAL_INSET_PX = 17;
const HEADING_OFFSET_PX = 39;
const LABEL_INSET_PX = 56;
const LABEL_GAP_PX = 28;

/** How bright the sonar's sweep leaves a point of the canvas; null while there is no sweep. */
export type SweepReader = (width: number, height: number) => ((x: number, y: number) => number) | null;

/** A ring in the middle of the view that turns with the camera, with arrows towards the listed contacts. */
export function createCompass({ container, canvas, camera }: GlobeViewer, readSweep?: SweepReader) {
  const part = (name: string, ...children: (Node | string)[]) =>
    element('div', { class: `military-awareness-${name}` }, ...children);
  const cardinals = CARDINALS.map((letter) => part(`compass-label cardinal-${letter.toLowerCase()}`, letter));
  const [ring, readout] = [part('compass-ring'), part('compass-heading')];
  const markers = Array.from({ length: AWARENESS_PAGE_SIZE }, () => {
    const [arrow, label] = [part('direction-arrow', '➜'), part('direction-label')];
    return { box: part('direction-marker', arrow, label), arrow, label, angle: 0 };
  });
  const root = element('div', { id: 'military-awareness-direction-overlay', 'aria-hidden': 'true', hidden: true });
  root.append(...cardinals, ring, readout, ...markers.map(({ box }) => box));
  container.append(root);

  function update(from: Cartesian3 | undefined, contacts: readonly NearContact[]): void {
    const { centerX, centerY, radius: keyholePx } = getKeyholeGeometry(canvas.clientWidth, canvas.clientHeight);
    root.hidden = !from || !(keyholePx > 0);
    if (!from || root.hidden) return;
    const radius = Math.max(120, Math.min(keyholePx - 48, 0.66 * keyholePx, canvas.clientWidth / 2 - 16));
    const at = (angle: number, outPx: number) =>
      [centerX + Math.cos(angle) * outPx, centerY + Math.sin(angle) * outPx] as const;
    const heading = camera.heading ?? 0;

    place(ring, [centerX, centerY]);
    ring.style.width = `${2 * radius}px`;
    ring.style.setProperty('--compass-rotation', `${-Math.round(degrees(heading))}deg`);
    place(readout, [centerX, centerY - radius + HEADING_OFFSET_PX]);
    assignChanged(readout, { textContent: `HDG ${threeDigits(degrees(heading))}` });
    for (const [index, cardinal] of cardinals.entries())
      place(cardinal, at(radians(90 * index - 90) - heading, radius - CARDINAL_INSET_PX));

    const sweep = readSweep?.(canvas.clientWidth, canvas.clientHeight);
    for (const [index, marker] of markers.entries()) {
      const contact = contacts[index];
      marker.box.hidden = !contact || Cartesian3.distance(contact.position, from) <= 1;
      if (!contact || marker.box.hidden) continue;
      const way = Cartesian3.subtract(contact.position, from, new Cartesian3());
      Cartesian3.normalize(way, way);
      const { angle, opacity } = celestialScreenAngle(
        Cartesian3.dot(way, camera.rightWC),
        Cartesian3.dot(way, camera.upWC),
        marker.angle,
      );
      const brightness = sweep?.(...at(angle, radius)) ?? 1;
      marker.angle = angle;
      place(marker.box, at(angle, radius));
      marker.box.style.opacity = String(opacity);
      Object.assign(marker.arrow.style, { rotate: `${angle}rad`, opacity: brightness });
      marker.label.style.opacity = String((1 + brightness) / 2);
      // At the sides a label is pushed in by its own width, so that it never covers its arrow.
      marker.label.style.translate = `calc(${-Math.cos(angle) * LABEL_GAP_PX}px - ${50 + 50 * Math.cos(angle)}%) calc(${-Math.sin(angle) * LABEL_INSET_PX}px - 50%)`;
      assignChanged(marker.label, { textContent: describe(from, contact) });
    }
  }

  return { update, destroy: () => root.remove() };
}

function place({ style }: HTMLElement, [x, y]: readonly [number, number]): void {
  style.translate = `calc(${x.toFixed(1)}px - 50%) calc(${y.toFixed(1)}px - 50%)`;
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
