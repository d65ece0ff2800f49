import type { AircraftFamily, B737MaxFamily } from './families';
import { type AircraftProfile, max737Variants, type WingtipKind } from './profiles';

/** Positions and sizes of the landing gear, metres. */
export type PlanformGear = {
  /** Distance of the nose leg behind the nose tip. */
  readonly nose: number;
  /** Distance of the main legs behind the nose tip. */
  readonly main: number;
  /** Distance between the two main legs. */
  readonly track: number;
  /** Distance between the two wheels of a main leg's axle. */
  readonly pair: number;
  readonly nosePair: number;
  readonly radius: number;
  readonly noseRadius: number;
  /** Distance between successive axles of a bogie; 0 for a single axle. */
  readonly axle: number;
  /** Distance of the body legs behind the nose tip. Only the largest aircraft have them. */
  readonly body?: number;
  readonly bodyTrack?: number;
  /** Distance of the centre leg behind the nose tip. */
  readonly center?: number;
  readonly centerWheels?: number;
  /** Whether the positions were estimated. For information only. */
  readonly approximateDatum?: boolean;
};

/**
 * Wing, tail and engines in plan view. Stations are metres behind the nose tip, and z is metres from the centre line.
 */
export type AircraftPlanform = {
  /** Sections from root to tip: z, and the distances of the leading and the trailing edge behind the nose tip. */
  readonly wing: readonly (readonly [z: number, leading: number, trailing: number])[];
  /** Height of the wingtip device. */
  readonly tipRise?: number;
  /** Distance by which the leading edge of the wingtip device runs aft from its lower to its upper end. */
  readonly tipSweep?: number;
  /** Chord at the upper end of the wingtip device. */
  readonly tipChord?: number;
  /** Height of the lower part of a split wingtip, with its sweep and chord. */
  readonly tipLowerDrop?: number;
  readonly tipLowerSweep?: number;
  readonly tipLowerChord?: number;
  /** Span of the horizontal tail. */
  readonly tailSpan: number;
  /** The front of each nacelle on one side. */
  readonly engines: readonly (readonly [station: number, z: number])[];
  readonly gear?: PlanformGear;
  /** Whether the values were estimated. No code depends on this. */
  readonly approximate?: boolean;
};

/** Distances of the wing tips behind the middle of the fuselage, as shares of its length. Estimates. */
const TIP_BEHIND_CENTRE_SHARES: Partial<Record<AircraftFamily, number>> = {
  737: 0.16,
  747: 0.19,
  767: 0.14,
  A380: 0.19,
};
const DEFAULT_TIP_BEHIND_CENTRE_SHARE = 0.2;

/** Returns the estimated x of the wing tips in the model frame. */
export const estimatedWingTipX = ({ length }: AircraftProfile, family: AircraftFamily): number =>
  -(TIP_BEHIND_CENTRE_SHARES[family] ?? DEFAULT_TIP_BEHIND_CENTRE_SHARE) * length;

/** The kinds of wingtip with a winglet or similar device, and its size if the planform does not give it. */
export const wingtipDevices: Readonly<
  Partial<Record<WingtipKind, { readonly sweepM: number; readonly tipChordM: number }>>
> = {
  split: { sweepM: 1.74, tipChordM: 0.55 },
  sharklet: { sweepM: 1.7, tipChordM: 0.22 },
  blended: { sweepM: 1.45, tipChordM: 0.2 },
  winglet: { sweepM: 1.55, tipChordM: 0.22 },
  curved: { sweepM: 2.45, tipChordM: 0.07 },
  fence: { sweepM: 0.4, tipChordM: 0.35 },
};

const a320: AircraftPlanform = {
  wing: [
    [1.38, 12.9, 18.7],
    [6.07, 15.5, 18.7],
    [16.29, 20.23, 21.87],
  ],
  tipRise: 2.43,
  tipSweep: 3,
  tipChord: 0.22,
  tailSpan: 12.45,
  engines: [[11.19, 5.75]],
  gear: { nose: 5.07, main: 17.71, track: 7.59, pair: 0.93, nosePair: 0.5, radius: 0.5842, noseRadius: 0.381, axle: 0 },
};

