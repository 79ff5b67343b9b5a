/** Colours of the Detection overlay. */
export interface DetectionStyle {
  /** Brackets and leaders. */
  line: string;
  label: string;
  labelBg: string;
  /** Of a callout: dense enough that its smaller text reads over snow. */
  plate: string;
  glow: string;
  dim: string;
  cardBorder: string;
  blend: 'screen';
  filter: string;
  /** Strength of the scanlines. */
  scanline: number;
  tiers: Readonly<Record<string, string>>;
}

const TRANSIT_TIERS = {
  transit_bus: '#5EF08A',
  transit_tram: '#FFC24A',
  transit_subway: '#FF4538',
  transit_rail: '#D9A6FF',
  transit_ferry: '#5FD6FF',
  transit_unknown: '#D8DDE5',
};

/** By visual style; `_default` serves all that aren't named. */
export const DETECTION_STYLES: Readonly<Record<string, DetectionStyle>> & { readonly _default: DetectionStyle } = {
  retro: {
    line: 'rgba(255, 176, 56, 0.88)',
    label: 'rgba(255, 216, 128, 0.95)',
    labelBg: 'rgba(30, 12, 0, 0.72)',
    plate: 'rgba(30, 12, 0, 0.75)',
    glow: 'rgba(255, 176, 56, 0.45)',
    dim: 'rgba(214, 178, 120, 0.66)',
    cardBorder: 'rgba(255, 216, 128, 0.12)',
    blend: 'screen',
    filter: 'contrast(1.08) saturate(1.04)',
    scanline: 0.085,
    tiers: {
      civil: '#ffd27a',
      military: '#ff8a3c',
      sea: '#ffc06a',
      space: '#ffe0a0',
      vehicle: '#d0a060',
      veh_jam: '#ff3b30',
      veh_slow: '#ffb300',
      veh_free: '#00ff66',
      veh_nodata: '#c9c9c9',
      ...TRANSIT_TIERS,
    },
  },
  surveillance: {
    line: 'rgba(120, 255, 130, 0.9)',
    label: 'rgba(225, 255, 210, 0.97)',
    labelBg: 'rgba(6, 16, 6, 0.78)',
    plate: 'rgba(6, 16, 6, 0.75)',
    glow: 'rgba(120, 255, 120, 0.42)',
    dim: 'rgba(160, 210, 160, 0.66)',
    cardBorder: 'rgba(225, 255, 210, 0.12)',
    blend: 'screen',
    filter: 'contrast(1.12) saturate(1.12)',
    scanline: 0.09,
    tiers: {
      civil: '#8fe89a',
      military: '#ff5a47',
      sea: '#a6f0c0',
      space: '#9fe8ff',
      vehicle: '#ffc24a',
      veh_jam: '#ff4538',
      veh_slow: '#ffc24a',
      veh_free: '#45d8ff',
      veh_nodata: '#dcdcdc',
      ...TRANSIT_TIERS,
    },
  },
  thermal: {
    line: 'rgba(255, 224, 170, 0.95)',
    label: 'rgba(255, 236, 208, 0.98)',
    labelBg: 'rgba(20, 20, 20, 0.66)',
    plate: 'rgba(20, 20, 20, 0.75)',
    glow: 'rgba(255, 224, 170, 0.42)',
    dim: 'rgba(214, 200, 176, 0.66)',
    cardBorder: 'rgba(255, 236, 208, 0.12)',
    blend: 'screen',
    filter: 'contrast(1.1) saturate(1.08)',
    scanline: 0.04,
    tiers: {
      civil: '#ffffff',
      military: '#ff7a5c',
      sea: '#ffd0b0',
      space: '#d0e0ff',
      vehicle: '#ffcf9f',
      veh_jam: '#ff4538',
      veh_slow: '#ffc24a',
      veh_free: '#2ecc71',
      veh_nodata: '#d8d8d8',
      ...TRANSIT_TIERS,
    },
  },
  _default: {
    line: 'rgba(0, 244, 255, 0.9)',
    label: 'rgba(200, 250, 255, 0.97)',
    labelBg: 'rgba(2, 18, 26, 0.66)',
    plate: 'rgba(2, 18, 26, 0.75)',
    glow: 'rgba(0, 244, 255, 0.4)',
    dim: 'rgba(150, 200, 215, 0.66)',
    cardBorder: 'rgba(255, 255, 255, 0.12)',
    blend: 'screen',
    filter: 'contrast(1.05) saturate(1.05)',
    scanline: 0.05,
    tiers: {
      civil: '#22e0ff',
      military: '#ffb347',
      sea: '#3fe0c8',
      space: '#bda4ff',
      vehicle: '#8fa6b4',
      veh_jam: '#e05252',
      veh_slow: '#f0b23e',
      veh_free: '#2ecc71',
      veh_nodata: '#c9c9c9',
      ...TRANSIT_TIERS,
    },
  },
};
