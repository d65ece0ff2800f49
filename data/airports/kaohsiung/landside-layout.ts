import type { KaohsiungLandsideLayout, LandsideRoad } from '../../../app/src/airports/kaohsiung/landside/layout';
import type { KaohsiungSceneData } from '../../../app/src/airports/kaohsiung/scene-data';
import { distance, lerpPlanPoint, type PolygonSet } from '../../../app/src/core/plan';
import { digestOf } from '../../lib/digest';
import { bufferLines, closeGaps, offsetPolygons, subtractPolygons, unionPolygons } from '../../lib/offset';
import { closeRings, simplifyPolygons } from '../../lib/plan';
import { fillCarParks } from './car-parks';
import { createDepartureRoadPaths, planFootbridge } from './departure-road';
import { REAR_ANNEXES } from './international-terminal';
import { isLandside, type NumberedRoad, readAirportRoads, readKaohsiungRoads, roadId } from './roads';

// In metres outwards from the edge of the asphalt.
const EDGE_LINE = { from: -0.45, to: -0.3 };
const CURB_M = 0.3;
const CORNER_M = 1.5; // radius of the corners where two roads meet
const WALL_MARGIN_M = 0.8; // minimum distance between a lane and a wall
const TOLERANCE_M = 0.04;
const RAMP_FOOT = { belowY: 1, lengthM: 16 };

// The pavements between the terminals' doors and the road, estimated by eye.
// biome-ignore format: one outline a line
const FORECOURTS: PolygonSet = [
  [[[-1105, 592], [-905, 598], [-905, 676], [-1090, 674], [-1105, 662]]],
  [[[-660, 676], [-478, 676], [-478, 730], [-660, 725]]],
];

/**
 * Plans the roads in front of the terminals as continuous surfaces, with parking stalls between them and the covered
 * footbridge beside them.
 */
export function planLandside({ features }: Pick<KaohsiungSceneData, 'features'>): KaohsiungLandsideLayout {
  const roads = readAirportRoads().filter(isLandside);
  const ways = new Set(roads.map(({ way }) => way));
  const walls = REAR_ANNEXES.map((ring) => offsetPolygons([[ring]], WALL_MARGIN_M));
  const asphalt = subtractPolygons(closeGaps(bufferLines(roads), CORNER_M), ...walls);
  // Kerbs and edge lines have gaps where other roads or ramps join.
  const junctions = new Set(roads.flatMap(({ points }) => points.map(String)));
  const joining = readKaohsiungRoads().filter(
    ({ way, level, points }) => !ways.has(way) && !level && points.some((point) => junctions.has(String(point))),
  );
  const junctionAreas = offsetPolygons(bufferLines([...joining, ...listRampFeet()]), CURB_M * 2);
  const others = readAirportRoads().filter(({ way }) => !ways.has(way));
  const buildings = features.flatMap(({ kind, type, points }) =>
    points && kind !== 'runway' && type !== 'surface' ? [points] : [],
  );
  return {
    source_sha256: digestOf(roads),
    accuracy:
      'Photo-informed visual layout; widths, bay counts and planting are illustrative, not surveyed or live availability',
    road_ids: roads.map(roadId),
    roads: roads.map(toLandsideRoad),
    ...fillCarParks(roads, buildings),
    asphalt: simplifyAndClose(asphalt),
    edges: simplifyAndClose(
      subtractPolygons(offsetPolygons(asphalt, EDGE_LINE.to), offsetPolygons(asphalt, EDGE_LINE.from), junctionAreas),
    ),
    curbs: simplifyAndClose(
      subtractPolygons(
        unionPolygons(offsetPolygons(asphalt, CURB_M), FORECOURTS),
        asphalt,
        junctionAreas,
        bufferLines(others),
      ),
    ),
    ...planFootbridge(),
  };
}

/** Returns the first metres of each ramp that starts on the ground. */
function listRampFeet() {
  return createDepartureRoadPaths().flatMap(({ points, width, elevations_m: heights }) =>
    [0, points.length - 1]
      .filter((end) => heights[end] < RAMP_FOOT.belowY)
      .map((end) => {
        const [foot, next] = [points[end], points[end === 0 ? 1 : end - 1]];
        return { width, points: [foot, lerpPlanPoint(foot, next, RAMP_FOOT.lengthM / distance(foot, next))] };
      }),
  );
}

function toLandsideRoad(road: NumberedRoad): LandsideRoad {
  const isCityStreet = Boolean(road.name); // the airport's own roads have no names
  return {
    id: roadId(road),
    name: road.name ?? '機場陸側道路',
    points: road.points,
    width: road.width,
    width_source: 'visual-estimate-not-measured',
    highway: road.highway,
    service: road.service === 'parking_aisle' ? 'parking_aisle' : null,
    oneway: road.oneway ? 'yes' : null,
    scope: isCityStreet ? 'context' : 'airport-landside',
    source: { type: 'OSM', way: road.way },
    source_tags: {},
    height: 0,
    height_status: 'ground-reference-not-surveyed',
  };
}

const simplifyAndClose = (polygons: PolygonSet) => closeRings(simplifyPolygons(polygons, TOLERANCE_M));
