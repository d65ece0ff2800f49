import type { PlanPoint, Polyline } from '../../../core/plan';

/**
 * Paving and chevrons beyond one end of a runway. Points are [metres outward from the runway's end, metres to the right
 * when facing outward].
 */
export type RunwayEndPaving = {
  pavements: readonly (readonly [color: number, outline: Polyline])[];
  /** Centre lines of the chevrons. */
  paths: readonly Polyline[];
  width?: number;
};

const DARK = 0x5d5c53;
const LIGHT = 0x8b8a7d;

/** Returns the centre line of a chevron that points to the runway. Its tip lies `tipDistance` from the runway's end. */
function chevron(tipDistance: number, length: number, halfWidth: number, offsetToRight = 0): Polyline {
  const endDistance = tipDistance + length;
  const leftEnd: PlanPoint = [endDistance, offsetToRight - halfWidth];
  const tip: PlanPoint = [tipDistance, offsetToRight];
  const rightEnd: PlanPoint = [endDistance, offsetToRight + halfWidth];
  return [leftEnd, tip, rightEnd];
}
const line = (from: PlanPoint, to: PlanPoint): Polyline => [from, to];
const chevronRow = (count: number, firstTip: number, length: number, halfWidth: number, offsetToRight = 0) =>
  Array.from({ length: count }, (_, k) => chevron(firstTip + 30 * k, length, halfWidth, offsetToRight));

/** The first key is a runway's id, the second the designator of its end. Estimated from aerial pictures. */
// biome-ignore format: outlines read best on one line
export const runwayEndPavingTable: Readonly<Record<string, Readonly<Record<string, RunwayEndPaving>>>> = {
  'RWY-10': {
    10: {
      pavements: [[DARK, [[0, -30], [55, -30], [55, 30], [0, 30]]]],
      paths: [line([12, -29], [0.6, -17]), line([0.6, 17], [12, 29]), chevron(14, 29, 29), chevron(45, 9, 9)],
    },
    28: {
      pavements: [
        [DARK, [[0, -31], [111, -30], [112, 38], [30, 57], [0, 60]]],
        [LIGHT, [[112, -34], [236, -35], [236, 34], [112, 35]]],
      ],
      paths: [line([17, -23], [3.5, -10]), line([3.5, 10], [17, 23]), ...chevronRow(7, 23, 24, 24)],
    },
  },
  'RWY-09-27': {
    '09': {
      pavements: [[DARK, [[0, -37], [60, -37], [60, 37], [0, 37]]]],
      paths: [line([21, -30], [0.6, -8]), line([0.6, 7], [21, 29]), chevron(23, 29, 29, -0.5), chevron(53, 6, 6, -0.5)],
    },
    27: {
      pavements: [[DARK, [[0, -37], [59, -38], [61, 37], [0, 37]]]],
      paths: [line([22, -29], [1.5, -8]), line([1.5, 8], [23, 29]), chevron(23, 29, 29, 0.5), chevron(53, 6, 6, 0.5)],
    },
  },
  'RCMQ-RWY': {
    18: {
      pavements: [[LIGHT, [[0, -31], [303, -30], [303, 31], [0, 31]]]],
      paths: [line([18, -25], [0.6, -6]), line([0.6, 7], [22, 26]), ...chevronRow(9, 23, 27, 26, 1.5), chevron(294, 8, 10, 1.5)],
      width: 1.15,
    },
    36: {
      pavements: [[LIGHT, [[0, -34], [301, -30], [301, 28], [0, 28]]]],
      paths: [line([18, -28], [0.6, -10]), line([0.6, 4], [18, 22]), ...chevronRow(9, 23, 26, 25, -3), chevron(291, 9, 10, -3)],
      width: 1.15,
    },
  },
};
