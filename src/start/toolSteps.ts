import type { ToolStep } from './pageTools.ts';
import { agent } from './steps/agent.ts';
import { annotations } from './steps/annotations.ts';
import { cockpitClouds } from './steps/cockpitClouds.ts';
import { recentImagery } from './steps/recentImagery.ts';
import { scenes } from './steps/scenes.ts';

/** The features that need the globe, the controls and the layers together, in start order. */
// biome-ignore format: one line each
export const TOOL_STEPS: readonly ToolStep[] = [
  scenes,
  annotations,
  agent,
  cockpitClouds,
  recentImagery,
];
