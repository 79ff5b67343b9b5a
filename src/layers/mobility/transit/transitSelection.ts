import type { LayerServices } from '../../../data/layerServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { SINGLE_CARD, selectedCard } from '../selectedCard.ts';
import type { StyleClass } from '../visualStyle.ts';
import { TransitTrailRenderer } from './drawing/trailRenderer.ts';
import { trailSegmentsOf } from './drawing/trailSegments.ts';
import type { TransitHeights } from './drawing/transitHeights.ts';
import type { VehicleMarker } from './drawing/vehicleMarkers.ts';
import { mergeTrackHistory } from './playback/mergeHistory.ts';
import type { TransitSource } from './transitSource.ts';
import { TRANSIT_MODE_LOOKS, transitCardText } from './transitTexts.ts';

const TRANSIT_CARD_SOURCE = 'transit-selected';

export interface TransitSelectionOptions extends Pick<LayerServices, 'overlay' | 'render'> {
  viewer: GlobeViewer;
  source: TransitSource;
  heights: TransitHeights;
  styleClass(): StyleClass;
}

/** The card and the trail of one selected vehicle. */
export class TransitSelection {
  readonly marker: VehicleMarker;
  readonly #options: TransitSelectionOptions;
  readonly #lifetime = new Lifetime();
  readonly #trail: TransitTrailRenderer;
  #trailRevision = -1;
  #isTrailCut = false;
  #trailColor = '';
  #cardText = '';

  constructor(marker: VehicleMarker, options: TransitSelectionOptions) {
    this.marker = marker;
    this.#options = options;
    this.#trail = new TransitTrailRenderer(options.viewer.scene);
    this.#lifetime.add(() => {
      this.#trail.destroy();
      options.overlay.clearSource(TRANSIT_CARD_SOURCE);
      options.render.governorRequestRender('transit-select');
    });
    this.#lifetime.interval(() => options.render.governorRequestRender('transit-trail-age'), 1_000);
    this.refresh();
    if (marker.vehicle.feed.historyRetention) void this.#backfill();
  }

  /** Brings the card and the trail up to date; cheap when nothing has changed. */
  refresh(): void {
    const { marker } = this;
    const { vehicle } = marker;
    const { overlay, render, heights, styleClass } = this.#options;
    const { accent } = TRANSIT_MODE_LOOKS[vehicle.mode];
    const color = styleClass() === 'mono' ? '#FFFFFF' : accent;
    if (color !== this.#trailColor) this.#trail.setColor(color);
    this.#trailColor = color;
    if (vehicle.track.revision !== this.#trailRevision) {
      this.#trailRevision = vehicle.track.revision;
      const { segments, isCut } = trailSegmentsOf(vehicle.track, this.#trail.drapes ? null : heights);
      this.#isTrailCut = isCut;
      this.#trail.replaceHistory(segments);
      render.governorRequestRender('transit-trail-history');
    }

    const lines = transitCardText(vehicle, this.#isTrailCut);
    if (lines.join('\n') === this.#cardText) return;
    this.#cardText = lines.join('\n');
    const card = selectedCard(vehicle.key, () => (marker.billboard ? marker.position : undefined), lines, accent);
    overlay.setEntries(TRANSIT_CARD_SOURCE, [card], { ...SINGLE_CARD, moving: true });
  }

  onFrame(): void {
    this.#trail.setDisplayTime(this.marker.vehicle.clock.displayT);
  }

  destroy(): void {
    this.#lifetime.destroy();
  }

  /** Without an answer the trail shows the fixes that the page has seen itself. */
  async #backfill(): Promise<void> {
    const { feed, record, track, admission } = this.marker.vehicle;
    const { signal } = this.#lifetime;
    const history = await this.#options.source.getHistory(feed.id, record.id, { signal }).catch(() => null);
    if (!history || signal.aborted) return;
    mergeTrackHistory(track, admission, history);
    this.refresh();
  }
}
