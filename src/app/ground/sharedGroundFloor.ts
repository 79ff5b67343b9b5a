import { requestServices } from '../serverClient/backendClient.ts';
import { createGroundFloor } from './groundFloor.ts';
import { createTerrainHeights } from './terrainHeights.ts';

/** The ground of everyone who is built without the application's scene. It knows the terrain alone, no 3D tiles. */
export const sharedGroundFloor = createGroundFloor({
  terrain: createTerrainHeights({ source: requestServices.terrain }),
});
