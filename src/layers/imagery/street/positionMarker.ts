import type { Billboard } from '@cesium/engine';
import type { LonLat } from '../../../../contract/geo.ts';
import { type CompassSprites, createCompassSprites, drawPositionSprite, placeSprite } from './geometry/sprites.ts';
import type { StreetState } from './streetState.ts';

export const STREET_POSITION_PICK_ID = 'sl:pos';
const STREET_MARKER_SPRITE_KEY = 'street-level:marker';

export type StreetPositionMarker = ReturnType<typeof createStreetPositionMarker>;

/** Shows on the globe where the viewer stands and which way it looks. */
export function createStreetPositionMarker(state: StreetState) {
  const { street, services, groundCaster, meshSampler } = state;
  let sprites: CompassSprites | null = null;
  let marker: Billboard | null = null;

  function update(): void {
    const { position, bearing } = street;
    if (!state.viewer || (!position && !marker)) return;
    sprites ??= createCompassSprites(state.viewer.scene, services.sprites, STREET_MARKER_SPRITE_KEY);
    if (position) {
      if (!marker) {
        marker = sprites.add({ id: STREET_POSITION_PICK_ID, width: 40, height: 40 });
        marker.setImage('sl-position', drawPositionSprite());
      }
      placeSprite(marker, position, heightAt([position.lon, position.lat]), bearing ?? 0);
      sprites.cull();
    } else {
      sprites.clear();
      marker = null;
    }
    services.render.governorRequestRender('street-level-marker');
  }

  function heightAt(point: LonLat): number | undefined {
    if (state.surface !== 'terrain') return undefined;
    const heights = groundCaster.castPoints([point], meshSampler.meshAt);
    if (!heights) void groundCaster.prepare([point]).then((isReady) => isReady && update());
    else if (meshSampler.meshAt(...point) === null) meshSampler.request([point]);
    return heights?.[0];
  }

  meshSampler.onSampled(update);
  return { update, destroy: () => sprites?.destroy() };
}
