import { Cartographic, Rectangle } from '@cesium/engine';
import type { LonLat } from '../../../../contract/geo.ts';
import type { DataLayer, LayerStats } from '../../../data/dataLayer.ts';
import type { LoadedArea } from '../../../data/loadedArea.ts';
import { isLayerWarming, runAnalystQueryTool } from '../analystTool.ts';
import { createAnalystQueryEngine } from '../queryEngine.ts';
import { type AnalystLayers, createAnalystRecordSource } from '../recordSource.ts';

const ISLANDS = [
  [1, 3],
  [4, 9],
].map(([west, east]): LonLat[] => [
  [west!, -1],
  [east!, -1],
  [east!, 1],
  [west!, 1],
]);
const EAST = { name: 'Eastland', ring: ISLANDS[1]!, polygons: ISLANDS.map((ring) => [ring]) };

/** The tool over layers that hold these records; any other layer is off. The view counts for 160 km round 0, 0, and shows a degree. */
export function createTestAnalyst(
  records: Record<string, readonly object[]>,
  {
    stats = {},
    areas = {},
    context,
    cap,
  }: {
    stats?: Record<string, LayerStats>;
    /** Where a layer's records are complete: everywhere, unless given. */
    areas?: Record<string, LoadedArea>;
    context?: DataLayer;
    cap?: number;
  } = {},
) {
  const modules: DataLayer[] = Object.keys(records).map((id) => ({
    id,
    getAnalystRecords: (limit) => records[id]!.slice(0, limit),
    getLoadedArea: () => areas[id] ?? { parts: 'world' },
    getStats: () => ({ count: records[id]!.length, ...stats[id] }),
  }));
  const dataManager: AnalystLayers = {
    layers: new Map([...modules, ...(context ? [context] : [])].map((module) => [module.id, { module }])),
    isEnabled: (id) => id in records,
    getAll: () => [],
  };
  const enabledAt = new Map<string, number>();
  const viewer = {
    camera: {
      positionCartographic: Cartographic.fromDegrees(0, 0, 100_000),
      computeViewRectangle: () => Rectangle.fromDegrees(-0.5, -0.5, 0.5, 0.5),
    },
  };
  const engine = createAnalystQueryEngine(
    createAnalystRecordSource(viewer, dataManager, {
      recordLimitByLayer: cap ? { flights: cap } : {},
      isWarming: (id) => isLayerWarming(enabledAt, id),
      resolveRegionRing: async (name) => (name === 'east' ? EAST : null),
    }),
  );
  const ask = (args: Record<string, unknown>, isCurrent = () => true) =>
    runAnalystQueryTool(engine, dataManager, args, enabledAt, isCurrent);
  return { ask, engine, enabledAt };
}
