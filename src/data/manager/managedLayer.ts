/*
 * Ties one layer module to a single record, which the refresh, params and visibility parts all
 * receive, so they work on the same state of the layer.
 */
import type { DataLayer } from '../dataLayer.ts';
import { LayerParamsControl } from './layerParams.ts';
import { LayerRecord, type ManagerSetting } from './layerRecord.ts';
import { LayerRefresh } from './layerRefresh.ts';
import { LayerVisibility } from './layerVisibility.ts';

/** One registered layer with everything that can be done to it. */
export interface ManagedLayer {
  readonly module: DataLayer;
  readonly record: LayerRecord;
  readonly refresh: LayerRefresh;
  readonly params: LayerParamsControl;
  readonly visibility: LayerVisibility;
}

export function manageLayer(module: DataLayer, setting: ManagerSetting): ManagedLayer {
  const record = new LayerRecord(module);
  const refresh = new LayerRefresh(record, setting);
  const params = new LayerParamsControl(record, setting);
  // Visibility comes last because it is handed the refresh and params parts, not just the record
  // and setting.
  return { module, record, refresh, params, visibility: new LayerVisibility(record, setting, refresh, params) };
}
