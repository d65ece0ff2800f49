import { aircraftFootprint, type Footprint, type PlanBox } from '../../app/src/aircraft/placement/footprints';
import { aircraftProfileFor } from '../../app/src/aircraft/types/profiles';
import { isDrawableEnclosedBridge } from '../../app/src/airports/kaohsiung/airfield/enclosed-bridge';
import type { KaohsiungSceneData } from '../../app/src/airports/kaohsiung/scene-data';
import { LOUNGE, loungeOutlines } from '../../app/src/airports/kaohsiung/terminals/lounge-plan';
import { planSongshanFloodlightPools } from '../../app/src/airports/songshan/airfield/floodlights';
import {
  boundsOf,
  boundsRing,
  distance,
  edgesOf,
  nearestPointOnPolyline,
  offsetPoint,
  type PlanPoint,
  type Polyline,
  planLine,
  pointInPolygon,
  resample,
  segmentsOf,
} from '../../app/src/core/plan';
import type { AirportSceneData, ApronArea, SceneFeature } from '../../app/src/scene/contracts/scene-data';
import { neighboursByPoint } from '../lib/lines';
import { bufferLine } from '../lib/plan';
import { createCrewCheck } from './crew-check';
import { LEAD_IN_WIDTH_M, NOSE_WHEEL_SHARE } from './gate-geometry';
import { FILLED_GAP } from './pavements';
import { findCrossing } from './taxi-network';

/** A gate or stand with an aircraft in its parking position. */
export type OccupiedStand = {
  /** The feature of the gate or stand. */
  gate: SceneFeature;
  /** Where the nose wheel stops. */
  stop: PlanPoint;
  /** The aircraft's direction as a unit vector. */
  heading: PlanPoint;
  /** Designator of the largest aircraft type that fits. */
  largest: string;
  /** Name of the planned gate that will replace this stand. Both are never in use at the same time. */
  until?: string | undefined;
};

export type GateReport = { gates: number; arrivals: number; departures: number; faults: string[] };

const FREE_AHEAD_M = 9; // the length of a tug with its tow bar
const PUSH_STEPS_M = [3, 6, 9, 12, 25, 40];
const TAXIWAY_CLEAR_M = 22; // half the width of a taxiway, and a margin
const BUILDINGS = new Set(['terminal', 'concourse', 'connector', 'building', 'hangar', 'tower']);
/** Where aircraft wait before a runway, in metres along it from its end and to either side of its centre line. */
const HOLDING = { along: [-40, 350], across: [65, 220] } as const;
const LANDING_ROLL_M = 1100; // how far a landing aircraft rolls before it can leave the runway
const EXIT_WITHIN_M = 45; // taxiways this close to a runway's centre line are its exits
const LAST_EXIT_M = 20; // minimum distance of an exit from the end of the runway
const RUNWAY_MARGIN_M = 12; // aircraft that taxi this close to the edge of a runway are on it

/**
 * Checks that every gate and stand can be used. The largest aircraft must stand on pavement, clear of buildings, fixed
 * bridges and the largest neighbours. It needs room for a tug ahead of it, and for its pushback with the ground crew.
 * Gates also need a place for the floodlight mast that lights their stand. Taxi routes must connect the stand with
 * every runway end in both directions.
 */
