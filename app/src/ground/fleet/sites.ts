import type { GroundPose } from '../../aircraft/motion/ground/pushback-crew';
import { yawOfDirection } from '../../aircraft/motion/ground/route-stations';
import { bridgePointsOrdered } from '../../aircraft/placement/taoyuan-gate-plans';
import { boundsOf, distance, distanceToSegment, type PlanBounds, type PlanPoint } from '../../core/plan';
import { bridgeSegmentKey } from '../../scene/blocks/airfield/bridge-keys';
import type { AirportSceneData, SceneFeature } from '../../scene/contracts/scene-data';
import {
  createOrientedBox,
  type OrientedBox,
  orientedBoxesOverlap,
  serviceFootprint,
  setOrientedBox,
} from '../routing/boxes';
import { type PavementMap, serviceRoadSegmentsOnGround, USUAL_ROAD_M } from '../routing/pavement-map';
import { boundsContain } from '../routing/plan-cells';
import { SERVICE_KINDS } from '../vehicles/kinds';
import { offsetPose, yawTowards } from '../vehicles/motion';

export type WorkingKind = 'fuel' | 'baggage' | 'tug';
export type FleetKind = WorkingKind | 'patrol';

/** `distance` is measured to the nearest gate's stand. */
export type RoadSpot = GroundPose & { roadId: string; distance: number };
type Candidate = RoadSpot & { zone: string };
export type FleetBay = Candidate & { id: string; kind: FleetKind };
/**
 * A hiding place for a vehicle under a boarding bridge. `segment` is the key of the part of the bridge that hides it.
 */
export type FleetPortal = GroundPose & { id: string; kind: WorkingKind; zone: string; segment: string };
export type FleetSites = { bays: FleetBay[]; portals: FleetPortal[]; supports: OrientedBox[]; source: string };

type Gate = SceneFeature & { stand: PlanPoint; ref: string };
/** Whether a vehicle can park at a pose: on pavement, and away from the lines on which aircraft roll. */
type ParkingTest = (pose: GroundPose, kind: FleetKind) => boolean;

export const WORKING_KINDS = ['fuel', 'baggage', 'tug'] as const;
/**
 * First characters of the names of the stands that the fleet serves: four piers, the remote stands in the north (7) and
 * the cargo terminal (5).
 */
const ZONES = ['A', 'B', 'C', 'D', '7', '5'];
/** The cargo stands have no service road, so vehicles wait between two stands, ahead of the parked aircraft. */
const CARGO_ZONE = '5';
const FROM_CARGO_STAND_M = { ahead: 64, aside: 40 };
/**
 * The vehicles of each zone. Three of them are tugs, because three or four aircraft leave a pier within ten minutes in
 * the morning. A fourth aircraft gets a tug from a neighbouring pier, or waits until one is back.
 */
const BAYS_OF_A_ZONE = ['fuel', 'baggage', 'tug', 'baggage', 'tug', 'tug'] as const;
/** Every bay has room for a baggage train, even if it is for a smaller vehicle. */
const LONGEST_KIND = 'baggage';
const CENTRAL_GATE_NUMBER = '2';
/** How far parked vehicles must be from taxiways. The same holds for runways and the guide lines of stands. */
type TaxiwayClearance = {
  /** Distance from the edge of the taxiway. */
  minFromTaxiwayM: number;
  /** Assumed width of taxiways for which the data has none. */
  usualTaxiwayWidthM: number;
};
/** Bays and hiding places are at least `marginM` from the edge of the pavement, and `minFromTaxiwayM` from taxiways. */
const SITE = { marginM: 0.6, usualTaxiwayWidthM: 10, minFromTaxiwayM: 12 };
/** Bays lie beside service road segments of at least this length, at these distances from the nearest gate. */
const SPOT = { minSegmentM: 7, besideRoadM: 4, minFromGateM: 48, maxFromGateM: 230 };
/** Free space around each bay. `aheadM` shifts it forwards, because vehicles leave their bays in that direction. */
const BAY_ROOM = { marginM: 10, aheadM: 8, patrolMarginM: 3 };
/**
 * Square columns carry the boarding bridges, one at each point of a bridge's line. `halfM` is half the width of a
 * column. Points closer together than `sameM` share one.
 */
const SUPPORT = { halfM: 0.7, sameM: 0.1 };
/** A part of a bridge hides a vehicle only if it is this much longer. */
const UNDER_BRIDGE_SPARE_M = 7;
/**
 * At airports without a fleet, the patrol car parks on a service road, on a segment of at least `minSegmentM`. The
 * place is neither too close to gates and taxiways nor too far from a gate.
 */
