import type { ReferentStore } from '../referentStore.ts';
import type { PointerTracker } from './pointerTracker.ts';

/** Which part of the view the model saw in its last image. */
export interface RetainedImageFrame {
  readonly kind: 'crop' | 'viewport';
  /** Fractions of the view. */
  readonly rect: { readonly x: number; readonly y: number; readonly w: number; readonly h: number } | null;
  readonly cameraKey: string | null;
}

/** What "this", "here" and "the second one" are looked up in. */
export interface DeixisContext {
  readonly pointer?: Pick<PointerTracker, 'activeSnapshot'> | null;
  readonly referents?: ReferentStore;
  readonly cameraKey?: () => string | null;
  readonly imageFrame?: () => RetainedImageFrame | null | undefined;
  readonly onPointerUsed?: () => void;
}
