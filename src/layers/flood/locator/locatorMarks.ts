import {
  CallbackProperty,
  Cartesian3,
  ClassificationType,
  Color,
  type EntityCollection,
  NearFarScalar,
} from '@cesium/engine';
import { BHOTE_KOSHI_FLOOD_PATH } from '../../../../contract/bhoteKoshiFloodPath.ts';
import type { LonLatRing } from '../../../../contract/rings.ts';
import { outsideAddress } from '../../../app/clientEnvironment.ts';
import { positionsOf } from '../../../engine/inDegrees.ts';
import { openLink } from '../../../lib/openLink.ts';
import type { WorldOverlayEntry } from '../../../overlay/worldOverlayEntry.ts';
import { smoothstepBetween } from '../easing.ts';
import type { GrowingLine, Stroke } from '../growingLine.ts';
import {
  type Anchor,
  BHOTE_KOSHI_INCIDENT_ANCHOR,
  BHOTE_KOSHI_INCIDENT_PLACES,
  NEARBY_CITY_LABELS,
  NEPAL_CONTEXT_ANCHOR,
  type Place,
  TRIGGER_RECORD,
} from './locatorPlaces.ts';

const CYAN = { css: '#20e7f2', color: Color.fromBytes(0x20, 0xe7, 0xf2) };
const AMBER = { css: '#ffad55', color: Color.fromBytes(0xff, 0xad, 0x55) };
const HALO_PERIOD_MS = 1_800;
const LABEL_DELAY_MS = 350;
const PLACE_STAGGER_MS = 650;
const PLACE_FADE_MS = 520;
const PATH_DELAY_MS = 250;
const PATH_DRAW_MS = 4_000;
export const CALLOUT_INTRO_MS = 1_200;
export const BORDER_DELAY_MS = 700;
export const BORDER_DRAW_MS = 2_400;
export const PATH_TOTAL_MS = PATH_DELAY_MS + PATH_DRAW_MS;
export const PLACES_TOTAL_MS =
  LABEL_DELAY_MS + (BHOTE_KOSHI_INCIDENT_PLACES.length - 1) * PLACE_STAGGER_MS + PLACE_FADE_MS;

const PINNED = { anchorDot: true, leaderStyle: 'elbow', horizonCull: true, terrainOcclusion: false } as const;
const CARD = {
  variant: 'card',
  paintLane: 'thumbnail',
  accent: AMBER.css,
  priority: 1_000_000,
  collisionGroup: 'ambient-card',
  zIndex: 60,
  leaderOffsetPx: 4,
} as const;

type Look = Partial<WorldOverlayEntry>;
type HaloLook = { color: Color; fill: number; outline: number; scale: NearFarScalar };

export type CreateLine = (points: readonly Cartesian3[], strokes: readonly Stroke[]) => GrowingLine;

/** The entry fades in first, its leader draws next, and its text comes last. */
function locatorCalloutIntro(elapsedMs: number) {
  const t = elapsedMs / CALLOUT_INTRO_MS;
  const contentAlpha = smoothstepBetween(0.34, 1, t);
  return {
    alpha: smoothstepBetween(0, 0.18, t),
    leaderProgress: smoothstepBetween(0.1, 0.52, t),
    contentAlpha,
    scale: 0.96 + 0.04 * contentAlpha,
  };
}

/** Empty unless it encloses something. */
export function closedLonLatRing(ring: LonLatRing | null | undefined): LonLatRing {
  const points = ring?.filter((point) => point.every(Number.isFinite)) ?? [];
  if (points.length > 0 && String(points[0]) !== String(points.at(-1))) points.push(points[0]!);
  return points.length >= 4 ? points : [];
}

/** The marks of one presentation. Each is drawn from the time since its start: one in the past shows it complete. */
export class LocatorMarks {
  readonly entries: WorldOverlayEntry[] = [];
  readonly #entities: EntityCollection;
  readonly #createLine: CreateLine;
  readonly #now: () => number;
  readonly #lines: { line: GrowingLine; startAt: number; drawMs: number }[] = [];

  constructor(entities: EntityCollection, createLine: CreateLine, now: () => number) {
    this.#entities = entities;
    this.#createLine = createLine;
    this.#now = now;
  }

