import { type Cartesian2, ScreenSpaceEventHandler } from '@cesium/engine';
import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { pickAround } from '../../engine/scenePicks.ts';
import { scenePointAt } from '../styleLens.ts';
import { hitTestWorldOverlay, type OverlayHit } from '../world/worldOverlay.ts';
import { bindGuardedLeftClick, type ClickGesture } from './clickGesture.ts';
import {
  findPickOwner,
  type PickPredicate,
  registerPickOwner,
  resolvePickId,
  unregisterPickOwner,
} from './pickOwners.ts';

/**
 * One look at what lies under a click, for all layers: a card, a thing on the globe, or the bare globe. The layer whose
 * thing is on top hears of it, and no other.
 */

/** What a click or a tap means. */
interface ClickTarget {
  /** The layer, or the overlay source, that it belongs to. Null on the bare globe, and on what nobody claims. */
  readonly owner: string | null;
  /** The id by which the owner knows it. */
  readonly id: string | null;
  /** As the engine found it. */
  readonly picked: unknown;
  /** When it is a card. */
  readonly card: OverlayHit | null;
}

export interface GlobeClick extends ClickTarget {
  /** On the globe's canvas. */
  readonly position: Cartesian2;
  readonly gesture: ClickGesture;
}

export interface GlobeClickListener {
  layerId: string;
  /** Recognises the ids of the layer's things on the globe. */
  owns: PickPredicate;
  /** Overlay sources of the layer's interactive cards. */
  cardSources?: readonly string[];
  /** One of the layer's own things or cards. */
  onClick(click: GlobeClick): void;
  /** Nobody's thing, which may end the layer's selection. See `isClickGesture`. */
  onGroundClick?(click: GlobeClick): void;
  /** Another layer's thing or card. */
  onOtherClick?(click: GlobeClick): void;
}

/** Half a fingertip: icons are smaller than what a finger can aim at. */
const FINGERTIP_REACH_PX = 16;

interface Listening {
  readonly listeners: Map<string, GlobeClickListener>;
  stop(): void;
}

const listening = new Map<GlobeViewer, Listening>();

/** For a layer while it is on. The same layer's earlier listener goes. Returns a function that unsubscribes. */
export function listenForGlobeClicks(viewer: GlobeViewer, listener: GlobeClickListener): () => void {
  const { layerId, owns } = listener;
  const globe = listening.get(viewer) ?? startListening(viewer);
  globe.listeners.set(layerId, listener);
  registerPickOwner(layerId, owns);
  return () => {
    if (globe.listeners.get(layerId) !== listener) return;
    globe.listeners.delete(layerId);
    unregisterPickOwner(layerId);
    if (globe.listeners.size === 0) globe.stop();
  };
}

/** What lies on top at a point of the canvas. Within reach, the nearest thing that belongs to somebody counts. */
function findClickTarget(
  { scene }: GlobeViewer,
  position: Cartesian2,
  { reachPx = 0 }: { reachPx?: number } = {},
): ClickTarget {
  const card = hitTestWorldOverlay(position.x, position.y, { reachPx: 0 });
  if (card) return cardTarget(card);

  let trail: ClickTarget | null = null;
  for (const picked of pickAround(scene, scenePointAt(scene, position), reachPx)) {
    const id = resolvePickId(picked);
    const owner = findPickOwner(id);
    if (!owner) continue;
    const target = { owner, id, picked, card: null };
    // A trail leads to its contact, which is what was meant when both are near.
    if (owner !== 'trails') return target;
    trail ??= target;
  }
  const near = reachPx > 0 ? hitTestWorldOverlay(position.x, position.y, { reachPx }) : null;
  return near ? cardTarget(near) : (trail ?? { owner: null, id: null, picked: null, card: null });
}

function cardTarget(card: OverlayHit): ClickTarget {
  return { owner: card.sourceId, id: card.entryId, picked: null, card };
}

function startListening(viewer: GlobeViewer): Listening {
  const { canvas } = viewer.scene;
  const listeners = new Map<string, GlobeClickListener>();
  let reachPx = 0;
  const noteFinger = ({ pointerType }: PointerEvent) => {
    reachPx = pointerType === 'touch' ? FINGERTIP_REACH_PX : 0;
  };
  canvas.addEventListener('pointerdown', noteFinger, { capture: true });
  const handler = new ScreenSpaceEventHandler(canvas);
  bindGuardedLeftClick(handler, ({ position }, gesture) => {
    const target = findClickTarget(viewer, position, { reachPx });
    deliver([...listeners.values()], { ...target, position: position.clone(), gesture });
  });
  const globe = {
    listeners,
    stop() {
      canvas.removeEventListener('pointerdown', noteFinger, { capture: true });
      handler.destroy();
      listening.delete(viewer);
    },
  };
  listening.set(viewer, globe);
  return globe;
}

function deliver(listeners: readonly GlobeClickListener[], click: GlobeClick): void {
  for (const listener of listeners) {
    const { layerId, cardSources = [layerId] } = listener;
    const isOwn = click.card ? cardSources.includes(click.card.sourceId) : click.owner === layerId;
    try {
      if (isOwn) listener.onClick(click);
      else if (click.owner === null) listener.onGroundClick?.(click);
      else listener.onOtherClick?.(click);
    } catch (error) {
      console.error(`[Clicks] ${layerId} failed:`, error);
    }
  }
}

/** For layers that are handed what they need. */
export const globeClicks = Object.freeze({ listenForGlobeClicks, findClickTarget });

export type GlobeClicks = typeof globeClicks;
