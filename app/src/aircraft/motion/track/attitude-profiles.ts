export type AttitudePhase =
  | 'ground'
  | 'nose-lowering'
  | 'rotation'
  | 'initial-climb'
  | 'go-around'
  | 'approach'
  | 'flare'
  | 'airborne'
  | 'last-position';

/** Typical pitch angles of an aircraft type, in degrees above the horizon. */
export type AttitudeProfile = {
  /** Pitch when the nose is lifted at take-off. */
  readonly rotate: number;
  /** Pitch in the initial climb. Also the maximum when the pitch is calculated from a reported climb rate. */
  readonly climb: number;
  /** Pitch on a 3° approach. */
  readonly approach: number;
  /** Pitch at the end of the flare and at touchdown. */
  readonly flare: number;
  /** Maximum pitch on the ground, before the tail would touch. The limit rises to `climb` at a height of 15 m. */
  readonly nearGround: number;
  /** Height above the ground at which the flare begins, metres. */
  readonly flareHeight: number;
  /** How fast the pitch changes, degrees per second. */
  readonly rate: number;
  /** Seconds from touchdown until the nose wheel is down. */
  readonly noseLower: number;
};

type Row = readonly [
  rotate: number,
  climb: number,
  approach: number,
  flare: number,
  nearGround: number,
  flareHeight: number,
  rate?: number,
  noseLower?: number,
];

// Estimates for each type, because the position feed reports no pitch.
const ROWS = {
  A320: [10, 15, 2.5, 5, 7.5, 9.14],
  A321: [9, 13, 3, 5, 7, 12.2],
  A330: [10, 12.5, 3, 5.5, 8, 12.2],
  A350: [10, 12.5, 3, 5, 7.5, 12.2],
  A35K: [9, 12, 3, 4.5, 6.5, 12.2],
  A380: [10, 12, 3.5, 5.5, 8, 12.2],
  B737: [10, 15, 2.5, 5, 7, 6.1],
  B739: [9, 13, 2.5, 4.5, 6.5, 6.1],
  B747: [10, 12, 3, 5.5, 8.5, 12.2],
  B748: [9.5, 11.5, 3, 5, 8, 12.2],
  B767: [10, 13, 3, 5.5, 8, 12.2],
  B777: [9.5, 12.5, 2.5, 5, 8, 12.2],
  B77W: [8.5, 12, 2.5, 4.5, 6.5, 12.2],
  B787: [9.5, 13, 2.5, 5, 7.5, 12.2],
  B78X: [8.5, 12, 2.5, 4.5, 6.5, 12.2],
  ATR72: [6, 9, 1.5, 3.5, 6, 5, 2.5, 3],
  C130: [7, 10, 2, 4, 6.5, 6.1, 2.5],
  Global: [9, 12, 2.5, 5, 7, 9.14],
  EJet: [9, 12, 3, 5.5, 7.5, 9.14],
  B757: [10, 13, 3.5, 5.5, 8, 9.14],
  A300: [10, 12.5, 3, 5.5, 8, 9.14],
  DHC6: [5, 8, 1.5, 3, 5, 4, 2.5, 3],
  A340: [9, 12, 3, 5, 7.5, 12.2],
  A346: [8, 11, 3, 4.5, 6, 12.2],
  BelugaST: [7, 10, 3, 4.5, 6, 12.2],
  BelugaXL: [7, 10, 3, 4.5, 6, 12.2],
  B744LCF: [8, 11, 3, 4.5, 6.5, 12.2],
  Unknown: [8, 11, 2, 4, 6.5, 9.14],
} satisfies Record<string, Row>;

export type AttitudeType = keyof typeof ROWS;

const ATTITUDE_PROFILES = Object.fromEntries(
  Object.entries<Row>(ROWS).map(
    ([type, [rotate, climb, approach, flare, nearGround, flareHeight, rate = 3, noseLower = 4]]) => [
      type,
      Object.freeze({ rotate, climb, approach, flare, nearGround, flareHeight, rate, noseLower }),
    ],
  ),
) as Readonly<Record<AttitudeType, AttitudeProfile>>;

// The first match is used, so special variants stand before the prefixes of their families.
const TYPE_RULES: readonly (readonly [AttitudeType, RegExp])[] = [
  ['DHC6', /^(DHC6|D6|TWINOTTER)/],
  ['BelugaST', /^(A3ST|A300600ST|BELUGAST)$/],
  ['BelugaXL', /^(A337|A330743L|A330700L|BELUGAXL)$/],
  ['B744LCF', /^(B744LCF|B747400LCF|BLCF|DREAMLIFTER)$/],
  ['A346', /^(A345|A346|A3405|A3406)/],
  ['A340', /^A34/],
  ['A321', /^(A321|A21N)/],
  ['A320', /^(A318|A319|A320|A20N)/],
  ['A35K', /^A35K/],
  ['A350', /^A35/],
  ['A330', /^A33/],
  ['A380', /^A38/],
  ['B739', /^(B739|B39M|7379)/],
  ['B737', /^(737|B737|B73|B37M|B38M)/],
  ['B748', /^(B748|7478)/],
  ['B747', /^(747|B747|B74)/],
  ['B767', /^(767|B767|B76)/],
  ['B77W', /^(B773|B77W|7773)/],
  ['B777', /^(777|B777|B77)/],
  ['B78X', /^(B78X|78710)/],
  ['B787', /^(787|B787|B78)/],
  ['ATR72', /^(AT7|ATR72)/],
  ['C130', /^(C130|C30J|L100|HERCULES)/],
  ['Global', /^(GL5T|GL6T|GL7T|GL8T|GLOBAL)/],
  ['EJet', /^(E190|E195|E290|E295|EJET)/],
  ['B757', /^(757|B757|B75)/],
  ['A300', /^(A300|A306|A310)/],
];

/** Results by designator, because every frame needs the same few. */
const cachedTypes = new Map<string, AttitudeType>();
const MAX_CACHED_TYPES = 256;

export function attitudeTypeOf(designator: string | null | undefined): AttitudeType {
  const text = designator ?? '';
  const cached = cachedTypes.get(text);
  if (cached) return cached;
  const cleaned = String(text)
    .toUpperCase()
    .replace(/[\s_-]/g, '');
  const type = TYPE_RULES.find(([, pattern]) => pattern.test(cleaned))?.[0] ?? 'Unknown';
  if (cachedTypes.size >= MAX_CACHED_TYPES) cachedTypes.clear();
  cachedTypes.set(text, type);
  return type;
}

export const attitudeProfileFor = (designator: string | null | undefined): AttitudeProfile =>
  ATTITUDE_PROFILES[attitudeTypeOf(designator)];
