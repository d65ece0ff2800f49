import { type PlanPoint, planLine } from '../../../core/plan';
import type { SceneFeature } from '../../../scene/contracts/scene-data';

export type RunwayEnd = {
  name: '18' | '36';
  /** Horizontal direction from the threshold towards arriving aircraft. */
  outward: [x: number, y: number, z: number];
  inward: [x: number, y: number, z: number];
  /**
   * Returns the point `distance` metres before the threshold and `lateral` metres to the right of the landing pilot.
   */
  pointBefore(distance: number, lateral: number): PlanPoint;
};
export type RunwayFrame = ReturnType<typeof runwayFrame>;

const AREA_MARGIN_M = { ends: 2, sides: 1 };

export function runwayFrame({ points = [], width = 0 }: SceneFeature) {
  // The line starts at the threshold of runway 18. `toLocal` returns [along, across], where `across` is positive to the
  // right of an aircraft that lands on runway 18.
  const { length, ux, uz, toLocal, toWorld: pointAt } = planLine(points[0], points[1]);
  const ends: [RunwayEnd, RunwayEnd] = [
    {
      name: '18',
      outward: [-ux, 0, -uz],
      inward: [ux, 0, uz],
      pointBefore: (distance, lateral) => pointAt(-distance, lateral),
    },
    {
      name: '36',
      outward: [ux, 0, uz],
      inward: [-ux, 0, -uz],
      pointBefore: (distance, lateral) => pointAt(length + distance, -lateral),
    },
  ];

  /** Whether a point lies on the runway, where taxiways have neither paint nor lights. */
  function contains(point: PlanPoint): boolean {
    const [along, across] = toLocal(point);
    const { ends: endMargin, sides } = AREA_MARGIN_M;
    return along >= -endMargin && along <= length + endMargin && Math.abs(across) < width / 2 + sides;
  }
  return { length, width, ends, pointAt, contains };
}

/** Returns each distance for both sides of the centre line: first all negated (left), then all as given (right). */
export const bothSides = (metres: readonly number[]): number[] => [...metres.map((right) => -right), ...metres];
