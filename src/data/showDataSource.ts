import type { DataSource } from '@cesium/engine';
import type { RenderGovernor } from '../app/renderGovernor.ts';
import type { GlobeViewer } from '../engine/globeViewer.ts';

/** Puts entities on the globe, and asks for a frame whenever they change. Returns the removal, which keeps them whole. */
export function showDataSource(
  viewer: GlobeViewer,
  dataSource: DataSource,
  { governorRequestRender }: Pick<RenderGovernor, 'governorRequestRender'>,
): () => void {
  const draw = () => governorRequestRender(dataSource.name);
  const stopListening = dataSource.entities.collectionChanged.addEventListener(draw);
  // The engine takes it in a moment later, and can't give it back before.
  const added = viewer.dataSources.add(dataSource).then(draw);
  return () => {
    stopListening();
    void added.then(() => {
      if (viewer.isDestroyed()) return;
      viewer.dataSources.remove(dataSource);
      draw();
    });
  };
}