const PATROL = { minSegmentM: 5, minFromGateM: 90, maxFromGateM: 250, usualTaxiwayWidthM: 18, minFromTaxiwayM: 5 };
const AIRPORT_WITH_FLEET = 'RCTP';

/**
 * Plans where Taoyuan's shared vehicles wait: in bays beside the service roads, and in hiding places under boarding
 * bridges. Returns null if there is no bay for one of the kinds.
 */
export function planFleetSites(data: AirportSceneData, pavement: PavementMap): FleetSites | null {
  if (data.meta?.icao !== AIRPORT_WITH_FLEET || !pavement.available) return null;
  const gates = servedGatesOf(data);
  const aircraftCentrelines = aircraftCentrelinesOf(data, SITE);
  const canPark: ParkingTest = ({ point, yaw }, kind) => {
    const isOnPavement = pavement.pose(point, yaw, kind, SITE.marginM);
    return isOnPavement && isClearOf(aircraftCentrelines, point);
  };

  const bays = chooseBays(findBayCandidates(data, gates, canPark), gates, canPark);
  const hasBayForEachKind = WORKING_KINDS.every((kind) => bays.some((bay) => bay.kind === kind));
  if (!hasBayForEachKind) return null;
  return {
    bays,
    portals: planHidingPlacesUnderBridges(data, gates, canPark),
    supports: bridgeSupports(data.bridges), // also of bridges that are not built yet, because the scene draws them
    source: 'mapped paved service-road margins; illustrative fleet bays',
  };
}

/** Returns the gates and remote stands that the fleet serves. */
const servedGatesOf = (data: AirportSceneData): Gate[] =>
  [...gatesOf(data), ...remoteStandsAsGates(data)].filter(
    ({ status, ref }) => status !== 'planned' && ZONES.includes(ref?.[0]),
  );

/** Returns the spots where any vehicle of the fleet can park. Those closest to a gate come first. */
const findBayCandidates = (data: AirportSceneData, gates: readonly Gate[], canPark: ParkingTest): Candidate[] =>
  [...spotsBesideServiceRoads(data, gates), ...spotsAheadOfCargoStands(data)]
    .filter((spot) => canPark(spot, LONGEST_KIND))
    .sort(byDistance);

/** Returns a place on each side of every service road segment that is neither too close to a gate nor too far away. */
function spotsBesideServiceRoads(data: AirportSceneData, gates: readonly Gate[]): Candidate[] {
  const spots: Candidate[] = [];
  for (const { middle, roadId, width } of roadSegmentsToParkBeside(data, SPOT.minSegmentM)) {
    for (const side of [-1, 1]) {
      const spot = offsetPose(middle, 0, side * (width / 2 + SPOT.besideRoadM));
      const { gate, distance } = nearestGate(gates, spot.point);
      if (!gate || distance < SPOT.minFromGateM || distance > SPOT.maxFromGateM) continue;
      spots.push({ ...spot, zone: zoneOf(gate), roadId, distance });
    }
  }
  return spots;
}

/** Returns a possible bay for each cargo stand: ahead of the parked aircraft, and to one side. */
function spotsAheadOfCargoStands({ features }: AirportSceneData): Candidate[] {
  const { ahead, aside } = FROM_CARGO_STAND_M;
  const spots: Candidate[] = [];
  for (const { kind, ref = '', center, stand_heading } of features) {
    if (kind !== 'stand' || !stand_heading || ref[0] !== CARGO_ZONE) continue;
    const yawOfAircraft = yawOfDirection(stand_heading);
    const { point } = offsetPose({ point: center, yaw: yawOfAircraft }, ahead, aside);
    const yaw = yawOfAircraft + Math.PI / 2;
    spots.push({ point, yaw, zone: CARGO_ZONE, roadId: '', distance: Math.hypot(ahead, aside) });
  }
  return spots;
}

/** Chooses the bays of all zones, and one for the patrol car. */
function chooseBays(candidates: readonly Candidate[], gates: readonly Gate[], canPark: ParkingTest): FleetBay[] {
  const bays: FleetBay[] = [];
  for (const zone of ZONES) addBaysOfZone(bays, zone, candidatesOfZone(zone, candidates, gates), canPark);
  const patrolSpot = findPatrolSpot(candidates, bays, canPark);
  if (patrolSpot) bays.push({ ...patrolSpot, id: 'patrol-0', kind: 'patrol' });
  return bays;
}

