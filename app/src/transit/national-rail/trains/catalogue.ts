export type NationalTrainType = '700T' | 'EMU900' | 'EMU3000';

/**
 * Where a part of the nose starts and ends, in metres from the tip. `shareOfHalfWidth` says how far the part lies from
 * the car's centre line: 0 is the centre line, 1 the side of the body.
 */
export type Span = readonly [start: number, end: number, shareOfHalfWidth: number];
export type NationalTrainSpec = {
  cars: number;
  /**
   * Length of a car with a cab (`cab`) and of the cars in between (`car`), in metres. Both include the gap to the next
   * car.
   */
  cab: number;
  car: number;
  /** Half the width of the body. */
  width: number;
  roof: number;
  body: number;
  stripe: number;
  /** The windscreen. `shareOfHalfWidth` is the position of its sides. */
  glass?: Span;
  /** Where the dark frame around the windscreen begins, in metres from the tip. */
  frameFrom?: number;
  /** The headlights. `shareOfHalfWidth` is the position of their centres. */
  lamps?: Span;
  /** A second pair of headlights. */
  upperLamps?: Span;
  sections: readonly (readonly [fromTip: number, halfWidth: number, shoulder: number, roof: number])[];
};

// biome-ignore format: a table
export const nationalTrainCatalogue: Record<NationalTrainType, NationalTrainSpec> = {
  '700T': {
    cars: 12, cab: 27, car: 25, width: 1.69, roof: 3.65, body: 0xf2f1e9, stripe: 0xe67422,
    sections: [
      [0, 0.2, 0.96, 1.18], [0.35, 0.87, 1.1, 1.41], [1.2, 1.27, 1.28, 1.73], [2.4, 1.47, 1.47, 2.11],
      [3.65, 1.57, 1.7, 2.58], [4.95, 1.63, 2.1, 3.13], [6.3, 1.68, 2.72, 3.55], [8, 1.69, 3.17, 3.65],
    ],
  },
  EMU900: {
    cars: 10, cab: 21, car: 20.5, width: 1.51, roof: 3.97, body: 0xbec6cb, stripe: 0x9cc532,
    glass: [0.38, 1.78, 0.94], frameFrom: 0.18, lamps: [0.27, 0.56, 0.78], upperLamps: [1.47, 1.66, 0.46],
    sections: [
      [0, 0.91, 1.08, 1.41], [0.2, 1.22, 1.48, 1.91], [0.49, 1.39, 1.85, 2.54],
      [1, 1.47, 2.38, 3.29], [1.7, 1.5, 2.91, 3.82], [2.65, 1.51, 3.4, 3.97],
    ],
  },
  EMU3000: {
    cars: 12, cab: 22, car: 21, width: 1.475, roof: 3.88, body: 0xe5e7e6, stripe: 0x283038,
    glass: [0.95, 2.88, 0.9], frameFrom: 0.75, lamps: [0.66, 1.12, 0.75],
    sections: [
      [0, 0.64, 1.02, 1.27], [0.34, 0.98, 1.27, 1.64], [0.78, 1.2, 1.49, 2.1],
      [1.5, 1.36, 1.8, 2.85], [2.35, 1.44, 2.23, 3.51], [3.4, 1.475, 3.12, 3.88],
    ],
  },
};

export const TRAIN_COLOURS = {
  glass: 0x1e3542,
  windscreen: 0x304856,
  darkFrame: 0x283037,
  doorFrame: 0x879299,
  skirt: 0x34383a,
  darkBand: 0x1b2229,
  litWindow: 0xffdda6,
  bogie: 0x394044,
};
export const BODY_BOTTOM_M = 0.72;

export function nationalTrainLength(type: NationalTrainType): number {
  const { cab, car, cars } = nationalTrainCatalogue[type];
  return 2 * cab + car * (cars - 2);
}
