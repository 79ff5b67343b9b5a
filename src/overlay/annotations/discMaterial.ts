import { type CallbackProperty, Color, Event, type JulianDate, Material, type Property } from '@cesium/engine';

const DISC_TYPE = 'ZlmGroundDisc';

const DISC_SHADER = `
czm_material czm_getMaterial(czm_materialInput materialInput) {
  czm_material material = czm_getDefaultMaterial(materialInput);
  float fromMiddle = 2.0 * distance(materialInput.st, vec2(0.5));
  material.diffuse = color.rgb;
  material.alpha = color.a * (1.0 - smoothstep(radius * 0.97, radius, fromMiddle));
  return material;
}`;

let registered = false;

function ensureDiscFabricRegistered(): void {
  if (registered) return;
  registered = true;
  new Material({
    translucent: true,
    fabric: { type: DISC_TYPE, uniforms: { color: Color.WHITE, radius: 1 }, source: DISC_SHADER },
  });
}

interface DiscUniforms {
  color?: Color;
  radius?: number;
}

/**
 * A disc that changes its size inside a shape that doesn't. The engine builds a shape of changing size anew in every
 * frame, which takes longer than all the rest of a mark.
 */
export class DiscMaterialProperty {
  /** Not so, but said: the engine reads materials on the ground every frame anyway, and rebuilds the others' shapes. */
  readonly isConstant = true;
  readonly definitionChanged = new Event();
  readonly #color: CallbackProperty;
  readonly #radius: () => number;

  /** The radius is a share of the shape's, read every frame. */
  constructor(color: CallbackProperty, radius: () => number) {
    ensureDiscFabricRegistered();
    this.#color = color;
    this.#radius = radius;
  }

  getType(): string {
    return DISC_TYPE;
  }

  getValue(time?: JulianDate, result: DiscUniforms = {}): DiscUniforms {
    result.color = this.#color.getValue(time, result.color);
    result.radius = this.#radius();
    return result;
  }

  equals(other?: Property): boolean {
    return (other as unknown) === this;
  }
}
