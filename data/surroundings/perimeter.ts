import type { AirportCode } from '../../app/src/core/capabilities';
import { distance, lerpPlanPoint, type PlanPoint, type Polyline } from '../../app/src/core/plan';
import { runwayGeometry } from '../../app/src/home/runways/geometry';
import { DEFAULT_ROAD_WIDTH_M, type RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import { readGrounds } from '../airports/grounds';
import { FRAMES } from '../frames';
import { digestOf } from '../lib/digest';
import { simplifyRing } from '../lib/plan';
import { readRoadLines } from './roads';
import { planWallLines } from './wall-lines';

const WALL = { height_m: 2.4, width_m: 0.25 };
const RUNWAY_GAP_M = 75; // on each side of a runway's extended centreline, for its approach lights and radio beam
const RUNWAY_REACH_M = 2500;
const TOLERANCE_M = 1;

/**
 * Plans a plain wall along the mapped boundary, with openings at roads and at the runways' extended centrelines.
 * `drawnRoads` are the roads in the airport's own data. They may be wider than the mapped ones, or not mapped.
 */
export function planPerimeterWall(icao: AirportCode, drawnRoads: readonly RoadSegment[]) {
  const outline = simplifyRing(readGrounds(icao), TOLERANCE_M)!;
  const { origin } = FRAMES[icao];
  const roads = [
    ...drawnRoads.map(({ points, width = DEFAULT_ROAD_WIDTH_M }) => ({ points, width })),
    ...readRoadLines(icao).filter(({ road }) => road.level !== 'tunnel'),
  ];
  return {
    airport: icao,
    status: 'proposed-visual-wall',
    surveyed: false,
    ...WALL,
    crs: 'legacy-local',
    source_url: `https://www.openstreetmap.org/#map=14/${origin.lat.toFixed(4)}/${origin.lon.toFixed(4)}`,
    source_snapshot: '2021-10-01T00:00:00Z',
    license: '© OpenStreetMap contributors, ODbL 1.0',
    source_sha256: digestOf(outline),
    lines: planWallLines([...outline, outline[0]], roads, listRunwayExtensions(icao)),
    note: '依公開地圖的機場邊界繪製的規劃示意外觀，非現場圍牆或法定界址；道路與跑道延伸帶保留開口。',
  };
}

/** Returns the extended centrelines beyond both ends of each runway. */
function listRunwayExtensions(icao: AirportCode): { points: Polyline; width: number }[] {
  return runwayGeometry[icao].runways.flatMap(({ points: [one, other] }) => {
    const length = distance(one, other);
    const extendRunway = (start: PlanPoint, end: PlanPoint) => ({
      points: [end, lerpPlanPoint(start, end, 1 + RUNWAY_REACH_M / length)],
      width: 2 * RUNWAY_GAP_M,
    });
    return [extendRunway(one, other), extendRunway(other, one)];
  });
}
