import {
  sceneToTerminal,
  type TerminalFrameName,
  terminalToScene,
} from '../../../app/src/airports/taoyuan/terminals/terminal-frames';
import { lerpPlanPoint, type PlanBounds, type PlanPoint, type Polyline, segmentsOf } from '../../../app/src/core/plan';
import type { RoadSegment } from '../../../app/src/scene/blocks/roads/surfaces';
import { isOnCoreBorder, TAOYUAN_CORE } from '../../lib/core-bounds';
import { round2, roundPoint } from '../../lib/plan';
import { bendStreetsAroundObstacles } from '../../surroundings/street-courses';
import { taoyuanContext } from '../../surroundings/taoyuan-city';
import { taoyuanMetroStrips } from '../../surroundings/taoyuan-metro';
import { readRoads, simplifyRoads } from '../mapped-roads';
import { raiseViaducts, sinkUnderpass, type Underpass } from '../road-levels';
import { turningAngle } from '../surfaces';
import { sinkCoachLane } from './coach-lane';

/** An area in the frame of a terminal. */
type LocalZone = { frame: TerminalFrameName; bounds: PlanBounds };

/** A zone in which road points are moved. `move` takes and returns coordinates in the frame of the terminal. */
type MovedZone = LocalZone & { move: (x: number, z: number) => PlanPoint };

/**
 * The roads at the terminals' kerbs are some metres off on the map. Roads that lie completely within a zone get its
 * `widthAndLanes`, too, so that they fit between the kerbs.
 */
const KERB_ZONES: readonly (MovedZone & { widthAndLanes?: Pick<RoadSegment, 'width' | 'lanes'> })[] = [
  // the two roads on the side of car park 1; the first one is moved out from under the terminal's canopy
  { frame: 'T1', bounds: [75, 93, -116, 116], move: (_, z) => [103.5, z] },
  { frame: 'T1', bounds: [94, 109, -130, 130], move: (_, z) => [111.5, z] },
  // the road on the other side of the terminal, between the building and the wall of the coach station
  { frame: 'T1', bounds: [-95, -82, -110, 110], move: (_, z) => [-86.9, z] },
  // the arrivals road below the departures deck
  { frame: 'T2', bounds: [-71, -57, -110, 110], move: (_, z) => [-84.19, z], widthAndLanes: { width: 14.5, lanes: 4 } },
  // beside the coach bay
  {
    frame: 'T2',
    bounds: [86, 102, -116, 126],
    move: (_, z) => [91.24 + 0.00624 * z, z],
    widthAndLanes: { width: 7.3, lanes: 2 },
  },
];

// The centre line between the two mapped roads south of Terminal 3, in the terminal's frame.
const T3_ROADS_CENTRE_LINE: Polyline = [
  [-274, 148],
  [-243, 160],
  [-196, 188],
  [-155, 207],
  [-103, 219],
  [152, 215],
  [207, 205],
  [293, 173],
];

/** Returns the z of `T3_ROADS_CENTRE_LINE` at an x. */
function centreLineZ(x: number): number {
  const segments = segmentsOf(T3_ROADS_CENTRE_LINE);
  const [from, to] = segments.find(([, end]) => x < end[0]) ?? segments[segments.length - 1];
  return lerpPlanPoint(from, to, (x - from[0]) / (to[0] - from[0]))[1];
}

// Other road points that move to make room for the scene's models.
const SHIFTED_ZONES: readonly MovedZone[] = [
  // On the map, two roads run where the southern concourse of Terminal 3 will stand. Here they run between the
  // concourse and the terminal's hall.
  { frame: 'T3', bounds: [-290, 345, 150, 240], move: (x, z) => [x, 156 + 0.6 * (z - centreLineZ(x))] },
  // `KERB_ZONES` moves the road beside car park 1 towards the car park, so the driveway around it moves, too.
  { frame: 'T1', bounds: [112, 130, -110, 112], move: (x, z) => [x + 8, z] },
  // The road from the passage below Terminal 2's southern wing to the arrivals road, around the corner of the podium.
  { frame: 'T2', bounds: [-62, -57, 110, 115], move: (x, z) => [x - 7, z + 3] },
  // The arrivals road of Terminal 2, from where it branches off to where it joins the other roads again.
  { frame: 'T2', bounds: [-83, -75, -118, 128], move: (_, z) => [-91, z] },
  // 航站南路, which runs between the bollards in the passage below Terminal 2's southern wing.
  { frame: 'T2', bounds: [-110, 100, 128, 140], move: (x) => [x, 134.5] },
];

