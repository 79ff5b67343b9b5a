/** The worked examples of every introduction to ADS-B. */
export const TEST_FRAMES = {
  /** 4840D6 is KLM1023. */
  identification: '8D4840D6202CC371C32CE0576098',
  /** 40621D at 38,000 ft; with the even frame last, at 52.2572, 3.9194. */
  even: '8D40621D58C382D690C8AC2863A7',
  odd: '8D40621D58C386435CC412692AD6',
  /** 485020 at 159 kt on 182.9°, sinking by 832 ft a minute. */
  velocity: '8D485020994409940838175B284F',
  /** 484175 taxis at Schiphol; with the odd frame last, at 52.3206, 4.7347. */
  surfaceEven: '8C4841753AAB238733C8CD4020B1',
  surfaceOdd: '8C4841753A8A35323FAEBDAC702D',
};

export function frameOf(hex: string): Uint8Array {
  return Uint8Array.from(hex.match(/../g)!, (byte) => Number.parseInt(byte, 16));
}

/** The frame on the air, as I/Q bytes at two samples a bit. */
export function burstOf(hex: string): Uint8Array {
  const bits = [...frameOf(hex)].map((byte) => byte.toString(2).padStart(8, '0')).join('');
  const pulses = `1010000101000000${bits.replace(/./g, (bit) => (bit === '1' ? '10' : '01'))}`;
  return Uint8Array.from([...pulses].flatMap((pulse) => [pulse === '1' ? 200 : 128, 128]));
}
