import type { GlobeViewer } from '../../engine/globeViewer.ts';
import { parseDayKey } from '../../layers/imagery/recent/catalog/imageryDays.ts';
import { sensorLabel } from '../../layers/imagery/recent/catalog/imageryProducts.ts';
import type { RecentImagerySnapshot } from '../../layers/imagery/recent/snapshot.ts';
import { capitalized } from '../../lib/capitalized.ts';
import { createSwipeSlider, type SplitControl } from '../../overlay/swipe/swipeSlider.ts';

/** Keeps a swipe divider over the globe for as long as two things are compared. */
export function createDivider({ scene, canvas }: GlobeViewer, onChange: (split: number) => void) {
  let slider: SplitControl | null = null;
  let identity = '';

  function build({ shown, swapped, split }: RecentImagerySnapshot): SplitControl {
    const againstMap = shown.swipe === 'basemap';
    const a = { kind: againstMap ? 'image' : 'A', title: titleOf(shown.a) };
    const b = againstMap ? { kind: 'basemap', title: 'The basemap' } : { kind: 'B', title: titleOf(shown.b) };
    const [before, after] = swapped ? [b, a] : [a, b];
    return createSwipeSlider({
      scene,
      initialValue: split,
      id: 'recent-imagery-split-line',
      handleClass: 'recent-imagery-split-handle',
      cssProperty: '--recent-imagery-split',
      beforeLabel: before.kind.toUpperCase(),
      beforeTitle: before.title,
      afterLabel: after.kind.toUpperCase(),
      afterTitle: after.title,
      ariaLabel: againstMap ? 'Recent imagery against the basemap divider' : 'Recent imagery A and B divider',
      formatValueText: (left, right) => `${capitalized(before.kind)} ${left} percent, ${after.kind} ${right} percent`,
      getViewportWidth: () => canvas.clientWidth,
      onChange,
      requestRender: () => scene.requestRender(),
    });
  }

  return {
    render(snapshot: RecentImagerySnapshot): void {
      const { comparison, shown, swapped } = snapshot;
      const wanted = comparison.active ? [shown.swipe, swapped, shown.a, shown.b].join() : '';
      if (wanted !== identity) {
        identity = wanted;
        slider?.destroy();
        slider = wanted ? build(snapshot) : null;
        scene.requestRender();
      }
      slider?.setValue(snapshot.split);
    },
    destroy: () => slider?.destroy(),
  };
}

function titleOf(key: string | null): string {
  const named = parseDayKey(key);
  return named ? `${sensorLabel(named.product)} · ${named.day}` : '';
}
