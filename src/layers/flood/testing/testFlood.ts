import type { Cartesian3 } from '@cesium/engine';
import * as v from 'valibot';
import { vi } from 'vitest';
import { FloodEventPack, type FloodMedia } from '../../../../contract/floodEvent.ts';
import packText from '../../../../public/events/bhote-koshi-2026/event.json?raw';
import { navigation } from '../../../app/navigation.ts';
import type { LayerServices } from '../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import type { WorldOverlayEntry } from '../../../overlay/worldOverlayEntry.ts';
import { createBhoteKoshiEventLayer } from '../event/floodEventLayer.ts';
import type { StoryViews } from '../event/floodStory.ts';
import { type BoundaryResolver, createBhoteKoshiLocatorLayer } from '../locator/locatorLayer.ts';
import type { ClipPhase } from '../media/youTubeClip.ts';
import type { PanelCommands } from '../panel/eventPanel.ts';
import type { PanelModel } from '../panel/panelModel.ts';
import '../event/floodStory.ts'; // loaded before the clock is stopped

export const TEST_VIDEO = 'https://www.youtube.com/watch?v=test-video1';

/** The shipped pack, with these media added to every observation. */
export function testPack(media: FloodMedia = {}): FloodEventPack {
  const pack = v.parse(FloodEventPack, JSON.parse(packText));
  for (const observation of pack.evidenceSpine) Object.assign(observation.media, media);
  return pack;
}

/** Stops the clock, and makes frames of it. */
export function useFrameClock(): void {
  vi.useFakeTimers();
  vi.stubGlobal('requestAnimationFrame', (callback: () => void) => setTimeout(callback, 50));
  vi.stubGlobal('cancelAnimationFrame', (id: number) => clearTimeout(id));
}

export const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000);

/** Both flood layers over a globe and a page that only note what they are told. */
export function createTestFlood(eventLoader: () => Promise<FloodEventPack>, boundaryResolver?: BoundaryResolver) {
  const seen = {
    holds: new Set<string>(),
    entries: new Map<string, readonly WorldOverlayEntry[]>(),
    locatorLines: new Map<string, number>(),
    line: null as { points: number; fraction: number; front: boolean } | null,
    imagery: null as { visible: boolean; split: number } | null,
    panel: null as PanelModel['controls'] | null,
    commands: {} as PanelCommands,
    player: null as { id: string; autoplay?: boolean } | null,
    clipPhase: 'playing' as ClipPhase,
  };
  const note = (values: Partial<typeof seen>) => Boolean(Object.assign(seen, values));
  const views: StoryViews = {
    createCorridorView: async () => ({
      draw: (points, fraction, front) => note({ line: { points: points.length, fraction, front } }),
      destroy: () => note({ line: null }),
    }),
    createImagerySplit: async () => ({
      show: (visible, split) => note({ imagery: { visible, split } }),
      destroy: () => note({ imagery: null }),
    }),
    createEventPanel(_, commands) {
      note({ commands });
      return { show: ({ controls }) => note({ panel: controls }), destroy: () => note({ panel: null }) };
    },
    createEmbeddedMedia: () => ({
      supportsPlayback: true,
      warm: () => true,
      play: () => false,
      show: ({ observation: { id }, autoplay }) => note({ player: { id, autoplay } }),
      getPlaybackState: () => ({ phase: seen.clipPhase, currentTime: 0 }),
      pause: () => note({ player: null }),
      hide: () => note({ player: null }),
      destroy: () => note({ player: null }),
    }),
    openEvidenceFrame: () => ({ frame: null, stamp: 1, repaint() {} }),
  };
  const services = {
    overlay: {
      setEntries: (id: string, entries: WorldOverlayEntry[]) => seen.entries.set(id, entries),
      clearSource: (id: string) => seen.entries.delete(id),
    },
    render: {
      governorRequestRender() {},
      holdContinuousRender: (key: string) => seen.holds.add(key),
      releaseContinuousRender: (key: string) => seen.holds.delete(key),
    },
    clicks: { listenForGlobeClicks: () => () => {} },
    navigation,
    credits: { registerDynamicCredit() {}, showOsmCredit() {}, hideOsmCredit() {} },
  } as unknown as LayerServices;
  const locator = createBhoteKoshiLocatorLayer({
    ...services,
    boundaryResolver,
    lines: {
      prepare: async () => {},
      create: (_scene, _points, [stroke]) => ({
        draw(fraction) {
          seen.locatorLines.set(stroke!.id, fraction);
          return null;
        },
        setOnTiles() {},
        destroy: () => seen.locatorLines.delete(stroke!.id),
      }),
    },
  });

  /** The ids of the cards and labels that can be read now. */
  const readable = (sourceId = 'bhote-koshi-witnesses') =>
    (seen.entries.get(sourceId) ?? [])
      .filter(({ position, contentAlpha = 1 }) => current(position) && current(contentAlpha) > 0.99)
      .map(({ id }) => id);

  return {
    seen,
    readable,
    locator,
    layer: createBhoteKoshiEventLayer({ ...services, eventLoader, views }),
    ...createTestViewer(),
  };
}

function createTestViewer() {
  const tweens: (() => void)[] = [];
  const camera = {
    setView: vi.fn(),
    lookAt: vi.fn<(target: Cartesian3) => void>(),
    lookAtTransform: vi.fn(),
    flyToBoundingSphere: vi.fn(),
    cancelFlight: () => tweens.pop()?.(),
    flyTo: vi.fn(({ duration, complete, cancel }: { duration: number; complete(): void; cancel(): void }) => {
      camera.cancelFlight();
      const timer = setTimeout(() => [tweens.pop(), complete()], duration * 1000);
      tweens.push(() => [clearTimeout(timer), cancel()]);
    }),
  };
  const viewer = {
    camera,
    scene: { camera, tweens },
    canvas: new EventTarget(),
    dataSources: { add: async () => {}, remove() {} },
    trackedEntityChanged: { addEventListener: () => () => {} },
    isDestroyed: () => false,
  } as unknown as GlobeViewer;
  return { viewer, camera };
}

function current<T>(value: T | (() => T)): T {
  return typeof value === 'function' ? (value as () => T)() : value;
}
