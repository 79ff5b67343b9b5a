import type { WorldService } from '../service.ts';
import { esriImagery } from './esriImagery.ts';
import { openFreeMap } from './openFreeMap.ts';
import { osmTiles } from './osmTiles.ts';
import { reearthTerrain } from './reearthTerrain.ts';

/** Every outside service that the simulated Earth stands in for, one file each. */
export const WORLD_SERVICES: readonly WorldService[] = [esriImagery, openFreeMap, osmTiles, reearthTerrain];
