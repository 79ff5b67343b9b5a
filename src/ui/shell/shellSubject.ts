import type { PublishedSettings, RestoredSettings } from '../../data/links/shareLinkManager.ts';
import type { DataManager } from '../../data/manager/dataManager.ts';
import type { ShellParts } from './shellParts.ts';

/** What subjects add to `Controls`; each declares its own. */
// biome-ignore lint/suspicious/noEmptyInterface: the subjects' files fill it
export interface SubjectOperations {}

/**
 * All that the shell knows of one panel or controller, in a file of `subjects/`:
 *
 *     declare module '../shellParts.ts' { interface ShellParts { tides: TidePanel } }
 *     declare module '../shellSubject.ts' { interface SubjectOperations { showGauge(id: string): ToolActionResult } }
 *
 *     export const tides: ShellSubject = {
 *       setUp(parts) { parts.tides = createTidePanel({ showToast: (text) => parts.feedback.showToast(text) }); },
 *       operations: (parts) => ({ showGauge: (id) => parts.tides.show(id) }),
 *       tearDown: ({ tides }) => tides?.destroy(),
 *     };
 */
export interface ShellSubject {
  /** Called after the shared controls and the earlier subjects are built, and before the panels are laid out. */
  setUp?(parts: ShellParts): void;
  /** Every layer is registered, and none is restored yet. */
  connect?(parts: ShellParts, dataManager: DataManager): void;
  /** A long flight between cities or up to the globe view begins or ends; work that follows the view may pause. */
  onWorldJump?(parts: ShellParts, isJumping: boolean): void;
  /** The view is about to be reset to the whole globe: whoever holds the camera, such as the cockpit, lets go. */
  onGlobeReset?(parts: ShellParts): void;
  operations?(parts: ShellParts): Partial<SubjectOperations>;
  /** Its share of `getControlState`. */
  controlState?(parts: ShellParts): object;
  /** Its settings for share links. Also called before `setUp`. After a change, call `publishShareState`. */
  shareSettings?(parts: Partial<ShellParts>): PublishedSettings | undefined;
  restoreSettings?(parts: ShellParts, settings: RestoredSettings): void;
  /** Called in reverse order, and awaited. Also called when `setUp` never ran. */
  tearDown?(parts: Partial<ShellParts>): unknown;
}
