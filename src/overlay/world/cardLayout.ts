import { RecentMap } from '../../lib/recentMap.ts';
import { OVERLAY_CARD_STYLE as STYLE } from '../labels/cardStyles.ts';
import type { LabelRect } from '../labels/labelGrid.ts';
import type { SettledEntry } from './settledEntry.ts';

/** The measured box of an entry, in CSS pixels before scaling. */
export interface CardLayout {
  w: number;
  h: number;
  /** What stands in the first line, in its font, and the lines below. */
  heading: string;
  lines: readonly string[];
  text: TextLayout;
  /** Of a thumbnail, in its box. */
  picture: LabelRect | null;
  /** As a canvas takes it. */
  accent: string;
}

/** How the texts of one kind of card are set. */
interface TextLayout {
  padX: number;
  padY: number;
  headingH: number;
  lineH: number;
  headingFont: string;
  lineFont: string;
}

const TRACKED: TextLayout = {
  padX: 13,
  padY: 9,
  headingH: 13,
  lineH: 17,
  headingFont: STYLE.fontTrackedTitle,
  lineFont: STYLE.fontTrackedDetail,
};
const SELECTED: TextLayout = {
  padX: 12,
  padY: 8,
  headingH: 15,
  lineH: 15,
  headingFont: STYLE.fontSelected,
  lineFont: STYLE.fontDetail,
};
const CARD: TextLayout = {
  padX: 9,
  padY: 6,
  headingH: 13,
  lineH: 13,
  headingFont: STYLE.fontTitle,
  lineFont: STYLE.fontDetail,
};
const LABEL: TextLayout = {
  padX: 6,
  padY: 4,
  headingH: 11,
  lineH: 13,
  headingFont: STYLE.fontLabel,
  lineFont: STYLE.fontDetail,
};
const TRACK: TextLayout = { ...LABEL, headingFont: STYLE.fontTrack };

const MIN_SIDE = 8;

export function isSelected({ selected, variant }: Pick<SettledEntry, 'selected' | 'variant'>): boolean {
  return selected || variant === 'selected';
}

function textLayoutOf(entry: SettledEntry): TextLayout {
  if (entry.variant === 'tracked') return TRACKED;
  if (isSelected(entry)) return SELECTED;
  if (entry.variant === 'track') return TRACK;
  return entry.variant === 'label' ? LABEL : CARD;
}

export function measureCard(entry: SettledEntry, widths: TextWidths): CardLayout {
  if (entry.variant === 'thumbnail') return measureThumbnail(entry);
  const text = textLayoutOf(entry);
  const isTrack = text === TRACK;
  const heading = isTrack ? [entry.title, entry.details[0]].filter(Boolean).join(' · ') : entry.title;
  const lines = isTrack ? entry.details.slice(1) : entry.details;
  let width = widths.measure(heading, text.headingFont);
  for (const line of lines) width = Math.max(width, widths.measure(line, text.lineFont));
  return {
    w: Math.max(MIN_SIDE, Math.ceil(width) + 2 * text.padX),
    h: Math.max(MIN_SIDE, 2 * text.padY + text.headingH + lines.length * text.lineH),
    heading,
    lines,
    text,
    picture: null,
    accent: canvasColor(entry.accent),
  };
}

/** A picture with its title below, measured as the publisher says. */
function measureThumbnail(entry: SettledEntry): CardLayout {
  const padX = positive(entry.thumbnailPadX);
  const padY = positive(entry.thumbnailPadTop);
  const picture = {
    x: padX,
    y: padY,
    w: positive(entry.thumbnailWidth) || 96,
    h: positive(entry.thumbnailHeight) || 54,
  };
  const headingH = Math.max(0, entry.thumbnailTitleHeight ?? CARD.headingH);
  const titleGap = positive(entry.thumbnailTitleGap);
  return {
    w: Math.max(MIN_SIDE, picture.w + 2 * padX),
    h: Math.max(MIN_SIDE, padY + picture.h + titleGap + headingH + positive(entry.thumbnailPadBottom)),
    heading: headingH > 0 ? entry.thumbnailTitle : '',
    lines: [],
    text: { ...CARD, padX, padY: padY + picture.h + titleGap, headingH },
    picture,
    accent: canvasColor(entry.accent),
  };
}

/** Some layers name a colour by its three channels alone. */
function canvasColor(color: string): string {
  return /^\s*\d{1,3}\s*,\s*\d{1,3}\s*,\s*\d{1,3}\s*$/.test(color) ? `rgb(${color})` : color;
}

function positive(value: number | undefined): number {
  return Math.max(0, Number(value) || 0);
}

/** Widths of texts measured lately. */
export class TextWidths {
  readonly #context: CanvasRenderingContext2D;
  readonly #byFont = new Map<string, RecentMap<string, number>>();

  constructor(context: CanvasRenderingContext2D) {
    this.#context = context;
  }

  measure(text: string, font: string): number {
    let widths = this.#byFont.get(font);
    if (!widths) {
      widths = new RecentMap(1024);
      this.#byFont.set(font, widths);
    }
    const known = widths.get(text);
    if (known !== undefined) return known;
    this.#context.font = font;
    const { width } = this.#context.measureText(text);
    widths.set(text, width);
    return width;
  }

  /** For when other fonts have arrived. */
  clear(): void {
    this.#byFont.clear();
  }
}
