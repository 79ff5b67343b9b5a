import type { WeatherEffects } from '../../../../contract/core.ts';
import { degrees } from '../../../../contract/geo.ts';
import type { LatitudeLongitude } from '../../../../contract/places.ts';
import type { RequestServices } from '../../../app/serverClient/requestServices.ts';
import type { GlobeViewer } from '../../../engine/globeViewer.ts';
import { element } from '../../../lib/element.ts';
import { Lifetime } from '../../../lib/lifetime.ts';
import { prefersReducedMotion } from '../../../lib/reducedMotion.ts';
import { type SafeStorage, safeStorage } from '../../../lib/storage.ts';
import { regionalDistanceM } from '../../../places/cockpitUtilities.ts';
import { type CloudRenderer, createCloudRenderer } from './cloudRenderer.ts';
import { altitudeCloudFactor, type CloudEffect, type CloudWeather, cloudEffectFromWeather } from './cloudWeather.ts';

const COCKPIT_WEATHER_EFFECTS_KEY = 'zelmora.cockpitWeatherEffects.enabled';
const CLOUD_WEATHER_MAX_AGE_MS = 300_000;
const CLOUD_WEATHER_MAX_DISTANCE_M = 25_000;
const CLOUD_FRAME_INTERVAL_MS = 1_000 / 12;
/** By then the camera has reached the aircraft. */
const FIRST_FETCH_DELAY_MS = 450;
/** After a pause the clouds go on from where they were. */
const MAX_STEP_MS = 1_000;
const REFRESH_CHECK_MS = 1_000;
const EASING_PER_FRAME = 0.08;
const MIN_VISIBLE_STRENGTH = 0.035;

export interface CloudOptions {
  weatherService: RequestServices['weather'];
  storage?: SafeStorage;
}

/**
 * Clouds over the cockpit's view, from the real weather at the camera. The WX button switches them by
 * "zlm:cockpit-weather-toggle" and hears the answer by "zlm:cockpit-weather-state".
 */
export class CockpitCloudEffects {
  readonly #viewer: Pick<GlobeViewer, 'camera'>;
  readonly #weatherService: CloudOptions['weatherService'];
  readonly #storage: SafeStorage;
  readonly #lifetime = new Lifetime();
  readonly #canvas = element('canvas', { id: 'cockpit-cloud-effects', 'aria-hidden': 'true' });
  readonly #reducedMotion = prefersReducedMotion();
  #renderer: CloudRenderer | null = null;
  /** Holds the loop, its timers and its request. */
  #running: Lifetime | null = null;
  #held: { weather: CloudWeather; effect: CloudEffect; at: number; place: LatitudeLongitude } | null = null;
  #enabled: boolean;
  #suspended = false;
  #strength = 0;
  #targetStrength = 0;
  #renderedAt = 0;

  constructor(viewer: Pick<GlobeViewer, 'camera'>, { weatherService, storage = safeStorage() }: CloudOptions) {
    this.#viewer = viewer;
    this.#weatherService = weatherService;
    this.#storage = storage;
    this.#enabled = storage.read(COCKPIT_WEATHER_EFFECTS_KEY) === '1';
    document.body.append(this.#canvas);
    this.#lifetime.listen(window, 'zlm:cockpit-mode-changed', () => this.#sync());
    this.#lifetime.listen(window, 'zlm:cockpit-weather-toggle', (event) => {
      this.setEnabled((event as CustomEvent<{ enabled?: boolean } | null>).detail?.enabled ?? !this.#enabled);
    });
    this.#announce();
  }

  setEnabled(enabled: boolean): void {
    this.#enabled = enabled;
    this.#storage.write(COCKPIT_WEATHER_EFFECTS_KEY, enabled ? '1' : '0');
    this.#sync();
    this.#announce();
  }

  setSuspended(suspended: boolean): void {
    this.#suspended = suspended;
    this.#sync();
  }