// Driveways that are on the map, but no longer exist: the annex of Terminal 2 and the ramp to its departures deck have
// replaced them.
const REPLACED_DRIVEWAYS: readonly LocalZone[] = [
  { frame: 'T2', bounds: [-168, -86, -80, 78] },
  { frame: 'T2', bounds: [-204, -66, 86, 118] },
];

// The departures deck of Terminal 2 with its four lanes, in the terminal's frame. `xPerZ` is the slope of its centre
// line in plan. The app moves this road 6 m towards the terminal, so here it is 6 m too far away.
const DEPARTURES_DECK = { centreX: -84.255 - 6, xPerZ: -0.00903, halfLength: 88, width: 14.5, height: 8.43 };
const deckCentreX = (z: number) => DEPARTURES_DECK.centreX + DEPARTURES_DECK.xPerZ * z;
const MAPPED_DECK_ZONE: LocalZone = { frame: 'T2', bounds: [-90, -60, -100, 100] };
/** Whether a road is the mapped departures deck, which `FORECOURT` replaces. */
const isMappedDeparturesDeck = ({ bridge, points }: RoadSegment): boolean =>
  bridge === true && points.some((point) => isInside(point, MAPPED_DECK_ZONE));

type LocalRoad = Omit<RoadSegment, 'points' | 'elevations'> & {
  /** Points in the frame of Terminal 2. */
  line: readonly (readonly [x: number, z: number, height: number])[];
};

const FORECOURT: readonly LocalRoad[] = [
  {
    id: '1138236934',
    name: '第二航廈出境上坡道',
    width: 8,
    lanes: 2,
    line: [
      [-246.3, 137.4, 0], // leaves the terminals' south road
      [-227, 120, 0],
      [-216, 114.9, 0], // from here, the road runs straight to the ramp
      [-201.5, 114.4, 0],
      [-180, 114, 1.1],
      [-155, 113.4, 2.8],
      [-130, 112.4, 4.6],
      [-112, 109.5, 6.1],
      [-101, 103, 7.2],
      [-94, 95, 8.1],
      [deckCentreX(DEPARTURES_DECK.halfLength), DEPARTURES_DECK.halfLength, DEPARTURES_DECK.height],
    ],
  },
  {
    id: '562650027',
    name: '第二航廈出境車道',
    width: DEPARTURES_DECK.width,
    lanes: 4,
    frontage: 'T2-departures',
    line: [DEPARTURES_DECK.halfLength, 44, 0, -44, -DEPARTURES_DECK.halfLength].map(
      (z) => [deckCentreX(z), z, DEPARTURES_DECK.height] as const,
    ),
  },
  {
    id: '1138236935',
    name: '第二航廈出境下坡道',
    width: 8,
    lanes: 2,
    line: [
      [deckCentreX(-DEPARTURES_DECK.halfLength), -DEPARTURES_DECK.halfLength, DEPARTURES_DECK.height],
      [-93, -95, 8.1],
      [-100, -102, 7.3],
      [-111, -106.5, 6.2],
      [-130, -107.5, 4.7],
      [-155, -106.5, 2.8],
      [-180, -105.3, 1.1],
      [-196, -104.8, 0],
      [-209, -104.6, 0],
      [-221, -113, 0],
      [-230.7, -138.2, 0], // joins the terminals' north road
    ],
  },
];

/**
 * The underpass below taxiway EC. Farther west, the map has tunnels where the same road only passes below buildings.
 */
