import { type PlanLine, type PlanPoint, type Polyline, planLine, stepsOf } from '../../../core/plan';
import { type Point, pointBetween } from '../../../scene/blocks/geometry/merged-shapes';
import { PARAPET } from '../forecourt/elevated-entry';
import { type LaneSection, laneEdge, SIDES } from '../forecourt/lanes';
import { SLAB_M } from '../forecourt/platform';
import { inPlan, lowered, raised } from '../sheets';
import { annexEnd, type TerminalParameters } from './appearance';
import type { TerminalBuild } from './terminal-build';

const LOBBY = { narrowerM: 4, plinthShare: 0.25 };

/** From the hall's end wall round the glazed room under the annex and back; beyond it begins the arcade. */
export function outlineLobby(p: TerminalParameters): PlanPoint[] {
  const { annex_z_offset_m: middle } = p;
  const [wallX, arcadeX, half] = [p.length_m / 2, annexEnd(p) - p.annex_arcade_depth_m, p.annex_width_m / 2];
  return [
    [wallX, middle - half],
    [arcadeX, middle - half + LOBBY.narrowerM],
    [arcadeX, middle + half - LOBBY.narrowerM],
    [wallX, middle + half],
  ];
}

/** Its walls, with a passage for the road to the upper floor. */
export function addLobbyWalls({ p, walls }: TerminalBuild, outline: Polyline, road: readonly LaneSection[]): void {
  const clearance = p.annex_clearance_m;
  const plinth = LOBBY.plinthShare * clearance;
  /** Where the deck's underside ends on each side, and where that line comes in and goes out. */
  const edges = SIDES.map((side) => {
    const line = road.map((section) => lowered(laneEdge(section, side, PARAPET.thickness), SLAB_M));
    return { side, line, gates: stepsOf(outline).map(([from, to]) => findCrossing(line, planLine(from, to))) };
  });

  stepsOf(outline).forEach(([from, to], wall) => {
    walls.wall.upright(raised(from, plinth), raised(to, plinth), 0);
    const gates = edges.flatMap(({ gates }) => gates[wall] ?? []).sort((one, other) => one.along - other.along);
    stepsOf([from, ...gates.map(({ point }) => inPlan(point)), to]).forEach(([a, b], piece) => {
      const top = piece === 1 ? gates[0].point[1] : clearance;
      walls.glazing.upright(raised(a, top), raised(b, top), plinth);
    });
  });
  for (const { side, line, gates } of edges) {
    const [entry, exit] = gates.filter((gate) => gate !== undefined);
    if (!exit) continue;
    const beside = [entry.point, ...line.slice(entry.step, exit.step), exit.point];
    for (const [a, b] of stepsOf(side === 1 ? beside : beside.reverse()))
      walls.wall.upright(raised(inPlan(a), clearance), raised(inPlan(b), clearance), Math.min(a[1], b[1]));
  }
}

function findCrossing(line: readonly Point[], wall: PlanLine) {
  for (let step = 1; step < line.length; step++) {
    const [before, after] = [line[step - 1], line[step]];
    const [[from, rightBefore], [to, rightAfter]] = [before, after].map((point) => wall.toLocal(inPlan(point)));
    if (rightBefore > 0 === rightAfter > 0) continue;
    const share = rightBefore / (rightBefore - rightAfter);
    const along = from + (to - from) * share;
    if (along > 0 && along < wall.length) return { step, along, point: pointBetween(before, after, share) };
  }
  return undefined;
}
