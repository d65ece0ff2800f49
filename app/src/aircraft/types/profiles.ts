import { type AircraftFamily, aircraftFamilyOf, type B737MaxFamily } from './families';

export type WingtipKind =
  'plain' | 'sharklet' | 'winglet' | 'blended' | 'curved' | 'fence' | 'raked' | 'raked-flex' | 'split';

/**
 * Size and features of an aircraft family. Lengths in metres. A model's origin is on the fuselage axis at mid-length,
 * and its nose points along +x. Stations are distances behind the nose tip.
 */
export type AircraftProfile = {
  /** Shown to the user. Each family has a name of its own. */
  readonly name: string;
  readonly length: number;
  readonly span: number;
  /** Fuselage width. */
  readonly width: number;
  /** Overall height above the ground. */
  readonly height: number;
  /** Height of the fuselage axis above the ground when the aircraft stands on its gear. */
  readonly cg: number;
  /** Radius of a nacelle, or of a turboprop's cowling. */
  readonly engine: number;
  readonly tip: WingtipKind;
  /** Number of wheels on each main leg. */
  readonly wheels: 1 | 2 | 4 | 6;
  /** The family whose fuselage, cockpit, doors and windows this one has. */
  readonly baseFamily?: AircraftFamily;
  readonly turboprop?: boolean;
  readonly fixedGear?: boolean;
  readonly rearEngines?: boolean;
  readonly tTail?: boolean;
  /** Whether this is a military transport. Such aircraft have camouflage, roundels and no cabin windows. */
  readonly cargo?: boolean;
  /** Whether this is a civil freighter. */
  readonly freighter?: boolean;
  /** Selects the doors of a freighter. */
  readonly cargoVariant?: '738BCF' | '752F' | '763F' | '77F' | '744F' | '748F';
  /** Whether the nose opens upwards. Such a freighter has only a short row of windows on the upper deck. */
  readonly noseCargoDoor?: boolean;
  /** Which outsize freighter this is: Beluga ST, BelugaXL or Dreamlifter (LCF). Absent for aircraft of normal shape. */
  readonly oversize?: 'ST' | 'XL' | 'LCF';
  /** Width of an enlarged fuselage. */
  readonly bodyWidth?: number;
  readonly hump?: boolean;
  /** Station where the 747's upper deck ends. Defaults to 29. */
  readonly humpEnd?: number;
  /** Length over which the upper deck tapers off. Defaults to 6. */
  readonly humpTaper?: number;
  /** Whether the exhaust nozzles are serrated. */
  readonly chevrons?: boolean;
  /** Whether the nacelles are flattened at the bottom. */
  readonly flatEngine?: boolean;
  /** Height of the fuselage divided by its width. Defaults to 1. */
  readonly bodyAspect?: number;
  readonly nacelleLength?: number;
  /** Height of the wing root above the fuselage axis. */
  readonly wingY?: number;
  /** Height of the wing tip above the wing root. */
  readonly wingFlex?: number;
  /** Height of the engine axis above the fuselage axis. */
  readonly engineY?: number;
  readonly propellerRadius?: number;
  readonly propellerBlades?: number;
};

type B737MaxVariant = {
  readonly variant: string;
  readonly length: number;
  /** Distance by which the wing and the engines lie further aft than on the MAX 8. */
  readonly wingShift: number;
  /** Distance of the main gear behind the nose tip. */
  readonly main: number;
  /** Distances of the two overwing exits on each side behind the nose tip. */
  readonly exits: readonly [number, number];
  readonly midExit?: number;
  readonly aftDoor: number;
  readonly aftHold: number;
  /** Number of the drawing that this variant was measured from. `sheets` in the tail data cite it as "MAX-25". */
  readonly page: number;
};

/** Lengths of the 737 MAX variants, and distances of their parts behind the nose tip, metres. */
// biome-ignore format: a table
export const max737Variants: Readonly<Record<B737MaxFamily, B737MaxVariant>> = {
  B37M: { variant: '7', length: 35.56, wingShift: -2.23, main: 17.45, exits: [14.48, 15.44], aftDoor: 27.97, aftHold: 24.05, page: 25 },
  B38M: { variant: '8', length: 39.47, wingShift: 0, main: 19.69, exits: [16.71, 17.68], aftDoor: 31.88, aftHold: 27.97, page: 26 },
  B38M200: { variant: '8-200', length: 39.47, wingShift: 0, main: 19.69, exits: [16.71, 17.68], midExit: 25.2, aftDoor: 31.88, aftHold: 27.97, page: 26 },
  B39M: { variant: '9', length: 42.11, wingShift: 1.58, main: 21.26, exits: [18.29, 19.25], midExit: 26.7, aftDoor: 34.52, aftHold: 30.61, page: 27 },
  B3XM: { variant: '10', length: 43.79, wingShift: 2.6, main: 22.43, exits: [19.3, 20.27], midExit: 28.06, aftDoor: 36.2, aftHold: 32.28, page: 28 },
};

