import type { Credits } from '../app/credits/dataCredits.ts';
import type { Geoid } from '../app/ground/geoid.ts';
import type { SurfaceServices } from '../app/ground/surfaceServices.ts';
import type { Navigation } from '../app/navigation.ts';
import type { RenderGovernor } from '../app/renderGovernor.ts';
import type { GlobeClicks } from '../overlay/picking/globeClicks.ts';
import type { PickOwners } from '../overlay/picking/pickOwners.ts';
import type { PointerOwnership } from '../overlay/picking/pointerOwnership.ts';
import type { EntityContext } from '../overlay/selection/entityContext.ts';
import type { AircraftPresentation } from '../overlay/selection/tr3bRegistry.ts';
import type { TrackedCamera } from '../overlay/selection/trackedCamera.ts';
import type { TrackedReadout } from '../overlay/selection/trackedReadout.ts';
import type { FocusDeemphasis } from '../overlay/sprites/focusDeemphasis.ts';
import type { SpriteOrder } from '../overlay/sprites/spriteOrder.ts';
import type { Trails } from '../overlay/sprites/trails.ts';
import type { worldOverlayHost } from '../overlay/world/worldOverlay.ts';

/**
 * What the catalog hands to every layer, beside the layer's own source. A layer names the parts it uses, so that its
 * tests need no others: `createTidesLayer({ source, overlay }: { source: TideSource } & Pick<LayerServices, 'overlay'>)`.
 */
export interface LayerServices {
  /** How high the ground is, be it terrain or 3D tiles. */
  readonly surface: SurfaceServices;
  readonly geoid: Geoid;
  /** Asks for frames. */
  readonly render: RenderGovernor;

  /** Labels and cards over the globe. */
  readonly overlay: typeof worldOverlayHost;
  /** Sends each click to the layer whose object or card is on top. The simplest way to make a layer clickable. */
  readonly clicks: GlobeClicks;
  /** Tells by which id a layer knows what the engine picked. */
  readonly picking: PickOwners;
  /** Tells which tool owns the pointer (to draw or drag), so that layers ignore its clicks. */
  readonly pointer: PointerOwnership;
  /** What the user selected, for panels and the agent. */
  readonly context: EntityContext;
  /** For every move of the camera that the user ordered. */
  readonly navigation: Navigation;
  /** Makes the camera follow a moving object. */
  readonly camera: TrackedCamera;
  /** The card of the followed object. */
  readonly readout: TrackedReadout;

  /** Keeps the icons of all layers stacked in one order. */
  readonly sprites: SpriteOrder;
  readonly trails: Trails;
  /** Dims icons that cover the followed object. */
  readonly focus: FocusDeemphasis;
  /** Aircraft whose look the user has changed. */
  readonly aircraftPresentation: AircraftPresentation;

  /** Shows the credits of data sources. */
  readonly credits: Credits;
  /** Tells Detection that the layer's objects have changed. Not needed after the data manager's own `update` calls. */
  readonly markSourcesChanged: (reason: string) => void;

  /** The URL of a file of the page, such as "/models/jet.glb". */
  readonly resolveAsset: (path: string) => string;
  /** Aborts when the application is destroyed. */
  readonly signal: AbortSignal;
}
