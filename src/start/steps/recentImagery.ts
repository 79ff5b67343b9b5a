import { createRecentImageryBoxTool, type RecentImageryBoxTool } from '../../layers/imagery/recent/boxTool.ts';
import type { RecentImageryLayer } from '../../layers/imagery/recent/recentImageryLayer.ts';
import { RECENT_IMAGERY_LAYER_ID } from '../../layers/imagery/recent/recentImageryState.ts';
import { createRecentImageryPanel } from '../../ui/recentImagery/recentImageryPanel.ts';
import type { ToolStep } from '../pageTools.ts';

declare global {
  interface Window {
    __zlmRecentImagery?: { layer: RecentImageryLayer; tool: RecentImageryBoxTool };
  }
}

/** Joins the recent imagery layer to its box tool and its panel. */
export const recentImagery: ToolStep = ({ scene: { viewer, tileset }, data, defer }) => {
  const layer = data.catalog.get(RECENT_IMAGERY_LAYER_ID) as RecentImageryLayer | undefined;
  if (!layer) return;
  layer.attachTileset(tileset);
  const tool = createRecentImageryBoxTool({
    viewer,
    onBox: layer.setBox,
    onCancel: (_, message, box) => message && layer.reportBoxRefusal(message, box),
    onActive: layer.setToolActive,
    onEscape: layer.clearPreview,
  });
  data.presentation.attachRecentImagery((container) => createRecentImageryPanel({ container, layer, viewer, tool }));
  const handle = { layer, tool };
  window.__zlmRecentImagery = handle;
  defer(() => {
    if (window.__zlmRecentImagery === handle) delete window.__zlmRecentImagery;
    data.presentation.attachRecentImagery(null);
    tool.destroy();
  });
};