  /** For each frame. All but the lines read the clock by themselves. */
  advance(): void {
    for (const { line, startAt, drawMs } of this.#lines) line.draw(this.#since(startAt) / drawMs);
  }

  destroy(): void {
    for (const { line } of this.#lines) line.destroy();
    this.#entities.removeAll();
  }

  addNepal(startAt: number, placement: 'left' | 'right'): void {
    this.#addCallout('nepal-context', NEPAL_CONTEXT_ANCHOR, () => startAt, contextHalo(CYAN.color), {
      variant: 'label',
      paintLane: 'ambient-label',
      title: 'NEPAL',
      accent: CYAN.css,
      priority: 900_000,
      collisionGroup: 'nepal-locator-label',
      zIndex: 48,
      maxDistance: 25_000_000,
      distanceFadeStartRatio: 0.9,
      distanceScale: { near: 250_000, nearValue: 1.05, far: 25_000_000, farValue: 0.72 },
      gapPx: 18,
      placement,
    });
  }

  addIncident(startAt: number): void {
    this.#addCallout('bhote-koshi-incident', BHOTE_KOSHI_INCIDENT_ANCHOR, () => startAt, contextHalo(AMBER.color), {
      ...CARD,
      title: 'BHOTE KOSHI FLOOD INCIDENT',
      details: ['NEPAL · 26 AUG 2026'],
      maxDistance: 5_000_000,
      distanceFadeStartRatio: 0.9,
      distanceScale: { near: 1_200, nearValue: 1, far: 4_000_000, farValue: 0.78 },
      gapPx: 36,
      placement: 'right',
    });
  }

  /** `revealAt` is infinite until the camera sets out. */
  addTriggerRecord(revealAt: () => number): void {
    this.#addCallout('bhote-koshi-trigger-record', TRIGGER_RECORD, revealAt, siteHalo(3_000, 250_000), {
      ...CARD,
      title: TRIGGER_RECORD.title,
      details: TRIGGER_RECORD.details,
      maxDistance: 1_000_000,
      distanceFadeStartRatio: 0.92,
      distanceScale: { near: 1_200, nearValue: 1, far: 800_000, farValue: 0.82 },
      gapPx: 34,
      placement: 'left',
      interactive: true,
      accessibilityLabel: 'Open the USGS initial report for the 26 August 2026 Nepal landslide',
      activate: () => openLink(outsideAddress('earthquakeSite') + TRIGGER_RECORD.path),
    });
  }

  addCities(startAt: number): void {
    for (const [i, city] of NEARBY_CITY_LABELS.entries()) {
      this.#addLabel(`bhote-koshi-city-${city.id}`, city, startAt + LABEL_DELAY_MS + 220 * i, 500, {
        accent: CYAN.css,
        priority: 700_000 - i,
        collisionGroup: 'nepal-nearby-city',
        zIndex: 44,
        maxDistance: 3_000_000,
        distanceScale: { near: 100_000, nearValue: 1.08, far: 3_000_000, farValue: 0.78 },
      });
    }
  }

  /** With halos, one pulse runs down the river from place to place, again and again. */
  addPlaces(startAt: number, { halos = false } = {}): void {
    const cycleMs = PLACE_STAGGER_MS * BHOTE_KOSHI_INCIDENT_PLACES.length;
    for (const [i, place] of BHOTE_KOSHI_INCIDENT_PLACES.entries()) {
      const id = `bhote-koshi-place-${place.id}`;
      const appearAt = startAt + LABEL_DELAY_MS + PLACE_STAGGER_MS * i;
      this.#addLabel(id, place, appearAt, PLACE_FADE_MS, {
        title: `${String(i + 1).padStart(2, '0')} · ${place.title}`,
        accent: AMBER.css,
        priority: 800_000 - i,
        collisionGroup: 'bhote-koshi-place',
        zIndex: 46,
        maxDistance: 500_000,
        distanceScale: { near: 5_000, nearValue: 1.08, far: 500_000, farValue: 0.82 },
      });
      if (halos)
        this.#addHalo(id, place, siteHalo(5_000, 500_000), () => (this.#since(appearAt) % cycleMs) / PLACE_STAGGER_MS);
    }
  }

  addFloodPath(startAt: number): void {
    this.#addLine(
      BHOTE_KOSHI_FLOOD_PATH,
      startAt + PATH_DELAY_MS,
      PATH_DRAW_MS,
      cyanStroke('bhote-koshi-flood-path', 3.5, 0.96),
    );
  }

  addBorder(ring: LonLatRing, startAt: number): void {
    const drawAt = startAt + BORDER_DELAY_MS;
    this.#entities.add({
      id: 'nepal-border-fill',
      polygon: {
        show: new CallbackProperty(() => this.#since(drawAt) >= 0, false),
        hierarchy: positionsOf(ring.slice(0, -1)),
        material: CYAN.color.withAlpha(0.055),
        classificationType: ClassificationType.BOTH,
      },
    });
    this.#addLine(
      ring,
      drawAt,
      BORDER_DRAW_MS,
      cyanStroke('nepal-border-halo', 5, 0.12),
      cyanStroke('nepal-border-highlight', 2.5, 0.96),
    );
  }

  #since(time: number): number {
    return this.#now() - time;
  }

  #addLine(points: LonLatRing, startAt: number, drawMs: number, ...strokes: Stroke[]): void {
    this.#lines.push({ line: this.#createLine(positionsOf(points), strokes), startAt, drawMs });
  }

  #addCallout(id: string, anchor: Anchor, visibleAt: () => number, halo: HaloLook, look: Look): void {
    const position = positionOf(anchor);
    const intro = () => locatorCalloutIntro(this.#since(visibleAt()));
    this.#addHalo(id, anchor, halo, () => (this.#since(visibleAt()) % HALO_PERIOD_MS) / HALO_PERIOD_MS);
    this.entries.push({
      ...PINNED,
      id: `${id}-callout`,
      position: () => (this.#since(visibleAt()) >= 0 ? position : undefined),
      protected: true,
      active: true,
      edgeFade: 'none',
      sourceAlpha: () => intro().alpha,
      presentationScale: () => intro().scale,
      leaderProgress: () => intro().leaderProgress,
      contentAlpha: () => intro().contentAlpha,
      ...look,
    });
  }

  #addLabel(id: string, place: Place, appearAt: number, fadeMs: number, look: Look): void {
    const reveal = () => smoothstepBetween(0, fadeMs, this.#since(appearAt));
    this.entries.push({
      ...PINNED,
      id,
      position: positionOf(place),
      variant: 'label',
      paintLane: 'ambient-label',
      title: place.title,
      sourceAlpha: reveal,
      leaderProgress: reveal,
      contentAlpha: reveal,
      presentationScale: () => 0.92 + 0.08 * reveal(),
      distanceFadeStartRatio: 0.82,
      edgeFade: 'keyhole',
      gapPx: 14,
      placement: place.placement,
      ...look,
    });
  }

  /** The halo shows while `phase` lies between 0 and 1. */
  #addHalo(id: string, anchor: Anchor, { color, fill, outline, scale }: HaloLook, phase: () => number): void {
    const live = (read: (result: never) => unknown) =>
      new CallbackProperty((_, result) => read(result as never), false);
    this.#entities.add({
      id: `${id}-halo`,
      position: positionOf(anchor),
      point: {
        show: live(() => phase() >= 0 && phase() < 1),
        pixelSize: live(() => 16 + 14 * phase()),
        color: live((result) => Color.fromAlpha(color, fill * (1 - phase()), result)),
        outlineColor: live((result) => Color.fromAlpha(color, 0.08 + outline * (1 - phase()), result)),
        outlineWidth: 2,
        scaleByDistance: scale,
        disableDepthTestDistance: Number.POSITIVE_INFINITY,
      },
    });
  }
}

function contextHalo(color: Color): HaloLook {
  return { color, fill: 0.14, outline: 0.72, scale: new NearFarScalar(250_000, 0.8, 25_000_000, 1.35) };
}

function siteHalo(nearM: number, farM: number): HaloLook {
  return { color: AMBER.color, fill: 0.16, outline: 0.78, scale: new NearFarScalar(nearM, 1, farM, 0.82) };
}

function cyanStroke(id: string, widthPx: number, alpha: number): Stroke {
  return { id, widthPx, color: CYAN.color.withAlpha(alpha), look: 'solid' };
}

function positionOf({ lon, lat, heightM }: Anchor): Cartesian3 {
  return Cartesian3.fromDegrees(lon, lat, heightM);
}
