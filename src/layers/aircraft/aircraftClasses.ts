/** What an aircraft is drawn as. */
export type AircraftClass =
  'light' | 'glider' | 'turboprop' | 'airliner' | 'widebody' | 'quadjet' | 'helicopter' | 'fastjet' | 'bizjet' | 'uav';

export const AIRCRAFT_CLASS_NAMES: Readonly<Record<AircraftClass, string>> = {
  light: 'Light aircraft',
  glider: 'Glider',
  turboprop: 'Turboprop',
  airliner: 'Airliner',
  widebody: 'Widebody',
  quadjet: 'Four-engine jet',
  helicopter: 'Helicopter',
  fastjet: 'Fast jet',
  bizjet: 'Business jet',
  uav: 'Drone',
};

const ICON_SCALES: Readonly<Record<AircraftClass, number>> = {
  light: 0.62,
  glider: 0.58,
  turboprop: 0.86,
  airliner: 1,
  widebody: 1.3,
  quadjet: 1.45,
  helicopter: 0.82,
  fastjet: 0.8,
  bizjet: 0.72,
  uav: 0.75,
};

export function aircraftIconScale(klass: string): number {
  return ICON_SCALES[klass as AircraftClass] ?? 1;
}

/** ICAO type designators. */
const TYPES: readonly (readonly [AircraftClass, string])[] = [
  [
    'fastjet',
    `F16 F15 F18 FA18 F14 F22 F35 F4 F5 A10 AV8B TYPH EUFI RFAL RAFL GRIP JAS39 TOR MIR2 M2000 SU27 SU30 SU33 SU34
    SU35 SU57 MG29 MIG29 MG31 J20 T38 HAWK L39 M346 T7A`,
  ],
  ['uav', 'Q1 Q4 Q9 MQ1 MQ4 MQ9 RQ4 TB2 SHDW HERN'],
  [
    'helicopter',
    `EC20 EC25 EC30 EC35 EC45 EC55 AS50 AS55 AS65 AS32 A109 A119 A139 A169 A189 B06 B06T B407 B412 B427 B429 B430 B505
    S76 S92 S61 S64 H60 H500 MD52 MD60 R22 R44 R66 EXEC EXPL GAZL LYNX NH90 PUMA SCAV UH1 B105 B212 B214 B222 AC H47
    H64`,
  ],
  ['quadjet', 'B741 B742 B743 B744 B748 B74S B74R B74D A388 A342 A343 A345 A346 A124 C5M A225 IL96 B52 A140'],
  [
    'widebody',
    `A306 A30B A310 A332 A333 A338 A339 A359 A35K B762 B763 B764 B772 B77L B773 B77W B778 B779 B788 B789 B78X MD11
    IL86 DC10 L101 A337 B767 B777 B787 C17 K35R`,
  ],
  [
    'turboprop',
    `DH8A DH8B DH8C DH8D AT43 AT44 AT45 AT46 AT72 AT73 AT75 AT76 SF34 SB20 SW3 SW4 E110 E120 C208 C212 C408 PC12 B190
    BE20 B350 B300 JS31 JS32 JS41 D228 D328 F50 F27 ATP TBM7 TBM8 TBM9 TBM0 PC6 C441 C425 DHC6 DHC7 C130 AN12 AN26
    AN32 SH36 CVLT SAAB A400`,
  ],
  [
    'glider',
    `DISC DUOD VENT NIMB NIM3 NIM4 JANS ARCE DG40 DG80 DG1T DG30 DG50 LS3 LS4 LS6 LS7 LS8 STD3 G103 G102 G104 PW5 PW6
    L13 L23 L33 PIK PEGA KEST TWIN AS33 ASW ASG ASK VENS GLID MOSQ DIMO`,
  ],
  [
    'bizjet',
    `C500 C501 C510 C525 C25A C25B C25C C25M C550 C551 C560 C56X C650 C680 C68A C700 C750 CL30 CL35 CL60 GLF2 GLF3
    GLF4 GLF5 GLF6 GA5C GA6C G150 G280 GL5T GL7T GLEX LJ23 LJ24 LJ25 LJ31 LJ35 LJ40 LJ45 LJ55 LJ60 LJ70 LJ75 FA10
    FA20 FA50 FA7X FA8X F900 F2TH H25A H25B H25C HDJT E50P E55P E545 E550 PC24 PRM1 BE40 ASTR WW24 SF50`,
  ],
  [
    'light',
    `C150 C152 C162 C172 C72R C175 C177 C180 C182 C185 C188 C206 C207 C210 C310 C337 SR20 SR22 S22T PA18 PA24 PA28
    P28A P28B P28R PA32 P32R PA34 PA38 PA44 PA46 DA20 DA40 DA42 DA62 BE33 BE35 BE36 BE58 BE76 BE19 BE23 BE24 M20P
    M20T AA1 AA5 GLAS COL4 RV4 RV6 RV7 RV8 RV9 RV10 RV14 GA8 G115 BL8 CH7`,
  ],
];

const CLASS_BY_TYPE = new Map(TYPES.flatMap(([klass, types]) => types.split(/\s+/).map((type) => [type, klass])));

/** What aircraft broadcast of themselves, as OpenSky numbers it and as ADS-B writes it. */
const CLASS_BY_CATEGORY = new Map<number | string, AircraftClass>([
  [2, 'light'],
  [3, 'airliner'],
  [4, 'airliner'],
  [5, 'airliner'],
  [6, 'widebody'],
  [7, 'fastjet'],
  [8, 'helicopter'],
  [9, 'glider'],
  ['A1', 'light'],
  ['A2', 'light'],
  ['A3', 'airliner'],
  ['A4', 'airliner'],
  ['A5', 'widebody'],
  ['A6', 'fastjet'],
  ['A7', 'helicopter'],
  ['B1', 'glider'],
]);

export interface AircraftKind {
  readonly typeCode?: string | null;
  readonly category?: number | string | null;
}

/** Airliners are what is left, so they aren't listed above. */
const AIRLINER_TYPE =
  /^(A19N|A2[01]N|A3(18|19|20|21)|B3[789X]M|B7[0-5]\d|BCS\d|CRJ.|E1[79]\d|E75.|E29\d|F100|F70|MD[89]\d|RJ\d+|SU95)$/;

/** For telling and counting: null where `classifyAircraft` only guesses. */
export function knownClassOf(kind: AircraftKind): AircraftClass | null {
  const isKnown = classOf(kind) || AIRLINER_TYPE.test(kind.typeCode?.trim().toUpperCase() ?? '');
  return isKnown ? classifyAircraft(kind) : null;
}

/** A listed type decides, as categories are often set wrongly. Many small aircraft have a type that isn't listed. */
export function classifyAircraft(kind: AircraftKind): AircraftClass {
  return classOf(kind) ?? 'airliner';
}

function classOf({ typeCode, category }: AircraftKind): AircraftClass | undefined {
  const byType = CLASS_BY_TYPE.get(typeCode?.trim().toUpperCase() ?? '') as AircraftClass | undefined;
  const key = typeof category === 'string' ? category.trim().toUpperCase() : (category ?? '');
  return byType ?? CLASS_BY_CATEGORY.get(key);
}