const EASTERN_UNDERPASS = { name: '航站北路', minX: 1000 };

// Roads under taxiways W1, W2 and EC. A taxiway with its shoulders is about 44 m wide, and the covered pieces of road
// are a little longer.
const UNDERPASSES: readonly (Underpass & { name: string })[] = [
  {
    name: '航站南路',
    pointsBelowTaxiways: [
      [-1202, 232],
      [-1102, 228],
    ],
    halfCoverM: 26,
    ids: ['895288469', '1328358799'],
  },
  {
    name: '施工臨時便道',
    pointsBelowTaxiways: [
      [-1204, 212],
      [-1104, 207],
    ],
    halfCoverM: 26,
    ids: ['895288471', '1328354203'],
  },
  { name: EASTERN_UNDERPASS.name, pointsBelowTaxiways: [[1206, -221]], halfCoverM: 34, ids: ['UNDERPASS-EC'] },
];

const MIN_HAIRPIN_TURN = Math.acos(-0.7);

// Bridges in the surroundings are 8 m high, and the airport draws its roads 0.07 m above their elevations.
const SURROUNDING_BRIDGE_M = 7.93;

/** Returns the roads of Taoyuan's core area with their elevations. */
export function taoyuanRoads(): RoadSegment[] {
  const mapped = readRoads('RCTP', TAOYUAN_CORE).filter((road) => !isReplacedInScene(road));
  const atGround = mapped.map(fitRoadAtTerminals).flatMap(splitAtHairpins).map(replaceTunnelByGroundRoad);
  const besideBuildings = bendAroundBuildings(simplifyRoads(atGround));
  const withViaducts = raiseViaducts(besideBuildings).map(matchBridgeHeightAtBorder);
  const withUnderpasses = UNDERPASSES.reduce(
    (roads, { name, ...underpass }) => sinkUnderpass(roads, underpass, name),
    withViaducts,
  );
  return [...sinkCoachLane(withUnderpasses), ...FORECOURT.map(createForecourtRoad)];
}

/** Whether the scene has a road of its own, or a building, in place of a mapped road. */
const isReplacedInScene = (road: RoadSegment): boolean =>
  isMappedDeparturesDeck(road) || REPLACED_DRIVEWAYS.some((zone) => road.points.some((point) => isInside(point, zone)));

/** Moves a mapped road and changes its lanes, so that it fits beside the terminals' models. */
const fitRoadAtTerminals = (road: RoadSegment): RoadSegment => ({
  ...road,
  ...findWidthAndLanesAtKerb(road),
  points: shiftLineAtTerminals(road.points),
});

/** Moves streets away from houses and metro stations. The stations stand on medians, which the map draws too narrow. */
const bendAroundBuildings = (roads: readonly RoadSegment[]): RoadSegment[] =>
  bendStreetsAroundObstacles(roads, taoyuanContext(), taoyuanMetroStrips(), isOnCoreBorder);

/** Moves a mapped line so that it fits beside the terminals' models, which differ from the terminals on the map. */
export const shiftLineAtTerminals = (line: Polyline): Polyline => addPointsAtKerbZones(line).map(shiftPointAtTerminals);

/**
 * Splits roads at hairpins. The map has the two roads in front of Terminal 1 as one line, which runs along the first
 * road, turns back and runs along the second one.
 */
function splitAtHairpins(road: RoadSegment): RoadSegment[] {
  const { points } = road;
  const hairpins = points.flatMap((point, i) => {
    if (i === 0 || i === points.length - 1) return [];
    return turningAngle(points[i - 1], point, points[i + 1]) > MIN_HAIRPIN_TURN ? [i] : [];
  });
  return [0, ...hairpins].map((from, piece) => ({
    ...road,
    id: piece ? `${road.id}/${piece}` : road.id,
    points: points.slice(from, (hairpins[piece] ?? points.length) + 1),
  }));
}

