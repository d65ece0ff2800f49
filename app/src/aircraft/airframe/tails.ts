/*
 * Holds the measurements from which tails are modelled and derives the tails of related families
 * while the module loads. Measured rows sit in one table; the exported table adds families that
 * reuse a row as it is or shift it along the fuselage. The order of the constants matters, because
 * each is computed from those above it: the ATR 72's fin, the measured rows, the MAX 8 tail, then
 * the exported table. The helper functions can stand below their callers since function
 * declarations are hoisted.
 */
import type { AircraftFamily, B737MaxFamily } from '../types/families';
import { max737Variants } from '../types/profiles';

/**
 * A point in side view, metres. In the tables of measurements, x is the distance behind the nose tip; elsewhere, it is
 * x in the model frame.
 */
export type SidePoint = readonly [x: number, y: number];
/** A fuselage section: metres behind the nose tip, height of its top and bottom above the axis, and half its width. */
export type SectionRow = readonly [fromNose: number, top: number, bottom: number, halfWidth: number];

/**
 * Distances run aft from the nose tip, and the mesh code turns them into model coordinates as half
 * the fuselage length minus the distance. A tail therefore fits only the fuselage length it was
 * entered for, and another length needs a shifted copy. The tests require that the first `aft` row
 * has the fuselage's half width and does not begin ahead of the last nose station. In the tables
 * here, the last `aft` row closes to a half width of 0.004 m, not to zero.
 */
export type AircraftTail = {
  /** Root leading edge, tip leading edge, tip trailing edge, root trailing edge. */
  readonly fin: readonly [SidePoint, SidePoint, SidePoint, SidePoint];
  /** Outline of the dorsal fin: the low, sloping fin on the fuselage in front of the main one. */
  readonly dorsal?: readonly SidePoint[];
  /**
   * The horizontal tail: stations of its leading (LE) and trailing edges (TE), height of its root, and rise to its tip.
   * Its span is in the planform.
   */
  readonly horizontal: {
    /**
     * Each edge is a straight line from root to tip. For the A320, the leading edge runs from
     * 31.25 to 35.6 and the trailing edge from 35.31 to 36.8, so the chord shrinks from 4.06 m to
     * 1.2 m and is 2.63 m halfway. Over the last tenth of the span, the mesh code also draws each
     * edge in by up to 0.05 m.
     */
    readonly rootLE: number;
    readonly rootTE: number;
    readonly tipLE: number;
    /**
     * May be smaller than `rootTE`, where the trailing edge sweeps forward: 26.63 against 26.85 on
     * the ATR 72. It must stay below the profile's length plus 0.05 m, or the tests fail.
     */
    readonly tipTE: number;
    /**
     * Counted from the fuselage axis, not from the skin. The A320's 0.95 lies within the fuselage,
     * while the ATR 72's 4.94 lies high on a fin that ends at 5.55.
     */
    readonly y: number;
    /**
     * Added in proportion to the distance from the root, so the A320's tip is at 0.95 + 0.65 = 1.6
     * m. Zero keeps the tail level, and a negative value lets it droop: the Global's falls from
     * 5.32 to 5.12 m.
     */
    readonly rise: number;
  };
  /** Outline of the additional fin at each tip of the horizontal tail. */
  readonly auxiliary?: readonly SidePoint[];
  /** Cross-sections of the tail cone, from the end of the constant section to the tip. */
  readonly aft: readonly SectionRow[];
  /** The drawings that this tail was measured from. */
  readonly sheets?: readonly string[];
  /** Whether the drawings in `sheets` were only approximate. */
  readonly approximate?: boolean;
};

/**
 * Lists the families whose tails are derived, so that the compiler asks for a measured row for
 * each of the others. A family newly added to `AircraftFamily` is an error in `measuredTails`
 * until it gets a row there, or is excluded here and gets an entry in `aircraftTails`.
 */
type MeasuredFamily = Exclude<
  AircraftFamily,
  | B737MaxFamily
  | 'A320neo'
  | 'Unknown'
  | 'A330neo'
  | 'A340'
  | 'B738BCF'
  | 'B744F'
  | 'B748F'
  | 'B752F'
  | 'B763F'
  | 'B77F'
>;

// biome-ignore format: a table
const ATR72_FIN: AircraftTail['fin'] = [[23.4, 1.15], [25.5, 5.55], [27, 5.55], [25.7, 1.05]];

