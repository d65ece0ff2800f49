import { directionAt, yawOfDirection } from '../../aircraft/motion/ground/route-stations';
import type { TaichungSurroundingsData } from '../../airports/taichung/surroundings/data';
import { distance, evenlySpaced, offsetPoint, type PlanPoint, type Polyline, rangeInclusive } from '../../core/plan';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import { bezierPoint, type MeasuredPath, measurePath, smoothTaxiPath } from './measured-path';

export const RUNWAY_REFS = ['18', '36'] as const;
type RunwayRef = (typeof RUNWAY_REFS)[number];

/** All paths that simulated flights follow from and to one runway. They are estimates, not operational routes. */
export type RunwayPath = {
  ref: RunwayRef;
  /**
   * `a` is the runway end where landings and take-offs begin, `b` the opposite end, and `u` the unit vector from `a` to
   * `b`.
   */
  a: PlanPoint;
  b: PlanPoint;
  u: PlanPoint;
  length: number;
  /** Returns the point on the centre line at this distance from `a`, metres. */
  at(distance: number): PlanPoint;
  /** Where the pushback ends, on the taxiway in front of the terminal. */
  apron: PlanPoint;
  parking: PlanPoint;
  parkingYaw: number;
  pushback: MeasuredPath;
  /** Distance from the start of the runway (`a`) at which an arrival leaves the centre line, metres. */
  exitAt: number;
  departure: MeasuredPath;
  arrival: MeasuredPath;
  source_way_ids: string[];
  position_kind: 'model_estimated';
  gate: null;
  stand: null;
  operational: false;
};

export type RunwayPaths = Record<RunwayRef, RunwayPath>;

/** Returns how far along the runway a point lies, metres from `a`. */
export const distanceAlong = ({ a, u }: Pick<RunwayPath, 'a' | 'u'>, x: number, z: number): number =>
  (x - a[0]) * u[0] + (z - a[1]) * u[1];

/** Where aircraft touch down and where they line up for take-off, metres from the start of the runway. */
export const TOUCHDOWN_M = 300;
export const LINE_UP_M = 60;

const TAXIWAY_IDS = {
  terminal: '1468130608:0',
  north: '360808890:0',
  southNear: '360808891:0',
  southMiddle: '491706496:0',
  southFar: '107202040:0',
  exit18: '460161393:0',
  exit36: '491706498:0',
  link18: '107201950:0',
} as const;
type TaxiwayName = keyof typeof TAXIWAY_IDS;

const USED_TAXIWAYS = {
  '18': ['terminal', 'north', 'exit18', 'link18'],
  '36': ['terminal', 'southNear', 'southMiddle', 'southFar', 'exit36', 'north'],
} satisfies Record<RunwayRef, TaxiwayName[]>;

/** Indices of the taxiway points at which the paths turn. */
const POINT_INDEX = {
  apron: 8, // in "terminal", towards the stand
  link18: 20, // in "terminal", towards runway 18
  exit36: 8, // in "north", where the exit of runway 36 joins
};
const TURNS_OFF_EARLY_M = 45;
const STAND = { turnRadiusM: 25, straightM: 30, pushbackSteps: 60, turnInSteps: 100 };

export function buildRunwayPaths(
  data: Pick<AirportSceneData, 'features'>,
  context: Pick<TaichungSurroundingsData, 'taxiways'>,
): RunwayPaths {
  const taxiway = (name: TaxiwayName): PlanPoint[] => {
    const found = context.taxiways.find(({ id }) => id === TAXIWAY_IDS[name]);
    if (!found) throw new Error(`Missing reviewed taxiway ${TAXIWAY_IDS[name]}`);
    return found.points.map(([x, z]) => [x, z]);
  };
  const reversedTaxiway = (name: TaxiwayName, from?: number, to = 0) =>
    taxiway(name)
      .slice(to, from === undefined ? undefined : from + 1)
      .reverse();
  const ends = data.features.find(({ kind }) => kind === 'runway')?.points ?? [];

  return {
    '18': buildPath('18', ends, {
      toRunway: joinLines(taxiway('terminal').slice(POINT_INDEX.apron), taxiway('north')),
      fromRunway: joinLines(
        taxiway('exit18'),
        reversedTaxiway('link18'),
        reversedTaxiway('terminal', POINT_INDEX.link18, POINT_INDEX.apron),
      ),
    }),
    '36': buildPath('36', [...ends].reverse(), {
      toRunway: joinLines(
        reversedTaxiway('terminal', POINT_INDEX.apron),
        reversedTaxiway('southNear'),
        reversedTaxiway('southMiddle'),
        reversedTaxiway('southFar'),
      ),
      fromRunway: joinLines(
        taxiway('exit36'),
        reversedTaxiway('north', POINT_INDEX.exit36),
        reversedTaxiway('terminal', undefined, POINT_INDEX.apron),
      ),
    }),
  };
}

