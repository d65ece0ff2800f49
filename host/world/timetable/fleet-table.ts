/**
 * The aircraft types that an airline uses for flights to Taiwan. Each entry applies up to the distance `reachKm`. The
 * shortest distance comes first.
 */
type FleetRow = readonly (readonly [reachKm: number, ...types: string[]])[];

const FAR = Number.POSITIVE_INFINITY;
const NARROW_737: FleetRow = [[FAR, 'B738']];
const NARROW_320: FleetRow = [[FAR, 'A320']];
const NARROW_321: FleetRow = [[FAR, 'A321']];

// Aircraft types by airline. They are estimates, because no open source tells which type is used for which flight.
export const FLEETS: Readonly<Record<string, FleetRow>> = {
  '3U': [[FAR, 'A321', 'A333']],
  '5J': [[FAR, 'A20N', 'A321']],
  '7C': NARROW_737,
  '9C': NARROW_320,
  AE: NARROW_737,
  AI: [[FAR, 'B788']],
  AK: NARROW_320,
  B7: NARROW_321,
  BI: [[FAR, 'A20N']],
  BR: [
    [1100, 'A321', 'A333'],
    [2600, 'A321', 'A333', 'B78X'],
    [4800, 'A333', 'B789', 'B78X'],
    [FAR, 'B77W', 'B77W', 'B789'],
  ],
  BX: NARROW_321,
  CA: [[FAR, 'A321', 'A333']],
  CI: [
    [2400, 'A21N', 'A21N', 'A333'],
    [4800, 'A333', 'A21N', 'A359'],
    [FAR, 'A359', 'B77W'],
  ],
  CX: [[FAR, 'A21N', 'A333', 'A359', 'B77W']],
  CZ: [[FAR, 'A321', 'A333']],
  D7: [[FAR, 'A333']],
  DL: [[FAR, 'A339', 'A359']],
  EK: [[FAR, 'A388', 'B77W']],
  FD: NARROW_320,
  FM: [[FAR, 'B738', 'B789']],
  GA: [[FAR, 'A333']],
  GJ: NARROW_320,
  GK: NARROW_320,
  HB: NARROW_737,
  HO: [[FAR, 'A321', 'B789']],
  HU: [[FAR, 'B738', 'A333']],
  HX: [[FAR, 'A333', 'A320']],
  IT: [[FAR, 'A20N', 'A320', 'A20N']],
  JL: [[FAR, 'B788', 'B789']],
  JX: [
    [2600, 'A21N', 'A339'],
    [4800, 'A21N', 'A339'],
    [FAR, 'A359'],
  ],
  KE: [[FAR, 'B77W', 'A333', 'B789']],
  KL: [[FAR, 'B789', 'B77W']],
  LJ: NARROW_737,
  MF: [[FAR, 'B738']],
  MH: [[FAR, 'A333', 'B738']],
  MM: [[FAR, 'A20N', 'A320']],
  MU: [[FAR, 'A321', 'A333']],
  NH: [[FAR, 'B788', 'B789', 'B763']],
  NU: NARROW_737,
  NX: [[FAR, 'A321', 'A21N']],
  NZ: [[FAR, 'B789']],
  OD: [[FAR, 'B738', 'B38M']],
  OZ: [[FAR, 'A333', 'A321']],
  PR: [[FAR, 'A321', 'A333']],
  QH: NARROW_321,
  RF: NARROW_320,
  RW: NARROW_320,
  SC: NARROW_737,
  SL: [[FAR, 'B738', 'B39M']],
  SQ: [[FAR, 'B78X', 'A359', 'B77W']],
  TG: [[FAR, 'B77W', 'A359', 'B788']],
  TK: [[FAR, 'B77W', 'A359']],
  TR: [[FAR, 'B788', 'B789', 'A21N']],
  TW: NARROW_737,
  UA: [
    [3500, 'B738'],
    [FAR, 'B77W', 'B789'],
  ],
  UO: [[FAR, 'A320', 'A321', 'A20N']],
  VJ: [[FAR, 'A321', 'A320']],
  VN: [[FAR, 'A321', 'A321', 'A359']],
  VZ: [[FAR, 'A320', 'A321']],
  WE: NARROW_320,
  Z2: NARROW_320,
  ZE: NARROW_737,
  ZH: [[FAR, 'B738', 'A320']],
};

export const USUAL_FLEET: FleetRow = [
  [3200, 'A320', 'B738'],
  [7000, 'A333'],
  [FAR, 'B77W'],
];

/** Aircraft types for domestic flights, by airline. Airlines that are not listed use the ATR 72. */
export const ISLAND_FLEETS: Readonly<Record<string, string>> = { DA: 'DHC6' };

/**
 * Types of cargo aircraft, by airline. They are not ICAO type codes, because these are the same for cargo and passenger
 * aircraft.
 */
export const FREIGHTERS: Readonly<Record<string, readonly string[]>> = {
  '5X': ['767-300F', '747-8F'],
  BR: ['B777F'],
  CI: ['B777F', '747-400F'],
  CV: ['747-8F', '747-400F'],
  CX: ['747-8F', '747-400F'],
  FX: ['B777F', '767-300F'],
  KE: ['B777F', '747-8F'],
  KZ: ['747-8F'],
  LD: ['A333'],
  PO: ['767-300F', '747-400F'],
};

/**
 * How aircraft are registered, by airline. Each entry has the first transponder address of the airline's country, and
 * the letters with which registrations begin there.
 */
export const REGISTERS: Readonly<Record<string, readonly [firstAddress: number, registrationPrefix: string]>> = {
  AC: [0xc00000, 'C-F'],
  AE: [0x899000, 'B-16'],
  AK: [0x750000, '9M-A'],
  BR: [0x899000, 'B-16'],
  B7: [0x899000, 'B-17'],
  CA: [0x780000, 'B-3'],
  CI: [0x899000, 'B-18'],
  CX: [0x789000, 'B-K'],
  CZ: [0x780000, 'B-8'],
  DL: [0xa00000, 'N5'],
  EK: [0x896000, 'A6-E'],
  FX: [0xa00000, 'N8'],
  HX: [0x789000, 'B-L'],
  IT: [0x899000, 'B-50'],
  JL: [0x840000, 'JA8'],
  JX: [0x899000, 'B-58'],
  KE: [0x71b000, 'HL7'],
  KZ: [0x840000, 'JA1'],
  LD: [0x789000, 'B-L'],
  MF: [0x780000, 'B-5'],
  MM: [0x840000, 'JA2'],
  MU: [0x780000, 'B-6'],
  NH: [0x840000, 'JA8'],
  NX: [0x789000, 'B-M'],
  OZ: [0x71b000, 'HL8'],
  PR: [0x758000, 'RP-C'],
  SQ: [0x76c000, '9V-S'],
  TG: [0x880000, 'HS-T'],
  TR: [0x76c000, '9V-O'],
  UA: [0xa00000, 'N2'],
  UO: [0x789000, 'B-L'],
  VJ: [0x888000, 'VN-A'],
  VN: [0x888000, 'VN-A'],
  '5X': [0xa00000, 'N3'],
};
