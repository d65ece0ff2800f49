import { createHash } from 'node:crypto';
import type { AirportCode } from '../../app/src/core/capabilities';
import { between, distance, type PlanPoint, type Polyline } from '../../app/src/core/plan';
import { runwayGeometry } from '../../app/src/home/runways/geometry';
import { readGrounds } from '../airports/grounds';
import { FRAMES } from '../frames';
import { roundPoint, simplifyRing } from '../lib/plan';
import { readRoadLines } from './roads';

const WALL = { height_m: 2.4, width_m: 0.25 };
const ROAD_MARGIN_M = 4; // between the kerb and the end of the wall
const RUNWAY_GAP_M = 75; // to each side of a runway's line, for its lights and its radio beam
const RUNWAY_REACH_M = 2500;
const SHORTEST_WALL_M = 30;
const EXACT_M = 1;

/** A plain wall along the mapped boundary, open where roads and the lines of the runways cross it. */
export function planPerimeter(icao: AirportCode) {
  const outline = simplifyRing(readGrounds(icao), EXACT_M)!;
  const { origin } = FRAMES[icao];
  return {
    airport: icao,
    status: 'proposed-visual-wall',
    surveyed: false,
    ...WALL,
    crs: 'legacy-local',
    source_url: `https://www.openstreetmap.org/#map=14/${origin.lat.toFixed(4)}/${origin.lon.toFixed(4)}`,
    source_snapshot: '2021-10-01T00:00:00Z',
    license: '© OpenStreetMap contributors, ODbL 1.0',
    source_sha256: createHash('sha256').update(JSON.stringify(outline)).digest('hex'),
    lines: cutOpenings(outline, findOpenings(icao, outline)),
    note: '依公開地圖的機場邊界繪製的規劃示意外觀，非現場圍牆或法定界址；道路與跑道延伸帶保留開口。',
  };
}

/** Stretches of the outline, in metres from its first corner. */
type Opening = { from: number; to: number };

function findOpenings(icao: AirportCode, outline: Polyline): Opening[] {
  const openings: Opening[] = [];
  const cross = (line: Polyline, halfWidth: number) => {
    for (let index = 1; index < line.length; index++) {
      for (const { at, slant } of crossings(outline, line[index - 1], line[index])) {
        const half = halfWidth / Math.max(slant, 0.25);
        openings.push({ from: at - half, to: at + half });
      }
    }
  };
  for (const { road, points, width } of readRoadLines(icao)) {
    if (road.level !== 'tunnel') cross(points, width / 2 + ROAD_MARGIN_M);
  }
  for (const { points: ends } of runwayGeometry[icao].runways) {
    const length = distance(ends[0], ends[1]);
    const reach = 1 + RUNWAY_REACH_M / length;
    cross([ends[0], between(ends[1], ends[0], reach)], RUNWAY_GAP_M);
    cross([ends[1], between(ends[0], ends[1], reach)], RUNWAY_GAP_M);
  }
  return openings;
}

/** Where a piece of a line crosses the outline, and the sine of the angle at which it does. */
function* crossings(outline: Polyline, from: PlanPoint, to: PlanPoint) {
  const dx = to[0] - from[0];
  const dz = to[1] - from[1];
  let start = 0;
  for (let index = 0; index < outline.length; index++) {
    const a = outline[index];
    const b = outline[(index + 1) % outline.length];
    const length = distance(a, b);
    const ex = b[0] - a[0];
    const ez = b[1] - a[1];
    const turn = dx * ez - dz * ex;
    if (turn) {
      const alongWall = ((a[0] - from[0]) * dz - (a[1] - from[1]) * dx) / turn;
      const alongLine = ((a[0] - from[0]) * ez - (a[1] - from[1]) * ex) / turn;
      if (alongWall >= 0 && alongWall < 1 && alongLine >= 0 && alongLine <= 1) {
        yield { at: start + alongWall * length, slant: Math.abs(turn) / (length * Math.hypot(dx, dz)) };
      }
    }
    start += length;
  }
}

/** The outline as open lines, without the openings and without stumps between them. */
function cutOpenings(outline: Polyline, openings: readonly Opening[]): Polyline[] {
  const corners: number[] = [0];
  for (let index = 1; index <= outline.length; index++) {
    corners.push(corners[index - 1] + distance(outline[index - 1], outline[index % outline.length]));
  }
  const around = corners[outline.length];
  // An opening that reaches over the first corner counts on both ends of the outline.
  const sorted = openings
    .flatMap(({ from, to }) => [
      { from, to },
      { from: from + around, to: to + around },
      { from: from - around, to: to - around },
    ])
    .filter(({ from, to }) => to > 0 && from < around)
    .sort((left, right) => left.from - right.from);

  const lines: Polyline[] = [];
  let place = 0;
  for (const { from, to } of [...sorted, { from: around, to: around }]) {
    if (from - place >= SHORTEST_WALL_M) lines.push(stretch(place, from));
    place = Math.max(place, to);
  }
  return lines;

  function stretch(from: number, to: number): Polyline {
    const inner = outline.filter((_, index) => corners[index] > from + 0.5 && corners[index] < to - 0.5);
    return [pointAt(from), ...inner, pointAt(to)].map(roundPoint);
  }

  function pointAt(along: number): PlanPoint {
    let index = 0;
    while (index < outline.length - 1 && corners[index + 1] < along) index++;
    const share = (along - corners[index]) / (corners[index + 1] - corners[index]);
    const [ax, az] = outline[index];
    const [bx, bz] = outline[(index + 1) % outline.length];
    return [ax + (bx - ax) * share, az + (bz - az) * share];
  }
}
