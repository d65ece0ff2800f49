import { boundsOf, distance, type PlanBounds, type PolygonSet, type Polyline } from '../../../core/plan';
import type { AirportSceneData } from '../../contracts/scene-data';
import type { GroundPicture } from './ground-look';
import { addAt, gridOver, markInside, type PlanGrid, planTexture, spreadInSlices } from './plan-map';
import type { SlicedBuild } from './sliced-build';

// How strong and how wide each trace and each glow is: by eye.
const WEAR = { cellM: 4, marginM: 60, tyres: 0.75, reachM: 8 };
const RUBBER = { fromEndM: 220, toEndM: 980, amount: 3.4 };
const AROUND = { cellM: 20, airfieldM: 40, shoreM: 240, streetM: 40, apronM: 170 };
const LAMP_GLOW = 2.6;
const YARD_GLOW = 0.35;
const AIRPORT_ROAD = { everyM: 34, glow: 1.6 };

/** Where tyres darken the pavement: along the taxi lines, and where aircraft touch down. */
export function* drawWearTextureInSlices(
  { features, taxiways }: Pick<AirportSceneData, 'features' | 'taxiways'>,
  guides: readonly Polyline[],
): SlicedBuild<GroundPicture | undefined> {
  const runways = features.flatMap(({ kind, points }) => (kind === 'runway' && points?.length ? [points] : []));
  const lines = [...taxiways.map(({ points }) => points), ...guides];
  const corners = [...runways, ...lines].flat();
  if (corners.length === 0) return undefined;

  const grid = gridOver(boundsOf(corners, WEAR.marginM), WEAR.cellM);
  const wear = new Float32Array(grid.columns * grid.rows);
  for (const line of lines) {
    walk(line, WEAR.cellM, (x, z) => addAt(wear, grid, x, z, 1));
  }
  yield;
  for (let i = 0; i < wear.length; i++) wear[i] = Math.min(wear[i]!, 1.2); // lines that meet wear no deeper
  for (const points of runways) {
    const [start, end] = [points[0]!, points.at(-1)!];
    const length = distance(start, end);
    walk([start, end], WEAR.cellM, (x, z, along) => {
      const toEnd = Math.min(along, length - along);
      const share = (toEnd - RUBBER.fromEndM) / (RUBBER.toEndM - RUBBER.fromEndM);
      if (share > 0 && share < 1) addAt(wear, grid, x, z, RUBBER.amount * Math.sin(Math.PI * share ** 0.6));
    });
  }
  yield* spreadInSlices(wear, grid, WEAR.reachM);
  for (let i = 0; i < wear.length; i++) if (wear[i]! > 0) wear[i] = 1 - Math.exp(-wear[i]! * 4 * WEAR.tyres);
  yield;
  return { texture: planTexture(grid, [wear]), grid };
}

export type GroundAround = {
  bounds: PlanBounds;
  water: readonly PolygonSet[];
  /** Places of street lamps. */
  lamps: readonly (readonly [x: number, y: number, z: number])[];
  /** Docks and works, paved all over where no lamp is known. */
  yards?: PolygonSet;
  /** The size of the picture's texels, where a wide map needs coarser ones. */
  cellM?: number;
};

/** What the ground round the airport shares, as `GroundLook.showSurroundings` wants it; one yield for each layer. */
export function* drawSurroundingsTextureInSlices(
  { meta, roads, surfaceLayout, aprons }: AirportSceneData,
  { bounds, water, lamps, yards = [], cellM = AROUND.cellM }: GroundAround,
): SlicedBuild<GroundPicture> {
  const grid = gridOver(bounds, cellM);
  const thinned = (AROUND.cellM / cellM) ** 2; // a lamp's light is spread over its whole texel
  const layer = () => new Float32Array(grid.columns * grid.rows);

  const streets = layer();
  markInside(streets, grid, yards);
  for (let i = 0; i < streets.length; i++) streets[i]! *= YARD_GLOW;
  for (const [x, , z] of lamps) addAt(streets, grid, x, z, LAMP_GLOW * thinned);
  for (const { points, tunnel } of roads) {
    if (!tunnel) walk(points, AIRPORT_ROAD.everyM, (x, z) => addAt(streets, grid, x, z, AIRPORT_ROAD.glow * thinned));
  }
  yield* spreadInSlices(streets, grid, AROUND.streetM);
  for (let i = 0; i < streets.length; i++) if (streets[i]! > 0) streets[i] = 1 - Math.exp(-streets[i]!);
  yield;

  const floodlit = layer();
  markInside(floodlit, grid, surfaceLayout?.aprons ?? aprons.map(({ points }) => [points]));
  yield* spreadInSlices(floodlit, grid, AROUND.apronM);
  yield;

  const airfield = layer();
  const boundary = meta.airport_boundary?.points;
  if (boundary) markInside(airfield, grid, [[boundary]]);
  else airfield.fill(1);
  yield* spreadInSlices(airfield, grid, AROUND.airfieldM);
  yield;

  const open = layer();
  for (const polygons of water) {
    markInside(open, grid, polygons);
    yield;
  }
  yield* spreadInSlices(open, grid, AROUND.shoreM);
  yield;

  for (const values of [streets, floodlit]) clearEdge(values, grid); // the edge goes on to the horizon
  return { texture: planTexture(grid, [streets, floodlit, airfield, open]), grid };
}

function walk(line: Polyline, everyM: number, visit: (x: number, z: number, along: number) => void): void {
  let next = 0;
  let passed = 0;
  for (let i = 1; i < line.length; i++) {
    const [from, to] = [line[i - 1]!, line[i]!];
    const length = distance(from, to);
    for (; next < passed + length; next += everyM) {
      const t = (next - passed) / length;
      visit(from[0] + (to[0] - from[0]) * t, from[1] + (to[1] - from[1]) * t, next);
    }
    passed += length;
  }
}

function clearEdge(values: Float32Array, { columns, rows }: PlanGrid): void {
  values.fill(0, 0, columns);
  values.fill(0, (rows - 1) * columns);
  for (let row = 0; row < rows; row++) values[row * columns] = values[(row + 1) * columns - 1] = 0;
}
