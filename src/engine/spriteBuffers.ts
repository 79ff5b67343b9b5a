import type { BillboardCollection } from '@cesium/engine';

/** WebGL's hint for a buffer that is written often. */
const STREAM_DRAW = 0x88e0;
/** Places in the engine's lists of a billboard's properties. */
const SHOW = 0;
const COLOR = 8;

interface UntypedCollection {
  readonly _buffersUsage: number[];
  readonly _propertiesChanged: Uint32Array;
}

/**
 * The engine builds all buffers of a collection anew when a property begins to change, and again in the first frame in
 * which it rests. Billboards that move a dozen times a second pay for both at each step. In this collection, a property
 * that has changed once counts as changing for good, and only the changed billboards are written.
 */
export function keepBuffers(collection: BillboardCollection): BillboardCollection {
  return Object.assign(collection, { computeNewBuffersUsage });
}

/** True when the buffers must be built anew. */
function computeNewBuffersUsage(this: UntypedCollection): boolean {
  const { _buffersUsage: usage, _propertiesChanged: changes } = this;
  // A transparent billboard is written as hidden, and a new colour alone would not bring it back.
  changes[SHOW] ||= changes[COLOR]!;
  let isNew = false;
  for (let property = 0; property < changes.length; property++) {
    if (changes[property] === 0 || usage[property] === STREAM_DRAW) continue;
    usage[property] = STREAM_DRAW;
    isNew = true;
  }
  return isNew;
}
