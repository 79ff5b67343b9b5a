/**
 * Keeps a fixed table of aircraft types and finds them by designator. The rows are turned once, at
 * load, into objects in a map keyed by code; neither rows nor map is exported, so aircraftType is
 * the way in. The fleet draws its types from here, and the speeds, ceiling and roll then shape leg
 * times, cruise heights, turns and runway lengths. The category also decides an airline's range,
 * so changing it changes routes.
 */
export interface AircraftType {
  /** ICAO's designator. */
  readonly code: string;
  readonly maker: string;
  readonly name: string;
  /** What it says of its size: A1 light to A5 heavy, A6 fast, A7 rotorcraft, B1 glider, B6 drone. */
  readonly category: string;
  /**
   * In metres per second. Among small aircraft the fleet takes more than 200 for a jet, so the
   * C25A at 205 may fly to other fields while the PC12 at 140 tours round its own.
   */
  readonly cruiseMps: number;
  readonly ceilingM: number;
  /** Speed at which it leaves the ground, and how far it rolls until then. */
  readonly liftOffMps: number;
  readonly rollM: number;
}

/**
 * The four numbers are cruise speed, ceiling, lift-off speed and roll. They share one type, so the
 * compiler would not notice two of them swapped.
 */
type Row = [code: string, maker: string, name: string, category: string, ...numbers: [number, number, number, number]];

const ROWS: readonly Row[] = [
  ['A320', 'Airbus', 'A320 214', 'A3', 231, 11_900, 75, 1700],
  ['A321', 'Airbus', 'A321 211', 'A3', 231, 11_900, 79, 1900],
  ['A20N', 'Airbus', 'A320 251N', 'A3', 231, 12_000, 75, 1600],
  ['B738', 'Boeing', '737 8AS', 'A3', 233, 12_200, 77, 1800],
  ['B38M', 'Boeing', '737 MAX 8', 'A3', 233, 12_300, 77, 1800],
  ['E190', 'Embraer', 'ERJ-190 100 IGW', 'A3', 226, 12_000, 71, 1500],
  ['AT76', 'ATR', 'ATR 72 212A', 'A2', 141, 7300, 57, 1100],
  ['DH8D', 'Bombardier', 'DHC-8 402', 'A2', 172, 7500, 60, 1200],
  ['B789', 'Boeing', '787-9', 'A5', 250, 12_800, 82, 2300],
  ['B77W', 'Boeing', '777 300ER', 'A5', 251, 12_500, 85, 2500],
  ['A359', 'Airbus', 'A350 941', 'A5', 250, 12_800, 80, 2200],
  ['A333', 'Airbus', 'A330 343', 'A5', 242, 12_200, 80, 2200],
  ['A388', 'Airbus', 'A380 861', 'A5', 251, 12_500, 82, 2500],
  ['B744', 'Boeing', '747 400F', 'A5', 250, 12_000, 88, 2600],
  ['C172', 'Cessna', '172S', 'A1', 58, 3000, 30, 300],
  ['P28A', 'Piper', 'PA-28 181', 'A1', 60, 3000, 32, 350],
  ['SR22', 'Cirrus', 'SR22', 'A1', 86, 4200, 36, 400],
  ['DA42', 'Diamond', 'DA 42', 'A1', 82, 4500, 38, 450],
  ['PC12', 'Pilatus', 'PC-12/47E', 'A1', 140, 8500, 42, 600],
  ['DUOD', 'Schempp-Hirth', 'Duo Discus', 'B1', 33, 2200, 27, 250],
  ['C25A', 'Cessna', 'Citation CJ2', 'A2', 205, 12_500, 55, 1000],
  ['CL35', 'Bombardier', 'Challenger 350', 'A3', 232, 13_100, 63, 1300],
  ['GLF6', 'Gulfstream', 'G650', 'A3', 252, 14_300, 66, 1500],
  ['B06', 'Bell', '206B', 'A7', 52, 900, 6, 40],
  ['EC35', 'Airbus Helicopters', 'EC135 T3', 'A7', 64, 1100, 6, 40],
  ['A139', 'Leonardo', 'AW139', 'A7', 75, 1500, 6, 40],
  ['C17', 'Boeing', 'C-17A Globemaster III', 'A5', 228, 10_700, 75, 1800],
  ['K35R', 'Boeing', 'KC-135R Stratotanker', 'A5', 228, 8500, 80, 2200],
  ['E3TF', 'Boeing', 'E-3 Sentry', 'A5', 205, 9100, 80, 2200],
  ['C130', 'Lockheed Martin', 'C-130J Hercules', 'A4', 165, 7600, 60, 1000],
  ['A400', 'Airbus', 'A400M Atlas', 'A4', 205, 9400, 62, 1100],
  ['F16', 'Lockheed Martin', 'F-16C Fighting Falcon', 'A6', 240, 8200, 80, 700],
  ['H60', 'Sikorsky', 'UH-60M Black Hawk', 'A7', 75, 700, 6, 40],
  ['Q9', 'General Atomics', 'MQ-9A Reaper', 'B6', 88, 6700, 46, 900],
];

/**
 * A code entered twice would silently keep its later row.
 */
const TYPES = new Map(
  ROWS.map(([code, maker, name, category, cruiseMps, ceilingM, liftOffMps, rollM]): [string, AircraftType] => [
    code,
    { code, maker, name, category, cruiseMps, ceilingM, liftOffMps, rollM },
  ]),
);

/**
 * Throws on an unknown code, so a misspelt designator stops the building of a fleet as soon as a
 * draw picks it.
 */
export function aircraftType(code: string): AircraftType {
  const type = TYPES.get(code);
  if (!type) throw new Error(`The simulated Earth has no aircraft of type ${code}.`);
  return type;
}