/** Returns the possible bays of a zone. Those closest to its central gate come first. */
function candidatesOfZone(zone: string, candidates: readonly Candidate[], gates: readonly Gate[]): Candidate[] {
  const gatesOfZone = gates.filter((gate) => zoneOf(gate) === zone);
  const centralGate = gatesOfZone.find(({ ref }) => ref === zone + CENTRAL_GATE_NUMBER) ?? gatesOfZone[0];
  if (!centralGate) return [];
  return candidates
    .filter((spot) => spot.zone === zone)
    .sort((a, b) => distance(a.point, centralGate.stand) - distance(b.point, centralGate.stand));
}

/** Adds a bay for each vehicle of a zone to `bays`: the first candidate that is far enough from all earlier bays. */
function addBaysOfZone(bays: FleetBay[], zone: string, candidates: readonly Candidate[], canPark: ParkingTest): void {
  for (const kind of BAYS_OF_A_ZONE) {
    const reservedAreas = bays.map(reservedAreaOf);
    const freeSpot = candidates.find((spot) => canPark(spot, kind) && isApart(reservedAreaOf(spot), reservedAreas));
    if (freeSpot) bays.push({ ...freeSpot, id: `${zone}-${kind}-${bays.length}`, kind });
  }
}

/** Returns the area around a bay that other bays must not touch. */
function reservedAreaOf(bay: GroundPose): OrientedBox {
  const { point } = offsetPose(bay, BAY_ROOM.aheadM);
  return serviceFootprint(point, bay.yaw, LONGEST_KIND, BAY_ROOM.marginM);
}

/** Returns a parking place for the patrol car, which needs less room than the other vehicles. */
function findPatrolSpot(
  candidates: readonly Candidate[],
  bays: readonly FleetBay[],
  canPark: ParkingTest,
): Candidate | undefined {
  const boxWithMargin = ({ point, yaw }: GroundPose, kind: FleetKind) =>
    serviceFootprint(point, yaw, kind, BAY_ROOM.patrolMarginM);
  const bayBoxes = bays.map((bay) => boxWithMargin(bay, LONGEST_KIND));
  return candidates.find((spot) => canPark(spot, 'patrol') && isApart(boxWithMargin(spot, 'patrol'), bayBoxes));
}

const isApart = (box: OrientedBox, others: readonly OrientedBox[]) =>
  !others.some((other) => orientedBoxesOverlap(box, other));

/** Returns the hiding places under all boarding bridges: one for each kind of vehicle under each part of a bridge. */
function planHidingPlacesUnderBridges(
  data: AirportSceneData,
  gates: readonly Gate[],
  canPark: ParkingTest,
): FleetPortal[] {
  const hidingPlaces: FleetPortal[] = [];
  for (const bridge of data.bridges) {
    const gate = gates.find(({ id }) => id === bridge.gate_id);
    if (!gate) continue;
    const points = bridgePointsOrdered(data, bridge);
    for (let index = 1; index < points.length; index++) {
      const partStart = points[index - 1];
      const partEnd = points[index];
      for (const kind of WORKING_KINDS) {
        const spot = poseUnderBridgePart(partStart, partEnd, kind);
        if (!spot || !canPark(spot, kind)) continue;
        const id = `bridge-${bridge.id}-${index}-${kind}`;
        hidingPlaces.push({ ...spot, id, kind, zone: zoneOf(gate), segment: bridgeSegmentKey(partStart, partEnd) });
      }
    }
  }
  return hidingPlaces;
}

/** Returns the pose that centres a vehicle under a part of a boarding bridge. Null if that part is too short. */
function poseUnderBridgePart(partStart: PlanPoint, partEnd: PlanPoint, kind: WorkingKind): GroundPose | null {
  const { rear, front } = SERVICE_KINDS[kind]; // measured from the point at which the vehicle is placed
  const vehicleLengthM = front - rear;
  if (distance(partStart, partEnd) < vehicleLengthM + UNDER_BRIDGE_SPARE_M) return null;
  const vehicleCenterAheadM = (rear + front) / 2;
  return offsetPose(poseHalfwayBetween(partStart, partEnd), -vehicleCenterAheadM);
}

/** Returns the columns that carry the boarding bridges. There is one at each point of a bridge's line. */
export function bridgeSupports(bridges: AirportSceneData['bridges'] = []): OrientedBox[] {
  const supports: OrientedBox[] = [];
  for (const point of bridges.flatMap(({ points }) => points)) {
    if (supports.some(({ center }) => distance(center, point) < SUPPORT.sameM)) continue;
    supports.push(setOrientedBox(createOrientedBox(), point, 0, SUPPORT.halfM, SUPPORT.halfM));
  }
  return supports;
}

