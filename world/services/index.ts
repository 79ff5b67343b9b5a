import type { WorldService } from '../service.ts';
import { esriImagery } from './esriImagery.ts';

/** Every outside service that the simulated Earth stands in for, one file each. */
export const WORLD_SERVICES: readonly WorldService[] = [esriImagery];
