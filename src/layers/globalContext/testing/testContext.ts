import { Cartesian3, Event } from '@cesium/engine';
import { navigation } from '../../../app/navigation.ts';
import { renderGovernor } from '../../../app/renderGovernor.ts';
import type { LayerStats } from '../../../data/dataLayer.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import type { SourceLayer, SourceSwitches, Subject } from '../contextSources.ts';
import { createGlobalContextLayer } from '../globalContextLayer.ts';

/** A Global Context over layers whose contacts stand along the equator, each so many kilometres east. */
export function createTestContext(fleets: Record<string, Record<string, number>>, on = Object.keys(fleets)) {
  const events = new EventTarget();
  const enabled = new Set(on);
  const stats: Record<string, LayerStats> = {};
  const emit = (type: string, detail: object) =>
    events.dispatchEvent(new CustomEvent(`zlm:awareness-subject-${type}`, { detail }));
  let followed: Subject | null = null;

  function stopTracking(): void {
    const before = followed;
    followed = null;
    if (before) emit('cleared', { ...before, reason: 'deliberate' });
  }

  function layerOf(layerId: string): SourceLayer {
    const contacts = Object.entries(fleets[layerId]!).map(([id, km]) => ({
      id,
      position: Cartesian3.fromDegrees(km / 111.32, 0),
    }));
    function trackById(id: string): boolean {
      const contact = contacts.find((each) => each.id === id);
      if (!contact || !(id in fleets[layerId]!)) return false;
      stopTracking();
      followed = { ...contact, layerId };
      return emit('selected', followed);
    }
    return {
      id: layerId,
      getStats: () => ({ count: contacts.length, lastUpdate: 1, ...stats[layerId] }),
      getNearby: (from, radiusM, limit) =>
        contacts
          .filter(({ position }) => Cartesian3.distance(from, position) <= radiusM)
          .map((contact) => ({ ...contact, distance: Cartesian3.distance(from, contact.position) }))
          .sort((a, b) => a.distance - b.distance)
          .slice(0, limit),
      getTrackedSubject: () => (followed?.layerId === layerId ? followed : null),
      trackById,
      selectById: trackById,
      stopTracking,
    };
  }

  const layers = Object.fromEntries(Object.keys(fleets).map((id) => [id, layerOf(id)]));
  const context = createGlobalContextLayer({
    layers,
    events,
    render: renderGovernor,
    navigation,
    createRing: () => ({ moveTo: () => false, destroy: () => undefined }),
  });
  context.attachDataManager({
    getLayerLifecycleState: () => null,
    isEnabled: (id) => enabled.has(id),
    isEffectivelyEnabled: (id) => enabled.has(id),
    setEnabled: async (id, wanted) => Boolean(wanted ? enabled.add(id) : enabled.delete(id)),
  } as SourceSwitches);
  const viewer = {
    scene: { preRender: new Event() },
    camera: { positionWC: Cartesian3.fromDegrees(0, 0, 1_000) },
  } as GlobeViewer;
  return { context, layers, stats, enabled, emit, stopTracking, enable: () => context.enable(viewer) };
}
