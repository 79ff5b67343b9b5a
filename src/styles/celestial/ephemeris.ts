import { Cartesian3, JulianDate, Matrix3, Simon1994PlanetaryPositions, Transforms } from '@cesium/engine';

/** Unit vectors from the Earth's centre, in its fixed frame. */
export interface SkyDirections {
  readonly sun: Cartesian3;
  readonly moon: Cartesian3;
}

export function skyDirectionsAt(date: Date): SkyDirections {
  const time = JulianDate.fromDate(date);
  // The exact rotation is missing until the engine has loaded its tables of the Earth's orientation.
  const toFixed = Transforms.computeIcrfToFixedMatrix(time) ?? Transforms.computeTemeToPseudoFixedMatrix(time);
  const direction = (inertial: Cartesian3) =>
    Cartesian3.normalize(Matrix3.multiplyByVector(toFixed, inertial, inertial), inertial);
  return {
    sun: direction(Simon1994PlanetaryPositions.computeSunPositionInEarthInertialFrame(time)),
    moon: direction(Simon1994PlanetaryPositions.computeMoonPositionInEarthInertialFrame(time)),
  };
}
