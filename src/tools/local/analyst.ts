import type { LayerRecord } from './contacts.ts';
import type { ToolHandler, ToolPage } from './toolContext.ts';

export interface Analyst {
  readonly query: ToolHandler;
  findNearestAirborne(layerId: string): Promise<LayerRecord | undefined>;
  noteEnabled(layerId: string): void;
  reset(): void;
}

/** The engine is not connected yet. */
export function createAnalyst(_page: ToolPage): Analyst {
  const refuse = () => Promise.reject(new Error('The analyst engine is not connected'));
  return { query: refuse, findNearestAirborne: refuse, noteEnabled() {}, reset() {} };
}
