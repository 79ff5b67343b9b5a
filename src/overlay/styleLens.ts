/** What picking must know of the visual styles, since some of them move the picture away from where things are. */

/**
 * The lens of the night-vision style. With c the offset from the screen's centre (-1 to 1), r2 its squared length and
 * k = strength × the stage's intensity, a pixel shows the scene at c × (1 + square × k × r2 + fourth × k × r2²).
 */
export const NVG_LENS = Object.freeze({ strength: 0.5, square: 0.5, fourth: 0.15 });

/** The name of a style's stage among the scene's post-process stages. */
export function styleStageName(styleId: string): string {
  return `zelmora_${styleId}`;
}