type BaseFamily =
  | 'A320'
  | 'A330'
  | 'A350'
  | 'A380'
  | 'A300'
  | '737'
  | '747'
  | '757'
  | '767'
  | '777'
  | '787'
  | 'EJet'
  | 'Global'
  | 'ATR72'
  | 'DHC6'
  | 'C130';

// biome-ignore format: a table
const baseProfiles: Readonly<Record<BaseFamily, AircraftProfile>> = {
  A320: { name: 'Airbus A320 CEO 家族', length: 37.57, span: 35.8, width: 3.95, height: 11.76, cg: 3.8, engine: 1.05, tip: 'sharklet', wheels: 2 },
  A330: { name: 'Airbus A330 CEO 家族', length: 63.66, span: 60.3, width: 5.64, height: 16.79, cg: 5.3, engine: 1.38, tip: 'winglet', wheels: 4 },
  A350: { name: 'Airbus A350 家族', length: 66.8, span: 64.75, width: 5.96, height: 17.05, cg: 5.6, engine: 1.65, tip: 'curved', wheels: 4 },
  A380: { name: 'Airbus A380 家族', length: 72.72, span: 79.75, width: 7.14, height: 24.09, cg: 7.1, engine: 1.58, tip: 'fence', wheels: 4, bodyAspect: 1.18 },
  A300: { name: 'Airbus A300 家族', length: 54.08, span: 44.84, width: 5.64, height: 16.62, cg: 5, engine: 1.35, tip: 'fence', wheels: 4 },
  737: { name: 'Boeing 737 家族', length: 39.47, span: 35.8, width: 3.76, height: 12.55, cg: 3.35, engine: 0.98, tip: 'blended', wheels: 2, flatEngine: true },
  747: { name: 'Boeing 747 家族', length: 70.67, span: 64.44, width: 6.5, height: 19.41, cg: 5.8, engine: 1.4, tip: 'winglet', wheels: 4, hump: true },
  757: { name: 'Boeing 757 家族', length: 47.32, span: 38.05, width: 3.76, height: 13.56, cg: 4.2, engine: 1.1, tip: 'plain', wheels: 4 },
  767: { name: 'Boeing 767 家族', length: 54.94, span: 47.57, width: 5.03, height: 15.85, cg: 4.8, engine: 1.18, tip: 'plain', wheels: 4 },
  777: { name: 'Boeing 777 家族', length: 73.86, span: 64.8, width: 6.2, height: 18.5, cg: 5.6, engine: 1.98, tip: 'raked', wheels: 6, engineY: -2.95 },
  787: { name: 'Boeing 787 家族', length: 62.81, span: 60.12, width: 5.77, height: 17.02, cg: 5.3, engine: 1.52, tip: 'raked-flex', wheels: 4, chevrons: true },
  EJet: { name: 'Embraer E-Jet 家族', length: 36.24, span: 28.72, width: 3.01, height: 10.57, cg: 3, engine: 0.85, tip: 'winglet', wheels: 2 },
  Global: { name: 'Bombardier Global 家族', length: 33.8, span: 31.7, width: 2.69, height: 8.2, cg: 2.65, engine: 0.66, tip: 'winglet', wheels: 2, rearEngines: true },
  ATR72: { name: 'ATR 72 家族', length: 27.17, span: 27.05, width: 2.87, height: 7.65, cg: 2.1, engine: 0.58, tip: 'plain', wheels: 2, turboprop: true, tTail: true },
  DHC6: { name: 'DHC-6 Twin Otter', length: 15.77, span: 19.81, width: 1.98, height: 5.94, cg: 1.75, engine: 0.39, tip: 'plain', wheels: 1, turboprop: true, fixedGear: true,
    nacelleLength: 3.3, wingY: 0.99, wingFlex: 0.24, engineY: 1.06, propellerRadius: 1.295, propellerBlades: 3 },
  C130: { name: 'Lockheed C-130 家族', length: 29.79, span: 40.41, width: 4.11, height: 11.66, cg: 3.6, engine: 0.88, tip: 'plain', wheels: 2, turboprop: true, cargo: true,
    propellerRadius: 2.06, propellerBlades: 4 },
};

