import { element } from '../../lib/element.ts';
import type { StyleParameter } from '../postStyles.ts';

export interface ParameterSliders {
  uniforms: Readonly<Record<string, StyleParameter>>;
  readValue(name: string): number;
  writeValue(name: string, value: number): void;
}

/** One slider for each parameter of a style. */
export function createStyleParameterRows(sliders: ParameterSliders): HTMLElement[] {
  return Object.keys(sliders.uniforms).map((name) => row(name, sliders));
}

function row(name: string, { uniforms, readValue, writeValue }: ParameterSliders): HTMLElement {
  const { label, min, max } = uniforms[name]!;
  const decimals = max <= 1 ? 2 : 1;
  const slider = element('input', {
    type: 'range',
    class: 'param-slider',
    'aria-label': label,
    min: String(min),
    max: String(max),
    step: max <= 1 ? '0.01' : '0.1',
  });
  slider.value = String(readValue(name));
  const value = element('span', { class: 'param-value' }, slider.valueAsNumber.toFixed(decimals));
  slider.addEventListener('input', () => {
    writeValue(name, slider.valueAsNumber);
    value.textContent = slider.valueAsNumber.toFixed(decimals);
  });
  return element('div', { class: 'param-slider-row' }, element('span', { class: 'param-label' }, label), slider, value);
}