const a330Gear: PlanformGear = {
  nose: 6.67,
  main: 32.05,
  track: 10.68,
  pair: 1.4,
  nosePair: 0.71,
  radius: 0.7,
  noseRadius: 0.525,
  axle: 1.981,
};
const a330: AircraftPlanform = {
  wing: [
    [1.97, 21.9, 33.4],
    [7.46, 25.05, 33.4],
    [10.88, 27.1, 34],
    [17.65, 31.3, 36.9],
    [28.7, 39.1, 41.61],
  ],
  tipRise: 1.6,
  tipSweep: 2.4,
  tipChord: 0.72,
  tailSpan: 19.4,
  engines: [[21.28, 9.37]],
  gear: a330Gear,
};

const a300: AircraftPlanform = {
  wing: [
    [1.97, 18.3, 27.5],
    [9.2, 22.2, 27.5],
    [22.42, 29.8, 32.5],
  ],
  tipRise: 0.7,
  tipSweep: 2.55,
  tipChord: 0.35,
  tailSpan: 16.26,
  engines: [[15.8, 7.94]],
  gear: { nose: 6.67, main: 25.27, track: 9.6, pair: 1.2, nosePair: 0.71, radius: 0.635, noseRadius: 0.48, axle: 1.4 },
};

const b737Gear: PlanformGear = {
  nose: 4.09,
  main: 19.69,
  track: 5.72,
  pair: 0.8636,
  nosePair: 0.34,
  radius: 0.56515,
  noseRadius: 0.3429,
  axle: 0,
};
const b737: AircraftPlanform = {
  wing: [
    [1.32, 15.1, 21.5],
    [5.7, 18, 21.5],
    [16.9, 23.88, 25.1],
  ],
  tipRise: 2.2,
  tipSweep: 1.53,
  tipChord: 0.6,
  tailSpan: 14.35,
  engines: [[13.36, 4.83]],
  gear: b737Gear,
};

const b747Gear: PlanformGear = {
  nose: 7.75,
  main: 31.82,
  track: 11,
  body: 34.89,
  bodyTrack: 3.84,
  pair: 1.12,
  nosePair: 0.91,
  radius: 0.6223,
  noseRadius: 0.6223,
  axle: 1.47,
};
const b747: AircraftPlanform = {
  wing: [
    [2.275, 20, 34.6],
    [11.1, 29.2, 37.3],
    [30.7, 46.51, 49.2],
  ],
  tipRise: 1.8,
  tipSweep: 3.57,
  tipChord: 0.7,
  tailSpan: 22.17,
  engines: [
    [23.01, 11.68],
    [32.16, 21],
  ],
  gear: b747Gear,
};
const b748: AircraftPlanform = {
  wing: [
    [2.275, 24.15, 38.75],
    [11.1, 33.35, 41.45],
    [29.8, 49.9, 53.9],
    [34.2, 54.6, 55.34],
  ],
  tailSpan: 21.99,
  engines: [
    [27.25, 11.93],
    [35.86, 21.18],
  ],
  gear: {
    ...b747Gear,
    nose: 7.74,
    main: 35.86,
    body: 38.93,
    pair: 1.19,
    radius: 0.6604,
    noseRadius: 0.635,
    axle: 1.44,
  },
};

const b757: AircraftPlanform = {
  wing: [
    [1.32, 17.9, 26.5],
    [7.4, 22.1, 26.5],
    [19.025, 27.3, 29.2],
  ],
  tailSpan: 15.21,
  engines: [[16.61, 6.48]],
  gear: {
    nose: 5.89,
    main: 24.18,
    track: 7.32,
    pair: 0.9,
    nosePair: 0.56,
    radius: 0.508,
    noseRadius: 0.3937,
    axle: 1.14,
  },
};

const b767: AircraftPlanform = {
  wing: [
    [1.76, 18.8, 29.5],
    [8, 23.1, 29.5],
    [23.785, 32.87, 35.16],
  ],
  tailSpan: 18.62,
  engines: [[18.54, 7.92]],
  gear: {
    nose: 4.55,
    main: 27.31,
    track: 9.3,
    pair: 1.04,
    nosePair: 0.69,
    radius: 0.635,
    noseRadius: 0.4572,
    axle: 1.42,
  },
};

