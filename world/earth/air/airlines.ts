/**
 * Lists the invented airlines from which the fleet makes its scheduled traffic. Each row packs
 * hubs and types into strings separated by spaces, which are split once at load into the exported
 * AIRLINES. Order and repetition carry weight: earlier hubs are drawn more often, and a type named
 * twice is drawn twice as often. The order of the rows also sets the index of each aircraft built
 * from them.
 */
export interface Airline {
  /** Begins its callsigns. */
  readonly icao: string;
  readonly iata: string;
  readonly name: string;
  /** How pilots say it. */
  readonly spoken: string;
  readonly country: string;
  /** Airports by their three letters. */
  readonly hubs: readonly string[];
  /** Type designators, each as often as it flies. */
  readonly types: readonly string[];
  readonly aircraft: number;
}

/**
 * Country must have a row in the registers, and every type one in the aircraft types, or building
 * the fleet throws. Each hub must be the three letters of a known airport.
 */
type Row = [icao: string, iata: string, name: string, country: string, aircraft: number, hubs: string, types: string];

/**
 * Eight entries, so each doubled type has two chances in eight. B789 and A359 are the long-range
 * ones, a quarter of the draws.
 */
const MIXED = 'A320 A320 B738 B738 A321 B38M B789 A359';
/**
 * A321 is the one A3 here: it gets the shorter range and two return trips a round, where the A5
 * types get one.
 */
const FAR = 'B789 B77W A359 A333 A388 A321';
const NEAR = 'A320 A20N B738 B38M';
/**
 * AT76 and DH8D are A2 and normally stay within 900 km; E190 is A3 and reaches farther.
 */
const SHORT = 'AT76 DH8D E190';

/** All are made up. */
const ROWS: readonly Row[] = [
  ['ZBA', 'ZB', 'Bluebonnet Air', 'US', 420, 'AUS DFW IAH DEN PHX', 'B738 B738 B38M A321 B789'],
  ['ZLK', 'ZK', 'Lakeshore Airways', 'US', 420, 'ORD DTW MSP CLT', 'A320 A321 E190 B738 B789 A333'],
  ['ZAT', 'ZA', 'Atlantic Crown', 'US', 380, 'JFK ATL MIA BOS EWR', 'A321 B738 A320 B789 B77W'],
  ['ZPC', 'ZP', 'Pacific Crest', 'US', 360, 'LAX SFO SEA LAS SAN', 'B38M A321 B738 B789'],
  ['ZRU', 'ZR', 'Roadrunner Regional', 'US', 240, 'AUS SAT DFW DEN SLC', SHORT],
  ['ZFX', 'ZF', 'Fairweather Cargo', 'US', 130, 'MEM SDF ANC ONT', 'B744 B77W A333 B744'],
  ['ZMP', 'ZM', 'Maple Wings', 'CA', 170, 'YYZ YVR YUL YYC', MIXED],
  ['ZHL', 'ZH', 'Moorland Express', 'GB', 200, 'LGW STN MAN EDI', NEAR],
  ['ZTH', 'ZT', 'Thames Atlantic', 'GB', 140, 'LHR', FAR],
  ['ZLM', 'ZL', 'Zelm Air', 'DE', 200, 'FRA MUC BER', MIXED],
  ['ZRN', 'ZN', 'Rhine Link', 'DE', 90, 'DUS CGN STR', SHORT],
  ['ZLU', 'ZU', 'Lumière Airways', 'FR', 170, 'CDG ORY LYS NCE', MIXED],
  ['ZSO', 'ZO', 'Solana', 'ES', 160, 'MAD BCN AGP PMI', NEAR],
  ['ZTV', 'ZV', 'Tevere', 'IT', 100, 'FCO MXP', MIXED],
  ['ZPD', 'ZD', 'Polder Jet', 'NL', 110, 'AMS EIN', MIXED],
  ['ZAL', '4Z', 'Alpina', 'CH', 60, 'ZRH GVA', MIXED],
  ['ZSH', '5Z', 'Shamrock Low', 'IE', 230, 'DUB STN BGY BRU', 'B738 B38M'],
  ['ZNR', '6Z', 'Nordlys', 'NO', 110, 'OSL ARN CPH BGO', NEAR],
  ['ZVI', '7Z', 'Vistula', 'PL', 70, 'WAW KRK GDN', 'B738 E190 B789'],
  ['ZTG', '8Z', 'Tagus', 'PT', 60, 'LIS OPO', MIXED],
  ['ZAE', '9Z', 'Aegean Blue', 'GR', 50, 'ATH SKG HER', 'A320 AT76'],
  ['ZBO', '2Z', 'Bosporus', 'TR', 220, 'IST SAW ESB AYT', MIXED],
  ['ZFC', 'Z2', 'Falcon Gulf', 'AE', 180, 'DXB AUH', FAR],
  ['ZPR', 'Z3', 'Pearl Qatar', 'QA', 120, 'DOH', FAR],
  ['ZDU', 'Z4', 'Dune Air', 'SA', 90, 'RUH JED', MIXED],
  ['ZMY', 'Z5', 'Mayura', 'IN', 260, 'DEL BOM BLR HYD MAA', 'A320 A20N A321 AT76'],
  ['ZLG', 'Z6', 'Long River', 'CN', 330, 'PEK PVG CAN SZX CTU', MIXED],
  ['ZHK', 'Z7', 'Harbour Dragon', 'CN', 90, 'HKG', FAR],
  ['ZSK', 'Z8', 'Sakura Sky', 'JP', 190, 'HND NRT KIX CTS FUK', 'B738 B789 B77W DH8D'],
  ['ZHN', 'Z9', 'Hangang', 'KR', 110, 'ICN GMP CJU', MIXED],
  ['ZOR', 'Y2', 'Orchid', 'SG', 90, 'SIN', FAR],
  ['ZSM', 'Y3', 'Siam Lotus', 'TH', 90, 'BKK DMK HKT', MIXED],
  ['ZGD', 'Y4', 'Nusantara Pearl', 'ID', 130, 'CGK SUB DPS', 'B738 A320 AT76'],
  ['ZSC', 'Y5', 'Coral Coast Air', 'AU', 170, 'SYD MEL BNE PER', 'B738 A321 B789 DH8D'],
  ['ZKW', 'Y6', 'Kiwi Blue', 'NZ', 50, 'AKL WLG CHC', 'A320 AT76 B789'],
  ['ZSP', 'Y7', 'Springbok Wings', 'ZA', 50, 'JNB CPT', MIXED],
  ['ZAX', 'Y8', 'Axum', 'ET', 60, 'ADD', MIXED],
  ['ZAM', 'Y9', 'Amazonas', 'BR', 180, 'GRU GIG BSB', 'A320 A20N E190 AT76 B789'],
  ['ZAZ', 'X2', 'Agave Line', 'MX', 120, 'MEX GDL MTY CUN', NEAR],
  ['ZAN', 'X3', 'Andina', 'CL', 80, 'SCL BOG LIM', MIXED],
];

/**
 * Splitting at single spaces means that a doubled space in a row would add an empty entry to the
 * draw. Capitals keep their accents: Lumière Airways is spoken as LUMIÈRE AIRWAYS.
 */
export const AIRLINES: readonly Airline[] = ROWS.map(([icao, iata, name, country, aircraft, hubs, types]) => ({
  icao,
  iata,
  name,
  spoken: name.toUpperCase(),
  country,
  hubs: hubs.split(' '),
  types: types.split(' '),
  aircraft,
}));
