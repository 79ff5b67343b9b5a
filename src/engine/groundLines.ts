import { type BoundingSphere, GroundPolylinePrimitive } from '@cesium/engine';

interface UntypedGroundLine {
  readonly _primitive?: {
    /** As the geometry says, and as the frame uses them. */
    readonly _boundingSpheres: readonly BoundingSphere[];
    readonly _boundingSphereWC: readonly BoundingSphere[];
  };
  update(frameState: unknown): void;
}

let mended = false;

/**
 * Closes the gap that a line on the ground has in its middle when seen from straight above. The engine thinks that the
 * line's volume reaches half as deep as it does, and ends the view too early. Harmless when called again.
 */
export function mendGroundLines(): void {
  if (mended) return;
  mended = true;
  const lines = GroundPolylinePrimitive.prototype as unknown as UntypedGroundLine;
  const { update } = lines;
  lines.update = function (frameState) {
    update.call(this, frameState);
    if (!this._primitive) return;
    const { _boundingSpheres: spheres, _boundingSphereWC: used } = this._primitive;
    for (let i = 0; i < spheres.length; i++) used[i]!.radius = 2 * spheres[i]!.radius;
  };
}