export function checkGates(
  data: AirportSceneData,
  occupiedStands: readonly OccupiedStand[],
  structures: readonly Structure[] = [],
  checkCrew = createCrewCheck(data),
): GateReport {
  const masts = findFloodlightMasts(data);
  const obstacles = [
    ...collectObstacles(data),
    ...masts,
    ...structures.map((structure) => ({ ...structure, box: boxAround(structure.polygon) })),
  ];
  const faults = [...new Set([...describeMastsHitOnTaxiways(data, masts), ...describeMastsHitOnLeadIns(data, masts)])];
  const footprints = new Map(
    occupiedStands.map((stand) => [stand, footprintAt(stand.largest, stand.stop, stand.heading)]),
  );
  const runwayEnds = findRunwayEnds(data);
  const lounges = loungeOutlines(data).map(({ points }) => points);
  const report: GateReport = { gates: occupiedStands.length, arrivals: 0, departures: 0, faults };
  for (const stand of occupiedStands) {
    const { gate, stop, largest: largestType } = stand;
    const addFault = (text: string) => faults.push(`${gate.ref}: ${text} (${largestType})`);
    const neighbours = occupiedStands
      .filter((other) => other !== stand && areUsedTogether(stand, other))
      .map((other) => footprints.get(other)!);
    findPositionFaults(data, stand, obstacles, neighbours).forEach(addFault);
    findPushbackFaults(stand, obstacles, neighbours).forEach(addFault);
    if (!hasRoomForTug(data, lounges, stand)) addFault('has no room for a tug ahead of the nose');
    if (gate.stand && !hasRoomForMast(data, gate, gate.stand)) addFault('has no free place for a lamp mast');
    if (checkCrew && gate.status !== 'planned') faults.push(...checkCrew(stand));
    for (const end of runwayEnds) {
      if (end.canArriveAt(stop)) report.arrivals++;
      else addFault(`cannot be reached from runway end ${end.name}`);
      if (end.canDepartFrom(stop)) report.departures++;
      else addFault(`has no way to the holding point of runway end ${end.name}`);
    }
  }
  return report;
}

/**
 * Whether two stands can be in use at the same time. They cannot if one is the planned gate that replaces the other.
 */
const areUsedTogether = (one: OccupiedStand, other: OccupiedStand): boolean =>
  !isReplacedBy(one, other) && !isReplacedBy(other, one);

const isReplacedBy = ({ until: replacingGate }: OccupiedStand, { gate }: OccupiedStand): boolean =>
  replacingGate === gate.ref;

function findPositionFaults(
  data: AirportSceneData,
  { gate, stop, heading, largest: largestType }: OccupiedStand,
  obstacles: readonly Obstacle[],
  neighbours: readonly Footprint[],
): string[] {
  const faults: string[] = [];
  const footprint = footprintAt(largestType, stop, heading);
  const unpavedWheel = footprint.wheels.find((wheel) => !isOnPavement(data, wheel, gate));
  if (unpavedWheel) faults.push(`a wheel stands off the apron at ${unpavedWheel.map(Math.round)}`);
  const hit = findFirstHit(footprint, obstacles);
  if (hit) faults.push(`touches ${hit}`);
  const noseWheelToTailM = (0.5 + NOSE_WHEEL_SHARE) * aircraftProfileFor(largestType).length;
  const tail = offsetPoint(stop, heading, -noseWheelToTailM);
  const gapM = Math.min(...data.taxiways.map(({ points }) => nearestPointOnPolyline(points, tail).distance));
  if (gapM < TAXIWAY_CLEAR_M) faults.push(`leaves ${gapM.toFixed(0)} m between its tail and the taxiway's line`);
  if (neighbours.some((other) => overlaps(footprint, other))) faults.push('touches the aircraft of a neighbour');
  return faults;
}

function findPushbackFaults(
  { stop, heading, largest: largestType }: OccupiedStand,
  obstacles: readonly Obstacle[],
  neighbours: readonly Footprint[],
): string[] {
  return PUSH_STEPS_M.flatMap((pushedBackM) => {
    const footprint = footprintAt(largestType, stop, heading, pushedBackM);
    const hitsNeighbour = neighbours.some((other) => overlaps(footprint, other));
    const hit = findFirstHit(footprint, obstacles) ?? (hitsNeighbour ? 'a neighbour' : undefined);
    return hit ? [`cannot be pushed back ${pushedBackM} m: ${hit}`] : [];
  });
}

function hasRoomForTug(
  data: AirportSceneData,
  lounges: readonly Polyline[],
  { stop, heading, largest: largestType }: OccupiedStand,
): boolean {
  const noseWheelToNoseM = (0.5 - NOSE_WHEEL_SHARE) * aircraftProfileFor(largestType).length;
  const pointsAhead = [1, 5, FREE_AHEAD_M].map((metres) => offsetPoint(stop, heading, noseWheelToNoseM + metres));
  return pointsAhead.every(
    (point) => !isInBuilding(data, point) && !lounges.some((outline) => pointInPolygon(outline, ...point)),
  );
}