// biome-ignore format: a table
const measuredTails: Readonly<Record<MeasuredFamily, AircraftTail>> = {
  A320: {
    fin: [[29.8, 1.85], [34.9, 7.96], [36.7, 7.96], [35.55, 1.6]],
    dorsal: [[28.4, 1.86], [29.8, 1.9], [31, 3.14]],
    horizontal: { rootLE: 31.25, rootTE: 35.31, tipLE: 35.6, tipTE: 36.8, y: 0.95, rise: 0.65 },
    aft: [[26.7, 1.975, -1.975, 1.975], [30, 1.95, -1.6, 1.7], [33, 1.85, -0.85, 1.2], [35.6, 1.65, 0.05, 0.55], [37.57, 1.32, 1.3, 0.004]],
    sheets: ['A320-46', 'A320-47'],
  },
  A330: {
    fin: [[52.43, 2.82], [60.57, 11.49], [62.55, 11.49], [60.22, 2.55]],
    dorsal: [[50.3, 2.8], [52.43, 2.82], [53.5, 3.95]],
    horizontal: { rootLE: 55.24, rootTE: 61.25, tipLE: 61.67, tipTE: 63.7, y: 1.65, rise: 0.85 },
    aft: [[45.2, 2.82, -2.82, 2.82], [52.43, 2.82, -1.5, 2.25], [57, 2.72, -0.15, 1.5], [60.22, 2.55, 1.1, 0.75], [62.89, 2.3, 2.29, 0.004]],
    sheets: ['A330-60', 'A330-61'],
  },
  A350: {
    fin: [[54.48, 2.82], [63.57, 11.45], [66.61, 11.45], [62.27, 2.15]],
    dorsal: [[52.3, 2.9], [54.48, 2.82], [56.1, 4.37]],
    horizontal: { rootLE: 57.18, rootTE: 63.39, tipLE: 64.34, tipTE: 66.8, y: 1.2, rise: 0.95 },
    aft: [[47.4, 2.98, -2.98, 2.98], [54.48, 2.85, -1.65, 2.25], [59, 2.55, -0.35, 1.55], [62.27, 2.2, 1.15, 0.8], [65.75, 1.86, 1.85, 0.004]],
    sheets: ['A350-50', 'A350-51'],
  },
  A380: {
    fin: [[53.94, 3.2], [68.02, 16.99], [72.72, 16.99], [66, 2.65]],
    dorsal: [[52.8, 4.1], [53.94, 3.2], [56, 5.22]],
    horizontal: { rootLE: 57.28, rootTE: 67.3, tipLE: 68.85, tipTE: 72.57, y: 1.25, rise: 1.4 },
    aft: [[51.5, 4.2126, -4.2126, 3.57], [55, 4, -3.2, 3.3], [61, 3.4, -1.8, 2.7], [66, 2.7, -0.1, 1.7], [70.4, 2.2, 1, 0.62], [72.72, 1.9, 1.89, 0.004]],
    sheets: ['A380-34', 'A380-35'],
  },
  737: {
    fin: [[31.85, 1.55], [37.4, 9.2], [38.6, 9.2], [36.95, 1.5]],
    dorsal: [[28.85, 1.73], [31.85, 1.55], [32.8, 3.1]],
    horizontal: { rootLE: 32.9, rootTE: 36.95, tipLE: 38.05, tipTE: 39.47, y: 1, rise: 0.85 },
    aft: [[28, 1.88, -1.88, 1.88], [31.85, 1.78, -1.25, 1.52], [35, 1.7, -0.3, 0.95], [36.95, 1.6, 0.55, 0.48], [38.02, 1.45, 1.43, 0.004]],
    sheets: ['737-35'],
  },
  747: {
    fin: [[55.8, 3.05], [66.75, 13.61], [70.67, 13.61], [66.7, 2.6]],
    dorsal: [[53.5, 3.23], [55.8, 3.05], [57.4, 4.62]],
    horizontal: { rootLE: 57.9, rootTE: 66.85, tipLE: 67.55, tipTE: 69.85, y: 1.55, rise: 1.25 },
    aft: [[49.4, 3.25, -3.25, 3.25], [55.8, 3.15, -2, 2.75], [61, 2.95, -0.3, 1.85], [66.7, 2.65, 1.3, 0.65], [68.63, 2.3, 2.29, 0.004]],
    sheets: ['747-31'],
  },
  757: {
    fin: [[38.8, 1.9], [44.9, 9.36], [47.32, 9.36], [44.5, 1.3]],
    dorsal: [[36, 1.88], [38.8, 1.9], [39.8, 3.04]],
    horizontal: { rootLE: 39, rootTE: 44.1, tipLE: 44.6, tipTE: 46.5, y: 0.85, rise: 0.7 },
    aft: [[33.6, 1.88, -1.88, 1.88], [38.8, 1.9, -1.25, 1.55], [42, 1.75, -0.35, 1.1], [44.5, 1.38, 0.65, 0.52], [46.97, 1.1, 1.09, 0.004]],
    sheets: ['757-20'],
  },
  767: {
    fin: [[44.4, 2.4], [52.55, 11.05], [54.94, 11.05], [51.25, 1.45]],
    dorsal: [[41.2, 2.5], [44.4, 2.4], [45.5, 3.55]],
    horizontal: { rootLE: 45.2, rootTE: 51.7, tipLE: 52.55, tipTE: 54.25, y: 0.9, rise: 1.05 },
    aft: [[39, 2.515, -2.515, 2.515], [44.4, 2.45, -1.3, 2.05], [48, 2.1, -0.3, 1.4], [51.25, 1.55, 0.65, 0.6], [54, 1.25, 1.24, 0.004]],
    sheets: ['767-29'],
  },
  777: {
    fin: [[61.8, 2.75], [71, 12.9], [73.08, 12.9], [69.3, 1.9]],
    dorsal: [[58.5, 3.05], [61.8, 2.75], [62.4, 3.6]],
    horizontal: { rootLE: 62, rootTE: 69.5, tipLE: 71.15, tipTE: 73.86, y: 1, rise: 1.15 },
    aft: [[52.4, 3.1, -3.1, 3.1], [61.8, 2.85, -1.5, 2.3], [66, 2.4, -0.2, 1.5], [69.3, 2, 0.9, 0.68], [73.08, 1.55, 1.54, 0.004]],
    sheets: ['777-18'],
  },
  787: {
    fin: [[51.65, 2.7], [59.1, 11.72], [62, 11.72], [58.25, 1.75]],
    dorsal: [[48.5, 2.85], [51.65, 2.7], [52.9, 4]],
    horizontal: { rootLE: 52.5, rootTE: 59.1, tipLE: 61.15, tipTE: 62.81, y: 0.85, rise: 1.15 },
    aft: [[44.6, 2.885, -2.885, 2.885], [51.65, 2.75, -1.35, 2.05], [55.5, 2.3, -0.2, 1.4], [58.25, 1.85, 0.85, 0.65], [62, 1.35, 1.34, 0.004]],
    sheets: ['787-22'],
  },
  A300: {
    fin: [[42.2, 2.8], [50.65, 11.62], [53.85, 11.62], [50.8, 2.65]],
    dorsal: [[40.4, 2.8], [42.2, 2.8], [43.7, 4]],
    horizontal: { rootLE: 44.6, rootTE: 51.5, tipLE: 51.7, tipTE: 54.08, y: 1.55, rise: 0.85 },
    aft: [[38.4, 2.82, -2.82, 2.82], [42.2, 2.82, -1.65, 2.3], [47, 2.75, -0.2, 1.65], [50.8, 2.65, 1.1, 0.75], [54.08, 2.25, 2.24, 0.004]],
    sheets: ['A300-21'],
  },
  A346: {
    fin: [[63.04, 2.82], [71.67, 12.63], [74.77, 12.63], [71.62, 2.65]],
    dorsal: [[61.3, 2.82], [63.04, 2.82], [64.3, 4.15]],
    horizontal: { rootLE: 65.41, rootTE: 72.2, tipLE: 72.93, tipTE: 75.36, y: 1.65, rise: 1.05 },
    aft: [[53.5, 2.82, -2.82, 2.82], [63.04, 2.82, -1.6, 2.3], [67.5, 2.74, -0.2, 1.6], [71.62, 2.65, 1.15, 0.72], [73.46, 2.35, 2.34, 0.004]],
    sheets: ['A346-40', 'A346-41'],
  },
  EJet: {
    fin: [[30.75, 1.4], [34.2, 7.57], [35.72, 7.57], [34.45, 1.35]],
    dorsal: [[28.2, 1.5], [30.75, 1.4], [31.45, 2.55]],
    horizontal: { rootLE: 31, rootTE: 34.3, tipLE: 34.8, tipTE: 35.95, y: 0.85, rise: 0.55 },
    aft: [[25.7, 1.505, -1.505, 1.505], [30.75, 1.45, -0.85, 1.15], [33, 1.42, 0.15, 0.7], [34.45, 1.4, 0.65, 0.38], [36.24, 1.1, 1.09, 0.004]],
    sheets: ['EJet-18'],
  },
  ATR72: {
    fin: ATR72_FIN,
    dorsal: atr72DorsalFin(),
    horizontal: { rootLE: 24.97, rootTE: 26.85, tipLE: 25.46, tipTE: 26.63, y: 4.94, rise: 0 },
    aft: [[19, 1.435, -1.435, 1.435], [23.4, 1.3, -0.6, 0.95], [25.7, 1.15, 0.45, 0.45], [27.17, 0.9, 0.89, 0.004]],
    sheets: ['ATR72-3'],
  },
  DHC6: {
    fin: [[12.4, 0.85], [14.27, 4.19], [15.55, 4.07], [14.6, 0.6]],
    dorsal: [[11.7, 0.88], [12.4, 0.85], [12.75, 1.5]],
    horizontal: { rootLE: 13.24, rootTE: 14.75, tipLE: 13.24, tipTE: 14.75, y: 1.21, rise: 0 },
    aft: [[10.2, 0.99, -0.99, 0.99], [12.4, 0.92, -0.55, 0.58], [14.1, 0.78, -0.05, 0.32], [15.77, 0.38, 0.37, 0.004]],
    sheets: ['DHC6-3'],
  },
  Global: {
    fin: [[24.8, 1.2], [28.5, 5.55], [30.8, 5.55], [28, 0.9]],
    dorsal: [[23, 1.32], [24.8, 1.2], [25.7, 2.4]],
    horizontal: { rootLE: 28.3, rootTE: 31.1, tipLE: 32.1, tipTE: 33.5, y: 5.32, rise: -0.2 },
    aft: [[24, 1.345, -1.345, 1.345], [27, 1.2, -0.45, 0.9], [30, 0.9, 0.1, 0.45], [33.8, 0.6, 0.59, 0.004]],
    sheets: ['Global-7'],
    approximate: true,
  },
  B748: {
    fin: [[61, 3.05], [72, 13.56], [76.25, 13.56], [72.4, 2.65]],
    dorsal: [[59, 3.2], [61, 3.05], [62.5, 4.6]],
    horizontal: { rootLE: 63.4, rootTE: 72.2, tipLE: 73.8, tipTE: 76.25, y: 1.55, rise: 1.25 },
    aft: [[54.1, 3.25, -3.25, 3.25], [61, 3.15, -1.9, 2.7], [66, 2.95, -0.2, 1.8], [72.4, 2.7, 1.5, 0.6], [74.22, 2.35, 2.34, 0.004]],
    sheets: ['B748-16'],
  },
  B744LCF: {
    fin: [[56.8, 4.1], [67.2, 15.74], [71, 15.74], [67.6, 2.45]],
    dorsal: [[54.5, 5.4], [56.8, 4.35], [58.2, 5.88]],
    horizontal: { rootLE: 59, rootTE: 67.85, tipLE: 68.55, tipTE: 70.85, y: 1.65, rise: 1.25 },
    aft: [[50, 6.2, -3.25, 4.19], [54.5, 5.6, -3.1, 4], [56.8, 4.6, -2.6, 3.6], [61, 3.5, -0.7, 2.3], [67.6, 2.65, 1.1, 0.8], [71.68, 2.05, 2.04, 0.004]],
    sheets: ['B744LCF-119'],
    approximate: true,
  },
  BelugaST: {
    fin: [[45.6, 4.7], [52.8, 12.24], [55.8, 12.24], [52.6, 2.1]],
    dorsal: [[41.5, 5.7], [47.5, 7.2], [50.4, 3.7]],
    horizontal: { rootLE: 47.8, rootTE: 53.3, tipLE: 52.4, tipTE: 56.15, y: 1.65, rise: 0.65 },
    auxiliary: [[52.1, 1.4], [54.2, 5.83], [56.15, 5.83], [56.15, 1.55]],
    aft: [[32, 7.23, -2.82, 3.7], [38, 6.7, -2.72, 3.5], [43, 5.5, -1.95, 2.9], [48, 4.2, -0.5, 2.15], [51, 3.4, 0.6, 1.1], [52.8, 2.15, 2.14, 0.004]],
  },
  BelugaXL: {
    fin: [[50.8, 5.05], [59.4, 13.6], [62.5, 13.6], [59.4, 4.65]],
    dorsal: [[42, 7.2], [49.2, 7.2], [55.1, 9.35], [50.8, 5.05]],
    horizontal: { rootLE: 54.7, rootTE: 61.2, tipLE: 59.5, tipTE: 63.1, y: 1.85, rise: 0.65 },
    auxiliary: [[61, 1.5], [61, 6.45], [63.1, 6.45], [62.6, 1.5]],
    aft: [[38, 7.74, -2.82, 4.4], [43, 7.25, -2.8, 4.15], [49, 5.8, -2.5, 3.4], [54, 4.96, -1.1, 2.55], [58, 4.82, 0.5, 1.6], [60.4, 4.72, 1.85, 0.65], [61.2, 3.3, 3.29, 0.004]],
  },
  C130: {
    fin: [[23.3, 2.22], [26.85, 8.06], [28.15, 8.06], [28.9, 2.45]],
    dorsal: [[18.6, 2.05], [23.3, 2.62], [24.1, 3.45], [25.4, 2.1]],
    horizontal: { rootLE: 23.9, rootTE: 29, tipLE: 26.1, tipTE: 28.1, y: 2.1, rise: 0.16 },
    aft: [[6.4, 2.155, -2.155, 2.055], [16.5, 2.155, -2.155, 2.055], [18.5, 2.16, -2.1, 2.04], [20.5, 2.2, -1.55, 1.9], [23, 2.3, -0.35, 1.45], [26, 2.48, 1.15, 0.8], [28.6, 2.57, 2.1, 0.28], [29.79, 2.4, 2.39, 0.004]],
  },
};

