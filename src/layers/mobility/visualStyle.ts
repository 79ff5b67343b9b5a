import type { Lifetime } from '../../lib/lifetime.ts';

/** How marks must look to stay readable under a style's post-processing. */
export type StyleClass = 'normal' | 'mono' | 'crt';

export function styleClassOf(style: string): StyleClass {
  if (['surveillance', 'thermal', 'noir', 'nvg'].includes(style)) return 'mono';
  return style === 'retro' ? 'crt' : 'normal';
}

/** Tells the page's visual style now and at each change; with `vision`, the cockpit's vision mode while it has one. */
export function watchVisualStyle(lifetime: Lifetime, onStyle: (style: string) => void, { vision = false } = {}): void {
  const detailOf = (event: Event) => (event as CustomEvent<{ style?: string; cockpit?: boolean } | null>).detail;
  let isInCockpit = false;
  onStyle(globalThis.document?.documentElement.dataset.zlmStyle || 'normal');
  lifetime.listen(globalThis.window, 'zlm:style-change', (event: Event) => {
    if (!isInCockpit) onStyle(detailOf(event)?.style || 'normal');
  });
  if (!vision) return;
  lifetime.listen(globalThis.window, 'zlm:vision-change', (event: Event) => {
    isInCockpit = detailOf(event)?.cockpit === true;
    onStyle(detailOf(event)?.style || 'normal');
  });
}