/** Joins lines, each of which begins where the previous one ends. */
const joinLines = (...lines: readonly Polyline[]): PlanPoint[] =>
  lines.flatMap((line, index) => (index === 0 ? line : line.slice(1)));

/**
 * Lays out a stand beside the taxiway. From there, an aircraft is first pushed straight back on the stand's centre
 * line, and then on a quarter circle to `pushbackEnd`, a point of the taxiway.
 */
function layOutStand(pushbackEnd: PlanPoint, taxiDirection: PlanPoint) {
  const { turnRadiusM: radius, straightM, pushbackSteps } = STAND;
  const towardsStand = perpendicularTowardsTerminal(taxiDirection);
  const pointNearPushbackEnd = ({ alongTaxiwayM, towardsStandM }: { alongTaxiwayM: number; towardsStandM: number }) =>
    offsetPoint(offsetPoint(pushbackEnd, taxiDirection, alongTaxiwayM), towardsStand, towardsStandM);
  const angleAtCentreLine = 0;
  const angleAtPushbackEnd = -Math.PI / 2;
  const pointOnPushbackTurn = (angle: number) =>
    pointNearPushbackEnd({
      alongTaxiwayM: radius * Math.cos(angle),
      towardsStandM: radius + radius * Math.sin(angle),
    });
  return {
    parking: pointNearPushbackEnd({ alongTaxiwayM: radius, towardsStandM: radius + straightM }),
    towardsStand,
    pushbackTurn: evenlySpaced(angleAtCentreLine, angleAtPushbackEnd, pushbackSteps).map(pointOnPushbackTurn),
  };
}

/** Returns the direction from the taxiway to the terminal, which is on its +z side. */
function perpendicularTowardsTerminal([taxiX, taxiZ]: PlanPoint): PlanPoint {
  const toTheRight: PlanPoint = [-taxiZ, taxiX];
  const toTheLeft: PlanPoint = [taxiZ, -taxiX];
  const isTerminalOnTheRight = toTheRight[1] >= 0;
  return isTerminalOnTheRight ? toTheRight : toTheLeft;
}

/** Returns the curve on which an arrival turns from the end of its taxi route to the stand. */
function turnToStand(taxiRoute: Polyline, parking: PlanPoint, towardsStand: PlanPoint): PlanPoint[] {
  const { turnRadiusM: radius, turnInSteps } = STAND;
  const lastIndex = taxiRoute.length - 1;
  const turnStart = taxiRoute[lastIndex];
  const controls = [
    turnStart,
    offsetPoint(turnStart, directionAt(taxiRoute, lastIndex), radius),
    offsetPoint(parking, towardsStand, -radius),
    parking,
  ];
  return rangeInclusive(1, turnInSteps).map((step) => bezierPoint(controls, step / turnInSteps));
}

function buildPath(
  ref: RunwayRef,
  [threshold, farEnd]: Polyline,
  taxiways: Record<'toRunway' | 'fromRunway', PlanPoint[]>,
): RunwayPath {
  const runwayDirection = directionAt([threshold, farEnd], 0);
  const pointOnRunway = (fromThresholdM: number) => offsetPoint(threshold, runwayDirection, fromThresholdM);
  const [[exitX, exitZ]] = taxiways.fromRunway;
  const exitAt = distanceAlong({ a: threshold, u: runwayDirection }, exitX, exitZ) - TURNS_OFF_EARLY_M;
  if (!(exitAt > TOUCHDOWN_M)) throw new Error('Runway exit too close to the threshold');

  const [pushbackEnd] = taxiways.toRunway;
  const departure = smoothTaxiPath([...taxiways.toRunway, pointOnRunway(LINE_UP_M)]);
  const taxiDirection = directionAt(departure, 0);
  const { parking, towardsStand, pushbackTurn } = layOutStand(pushbackEnd, taxiDirection);
  const parkingYaw = yawOfDirection(towardsStand);
  const arrivalTaxi = smoothTaxiPath([pointOnRunway(exitAt), ...taxiways.fromRunway]);

  return {
    ref,
    a: threshold,
    b: farEnd,
    u: runwayDirection,
    length: distance(threshold, farEnd),
    at: pointOnRunway,
    apron: pushbackEnd,
    parking,
    parkingYaw,
    pushback: {
      ...measurePath([parking, ...pushbackTurn]),
      startYaw: parkingYaw + Math.PI,
      endYaw: yawOfDirection(taxiDirection) + Math.PI,
    },
    exitAt,
    departure: measurePath(departure),
    arrival: {
      ...measurePath([...arrivalTaxi, ...turnToStand(arrivalTaxi, parking, towardsStand)]),
      endYaw: parkingYaw,
    },
    source_way_ids: USED_TAXIWAYS[ref].map((name) => TAXIWAY_IDS[name]),
    position_kind: 'model_estimated',
    gate: null,
    stand: null,
    operational: false,
  };
}
