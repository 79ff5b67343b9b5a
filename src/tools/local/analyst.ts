import { isLayerWarming, runAnalystQueryTool } from '../analyst/analystTool.ts';
import { createAnalystQueryEngine } from '../analyst/queryEngine.ts';
import { createAnalystRecordSource } from '../analyst/recordSource.ts';
import type { LayerRecord } from './contacts.ts';
import type { ToolHandler, ToolPage } from './toolContext.ts';

export interface Analyst {
  readonly query: ToolHandler;
  findNearestAirborne(layerId: string): Promise<LayerRecord | undefined>;
  noteEnabled(layerId: string): void;
  reset(): void;
}

/** Connects the analyst engine to the page, for the life of one executor. */
export function createAnalyst({ viewer, dataManager, placeSearch, annotationResolver }: ToolPage): Analyst {
  const voiceEnabledAt = new Map<string, number>();
  const createEngine = (recordLimitByLayer?: Record<string, number>) =>
    createAnalystQueryEngine(
      createAnalystRecordSource(viewer, dataManager, {
        recordLimitByLayer,
        resolveRegionRing: (name, signal) => annotationResolver.resolveRegionRingForQuery(name, signal, placeSearch),
        isWarming: (layerId) => isLayerWarming(voiceEnabledAt, layerId),
      }),
    );
  const engine = createEngine();

  return {
    query: (args, context) =>
      runAnalystQueryTool(engine, dataManager, args, voiceEnabledAt, () => context.isCurrent(), context.signal),

    /** With an engine of its own, which reads every record and leaves the conversation's last answer alone. */
    async findNearestAirborne(layerId) {
      const answer = await createEngine({ [layerId]: Number.MAX_SAFE_INTEGER }).query({
        layers: [layerId],
        filters: [{ field: 'onGround', op: 'eq', value: false }],
        sortBy: 'distance',
        limit: 1,
      });
      return answer.ok ? answer.items[0] : undefined;
    },

    noteEnabled: (layerId) => void voiceEnabledAt.set(layerId, Date.now()),
    reset: () => engine.reset(),
  };
}
