import { type Material, Mesh } from 'three';
import { edgesOf, type PlanPoint, type Polyline, planLine } from '../../../core/plan';
import type { ParkedCarSpot } from '../../../scene/blocks/roads/parked-cars';
import type { ParkingArea } from '../../../scene/contracts/scene-data';
import { createFlatStrips } from '../roads/flat-strips';

const STALL_M = { width: 2.6, length: 5, pitch: 2.7, rowPitch: 15, line: 0.12 };
const FIRST_M = { across: 7, along: 4 };
const LAST_M = { across: 6, along: 3 };
const CARS = { everyNthStall: 5, firstStall: 1, max: 120, belowPaint: 0.16 };
/** The whole length of a line that has only two points. */
const WHOLE_LINE = { segment: 1, fromShare: 0, toShare: 1 };

/** A parking space in scene metres. Its corners run around it from the open end, at which cars drive in. */
type Stall = { x: number; z: number; corners: Polyline };

/** Returns the direction of the outline's longest edge. Stalls, lamps and cars are aligned with it. */
export function parkingAngle(outline: Polyline): number {
  let longest = 0;
  let angle = 0;
  for (const [from, to] of edgesOf(outline)) {
    const { length, yaw } = planLine(from, to);
    if (length <= longest) continue;
    longest = length;
    angle = -yaw;
  }
  return angle;
}

/**
 * Returns the extent of an outline along and across a direction, and a function that converts such coordinates to the
 * scene.
 */
export function parkingAxes(outline: Polyline, angle: number) {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const along = outline.map(([x, z]) => x * cos + z * sin);
  const across = outline.map(([x, z]) => -x * sin + z * cos);
  return {
    along: [Math.min(...along), Math.max(...along)] as const,
    across: [Math.min(...across), Math.max(...across)] as const,
    toScene: (alongM: number, acrossM: number): PlanPoint => [
      alongM * cos - acrossM * sin,
      alongM * sin + acrossM * cos,
    ],
  };
}

/** Plans a regular grid of stalls over a car park, and returns those for which `accepts` returns true. */
export function planStalls({ points }: ParkingArea, angle: number, accepts: (stall: Stall) => boolean): Stall[] {
  const { along, across, toScene } = parkingAxes(points, angle);
  const [halfWidth, halfLength] = [STALL_M.width / 2, STALL_M.length / 2];
  const stalls: Stall[] = [];
  for (let acrossM = across[0] + FIRST_M.across; acrossM < across[1] - LAST_M.across; acrossM += STALL_M.rowPitch) {
    for (let alongM = along[0] + FIRST_M.along; alongM < along[1] - LAST_M.along; alongM += STALL_M.pitch) {
      const [x, z] = toScene(alongM, acrossM);
      const corners = [
        toScene(alongM - halfWidth, acrossM - halfLength),
        toScene(alongM - halfWidth, acrossM + halfLength),
        toScene(alongM + halfWidth, acrossM + halfLength),
        toScene(alongM + halfWidth, acrossM - halfLength),
      ];
      const stall = { x, z, corners };
      if (accepts(stall)) stalls.push(stall);
    }
  }
  return stalls;
}

/** Draws one side and the closed end of each stall. The other side is the line of the next stall. */
export function drawStallLines(stalls: readonly Stall[], material: Material, y: number): Mesh {
  const strips = createFlatStrips();
  function paintLine(from: PlanPoint, to: PlanPoint): void {
    const { length, toWorld } = planLine(from, to);
    const parallelLine = (metres: number) => [toWorld(0, metres), toWorld(length, metres)];
    const sides = { right: parallelLine(STALL_M.line / 2), left: parallelLine(-STALL_M.line / 2) };
    strips.addPiece(sides, { ...WHOLE_LINE, segmentStartY: y, segmentEndY: y });
  }
  for (const { corners } of stalls) {
    const [openCorner, closedCorner, oppositeClosedCorner] = corners;
    paintLine(openCorner, closedCorner);
    paintLine(closedCorner, oppositeClosedCorner);
  }
  return new Mesh(strips.toGeometry(), material);
}

/** Returns cars for one in five stalls. */
export function chooseCarSpots(stalls: readonly Stall[], angle: number, paintY: number): ParkedCarSpot[] {
  return stalls
    .filter((_, i) => i % CARS.everyNthStall === CARS.firstStall)
    .slice(0, CARS.max)
    .map(({ x, z }) => ({ x, y: paintY - CARS.belowPaint, z, angle: -angle }));
}
