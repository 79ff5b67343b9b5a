import type { ShellSubject } from './shellSubject.ts';
import { awareness } from './subjects/awareness.ts';
import { cctv } from './subjects/cctv.ts';
import { cockpit } from './subjects/cockpit.ts';
import { contextModes } from './subjects/contextModes.ts';
import { directions } from './subjects/directions.ts';
import { flood } from './subjects/flood.ts';
import { layerPanels } from './subjects/layerPanels.ts';
import { localReceiver } from './subjects/localReceiver.ts';
import { location } from './subjects/location.ts';
import { radio } from './subjects/radio.ts';
import { streetLevel } from './subjects/streetLevel.ts';
import { visuals } from './subjects/visuals.ts';
import { weather } from './subjects/weather.ts';

/** The page's panels and other controllers, in start order. */
// biome-ignore format: one line each
export const SHELL_SUBJECTS: readonly ShellSubject[] = [
  visuals,
  contextModes,
  cockpit,
  cctv,
  awareness,
  directions,
  flood,
  localReceiver,
  radio,
  location,
  streetLevel,
  weather,
  layerPanels,
];