/** Returns the parking place of the patrol car at an airport without a fleet: on a service road near the gates. */
export function findPatrolParkingPose(data: AirportSceneData, pavement: PavementMap): RoadSpot | null {
  if (!pavement.available) return null;
  const gates = gatesOf(data);
  const aircraftCentrelines = aircraftCentrelinesOf(data, PATROL);
  const canPark = ({ point, yaw }: GroundPose) => {
    const isOnPavement = pavement.pose(point, yaw, 'patrol');
    return isOnPavement && isClearOf(aircraftCentrelines, point);
  };
  const spots = roadSegmentsToParkBeside(data, PATROL.minSegmentM)
    .map(({ middle, roadId }) => ({ ...middle, roadId, distance: nearestGate(gates, middle.point).distance }))
    .filter(({ distance }) => distance >= PATROL.minFromGateM && distance <= PATROL.maxFromGateM)
    .sort(byDistance);
  return spots.find(canPark) ?? null;
}

const gatesOf = ({ features }: AirportSceneData) =>
  features.filter(({ kind, stand }) => kind === 'gate' && stand) as Gate[];

const remoteStandsAsGates = ({ features }: AirportSceneData): Gate[] =>
  features.filter(({ kind }) => kind === 'stand').map((feature) => ({ ...feature, stand: feature.center }) as Gate);

/** A zone has the gates whose names begin with the same character. */
const zoneOf = ({ ref }: Gate): string => ref[0];

const poseHalfwayBetween = (a: PlanPoint, b: PlanPoint): GroundPose => ({
  point: [(a[0] + b[0]) / 2, (a[1] + b[1]) / 2],
  yaw: yawTowards(a, b),
});

/** Sorts spots by their distance from a gate, and equally distant ones by the text of their road's id. */
function byDistance(a: RoadSpot, b: RoadSpot): number {
  if (a.distance !== b.distance) return a.distance - b.distance;
  if (a.roadId === b.roadId) return 0;
  return a.roadId < b.roadId ? -1 : 1;
}

type RoadsideSegment = { middle: GroundPose; roadId: string; width: number };

/** Returns the parts of service roads beside which vehicles can park. */
function roadSegmentsToParkBeside({ roads }: AirportSceneData, minLengthM: number): RoadsideSegment[] {
  const segments: RoadsideSegment[] = [];
  for (const { road, from, to } of serviceRoadSegmentsOnGround(roads)) {
    const isTooShort = distance(from, to) < minLengthM;
    if (isTooShort || road.planned || road.service === 'parking_aisle') continue;
    segments.push({ middle: poseHalfwayBetween(from, to), roadId: String(road.id), width: road.width ?? USUAL_ROAD_M });
  }
  return segments;
}

function nearestGate(gates: readonly Gate[], point: PlanPoint): { gate?: Gate; distance: number } {
  let nearest: { gate?: Gate; distance: number } = { distance: Infinity };
  for (const gate of gates) {
    const distanceToGate = distance(gate.stand, point);
    if (distanceToGate < nearest.distance) nearest = { gate, distance: distanceToGate };
  }
  return nearest;
}

/** A taxiway, a stand's guide line or a runway. Vehicles must wait at least `clearanceM` metres from it. */
type AircraftCentreline = { points: readonly PlanPoint[]; clearanceM: number; bounds: PlanBounds };

function aircraftCentrelinesOf(
  { features, taxiways = [], stands = [] }: AirportSceneData,
  { usualTaxiwayWidthM, minFromTaxiwayM }: TaxiwayClearance,
): AircraftCentreline[] {
  const runways = features.filter(({ kind }) => kind === 'runway');
  return [...taxiways, ...stands, ...runways].map(({ points = [], width = usualTaxiwayWidthM }) => {
    const clearanceM = width / 2 + minFromTaxiwayM;
    return { points, clearanceM, bounds: boundsOf(points, clearanceM) };
  });
}

const isClearOf = (lines: readonly AircraftCentreline[], point: PlanPoint): boolean =>
  !lines.some((line) => isTooCloseTo(line, point));

function isTooCloseTo({ points, clearanceM, bounds }: AircraftCentreline, [x, z]: PlanPoint): boolean {
  if (!boundsContain(bounds, x, z)) return false;
  return points.some((end, index) => index > 0 && distanceToSegment(points[index - 1], end, x, z) < clearanceM);
}