// biome-ignore format: a table
const b737Max8Tail: AircraftTail = {
  fin: [[31.85, 1.55], [37.59, 8.95], [39.08, 8.95], [37.23, 1.45]],
  dorsal: [[28.96, 1.73], [31.85, 1.55], [33.5, 3.47]],
  horizontal: { rootLE: 33.77, rootTE: 37.62, tipLE: 38.65, tipTE: 39.47, y: 1.15, rise: 0.85 },
  aft: [[28, 1.88, -1.88, 1.88], [31.85, 1.78, -1.25, 1.52], [35, 1.7, -0.3, 0.95], [37.3, 1.6, 0.55, 0.5], [39.12, 1.45, 1.43, 0.004]],
};

/**
 * Entries without a call are the same object as their source: `A320neo` and `Unknown` are the
 * A320's tail itself, so an edit to that row changes all three. Shifted entries are copies, but
 * they too are computed from the source row and follow its edits. The 777 row moved by -10.13 puts
 * the root of the B77F's leading edge at 61.8 - 10.13 = 51.67 m.
 */
export const aircraftTails: Readonly<Record<AircraftFamily, AircraftTail>> = {
  ...measuredTails,
  A320neo: measuredTails.A320,
  Unknown: measuredTails.A320,
  A330neo: moveTailAft(measuredTails.A330, 0.03),
  A340: moveTailAft(measuredTails.A330, 0.03),
  B37M: b737MaxTail('B37M'),
  B38M: b737MaxTail('B38M'),
  B38M200: b737MaxTail('B38M200'),
  B39M: b737MaxTail('B39M'),
  B3XM: b737MaxTail('B3XM'),
  B738BCF: measuredTails['737'],
  B744F: measuredTails['747'],
  B748F: measuredTails.B748,
  B752F: measuredTails['757'],
  B763F: measuredTails['767'],
  B77F: moveTailAft(measuredTails['777'], -10.13),
};