const findWidthAndLanesAtKerb = ({ points }: RoadSegment) =>
  KERB_ZONES.find((zone) => points.every((point) => isInside(point, zone)))?.widthAndLanes;

/**
 * Replaces a tunnel by a road at ground level. The map has short tunnels where a road passes below a building, so these
 * roads are marked as covered. The only real tunnel is an underpass, which `sinkUnderpass` lowers later.
 */
function replaceTunnelByGroundRoad(road: RoadSegment): RoadSegment {
  if (!road.tunnel) return road;
  const { tunnel: _, layer: __, ...roadAtGround } = road;
  return isEasternUnderpass(road) ? roadAtGround : { ...roadAtGround, covered: true };
}

const isEasternUnderpass = ({ name, points }: RoadSegment): boolean =>
  name === EASTERN_UNDERPASS.name && points[0][0] > EASTERN_UNDERPASS.minX;

/** Raises a viaduct at the border of the core area to the height of the viaduct that continues it outside. */
function matchBridgeHeightAtBorder(road: RoadSegment): RoadSegment {
  const { points, elevations, bridge } = road;
  if (!bridge || !elevations) return road;
  return {
    ...road,
    elevations: elevations.map((elevation, i) => (isOnCoreBorder(points[i]) ? SURROUNDING_BRIDGE_M : elevation)),
  };
}

function createForecourtRoad({ line, ...road }: LocalRoad): RoadSegment {
  return {
    highway: 'service',
    oneway: 'yes',
    ...road,
    points: line.map(([x, z]) => roundPoint(terminalToScene('T2', x, z))),
    elevations: line.map(([, , height]) => round2(height)),
  };
}

/** Adds points where a line enters or leaves a zone of `KERB_ZONES`, so that only the part inside is moved later. */
function addPointsAtKerbZones(points: Polyline): Polyline {
  return points.flatMap((point, index) =>
    index ? [...findKerbZoneCrossings(points[index - 1], point), point] : [point],
  );
}

const MARGIN_INSIDE_ZONE_M = 1; // from an added point to the zone's border, so that rounding cannot move the point out

/** Returns the points where a segment along a kerb enters or leaves a zone of `KERB_ZONES`, each moved just inside. */
function findKerbZoneCrossings(from: PlanPoint, to: PlanPoint): PlanPoint[] {
  return KERB_ZONES.flatMap((zone) => {
    const startsInside = isInside(from, zone);
    const endsInside = isInside(to, zone);
    if (startsInside === endsInside) return [];
    const [fromX, fromZ] = sceneToTerminal(zone.frame, ...from);
    const [toX, toZ] = sceneToTerminal(zone.frame, ...to);
    const runsAlongKerb = Math.abs(toZ - fromZ) > 3 * Math.abs(toX - fromX);
    if (!runsAlongKerb) return [];
    const [, , minZ, maxZ] = zone.bounds;
    const [insideZ, outsideZ] = startsInside ? [fromZ, toZ] : [toZ, fromZ];
    const crossingZ = outsideZ > insideZ ? maxZ - MARGIN_INSIDE_ZONE_M : minZ + MARGIN_INSIDE_ZONE_M;
    const share = (crossingZ - fromZ) / (toZ - fromZ);
    const point = lerpPlanPoint(from, to, share);
    const isOnSegment = share > 0 && share < 1;
    return isOnSegment && isInside(point, zone) ? [point] : [];
  });
}

function shiftPointAtTerminals(point: PlanPoint): PlanPoint {
  const zone = [...KERB_ZONES, ...SHIFTED_ZONES].find((candidate) => isInside(point, candidate));
  if (!zone) return point;
  const [x, z] = sceneToTerminal(zone.frame, ...point);
  return roundPoint(terminalToScene(zone.frame, ...zone.move(x, z)));
}

function isInside(point: PlanPoint, { frame, bounds: [minX, maxX, minZ, maxZ] }: LocalZone): boolean {
  const [x, z] = sceneToTerminal(frame, point[0], point[1]);
  return x > minX && x < maxX && z > minZ && z < maxZ;
}