/** Returns the footprint of an aircraft after it was pushed back `pushedBackM` metres from its stop. */
function footprintAt(type: string, stop: PlanPoint, heading: PlanPoint, pushedBackM = 0): Footprint {
  const noseWheelToMiddleM = NOSE_WHEEL_SHARE * aircraftProfileFor(type).length;
  return aircraftFootprint(type, offsetPoint(stop, heading, -noseWheelToMiddleM - pushedBackM), heading);
}

/** A building or another structure that an aircraft could hit, from height `minY` to `maxY`. */
export type Structure = { name: string; polygon: Polyline; minY: number; maxY: number };
/** A structure with the box around its polygon, for a quick first test. */
type Obstacle = Structure & { box: PlanBox };

const BRIDGE_COLUMN = { halfWidthM: 3, heightM: 10 }; // carries a boarding bridge; the height includes the joint on top

function collectObstacles(data: AirportSceneData): Obstacle[] {
  const buildings = data.features
    .filter(({ kind, points }) => BUILDINGS.has(kind) && points)
    .map(({ id, name, points, height = 0, base_height: base = 0 }) => ({
      name: name || id,
      polygon: points!,
      box: boxAround(points!),
      minY: base,
      maxY: base + height,
    }));
  // The last section of a boarding bridge moves. The joint before it stands on a column.
  const bridgeColumns = data.bridges.map(({ id, points }) =>
    createPost(id, points.at(-2)!, BRIDGE_COLUMN.halfWidthM, BRIDGE_COLUMN.heightM),
  );
  return [...buildings, ...bridgeColumns, ...collectLoungesAndBridgeTubes(data)];
}

/**
 * Returns Kaohsiung's lounges, which project from the piers, and the fixed part of each boarding bridge. The data of
 * other airports has neither.
 */
function collectLoungesAndBridgeTubes(data: KaohsiungSceneData): Obstacle[] {
  const block = (name: string, polygon: Polyline, minY: number, maxY: number): Obstacle => ({
    name,
    polygon,
    box: boxAround(polygon),
    minY,
    maxY,
  });
  const lounges = loungeOutlines(data).map(({ bridgeId, points }) =>
    block(`the lounge of ${bridgeId}`, points, 0, LOUNGE.heightM),
  );
  const tubes = data.bridges
    .filter(isDrawableEnclosedBridge)
    .flatMap(({ id, points, width, height, base_height: base }) => {
      const fixedPart = points.slice(0, -1); // the last section moves
      return bufferLine(fixedPart, width).map(([outline]) => block(id, outline, base, base + height));
    });
  return [...lounges, ...tubes];
}

function createPost(name: string, center: PlanPoint, halfWidthM: number, heightM: number): Obstacle {
  const polygon = boundsRing(boundsOf([center], halfWidthM));
  return { name, polygon, box: boxAround(polygon), minY: 0, maxY: heightM };
}

const MAST_HALF_M = 1;
const MAX_HALF_SPAN_M = 32.4; // half the wingspan of a 777-300ER
const SWEEP_STEP_M = 3;

/** Returns the floodlight masts on Songshan's apron, where the scene will place them. */
function findFloodlightMasts(data: AirportSceneData): Obstacle[] {
  if (data.meta.icao !== 'RCSS') return [];
  const stands = data.features.filter(({ kind }) => kind === 'stand');
  const masts = stands.map((stand) => findFloodlightMast(stand, data));
  return [...new Map(masts.map((mast) => [mast.name, mast])).values()]; // neighbours share masts
}

/** Returns the mast that lights a stand of Songshan. Throws if there is no position for it. */
function findFloodlightMast(stand: SceneFeature, data: AirportSceneData): Obstacle {
  // The scene plans the masts of all stands at once, and its error doesn't say which stand has none.
  const dataWithOneStand = { ...data, features: [...data.features.filter(({ kind }) => kind !== 'stand'), stand] };
  try {
    const [poolOfLight] = planSongshanFloodlightPools(dataWithOneStand);
    const [x, lampY, z] = poolOfLight.source; // the lamp at the top of the mast
    return createPost(`the mast at ${[x, z].map(Math.round)}`, [x, z], MAST_HALF_M, lampY);
  } catch (cause) {
    throw new Error(`Songshan's page cannot open, because stand ${stand.ref} has no place for a lamp mast`, { cause });
  }
}

