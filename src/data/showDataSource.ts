import type { DataSource } from '@cesium/engine';
import type { RenderGovernor } from '../app/renderGovernor.ts';
import type { GlobeViewer } from '../engine/globeViewer.ts';

/**
 * Adds entities to the globe, and requests a frame whenever they change. Returns a function that removes them without
 * destroying them.
 */
export function showDataSource(
  viewer: GlobeViewer,
  dataSource: DataSource,
  { governorRequestRender }: Pick<RenderGovernor, 'governorRequestRender'>,
): () => void {
  const draw = () => governorRequestRender(dataSource.name);
  const stopListening = dataSource.entities.collectionChanged.addEventListener(draw);
  // The engine adds the data source asynchronously, and can't remove it before that.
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
