import type { PlanPoint } from '../../../core/plan';
import type { SceneFeature } from '../../../scene/contracts/scene-data';

export type RunwayEnd = {
  name: '18' | '36';
  /** Level, from the threshold towards arriving aircraft. */
  outward: [x: number, y: number, z: number];
  inward: [x: number, y: number, z: number];
  /** So many metres before the threshold, and to the right of the landing pilot. */
  before(distance: number, lateral: number): PlanPoint;
};
export type RunwayFrame = ReturnType<typeof runwayFrame>;

const AREA_MARGIN_M = { ends: 2, sides: 1 };

export function runwayFrame({ points = [], width = 0 }: SceneFeature) {
  const [[ax, az], [bx, bz]] = points;
  const length = Math.hypot(bx - ax, bz - az);
  const [ux, uz] = [(bx - ax) / length, (bz - az) / length];
  /** Metres along the runway from the threshold of 18, and to the right of a pilot who lands there. */
  const at = (along: number, right: number): PlanPoint => [ax + ux * along - uz * right, az + uz * along + ux * right];
  const ends: [RunwayEnd, RunwayEnd] = [
    { name: '18', outward: [-ux, 0, -uz], inward: [ux, 0, uz], before: (distance, lateral) => at(-distance, lateral) },
    {
      name: '36',
      outward: [ux, 0, uz],
      inward: [-ux, 0, -uz],
      before: (distance, lateral) => at(length + distance, -lateral),
    },
  ];

  /** Whether a place belongs to the runway, where taxiways have neither paint nor lights. */
  function holds([x, z]: PlanPoint): boolean {
    const along = (x - ax) * ux + (z - az) * uz;
    const across = (z - az) * ux - (x - ax) * uz;
    const { ends: beyond, sides } = AREA_MARGIN_M;
    return along >= -beyond && along <= length + beyond && Math.abs(across) < width / 2 + sides;
  }
  return { length, width, ends, at, holds };
}

/** The same distances to the left and to the right of the middle, those to the left first. */
export const bothSides = (metres: readonly number[]): number[] => [...metres.map((right) => -right), ...metres];
