import { Color, Event, type JulianDate, Material, type Property } from '@cesium/engine';

const FLOW_TYPE = 'ZlmRouteFlow';
const ALPHA = 0.95;
/** Dashes along the whole line, and how many of them pass in a second. */
const REPEAT = 64;
const SPEED = 0.55;
/** The lit share of each dash and its gap. */
const DUTY = 0.46;
/** In this time whole dashes pass. A clock that ran on for days would grow too large for the shader to move smoothly. */
const CLOCK_PERIOD_S = 20;

const FLOW_SHADER = `
czm_material czm_getMaterial(czm_materialInput materialInput) {
  czm_material material = czm_getDefaultMaterial(materialInput);
  float flow = fract(materialInput.st.s * repeat - time * speed);
  float on = 1.0 - smoothstep(duty - 0.08, duty + 0.08, flow);
  material.diffuse = color.rgb;
  material.alpha = color.a * max(on, 0.18);
  return material;
}`;

let registered = false;

/** Makes the material known to the engine, once per page. */
export function ensureFlowFabricRegistered(): void {
  if (registered) return;
  registered = true;
  new Material({
    translucent: true,
    fabric: {
      type: FLOW_TYPE,
      uniforms: { color: Color.WHITE, time: 0, repeat: REPEAT, duty: DUTY, speed: SPEED },
      source: FLOW_SHADER,
    },
  });
}

interface FlowUniforms {
  color?: Color;
  time?: number;
  repeat?: number;
  duty?: number;
  speed?: number;
}

/** Dashes that run along a line towards its end. */
export class FlowMaterialProperty {
  readonly isConstant = false;
  readonly definitionChanged = new Event();
  readonly #color: Color;
  readonly #alpha: () => number;

  /** The alpha is read every frame. */
  constructor(cssColor: string, alpha: () => number = () => 1) {
    ensureFlowFabricRegistered();
    this.#color = Color.fromCssColorString(cssColor);
    this.#alpha = alpha;
  }

  getType(): string {
    return FLOW_TYPE;
  }

  getValue(_time?: JulianDate, result: FlowUniforms = {}): FlowUniforms {
    result.color = Color.clone(this.#color, result.color);
    result.color.alpha = ALPHA * this.#alpha();
    result.time = (performance.now() / 1000) % CLOCK_PERIOD_S;
    result.repeat = REPEAT;
    result.duty = DUTY;
    result.speed = SPEED;
    return result;
  }

  equals(other?: Property): boolean {
    return (other as unknown) === this;
  }
}