/**
 * Shifts the MAX 8 tail by the difference in fuselage length, which keeps its distance from the
 * rear end the same on each variant. The MAX 8 itself moves by 0. The B37M is 3.91 m shorter, so
 * its fin starts at 31.85 - 3.91 = 27.94 m.
 */
function b737MaxTail(family: B737MaxFamily): AircraftTail {
  const { length, page } = max737Variants[family];
  // `b737Max8Tail` has no `sheets`, so each variant gets its own here; page 25 gives `MAX-25`.
  return { ...moveTailAft(b737Max8Tail, length - max737Variants.B38M.length), sheets: [`MAX-${page}`] };
}

/** Returns the same tail, moved aft by a distance in metres, or forward if it is negative. */
function moveTailAft(tail: AircraftTail, distance: number): AircraftTail {
  // Only the distance from the nose changes. Heights, half widths and the rise of the horizontal
  // tail stay as they are, here and below.
  const movePoint = ([fromNose, y]: SidePoint): SidePoint => [fromNose + distance, y];
  const { fin, dorsal, horizontal, auxiliary } = tail;
  // Builds new arrays and objects, because the source row is still in use: the A330's serves its
  // own family and two shifted ones. The spread keeps `sheets` and `approximate`, and the fields
  // after it replace those that hold distances, so it has to come first. The fin is moved corner
  // by corner because `map` would return a plain array instead of the four-corner tuple. A missing
  // `dorsal` or `auxiliary` spreads to nothing and stays missing.
  return {
    ...tail,
    fin: [movePoint(fin[0]), movePoint(fin[1]), movePoint(fin[2]), movePoint(fin[3])],
    ...(dorsal && { dorsal: dorsal.map(movePoint) }),
    horizontal: {
      ...horizontal,
      rootLE: horizontal.rootLE + distance,
      rootTE: horizontal.rootTE + distance,
      tipLE: horizontal.tipLE + distance,
      tipTE: horizontal.tipTE + distance,
    },
    ...(auxiliary && { auxiliary: auxiliary.map(movePoint) }),
    aft: tail.aft.map(([fromNose, top, bottom, halfWidth]) => [fromNose + distance, top, bottom, halfWidth]),
  };
}

