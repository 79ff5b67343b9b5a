import type { Cartesian3 } from '@cesium/engine';
import type { FloodObservation } from '../../../../contract/floodEvent.ts';
import { openLink } from '../../../lib/openLink.ts';
import { OVERLAY_CARD_STYLE as STYLE } from '../../../overlay/labels/cardStyles.ts';
import type { WorldOverlayEntry } from '../../../overlay/worldOverlayEntry.ts';
import { mix } from '../easing.ts';
import type { StoryState } from '../event/storyState.ts';
import {
  activeObservationIndex,
  DEFAULT_BEAT_REVEAL,
  evidenceCardEnvelope,
  type ObservationSchedule,
  type ScheduleEntry,
} from '../story/schedule.ts';
import { chooseEvidenceCardLayout } from './cardPicture.ts';
import type { EvidenceFrame } from './evidenceFrame.ts';

const PINNED = { edgeFade: 'keyhole', horizonCull: true, terrainOcclusion: true, accent: STYLE.accent } as const;

export interface CardEntriesOptions {
  state: StoryState;
  schedule: ObservationSchedule;
  anchors: readonly Cartesian3[];
  frames: readonly EvidenceFrame[];
  /** A player stands in this card's place, or has just left it. */
  isCardReplaced(index: number): boolean;
}

/** A card and a breadcrumb for each observation. They are published once, and ask at every frame whether they show. */
export function evidenceEntries({
  state,
  schedule,
  anchors,
  frames,
  isCardReplaced,
}: CardEntriesOptions): WorldOverlayEntry[] {
  const activeIndex = () => activeObservationIndex(state.progress, schedule);
  return schedule.flatMap((entry, i): WorldOverlayEntry[] => {
    const { observation } = entry;
    const { id, sequence, title, shortTitle, media } = observation;
    const anchor = anchors[i]!;
    const layout = chooseEvidenceCardLayout(observation);
    const envelope = () => evidenceCardEnvelope(cardProgress(state, entry), entry);
    const isCurrent = () =>
      state.isScene ? state.hasEvidenceSurface && state.isSettled && state.beatId === id : activeIndex() === i;
    return [
      {
        ...PINNED,
        id: `evidence-card-${id}`,
        position: () => (isCurrent() && !isCardReplaced(i) ? anchor : undefined),
        cullPosition: anchor,
        variant: 'thumbnail',
        paintLane: 'thumbnail',
        title: '',
        image: frames[i],
        requireImage: true,
        sourceAlpha: () => envelope().alpha,
        presentationScale: () => envelope().scale,
        leaderProgress: () => envelope().leaderProgress,
        contentAlpha: () => envelope().contentAlpha,
        anchorDot: true,
        thumbnailWidth: layout.canvasWidth / 2,
        thumbnailHeight: layout.canvasHeight / 2,
        thumbnailPadX: 6,
        thumbnailPadTop: 6,
        thumbnailPadBottom: 7,
        thumbnailTitleGap: 0,
        thumbnailTitleHeight: 0,
        thumbnailTitleChars: 0,
        thumbnailRuleHeight: 3,
        thumbnailRuleColor: STYLE.accent,
        thumbnailLeaderColor: STYLE.leader,
        thumbnailBackground: STYLE.background,
        priority: 1_000_000 - i,
        protected: true,
        active: true,
        interactive: Boolean(media.sourceUrl),
        collisionGroup: 'ambient-card',
        zIndex: 60,
        accessibilityLabel: `Open original source for ${title}; capture time unverified`,
        activate: media.sourceUrl ? () => openSource(observation) : null,
        maxDistance: 220_000,
        distanceFadeStartRatio: 0.82,
        distanceScale: { near: 1_200, nearValue: 1, far: 180_000, farValue: 0.72 },
        gapPx: 24,
        anchorRadiusPx: 4,
        anchorGapPaddingPx: 26,
        placement: state.isScene && id === 'debris-dammed-lake' ? 'below' : 'right',
        verticalOnly: false,
        leaderStyle: 'elbow',
        viewportMargin: 18,
      },
      {
        ...PINNED,
        id: `evidence-breadcrumb-${id}`,
        position: () => (!state.isScene && i < activeIndex() ? anchor : undefined),
        cullPosition: anchor,
        variant: 'label',
        title: `${String(sequence).padStart(2, '0')} · ${shortTitle || title}`,
        priority: 80_000 - i,
        collisionGroup: 'ambient-label',
        zIndex: 35,
        maxDistance: 260_000,
        distanceFadeStartRatio: 0.7,
        distanceScale: { near: 1_800, nearValue: 1, far: 220_000, farValue: 0.66 },
        gapPx: 9,
        placement: 'above',
      },
    ];
  });
}

export function openSource(observation: FloodObservation | undefined): void {
  if (observation?.media.sourceUrl) openLink(observation.media.sourceUrl);
}

/** The story progress at which a card's fading is read. */
function cardProgress(state: StoryState, { activationProgress, deactivationProgress }: ScheduleEntry): number {
  const within = (share: number) => mix(activationProgress, Math.min(1, deactivationProgress), share);
  // A step lands on the very start of a turn, where the card has not come in yet: at rest it is shown whole.
  if (!state.isScene) return state.playing ? state.progress : within(DEFAULT_BEAT_REVEAL);
  if (state.controls.evidenceHoldCard) return within(state.beatReveal * Math.min(1, 6 * state.revealFraction));
  return state.runsSequence || !state.isDeferred ? state.progress : within(state.beatReveal * state.revealFraction);
}
