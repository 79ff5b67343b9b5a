import { CRT_CURVATURE, NVG_LENS } from '../overlay/styleLens.ts';
import anime from './shaders/anime.glsl?raw';
import common from './shaders/common.glsl?raw';
import noir from './shaders/noir.glsl?raw';
import optics from './shaders/optics.glsl?raw';
import retro from './shaders/retro.glsl?raw';
import sharpen from './shaders/sharpen.glsl?raw';
import snow from './shaders/snow.glsl?raw';
import surveillance from './shaders/surveillance.glsl?raw';
import thermal from './shaders/thermal.glsl?raw';

export interface StyleParameter {
  readonly default: number;
  readonly min: number;
  readonly max: number;
  readonly label: string;
}

export interface PostStyle {
  readonly name: string;
  /** By the name of the shader's uniform, in the order of the sliders. */
  readonly uniforms: Readonly<Record<string, StyleParameter>>;
  readonly fragmentShader: string;
}

const lensConstants = `
const float LENS_STRENGTH = float(${NVG_LENS.strength});
const float LENS_SQUARE = float(${NVG_LENS.square});
const float LENS_FOURTH = float(${NVG_LENS.fourth});
const float CRT_CURVATURE = float(${CRT_CURVATURE});
`;

export const SHARPEN_SHADER = common + sharpen;

/** The six effects that run over the rendered globe, in the order of their stages. The style "normal" has none. */
export const POST_STYLES: Readonly<Record<string, PostStyle>> = {
  retro: {
    name: 'retro',
    uniforms: {
      pixelation: { default: 5, min: 1, max: 10, label: 'Pixelation' },
      distortion: { default: 0, min: 0, max: 1, label: 'Distortion' },
      instability: { default: 0.4, min: 0, max: 1, label: 'Instability' },
    },
    fragmentShader: common + lensConstants + retro,
  },
  surveillance: {
    name: 'surveillance',
    uniforms: {
      gain: { default: 0.55, min: 0, max: 1, label: 'Gain' },
      bloom: { default: 0.3, min: 0, max: 1, label: 'Bloom' },
      scanlineStr: { default: 1, min: 0, max: 1, label: 'Scanlines' },
      pixelation: { default: 2.5, min: 1, max: 6, label: 'Pixelation' },
    },
    fragmentShader: common + optics + lensConstants + surveillance,
  },
  thermal: {
    name: 'thermal',
    uniforms: {
      sensitivity: { default: 0.75, min: 0, max: 1, label: 'Sensitivity' },
      bloom: { default: 0.65, min: 0, max: 1, label: 'Bloom' },
      mode: { default: 0, min: 0, max: 1, label: 'WHOT/BHOT' },
      pixelation: { default: 1.5, min: 1, max: 6, label: 'Pixelation' },
      palette: { default: 0, min: 0, max: 1, label: 'Ironbow' },
    },
    fragmentShader: common + optics + thermal,
  },
  anime: {
    name: 'anime',
    uniforms: {
      saturation: { default: 1, min: 0, max: 2, label: 'Saturation' },
      edgeThick: { default: 0.5, min: 0, max: 1, label: 'Edge Thickness' },
    },
    fragmentShader: common + anime,
  },
  noir: {
    name: 'noir',
    uniforms: {
      contrastAmt: { default: 1.2, min: 0, max: 2, label: 'Contrast' },
      grainAmt: { default: 0.5, min: 0, max: 1, label: 'Grain' },
      vignetteAmt: { default: 0.5, min: 0, max: 1, label: 'Vignette' },
    },
    fragmentShader: common + noir,
  },
  snow: {
    name: 'snow',
    uniforms: {
      density: { default: 0.6, min: 0, max: 1, label: 'Density' },
      wind: { default: 0.5, min: 0, max: 1, label: 'Wind' },
    },
    fragmentShader: common + snow,
  },
};
