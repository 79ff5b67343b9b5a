export const METRES_PER_FOOT = 0.3048;
export const FEET_PER_METRE = 3.28084;
export const METRES_PER_NAUTICAL_MILE = 1_852;
export const MPS_PER_KNOT = 0.514444;
export const KNOTS_PER_MPS = 1.944;