/** Describes each mast that the wing of an aircraft on a taxiway would touch. */
function describeMastsHitOnTaxiways({ taxiways }: AirportSceneData, masts: readonly Obstacle[]): string[] {
  return taxiways.flatMap(({ id, ref = id, points }) => {
    const isWithinWingReach = ({ polygon }: Obstacle) =>
      polygon.some((corner) => nearestPointOnPolyline(points, corner).distance < MAX_HALF_SPAN_M);
    return masts.filter(isWithinWingReach).map(({ name }) => `${ref}: a wing reaches ${name}`);
  });
}

/** Describes each mast that the largest aircraft of a stand would touch on its lead-in lines. */
function describeMastsHitOnLeadIns(
  { stands: leadInLines, features }: AirportSceneData,
  masts: readonly Obstacle[],
): string[] {
  if (!masts.length) return [];
  return leadInLines.flatMap(({ ref, points }) => {
    const type = features.find((stand) => stand.kind === 'stand' && stand.ref === ref)!.max_aircraft!;
    const fromStandToTaxiway = resample(points, SWEEP_STEP_M);
    return segmentsOf(fromStandToTaxiway.toReversed()).flatMap(([previousNoseWheel, noseWheel]) => {
      const heading = directionFrom(previousNoseWheel, noseWheel);
      const hit = findFirstHit(footprintAt(type, noseWheel, heading), masts);
      return hit ? [`${ref}: touches ${hit} on its way in (${type})`] : [];
    });
  });
}

function directionFrom(from: PlanPoint, to: PlanPoint): PlanPoint {
  const length = distance(from, to);
  return [(to[0] - from[0]) / length, (to[1] - from[1]) / length];
}

function findFirstHit(footprint: Footprint, obstacles: readonly Obstacle[]): string | undefined {
  const hit = obstacles.find(
    (obstacle) =>
      boxesMeet(footprint.bounds, obstacle.box) && footprint.parts.some((part) => solidsMeet(part, obstacle)),
  );
  return hit?.name;
}

function boxAround(points: Polyline): PlanBox {
  const xs = points.map((point) => point[0]);
  const zs = points.map((point) => point[1]);
  return { minX: Math.min(...xs), maxX: Math.max(...xs), minZ: Math.min(...zs), maxZ: Math.max(...zs) };
}

function boxesMeet(left: Readonly<PlanBox>, right: Readonly<PlanBox>): boolean {
  return left.minX <= right.maxX && left.maxX >= right.minX && left.minZ <= right.maxZ && left.maxZ >= right.minZ;
}

function overlaps(aircraft: Footprint, neighbour: Footprint): boolean {
  if (!boxesMeet(aircraft.bounds, neighbour.bounds)) return false;
  return aircraft.parts.some((part) => neighbour.parts.some((other) => solidsMeet(part, other)));
}

type Ring = readonly (readonly [x: number, z: number])[];
/** A shape with vertical walls, from height `minY` to `maxY`. */
type Solid = { polygon: Ring; minY: number; maxY: number };

function solidsMeet(one: Solid, other: Solid): boolean {
  return one.minY < other.maxY && one.maxY > other.minY && ringsMeet(one.polygon, other.polygon);
}

function ringsMeet(left: Ring, right: Ring): boolean {
  if (pointInPolygon(right as Polyline, ...left[0]) || pointInPolygon(left as Polyline, ...right[0])) return true;
  const rightEdges = edgesOf(right as Polyline);
  return edgesOf(left as Polyline).some(([from, to]) =>
    rightEdges.some(([otherFrom, otherTo]) => findCrossing(from, to, otherFrom, otherTo) !== null),
  );
}

/**
 * Whether an apron is not mapped, but was generated around the stands: a filled gap, or an area for the ground crews.
 * Such an apron is no proof that an aircraft stands on pavement.
 */
const isGeneratedAroundStands = ({ id, status }: ApronArea): boolean =>
  status === FILLED_GAP || Boolean(id?.startsWith('APRON-CREW'));

