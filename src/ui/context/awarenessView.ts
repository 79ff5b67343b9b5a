import type { GlobeViewer } from '../../engine/globeViewer.ts';
import type { GlobalContextLayer } from '../../layers/globalContext/globalContextLayer.ts';
import { Lifetime } from '../../lib/lifetime.ts';
import { createAwarenessPanel } from './awarenessPanel.ts';
import { createCohortPages } from './cohortPages.ts';
import { createCompass, type SweepReader } from './compass.ts';

const AWARENESS_PAGE_ROTATION_MS = 10_000;

export interface AwarenessViewOptions {
  viewer: GlobeViewer;
  layer: GlobalContextLayer;
  panel: HTMLElement;
  readSweep?: SweepReader;
}

/** Shows the Global Context as a panel and a compass, and passes the user's steps on to it. */
export function createAwarenessView({ viewer, layer, panel, readSweep }: AwarenessViewOptions): Lifetime {
  const lifetime = new Lifetime();
  const pages = createCohortPages();
  const renderPanel = createAwarenessPanel(panel, pages);
  let compass: ReturnType<typeof createCompass> | null = null;
  let stopTurning: (() => void) | null = null;

  function render(): void {
    const snapshot = layer.getContextSnapshot();
    if (snapshot) {
      compass ??= createCompass(viewer, readSweep);
      stopTurning ??= lifetime.interval(turnPages, AWARENESS_PAGE_ROTATION_MS);
    } else {
      stopTurning?.();
      stopTurning = null;
      pages.reset();
    }
    renderPanel(snapshot, layer.isOn());
    const cohortOf = (layerId?: string) => snapshot?.cohorts.find(({ id }) => id === layerId);
    const pointedAt = cohortOf(snapshot?.subject.layerId) ?? cohortOf('military');
    compass?.update(snapshot?.subject.position, pointedAt ? pages.pageOf(pointedAt).items : []);
  }

  function turnPages(): void {
    // Whoever aims at a contact must not hit the one that takes its place.
    if (panel.querySelector('.military-awareness-rows')?.matches(':hover, :has(:focus-visible)')) return;
    pages.turn(layer.getContextSnapshot()?.cohorts ?? []);
    render();
  }

  lifetime.add(layer.subscribe(render));
  lifetime.add(() => compass?.destroy());
  lifetime.listen(panel, 'click', ({ target }) => {
    const { awarenessAction, awarenessLayer, awarenessId } = (target as Element).closest('button')?.dataset ?? {};
    const byUser = { origin: 'user' } as const;
    if (awarenessAction === 'previous') layer.navigatePrevious(byUser);
    else if (awarenessAction === 'next') layer.navigateNext(byUser);
    else if (awarenessAction === 'focus') layer.focusCurrent(byUser);
    else if (awarenessLayer && awarenessId) layer.focusTarget(awarenessLayer, awarenessId, byUser);
  });
  return lifetime;
}