const b777Gear: PlanformGear = {
  nose: 5.89,
  main: 37.11,
  track: 10.97,
  pair: 1.4,
  nosePair: 0.78,
  radius: 0.6604,
  noseRadius: 0.5461,
  axle: 1.465,
};
const b777: AircraftPlanform = {
  wing: [
    [2.17, 26.3, 40.15],
    [8.7, 30.68, 40.09],
    [11.08, 32.34, 40.44],
    [27.76, 43.66, 46.4],
    [29.54, 44.85, 47.12],
    [30.74, 45.69, 47.83],
    [31.33, 46.1, 48.19],
    [31.93, 47.24, 48.66],
    [32.4, 48.5, 49.11],
  ],
  tailSpan: 21.55,
  engines: [[25.76, 9.61]],
  gear: b777Gear,
};

const B737_MAX_WING = [
  [1.32, 13.8, 21.2],
  [5.7, 17.1, 21.2],
  [10, 19.44, 22.65],
  [16.6, 23.05, 24.65],
] as const;

function b737MaxPlanform(family: B737MaxFamily): AircraftPlanform {
  const { wingShift, main: mainLegsDistance } = max737Variants[family];
  return {
    wing: shiftWing(B737_MAX_WING, wingShift),
    tipRise: 2.2,
    tipSweep: 1.74,
    tipChord: 0.55,
    tipLowerDrop: 0.72,
    tipLowerSweep: 1.74,
    tipLowerChord: 0.24,
    tailSpan: 14.35,
    engines: [[13 + wingShift, 4.82]],
    gear: { ...b737Gear, main: mainLegsDistance },
  };
}

function shiftWing(wing: AircraftPlanform['wing'], aft: number): AircraftPlanform['wing'] {
  return wing.map(([z, leading, trailing]) => [z, leading + aft, trailing + aft]);
}