/** Whether a wheel stands on an apron or a lead-in line. Planned aprons count for planned gates. */
function isOnPavement(data: AirportSceneData, wheel: PlanPoint, gate: SceneFeature): boolean {
  const plannedAprons = gate.status === 'planned' ? (data.surfaceLayout?.plannedAprons ?? []) : [];
  const outlines = [
    ...data.aprons.filter((apron) => !isGeneratedAroundStands(apron)).map(({ points }) => points),
    ...plannedAprons.map(([outline]) => outline),
  ];
  if (outlines.some((outline) => pointInPolygon(outline, ...wheel))) return true;
  const { stands: leadInLines } = data;
  return leadInLines.some(({ points }) => nearestPointOnPolyline(points, wheel).distance <= LEAD_IN_WIDTH_M / 2);
}

const isBetween = (value: number, [min, max]: readonly [number, number]): boolean => value >= min && value <= max;

function isInBuilding(data: AirportSceneData, point: PlanPoint): boolean {
  return data.features.some(({ kind, points }) => BUILDINGS.has(kind) && points && pointInPolygon(points, ...point));
}

// Possible positions of a gate's floodlight mast: metres from the gate towards the stand, and metres to the right.
const MAST_AHEAD_M = [4, 10, 16];
const MAST_RIGHT_M = [6, -6, 10, -10, 14, -14, 20, -20];
const MIN_MAST_TO_BRIDGE_M = 3.4;

function hasRoomForMast(data: AirportSceneData, gate: SceneFeature, stand: PlanPoint): boolean {
  const towardsStand = directionFrom(gate.center, stand);
  const positions = MAST_AHEAD_M.flatMap((ahead) =>
    MAST_RIGHT_M.map((right) => offsetPoint(gate.center, towardsStand, ahead, right)),
  );
  const isClearOfBridges = (position: PlanPoint) =>
    data.bridges.every(({ points }) => nearestPointOnPolyline(points, position).distance >= MIN_MAST_TO_BRIDGE_M);
  return positions.some((position) => isClearOfBridges(position) && !isInBuilding(data, position));
}

/**
 * Returns all runway ends, each with two functions: whether an aircraft that has landed at this end can taxi to a
 * stand, and whether an aircraft can taxi from a stand to the holding point of this end. No taxi route crosses a
 * runway.
 */
function findRunwayEnds({ features, taxiways, stands }: AirportSceneData) {
  const neighbours = neighboursByPoint([...taxiways, ...stands]);
  const taxiwayPoints = taxiways.flatMap(({ points }) => points);
  const runways = features.filter(({ kind }) => kind === 'runway');
  const isOnRunway = (point: PlanPoint) =>
    runways.some(
      ({ points, width = 60 }) => nearestPointOnPolyline(points!, point).distance < width / 2 + RUNWAY_MARGIN_M,
    );

  function findReachable(starts: Polyline): Set<string> {
    const reached = new Set(starts.map(String));
    const queue = [...starts];
    for (let point = queue.pop(); point; point = queue.pop()) {
      for (const next of neighbours.get(String(point)) ?? []) {
        if (reached.has(String(next)) || isOnRunway(next)) continue;
        reached.add(String(next));
        queue.push(next);
      }
    }
    return reached;
  }

  return runways.flatMap(({ name, points }) => {
    const names = name!.split('/');
    return points!.map((end, index) => {
      const oppositeEnd = points![1 - index];
      const { length, toLocal } = planLine(end, oppositeEnd);
      const exits = taxiwayPoints.filter((point) => {
        const [along, across] = toLocal(point);
        return Math.abs(across) < EXIT_WITHIN_M && along > LANDING_ROLL_M && along < length - LAST_EXIT_M;
      });
      const holdingPoints = taxiwayPoints.filter((point) => {
        const [along, across] = toLocal(point);
        return !isOnRunway(point) && isBetween(Math.abs(across), HOLDING.across) && isBetween(along, HOLDING.along);
      });
      const reachableFromExits = findReachable(exits);
      const reachableFromHoldingPoints = findReachable(holdingPoints);
      return {
        name: `${names[index]} (${end.map(Math.round)})`,
        canArriveAt: (stop: PlanPoint) => reachableFromExits.has(String(stop)),
        canDepartFrom: (stop: PlanPoint) => reachableFromHoldingPoints.has(String(stop)),
      };
    });
  });
}