/** Returns the profile of another family with some values replaced. */
function deriveProfile(baseFamily: BaseFamily, changes: Partial<AircraftProfile>): AircraftProfile {
  return { ...baseProfiles[baseFamily], baseFamily, ...changes };
}

function b737MaxProfile(family: B737MaxFamily): AircraftProfile {
  const { variant, length } = max737Variants[family];
  return deriveProfile('737', {
    name: `Boeing 737 MAX ${variant}`,
    length,
    span: 35.92,
    height: 12.3,
    engine: 1.17,
    nacelleLength: 3.8,
    engineY: -1.7,
    wingY: -0.8,
    wingFlex: 1.3,
    tip: 'split',
    flatEngine: false,
    chevrons: true,
  });
}

// biome-ignore format: a table
const b748 = deriveProfile('747', { name: 'Boeing 747-8 Intercontinental', length: 76.25, span: 68.4, height: 19.36, engine: 1.6, tip: 'raked', chevrons: true, humpEnd: 33.6, humpTaper: 8.2 });

/** Each family has a profile object of its own, so that the family can be found from it. */
// biome-ignore format: a table
export const aircraftProfiles: Readonly<Record<AircraftFamily, AircraftProfile>> = {
  ...baseProfiles,
  Unknown: deriveProfile('A320', { name: '機型未辨識' }),
  A320neo: deriveProfile('A320', { name: 'Airbus A320 NEO 家族', engine: 1.22 }),
  A330neo: deriveProfile('A330', { name: 'Airbus A330 NEO 家族', length: 63.69, span: 64, engine: 1.7, tip: 'curved' }),
  A340: deriveProfile('A330', { name: 'Airbus A340-200／300', length: 63.69, engine: 1.06 }),
  A346: deriveProfile('A330', { name: 'Airbus A340-500／600', length: 75.36, span: 63.45, height: 17.93, engine: 1.45 }),
  BelugaST: deriveProfile('A300', { name: 'Airbus 大白鯨', length: 56.15, height: 17.24, freighter: true, oversize: 'ST', bodyWidth: 7.4 }),
  BelugaXL: deriveProfile('A330', { name: 'Airbus 超級大白鯨', length: 63.1, height: 18.9, freighter: true, oversize: 'XL', bodyWidth: 8.8 }),
  B37M: b737MaxProfile('B37M'),
  B38M: b737MaxProfile('B38M'),
  B38M200: b737MaxProfile('B38M200'),
  B39M: b737MaxProfile('B39M'),
  B3XM: b737MaxProfile('B3XM'),
  B738BCF: deriveProfile('737', { name: 'Boeing 737-800BCF', freighter: true, cargoVariant: '738BCF' }),
  B744F: deriveProfile('747', { name: 'Boeing 747-400F', freighter: true, cargoVariant: '744F', noseCargoDoor: true, humpEnd: 24.2, humpTaper: 11 }),
  B744LCF: deriveProfile('747', { name: 'Boeing Dreamlifter', length: 71.68, height: 21.54, tip: 'plain', freighter: true, oversize: 'LCF', bodyWidth: 8.38 }),
  B748: b748,
  B748F: { ...b748, name: 'Boeing 747-8F', freighter: true, cargoVariant: '748F', noseCargoDoor: true, humpEnd: 25, humpTaper: 11 },
  B752F: deriveProfile('757', { name: 'Boeing 757-200F', freighter: true, cargoVariant: '752F' }),
  B763F: deriveProfile('767', { name: 'Boeing 767-300F', freighter: true, cargoVariant: '763F' }),
  B77F: deriveProfile('777', { name: 'Boeing 777 Freighter', length: 63.73, height: 18.6, freighter: true, cargoVariant: '77F' }),
};

/** Returns the profile of a type. An unrecognised designator has that of an A320. */
export function aircraftProfileFor(designator: unknown): AircraftProfile {
  return aircraftProfiles[aircraftFamilyOf(designator)];
}

/**
 * Returns the family from which the given one has its fuselage, cockpit, doors and windows. Usually, this is the family
 * itself.
 */
export const baseFamilyOf = ({ baseFamily }: AircraftProfile, family: AircraftFamily): AircraftFamily =>
  baseFamily ?? family;

/** Returns whether an aircraft is a military transport, which has camouflage, roundels and no cabin windows. */
export const isMilitary = ({ cargo: isMilitaryTransport = false }: Pick<AircraftProfile, 'cargo'>): boolean =>
  isMilitaryTransport;

/** Returns the height of the ground in the model frame when the aircraft stands on its gear. */
export const groundYFor = ({ cg: axisHeight }: Pick<AircraftProfile, 'cg'>): number => -axisHeight;
