import { Cartesian2, type Cartesian3 } from '@cesium/engine';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { cameraHorizonOccluder } from '../../../overlay/sprites/spritePass.ts';
import { tacticalCard } from '../../../overlay/world/tacticalCard.ts';
import type { WorldOverlayEntry } from '../../../overlay/worldOverlayEntry.ts';
import { type FireDetection, fireKey } from './fireDetections.ts';
import type { FireMark } from './fireDrawing.ts';
import { FIRMS_ACCENTS, frpPixelSize } from './fireLook.ts';
import { cellText, fireText, selectedFireText } from './fireTexts.ts';

export const FIRMS_CARD_LIMIT = 18;
const FIRMS_CARD_MARGIN_PX = 16;
const FIRMS_CARD_SEPARATION_PX = 150;
const CELL_MARKER_PX = 10;

/** The first marks that are on the screen and well apart from each other, and from the selected one. */
export function chooseCardMarks(
  { scene, camera, canvas }: GlobeViewer,
  marks: readonly FireMark[],
  selected: FireMark | null,
): FireMark[] {
  const horizon = cameraHorizonOccluder(camera);
  const project = (position: Cartesian3) =>
    (horizon.isPointVisible(position) && scene.cartesianToCanvasCoordinates(position)) || [];
  const isWithin = (value: number, size: number) =>
    value >= -FIRMS_CARD_MARGIN_PX && value <= size + FIRMS_CARD_MARGIN_PX;
  const taken = selected ? [project(selected.position)].flat() : [];
  const chosen: FireMark[] = [];
  for (const mark of marks) {
    const point = project(mark.position);
    if (Array.isArray(point) || !isWithin(point.x, canvas.clientWidth) || !isWithin(point.y, canvas.clientHeight))
      continue;
    if (taken.some((other) => Cartesian2.distance(other, point) < FIRMS_CARD_SEPARATION_PX)) continue;
    taken.push(point);
    if (chosen.push(mark) === FIRMS_CARD_LIMIT) break;
  }
  return chosen;
}

export interface FireCardOptions {
  selected: boolean;
  labelDistance: number;
  nowMs: number;
  onActivate(fire: FireDetection): void;
}

export function buildFireCard(
  mark: FireMark,
  { selected, labelDistance, nowMs, onActivate }: FireCardOptions,
): WorldOverlayEntry {
  const common = {
    position: mark.position,
    accent: FIRMS_ACCENTS[mark.stop],
    maxDistance: selected ? Number.POSITIVE_INFINITY : labelDistance,
    distanceFadeStartRatio: 0.7,
  };
  if ('cell' in mark) {
    const { cell } = mark;
    return {
      ...common,
      ...tacticalCard(CELL_MARKER_PX, false),
      ...cellText(cell, nowMs),
      id: `cell:${cell.latCell}:${cell.lonCell}`,
      priority: cell.maxFrp,
      // It has nothing to open, and keeps the click from the ground, which would end the selection.
      interactive: true,
    };
  }
  const { fire } = mark;
  const text = (selected ? selectedFireText : fireText)(fire, nowMs);
  return {
    ...common,
    ...tacticalCard(frpPixelSize(fire.frp), selected),
    ...text,
    id: `${selected ? 'selected-fire' : 'fire'}:${fireKey(fire)}`,
    priority: selected ? Number.MAX_SAFE_INTEGER : fire.frp,
    interactive: true,
    accessibilityLabel: `Focus fire detection ${[text.title, ...text.details].join(', ')}`,
    activate: () => onActivate(fire),
  };
}
