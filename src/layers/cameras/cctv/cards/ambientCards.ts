import type { Lifetime } from '../../../../lib/lifetime.ts';
import { THUMBNAIL_CARD_STYLE as STYLE } from '../../../../overlay/labels/cardStyles.ts';
import type { WorldOverlayEntry } from '../../../../overlay/worldOverlayEntry.ts';
import { ScreenProjector } from '../../screenProjector.ts';
import type { CctvParts, CctvRecord } from '../cctvState.ts';
import { isVideoFeedType } from '../model/pose.ts';
import {
  CARD_LIMIT_FAR,
  CARD_LIMIT_WHILE_LOADING,
  CARD_MIN_SEPARATION_PX,
  type CardGrace,
  cardBudgetForHeight,
  findCardCandidates,
  pickSeparatedCards,
  retainCardsWithGrace,
  selectAmbientCards,
} from './cardChoice.ts';
import { CARD_FRAME_TICK_MS, CardFrames } from './cardFrames.ts';

export const CCTV_CARD_SOURCE_ID = 'cctv';
const SOURCE_OPTIONS = { cohortLimit: 40, collisionCapacity: 40, moving: true, solveIntervalMs: 125 };
const HOVER_RELEASE_MS = 1000;

/** Thumbnails over the cameras in view, and over the one under the pointer. */
export class AmbientCards {
  readonly #parts: CctvParts;
  readonly #frames: CardFrames;
  readonly #projector = new ScreenProjector();
  #cardIds = new Set<string>();
  #graceState = new Map<string, CardGrace>();
  #hovered: CctvRecord | null = null;
  #hoverReleaseTimer: ReturnType<typeof setTimeout> | undefined;
  #activeCameraCardEnabled = false;

