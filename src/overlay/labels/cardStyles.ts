/**
 * The one look of every label and card on the globe. Text widths are measured with these fonts, so they decide about the
 * layout too. Plates are dense enough that the faintest text keeps a contrast of 4.5:1 over snow.
 */

/** "Emoji" is for the systems that have none of their own. */
const FAMILIES = '"JetBrains Mono", monospace, "Emoji"';
const font = (weight: number, px: number) => `${weight} ${px}px ${FAMILIES}`;

export const OVERLAY_CARD_STYLE = Object.freeze({
  background: 'rgba(4, 12, 16, 0.88)',
  selectedBackground: 'rgba(5, 18, 24, 0.94)',
  border: 'rgba(190, 232, 242, 0.18)',
  selectedBorder: 'rgba(107, 232, 255, 0.72)',
  title: 'rgba(232, 240, 244, 0.96)',
  detail: 'rgba(147, 161, 173, 0.92)',
  leader: 'rgba(147, 213, 228, 0.58)',
  accent: '#6be8ff',
  fontLabel: font(500, 10),
  fontTrack: font(600, 10),
  fontTitle: font(600, 12),
  fontDetail: font(500, 10.5),
  fontSelected: font(600, 13),
  fontTrackedTitle: font(600, 13),
  fontTrackedDetail: font(500, 11),
  radius: 4,
  anchorDotRadius: 3.2,
  anchorDotStrokeWidth: 1,
  anchorDotStroke: 'rgba(4, 12, 16, 0.96)',
  leaderWidth: 1.35,
});

/** Camera pictures with their title below. */
export const THUMBNAIL_CARD_STYLE = Object.freeze({
  padding: 4,
  titleHeight: 13,
  titleChars: 15,
  background: OVERLAY_CARD_STYLE.background,
  titleColor: 'rgba(210, 236, 244, 0.95)',
  titleFont: font(600, 10),
  accent: 'rgb(107, 232, 255)',
  leader: 'rgba(107, 232, 255, 0.6)',
  rule: 'rgba(107, 232, 255, 0.95)',
  ruleHeight: 2,
  radius: 4,
});

/** Callouts of the Detection overlay. */
export const AMBIENT_LABEL_STYLE = Object.freeze({
  font: `10px ${FAMILIES}`,
  microFont: `9px ${FAMILIES}`,
  glowPx: 3,
});