/**
 * Returns the outline of the ATR 72's long dorsal fin. It curves up from the cabin roof and joins the fin's leading
 * edge without a kink.
 */
function atr72DorsalFin(): SidePoint[] {
  // Runs while `measuredTails` is being initialised, so `ATR72_FIN` must be declared above that
  // table; reading it earlier would throw.
  const [[rootFromNose, rootY], [tipFromNose, tipY]] = ATR72_FIN;
  // Metres of height for each metre aft: (5.55 - 1.15) / (25.5 - 23.4), about 2.1.
  const finSlope = (tipY - rootY) / (tipFromNose - rootFromNose);
  const endFromNose = 25.2;
  // Lies on the line of the leading edge by construction: 1.15 + 2.095 × 1.8 gives a height of
  // about 4.92 m. Changing `ATR72_FIN` moves this point with it.
  const end: SidePoint = [endFromNose, rootY + finSlope * (endFromNose - rootFromNose)];
  const start: SidePoint = [18.2, 1.4];
  const startControl: SidePoint = [20.5, 1.48];
  const endControlDistance = 1.2; // in front of the end, on the line of the fin's leading edge
  // A cubic Bézier curve arrives at its end in the direction from the last control point. Placing
  // that point on the line of the leading edge, at about (24, 2.41), makes the two slopes equal,
  // which is what avoids the kink.
  const endControl: SidePoint = [end[0] - endControlDistance, end[1] - endControlDistance * finSlope];
  // Dividing by 24 makes the 25 points include both ends, with `i` = 24 giving exactly t = 1.
  const curve = Array.from({ length: 25 }, (_, i) => bezierPoint(start, startControl, endControl, end, i / 24));
  // Close the outline behind the curve. They are fixed numbers and do not follow `ATR72_FIN`, so
  // they need checking when the fin changes. The first lies between the fin's edges at its height,
  // the second just below the root of the leading edge.
  const cornersInsideFin: SidePoint[] = [
    [25.4, 2.15],
    [23.4, 1.1],
  ];
  // 27 corners, which the mesh code takes as a curved outline because there are more than four. It
  // then uses them as they stand and does not push any of them into the fin.
  return [...curve, ...cornersInsideFin];
}

/**
 * Evaluates a cubic Bézier curve for `t` from 0 to 1. The curve passes through `start` and `end`
 * but is only pulled towards the control points.
 */
function bezierPoint(
  start: SidePoint,
  startControl: SidePoint,
  endControl: SidePoint,
  end: SidePoint,
  t: number,
): SidePoint {
  // The four weights add up to 1. At t = 0.5 they are 1/8, 3/8, 3/8 and 1/8, so the dorsal fin's x
  // is (18.2 + 3 × 20.5 + 3 × 24 + 25.2) / 8, about 22.11 m.
  const coordinate = (axis: 0 | 1) =>
    (1 - t) ** 3 * start[axis] +
    3 * t * (1 - t) ** 2 * startControl[axis] +
    3 * t * t * (1 - t) * endControl[axis] +
    t ** 3 * end[axis];
  return [coordinate(0), coordinate(1)];
}