  constructor(parts: CctvParts) {
    this.#parts = parts;
    this.#frames = new CardFrames({
      frameUrlFor: (camera, refreshMs) => parts.source.getFrameUrl(camera, refreshMs),
      onFrame: () => this.#publish(),
    });
  }

  get summary() {
    const hoverId = this.#hovered?.camera.id ?? null;
    return { count: this.#cardIds.size, limit: CARD_LIMIT_FAR, ...this.#frames.counters, hoverId };
  }

  /** Cards are shown for as long as the lifetime lasts. */
  start(shown: Lifetime): void {
    const { geometryQueue, services } = this.#parts;
    shown.interval(() => {
      const cameras = [...this.#activeCard(), ...this.#ambient()].map(({ camera }) => camera);
      this.#frames.tick(cameras, { mayBurst: !geometryQueue.loading.active });
    }, CARD_FRAME_TICK_MS);
    shown.listen(document, 'visibilitychange', () => document.hidden && this.#frames.abandon());
    shown.add(() => {
      this.#cancelHoverRelease();
      this.#hovered = null;
      this.#cardIds.clear();
      this.#graceState.clear();
      this.#frames.clear();
      services.overlay.clearSource(CCTV_CARD_SOURCE_ID);
    });
    this.refreshAmbientCards();
  }

  /** Chooses anew which cameras get a card. */
  refreshAmbientCards(): void {
    const { state, geometryQueue } = this.#parts;
    if (!state.enabled) return;
    const projector = this.#projector.aim(state.viewer!);
    const cardLimit = cardBudgetForHeight(state.viewpoint.heightM);
    const chosen = selectAmbientCards(findCardCandidates(state, projector), {
      limit: geometryQueue.loading.active ? CARD_LIMIT_WHILE_LOADING : cardLimit,
      incumbentIds: this.#cardIds,
      viewW: projector.width,
      viewH: projector.height,
    });
    if (state.active) this.#cardIds.delete(state.active.camera.id);
    if (this.#hovered === state.active) this.#hovered = null;
    const { keepIds, graceState } = retainCardsWithGrace({
      selectedIds: pickSeparatedCards(chosen),
      builtIds: this.#cardIds,
      graceState: this.#graceState,
      nowMs: Date.now(),
      cardLimit,
    });
    this.#cardIds = new Set(keepIds);
    this.#graceState = graceState;
    this.#frames.evictBeyond(new Set(this.#publish()));
  }

  /** The camera under the pointer, or null. */
  hover(record: CctvRecord | null): void {
    if (record && record === this.#hovered) {
      this.#cancelHoverRelease();
    } else if (record && this.#lacksCard(record)) {
      this.#cancelHoverRelease();
      this.#hovered = record;
      this.#publish();
      this.#frames.fetchNow(record.camera);
    } else if (this.#hovered) {
      this.#hoverReleaseTimer ??= setTimeout(() => {
        this.#hoverReleaseTimer = undefined;
        this.#hovered = null;
        this.#publish();
      }, HOVER_RELEASE_MS);
    }
  }

  setPresentationOptions({ activeCameraCardEnabled = false } = {}): { activeCameraCardEnabled: boolean } {
    this.#activeCameraCardEnabled = activeCameraCardEnabled === true;
    if (this.#parts.state.enabled) this.#publish();
    return { activeCameraCardEnabled: this.#activeCameraCardEnabled };
  }

  #lacksCard({ camera }: CctvRecord): boolean {
    const isActive = camera === this.#parts.state.active?.camera;
    return !isActive && !this.#cardIds.has(camera.id) && !isVideoFeedType(camera.feedType);
  }

  #cancelHoverRelease(): void {
    clearTimeout(this.#hoverReleaseTimer);
    this.#hoverReleaseTimer = undefined;
  }

  #ambient(): CctvRecord[] {
    return [...this.#cardIds].flatMap((id) => this.#parts.state.recordById.get(id) ?? []);
  }

  #activeCard(): CctvRecord[] {
    const { active } = this.#parts.state;
    return active && this.#activeCameraCardEnabled ? [active] : [];
  }

  /** Returns the ids of all cards. */
  #publish(): string[] {
    const { state, services } = this.#parts;
    const records = new Set([...this.#ambient(), ...(this.#hovered ? [this.#hovered] : []), ...this.#activeCard()]);
    const entries = [...records].map((record, rank): WorldOverlayEntry => {
      const [active, pinned] = [record === state.active, record === this.#hovered];
      return {
        ...THUMBNAIL,
        id: record.camera.id,
        title: record.camera.name,
        position: () => record.position,
        image: this.#frames.slotOf(record.camera.id),
        priority: active ? 1_000_000 : pinned ? 900_000 : 100_000 - rank,
        pinned,
        protected: active,
        active,
      };
    });
    services.overlay.setEntries(CCTV_CARD_SOURCE_ID, entries, SOURCE_OPTIONS);
    return entries.map(({ id }) => id);
  }
}

/** Full size up to 1,800 m of height, gone at 9,500 m: cards belong to views of a city. */
const THUMBNAIL: Omit<WorldOverlayEntry, 'id' | 'position'> = {
  variant: 'thumbnail',
  paintLane: 'thumbnail',
  requireImage: true,
  accent: STYLE.accent,
  collisionGroup: 'ambient-card',
  zIndex: 50,
  interactive: true,
  minDistance: 0,
  maxDistance: 150_000,
  distanceFadeStartRatio: 0.7,
  altitudeScale: { fullEnd: 1800, midEnd: 6000, end: 9500, midValue: 0.45, endValue: 0.35, smoothToMid: true },
  altitudeFadeStart: 7500,
  altitudeFadeEnd: 9500,
  edgeFade: 'keyhole',
  horizonCull: true,
  terrainOcclusion: false,
  gapPx: 22,
  leaderOffsetPx: 16,
  verticalOnly: true,
  stateless: true,
  minAnchorSeparationPx: CARD_MIN_SEPARATION_PX,
  viewportMargin: 4,
  viewportPadding: 60,
  safeTopRatio: 0.18,
  safeTopMaxPx: 150,
  pinnedBypassesSafeTop: true,
  thumbnailWidth: 96,
  thumbnailHeight: 54,
  thumbnailPadX: STYLE.padding,
  thumbnailPadTop: STYLE.padding,
  thumbnailPadBottom: STYLE.padding,
  thumbnailTitleGap: 2,
  thumbnailTitleHeight: STYLE.titleHeight,
  thumbnailTitleChars: STYLE.titleChars,
  thumbnailBackground: STYLE.background,
  thumbnailTitleColor: STYLE.titleColor,
  thumbnailTitleFont: STYLE.titleFont,
  thumbnailLeaderColor: STYLE.leader,
  thumbnailRuleColor: STYLE.rule,
  thumbnailRuleHeight: STYLE.ruleHeight,
  thumbnailRadius: STYLE.radius,
};
