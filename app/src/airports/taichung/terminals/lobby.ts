import { type PlanLine, type PlanPoint, type Polyline, planLine, segmentsOf } from '../../../core/plan';
import { lerpPoint, type Point } from '../../../scene/blocks/geometry/merged-shapes';
import { PARAPET } from '../forecourt/elevated-entry';
import { LANE_SIDES, type LaneSection, laneEdge } from '../forecourt/lanes';
import { SLAB_M } from '../forecourt/platform';
import { atHeight, lowerPoint, toPlanPoint } from '../sheets';
import { annexEndX, type TerminalParameters } from './appearance';
import type { TerminalBuild } from './terminal-build';

const LOBBY = { insetM: 4, plinthShare: 0.25 };

/**
 * Returns the outline of the glazed lobby below the annex. The lobby lies between the hall's end wall, where the
 * outline starts and ends, and the arcade.
 */
export function outlineLobby(parameters: TerminalParameters): PlanPoint[] {
  const { annex_z_offset_m: middle } = parameters;
  const [wallX, arcadeX, half] = [
    parameters.length_m / 2,
    annexEndX(parameters) - parameters.annex_arcade_depth_m,
    parameters.annex_width_m / 2,
  ];
  return [
    [wallX, middle - half],
    [arcadeX, middle - half + LOBBY.insetM],
    [arcadeX, middle + half - LOBBY.insetM],
    [wallX, middle + half],
  ];
}

/** Adds the lobby's walls, with an opening for the road to the upper floor. */
export function addLobbyWalls(
  { parameters, walls }: TerminalBuild,
  outline: Polyline,
  road: readonly LaneSection[],
): void {
  const clearance = parameters.annex_clearance_m;
  const plinth = LOBBY.plinthShare * clearance;
  /** The lower edge of the road's deck on each side, and the points at which it crosses the lobby's walls. */
  const deckEdges = LANE_SIDES.map((side) => {
    const line = road.map((section) => lowerPoint(laneEdge(section, side, PARAPET.thickness), SLAB_M));
    return { side, line, crossings: segmentsOf(outline).map(([from, to]) => findCrossing(line, planLine(from, to))) };
  });

  segmentsOf(outline).forEach(([from, to], wall) => {
    walls.wall.addVerticalFace(atHeight(from, plinth), atHeight(to, plinth), 0);
    const crossings = deckEdges
      .flatMap(({ crossings }) => crossings[wall] ?? [])
      .sort((one, other) => one.along - other.along);
    const wallPoints = [from, ...crossings.map(({ point }) => toPlanPoint(point)), to];
    segmentsOf(wallPoints).forEach(([pieceStart, pieceEnd], piece) => {
      const isBelowRoad = piece === 1; // between both edges of the deck
      const top = isBelowRoad ? crossings[0].point[1] : clearance;
      walls.glazing.addVerticalFace(atHeight(pieceStart, top), atHeight(pieceEnd, top), plinth);
    });
  });
  // walls on both sides of the road within the lobby
  for (const { side, line, crossings } of deckEdges) {
    const [entry, exit] = crossings.filter((crossing) => crossing !== undefined);
    if (!exit) continue;
    const deckEdge = [entry.point, ...line.slice(entry.step, exit.step), exit.point];
    for (const [from, to] of segmentsOf(side === 1 ? deckEdge : deckEdge.reverse())) {
      const foot = Math.min(from[1], to[1]);
      walls.wall.addVerticalFace(atHeight(toPlanPoint(from), clearance), atHeight(toPlanPoint(to), clearance), foot);
    }
  }
}

/** Finds where a line first crosses a wall. `step` is the index of the first point on the other side of the wall. */
function findCrossing(line: readonly Point[], wall: PlanLine) {
  for (let step = 1; step < line.length; step++) {
    const [before, after] = [line[step - 1], line[step]];
    const [alongBefore, acrossBefore] = wall.toLocal(toPlanPoint(before));
    const [alongAfter, acrossAfter] = wall.toLocal(toPlanPoint(after));
    const isSameSide = acrossBefore > 0 === acrossAfter > 0;
    if (isSameSide) continue;
    const share = acrossBefore / (acrossBefore - acrossAfter);
    const along = alongBefore + (alongAfter - alongBefore) * share;
    if (along > 0 && along < wall.length) return { step, along, point: lerpPoint(before, after, share) };
  }
  return undefined;
}
