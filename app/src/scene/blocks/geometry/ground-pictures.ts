import { boundsOf, distance, type PlanBounds, type PolygonSet, type Polyline } from '../../../core/plan';
import type { AirportSceneData } from '../../contracts/scene-data';

import type { GroundTexture } from './ground-look';
import {
  blurInSlices,
  createPlanGrid,
  createPlanTexture,
  markInsidePolygons,
  type PlanGrid,
  spreadOverGridPoints,
} from './plan-map';
import type { SlicedBuild } from './sliced-build';

// All values below are chosen by eye.

/** Texture of the tyre marks: size of a texel, margin around the pavement, strength and blur. */
const WEAR = { cellM: 4, marginM: 60, tyres: 0.75, reachM: 8 };
/** Landing aircraft leave rubber between these distances from each end of a runway. */
const RUBBER = { fromEndM: 220, toEndM: 980, amount: 3.4 };
/** Map of the surroundings: size of a texel, and how far each layer is blurred. */
const SURROUNDINGS = { cellM: 20, airfieldM: 40, shoreM: 240, streetM: 40, apronM: 170 };
const LAMP_GLOW = 2.6;
const YARD_GLOW = 0.35;
/** The airport's own roads shine as if a lamp stood every `everyM` metres. */
const AIRPORT_ROAD = { everyM: 34, glow: 1.6 };

/** Draws the tyre marks: along taxi lines, and where aircraft touch down. Undefined without runways and taxiways. */
export function* drawWearTextureInSlices(
  { features, taxiways }: Pick<AirportSceneData, 'features' | 'taxiways'>,
  leadInLines: readonly Polyline[],
): SlicedBuild<GroundTexture | undefined> {
  const runways = features.flatMap(({ kind, points }) => (kind === 'runway' && points?.length ? [points] : []));
  const lines = [...taxiways.map(({ points }) => points), ...leadInLines];
  const corners = [...runways, ...lines].flat();
  if (corners.length === 0) return undefined;

  const grid = createPlanGrid(boundsOf(corners, WEAR.marginM), WEAR.cellM);
  const wear = new Float32Array(grid.columns * grid.rows);
  for (const line of lines) {
    visitAlong(line, WEAR.cellM, (x, z) => spreadOverGridPoints(wear, grid, x, z, 1));
  }
  yield;
  // limits how dark it gets where taxi lines meet
  for (let i = 0; i < wear.length; i++) wear[i] = Math.min(wear[i]!, 1.2);
  for (const points of runways) {
    const [start, end] = [points[0]!, points.at(-1)!];
    const length = distance(start, end);
    visitAlong([start, end], WEAR.cellM, (x, z, along) => {
      const toEnd = Math.min(along, length - along);
      const share = (toEnd - RUBBER.fromEndM) / (RUBBER.toEndM - RUBBER.fromEndM);
      if (share > 0 && share < 1)
        spreadOverGridPoints(wear, grid, x, z, RUBBER.amount * Math.sin(Math.PI * share ** 0.6));
    });
  }
  yield* blurInSlices(wear, grid, WEAR.reachM);
  for (let i = 0; i < wear.length; i++) if (wear[i]! > 0) wear[i] = 1 - Math.exp(-wear[i]! * 4 * WEAR.tyres);
  yield;
  return { texture: createPlanTexture(grid, [wear]), grid };
}

export type SurroundingsOptions = {
  bounds: PlanBounds;
  water: readonly PolygonSet[];
  /** Positions of the street lamps, and of anything else that lights the ground like one. */
  lamps: readonly (readonly [x: number, y: number, z: number])[];
  /** Docks and industrial areas, whose lamps are not mapped: they are lit evenly. */
  yards?: PolygonSet;
  /** Size of a texel, metres. Very wide maps need larger texels than the default. */
  cellM?: number;
};

/**
 * Draws the map of the surroundings for `GroundLook.setSurroundingsTexture`: the light of street lamps, floodlit
 * aprons, the mown airfield and open water. Pauses after each of them.
 */
export function* drawSurroundingsTextureInSlices(
  { meta, roads, surfaceLayout, aprons }: AirportSceneData,
  { bounds, water, lamps, yards = [], cellM = SURROUNDINGS.cellM }: SurroundingsOptions,
): SlicedBuild<GroundTexture> {
  const grid = createPlanGrid(bounds, cellM);
  // in larger texels, the light of a lamp is spread over a larger area
  const lampWeight = (SURROUNDINGS.cellM / cellM) ** 2;
  const createGridValues = () => new Float32Array(grid.columns * grid.rows);

  const streetGlow = createGridValues();
  markInsidePolygons(streetGlow, grid, yards);
  for (let i = 0; i < streetGlow.length; i++) streetGlow[i]! *= YARD_GLOW;
  for (const [x, , z] of lamps) spreadOverGridPoints(streetGlow, grid, x, z, LAMP_GLOW * lampWeight);
  for (const { points, tunnel } of roads) {
    if (tunnel) continue;
    visitAlong(points, AIRPORT_ROAD.everyM, (x, z) =>
      spreadOverGridPoints(streetGlow, grid, x, z, AIRPORT_ROAD.glow * lampWeight),
    );
  }
  yield* blurInSlices(streetGlow, grid, SURROUNDINGS.streetM);
  for (let i = 0; i < streetGlow.length; i++) if (streetGlow[i]! > 0) streetGlow[i] = 1 - Math.exp(-streetGlow[i]!);
  yield;

  const floodlit = createGridValues();
  markInsidePolygons(floodlit, grid, surfaceLayout?.aprons ?? aprons.map(({ points }) => [points]));
  yield* blurInSlices(floodlit, grid, SURROUNDINGS.apronM);
  yield;

  const airfield = createGridValues();
  const boundary = meta.airport_boundary?.points;
  if (boundary) markInsidePolygons(airfield, grid, [[boundary]]);
  else airfield.fill(1);
  yield* blurInSlices(airfield, grid, SURROUNDINGS.airfieldM);
  yield;

  const openWater = createGridValues();
  for (const polygons of water) {
    markInsidePolygons(openWater, grid, polygons);
    yield;
  }
  yield* blurInSlices(openWater, grid, SURROUNDINGS.shoreM);
  yield;

  for (const values of [streetGlow, floodlit]) clearEdge(values, grid); // the edge repeats to the horizon, so clear it
  return { texture: createPlanTexture(grid, [streetGlow, floodlit, airfield, openWater]), grid };
}

/** Visits points at equal distances along a line. Allocates nothing. */
function visitAlong(line: Polyline, lampSpacingM: number, visit: (x: number, z: number, along: number) => void): void {
  let nextVisitM = 0;
  let segmentStartM = 0;
  for (let i = 1; i < line.length; i++) {
    const [from, to] = [line[i - 1]!, line[i]!];
    const length = distance(from, to);
    for (; nextVisitM < segmentStartM + length; nextVisitM += lampSpacingM) {
      const share = (nextVisitM - segmentStartM) / length;
      visit(from[0] + (to[0] - from[0]) * share, from[1] + (to[1] - from[1]) * share, nextVisitM);
    }
    segmentStartM += length;
  }
}

function clearEdge(values: Float32Array, { columns, rows }: PlanGrid): void {
  values.fill(0, 0, columns);
  values.fill(0, (rows - 1) * columns);
  for (let row = 0; row < rows; row++) {
    const rowStart = row * columns;
    values[rowStart] = 0;
    values[rowStart + columns - 1] = 0;
  }
}