export const aircraftPlanforms: Readonly<Record<AircraftFamily, AircraftPlanform>> = {
  A320: a320,
  Unknown: a320,
  A320neo: { ...a320, engines: [[10.85, 5.75]] },
  A330: a330,
  A330neo: {
    ...a330,
    wing: [...a330.wing.slice(0, -1), [29, 39.15, 41.66]],
    tipRise: 2.1,
    tipSweep: 4.68,
    tipChord: 0.14,
    engines: [[20.65, 9.67]],
  },
  A340: {
    ...a330,
    engines: [
      [22.39, 9.37],
      [28.96, 19.27],
    ],
    gear: { ...a330Gear, center: 33.04, centerWheels: 2 },
  },
  A346: {
    wing: [
      [1.97, 28.7, 40.2],
      [11.4, 34.1, 40.2],
      [30.8, 47.03, 49.7],
    ],
    tipRise: 1.6,
    tipSweep: 2.62,
    tipChord: 0.72,
    tailSpan: 22.59,
    engines: [
      [27.32, 9.37],
      [33.95, 19.27],
    ],
    gear: { ...a330Gear, nose: 6.58, main: 39.46, center: 40.21, centerWheels: 4 },
  },
  BelugaXL: {
    ...a330,
    wing: [
      [1.97, 21.1, 31.6],
      [10.88, 26.7, 31.6],
      [28.7, 37.2, 39.71],
    ],
    engines: [[20.5, 9.35]],
    gear: { ...a330Gear, nose: 8.2, main: 30.4, track: 10.7 },
  },
  A350: {
    wing: [
      [2.09, 22.3, 35.6],
      [12.75, 30.4, 35.6],
      [30.8, 41.5, 44.38],
    ],
    tipRise: 2,
    tipSweep: 5.11,
    tipChord: 0.07,
    tailSpan: 18.79,
    engines: [[21.97, 10.5]],
    gear: {
      nose: 4.63,
      main: 33.295,
      track: 10.6,
      pair: 1.735,
      nosePair: 0.748,
      radius: 0.7,
      noseRadius: 0.525,
      axle: 2.04,
    },
  },
  A380: {
    wing: [
      [2.5, 19.4, 37.2],
      [13.49, 28.8, 38.2],
      [25.97, 37.8, 44.4],
      [39.875, 46.97, 50.95],
    ],
    tipRise: 1,
    tipSweep: 4.4,
    tipChord: 0.7,
    tailSpan: 30.37,
    engines: [
      [22.23, 14.8],
      [29.94, 25.7],
    ],
    gear: {
      nose: 4.97,
      main: 33.575,
      track: 12.456,
      body: 36.851,
      bodyTrack: 5.264,
      pair: 1.53,
      nosePair: 1.05,
      radius: 0.7,
      noseRadius: 0.68,
      axle: 1.7,
    },
  },
  A300: a300,
  BelugaST: { ...a300, tailSpan: 18.6 },
  737: b737,
  B738BCF: b737,
  B37M: b737MaxPlanform('B37M'),
  B38M: b737MaxPlanform('B38M'),
  B38M200: b737MaxPlanform('B38M200'),
  B39M: b737MaxPlanform('B39M'),
  B3XM: b737MaxPlanform('B3XM'),
  747: b747,
  B744F: b747,
  B744LCF: { ...b747, wing: [...b747.wing.slice(0, -1), [32.22, 46.51, 50.78]] },
  B748: b748,
  B748F: b748,
  757: b757,
  B752F: b757,
  767: b767,
  B763F: b767,
  777: b777,
  B77F: {
    ...b777,
    wing: shiftWing(b777.wing, -5.33),
    engines: [[20, 9.61]],
    gear: { ...b777Gear, main: 31.78 },
  },
  787: {
    wing: [
      [2.02, 22.1, 34.7],
      [9.7, 28, 34.7],
      [24.5, 38.1, 40.15],
      [27.8, 40.2, 41.7],
      [29.3, 41.8, 42.56],
      [30.06, 43.28, 43.36],
    ],
    tailSpan: 19.81,
    engines: [[20.8, 9.91]],
    gear: {
      nose: 5.41,
      main: 31.24,
      track: 9.8,
      pair: 1.4,
      nosePair: 0.68,
      radius: 0.6858,
      noseRadius: 0.508,
      axle: 1.7,
    },
  },
  EJet: {
    wing: [
      [1.05, 13.8, 19.2],
      [5, 16.2, 19.2],
      [13.7, 20.04, 21.75],
    ],
    tipRise: 1.4,
    tipSweep: 2.21,
    tipChord: 0.22,
    tailSpan: 12.08,
    engines: [[12.1, 4.5]],
    gear: {
      nose: 4.13,
      main: 17.96,
      track: 5.94,
      pair: 0.87,
      nosePair: 0.4,
      radius: 0.5207,
      noseRadius: 0.3048,
      axle: 0,
    },
  },
  Global: {
    wing: [
      [0.94, 14.2, 19.2],
      [5.7, 17.4, 20.4],
      [15.2, 22.5, 23.9],
    ],
    tipRise: 1.1,
    tailSpan: 10.7,
    engines: [[24.3, 2.25]],
    approximate: true,
  },
  ATR72: {
    wing: [
      [1, 10.1, 12.8],
      [4.05, 10.1, 12.8],
      [13.525, 10.75, 12.1698],
    ],
    tailSpan: 7.31,
    engines: [[8.9, 4.05]],
    gear: {
      nose: 1.65,
      main: 12.42,
      track: 4.1,
      pair: 0.835,
      nosePair: 0.32,
      radius: 0.36,
      noseRadius: 0.28,
      axle: 0,
      approximateDatum: true,
    },
  },
  DHC6: {
    wing: [
      [0.69, 5.28, 7.31],
      [7.6, 5.28, 7.31],
      [9.905, 5.4, 7.17],
    ],
    tailSpan: 6.29,
    engines: [[3.9, 2.97]],
    gear: {
      nose: 1.9,
      main: 6.43,
      track: 3.7,
      pair: 0,
      nosePair: 0,
      radius: 0.31,
      noseRadius: 0.24,
      axle: 0,
      approximateDatum: true,
    },
  },
  C130: {
    wing: [
      [1.44, 11.4, 16.2],
      [11.2, 11.4, 16.2],
      [20.205, 12.5, 14.7],
    ],
    tailSpan: 16.05,
    engines: [
      [8.86, 4.8],
      [8.86, 9.2],
    ],
    gear: {
      nose: 3.505,
      main: 12.497,
      track: 4.34,
      pair: 0,
      nosePair: 0.56,
      radius: 0.65,
      noseRadius: 0.495,
      axle: 1.52,
      approximateDatum: true,
    },
  },
};