  getSnapshot() {
    const { classList, width, height, dataset } = this.#canvas;
    return {
      enabled: this.#enabled,
      active: classList.contains('active'),
      strength: this.#targetStrength,
      weather: this.#held && { ...this.#held.weather },
      renderSize: { width, height },
      sourceStatus: dataset.sourceStatus ?? 'idle',
    };
  }

  destroy(): void {
    this.#lifetime.destroy();
    this.#sync();
    this.#renderer?.destroy();
    this.#canvas.remove();
  }

  #announce(): void {
    window.dispatchEvent(new CustomEvent('zlm:cockpit-weather-state', { detail: { enabled: this.#enabled } }));
  }

  #sync(): void {
    const isInCockpit = document.body.classList.contains('cockpit-mode');
    const isWanted = this.#enabled && isInCockpit && !this.#suspended && !this.#lifetime.destroyed;
    if (isWanted && !this.#running) this.#start();
    else if (!isWanted && this.#running) this.#stop();
  }

  #start(): void {
    try {
      this.#renderer ??= createCloudRenderer(this.#canvas);
    } catch (error) {
      console.warn('[Cockpit clouds] Renderer unavailable:', error);
      this.#canvas.dataset.status = 'unavailable';
      return;
    }
    const running = new Lifetime();
    const tick = () => {
      this.#tick(performance.now());
      if (this.#reducedMotion) running.timeout(tick, REFRESH_CHECK_MS);
      else running.frame(tick);
    };
    const check = async () => {
      await this.#refresh(running.signal);
      running.timeout(check, REFRESH_CHECK_MS);
    };
    this.#running = running;
    this.#canvas.dataset.cockpit = 'true';
    running.frame(tick);
    running.timeout(check, FIRST_FETCH_DELAY_MS);
  }

  /** The weather stays, for a start soon and near. */
  #stop(): void {
    this.#running?.destroy();
    this.#running = null;
    this.#strength = this.#targetStrength = 0;
    this.#canvas.classList.remove('active');
    this.#canvas.dataset.cockpit = 'false';
    this.#renderer?.clear();
  }

  async #refresh(signal: AbortSignal): Promise<void> {
    const { latitude, longitude, height } = this.#viewer.camera.positionCartographic;
    const place = { latitude: degrees(latitude), longitude: degrees(longitude) };
    const { dataset } = this.#canvas;
    let held = this.#held;
    if (
      !held ||
      Date.now() - held.at >= CLOUD_WEATHER_MAX_AGE_MS ||
      regionalDistanceM(held.place, place) >= CLOUD_WEATHER_MAX_DISTANCE_M
    ) {
      const answer = await this.#weatherService
        .getConditions(place.latitude, place.longitude, { signal })
        .catch(() => null);
      if (signal.aborted) return;
      const { weather, status = 'ready' }: Partial<WeatherEffects> = answer ?? {};
      dataset.sourceStatus = weather ? status : 'unavailable';
      held = weather ? { weather, effect: cloudEffectFromWeather(weather), at: Date.now(), place } : null;
      this.#held = held ?? this.#held;
    }
    this.#targetStrength = held ? held.effect.cloud * altitudeCloudFactor(height) : 0;
    dataset.cloudStrength = this.#targetStrength.toFixed(3);
    dataset.weatherCode = String(held?.weather.weatherCode ?? 'unknown');
  }

  #tick(now: number): void {
    this.#strength += (this.#targetStrength - this.#strength) * (this.#reducedMotion ? 1 : EASING_PER_FRAME);
    const isVisible = this.#canvas.classList.toggle('active', this.#strength > MIN_VISIBLE_STRENGTH);
    if (!isVisible || !this.#held || now - this.#renderedAt < CLOUD_FRAME_INTERVAL_MS) return;
    const stepMs = this.#reducedMotion ? 0 : Math.min(now - this.#renderedAt, MAX_STEP_MS);
    this.#renderedAt = now;
    this.#renderer?.render(stepMs / 1_000, this.#strength, this.#held.effect);
  }
}
