import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { runwayEndInUse as runwayEndNameFor } from '../../../app/src/aircraft/motion/runway/end';
import { thresholdDisplacement } from '../../../app/src/aircraft/motion/runway/runways';
import { aircraftProfileFor } from '../../../app/src/aircraft/types/profiles';
import type { AirportCode } from '../../../app/src/core/capabilities';
import { geoToScene } from '../../../app/src/core/geo-frame';
import type { PlanPoint, Polyline } from '../../../app/src/core/plan';
import type { AirportSceneData, SceneFeature } from '../../../app/src/scene/contracts/scene-data';
import { memoize } from '../../../data/lib/once';
import { REPOSITORY } from '../../../data/lib/sources';
import { courseBetween, latitudeOf, longitudeOf, type RegionPoint, toRegion } from '../region';
import { createTaxiNetwork } from './taxi-network';

/** A runway, used in one direction. Aircraft move on it from `start` to `farEnd`, in the direction `course`. */
export type RunwayEnd = {
  runway: string;
  name: string;
  start: RegionPoint;
  farEnd: RegionPoint;
  course: number;
  length: number;
  /**
   * Distance from the start of the runway to the displaced threshold, metres. Aircraft may only touch down after the
   * threshold.
   */
  thresholdM: number;
  elevation: number;
};

export type Stand = {
  ref: string;
  /** Name of the gate at which the passengers board, as on the airport's departure board. */
  gate?: string;
  terminal?: string;
  /** Only for stands that passengers reach by bus: the lounge from which the bus leaves, by terminal. */
  lounges?: Record<string, string>;
  serviceKinds: readonly ('domestic' | 'international')[];
  byBus: boolean;
  freight: boolean;
  length: number;
  span: number;
  /**
   * The straight line by which aircraft come to the stand. It begins at the mark where the nose wheel stops, and leads
   * back towards the taxiway.
   */
  leadInLine: readonly RegionPoint[];
  /** Curves between the end of `leadInLine` and the taxiway, one for each direction. */
  linesToTaxiway: readonly (readonly RegionPoint[])[];
};

export type Airfield = ReturnType<typeof readAirfield>;

// Elevation of the airports above the sea, metres, from official sources. Used if an airport's scene data has none.
const ELEVATION_M: Record<AirportCode, number> = { RCTP: 32, RCSS: 5, RCKH: 9, RCMQ: 202.7 };

/** Returns the runways, stands and taxiways of an airport. */
export const airfieldOf = memoize(readAirfield);

/**
 * Reads the runways, stands and taxiways of an airport from its map package. The app draws the airport from the same
 * data.
 */
function readAirfield(icao: AirportCode) {
  const data = readSceneData(icao);
  const { meta, features, taxiways } = data;
  const origin = toRegion(meta.origin.lat, meta.origin.lon);
  const elevation = meta.origin.elevation_m ?? ELEVATION_M[icao];
  const toScene = ([east, north]: RegionPoint): PlanPoint =>
    geoToScene({ latitude: latitudeOf(north), longitude: longitudeOf(east) }, meta);
  const toRegionPoint = invertProjection(toScene, origin);
  const toRegionLine = (line: Polyline): RegionPoint[] => line.map(toRegionPoint);

  const runways = features
    .filter(({ kind }) => kind === 'runway')
    .map((feature) => readRunway(feature, toRegionLine(feature.points!), elevation));
  const openTaxiways = taxiways.filter(({ current_status }) => !current_status);
  return {
    icao,
    bearing: meta.bearing,
    elevation,
    origin,
    toScene,
    runways,
    stands: readStands(data, toRegionLine),
    taxiways: createTaxiNetwork(
      openTaxiways.map(({ points }) => toRegionLine(points)),
      runways.map(([firstEnd]) => firstEnd),
    ),
  };
}

function readSceneData(icao: AirportCode): AirportSceneData {
  const file = join(REPOSITORY, 'build/packages', icao, 'airport.json');
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as AirportSceneData;
  } catch (cause) {
    throw new Error(`The simulated day needs the map package of ${icao}: run "npm run data"`, { cause });
  }
}

/** Returns a runway in both directions. `first` and `second` are the points at its two ends. */
function readRunway(
  feature: SceneFeature,
  [first, second]: readonly RegionPoint[],
  elevation: number,
): readonly [RunwayEnd, RunwayEnd] {
  const createEnd = (start: RegionPoint, farEnd: RegionPoint): RunwayEnd => {
    const course = courseBetween(start, farEnd);
    const isFirstEnd = start === first;
    return {
      runway: feature.id,
      name: runwayEndNameFor(feature.name!, course), // such as 05L, if the runway is 05L/23R
      start,
      farEnd,
      course,
      length: feature.length!,
      thresholdM: thresholdDisplacement(feature, isFirstEnd),
      elevation,
    };
  };
  return [createEnd(first, second), createEnd(second, first)];
}

const CORRECTION_ROUNDS = 3; // exact enough, because the projection is almost linear

/**
 * Returns the inverse function of `toScene`. It begins with `origin`, and corrects this guess several times by the
 * remaining error in the scene (Newton's method).
 */
function invertProjection(toScene: (point: RegionPoint) => PlanPoint, origin: RegionPoint) {
  // How far a point moves in the scene for each metre to the east and to the north. For any movement:
  //   x = east * xPerEast + north * xPerNorth
  //   z = east * zPerEast + north * zPerNorth
  const [originX, originZ] = toScene(origin);
  const [eastX, eastZ] = toScene([origin[0] + 1000, origin[1]]);
  const [northX, northZ] = toScene([origin[0], origin[1] + 1000]);
  const xPerEast = (eastX - originX) / 1000;
  const zPerEast = (eastZ - originZ) / 1000;
  const xPerNorth = (northX - originX) / 1000;
  const zPerNorth = (northZ - originZ) / 1000;
  const determinant = xPerEast * zPerNorth - xPerNorth * zPerEast;
  /** Returns how far a point must move to the east and to the north, so that it moves by `x` and `z` in the scene. */
  const movementFor = (x: number, z: number): RegionPoint => [
    (zPerNorth * x - xPerNorth * z) / determinant,
    (xPerEast * z - zPerEast * x) / determinant,
  ];

  return ([x, z]: PlanPoint): RegionPoint => {
    let [east, north] = origin;
    for (let round = 0; round < CORRECTION_ROUNDS; round++) {
      const [guessedX, guessedZ] = toScene([east, north]);
      const [eastCorrection, northCorrection] = movementFor(x - guessedX, z - guessedZ);
      east += eastCorrection;
      north += northCorrection;
    }
    return [east, north];
  };
}

function readStands(
  { features, stands: leadLines }: AirportSceneData,
  toRegionLine: (line: Polyline) => RegionPoint[],
): Stand[] {
  const openGates = features.filter(({ kind, status }) => kind === 'gate' && status !== 'planned');
  const gatesWithPosition = openGates.filter(({ stand }) => stand);
  const boardingLounges = openGates.filter(({ stand }) => !stand);
  // Some gates have no separate stands in the data. Aircraft then park at the position of the gate.
  const gatesWithoutStands = gatesWithPosition.filter(({ candidate_stands }) => !candidate_stands?.length);
  const standFeatures = features.filter(({ kind }) => kind === 'stand');

  const stands: Stand[] = [];
  for (const parkingFeature of [...gatesWithoutStands, ...standFeatures]) {
    const ref = parkingFeature.ref!;
    const ownLines = leadLines.filter(({ id }) => id?.startsWith(`LEAD-${ref}-`));
    const leadInLine = ownLines.find(({ id }) => id!.endsWith('-AXIS'));
    const exitLines = ownLines.filter((line) => line !== leadInLine);
    if (!leadInLine || !exitLines.length) continue;

    const servesStand = ({ candidate_stands }: SceneFeature) => candidate_stands?.includes(ref);
    const gate = parkingFeature.kind === 'gate' ? parkingFeature : gatesWithPosition.find(servesStand);
    const lounges = boardingLounges.filter(servesStand);
    const isForFreighters = parkingFeature.max_aircraft?.endsWith('F') ?? false; // such as B748F
    stands.push({
      ref,
      ...(gate && { gate: gate.ref }),
      terminal: gate?.terminal ?? onlyTerminalOf(lounges),
      ...(lounges.length > 0 && { lounges: refsByTerminal(lounges) }),
      serviceKinds: parkingFeature.route_types ?? ['international'],
      byBus: parkingFeature.boarding_type !== 'bridge',
      freight: isForFreighters,
      ...maxAircraftSize(parkingFeature),
      leadInLine: toRegionLine(leadInLine.points),
      linesToTaxiway: exitLines.map(({ points }) => toRegionLine(points)),
    });
  }
  return stands;
}

/** Returns the terminal of the only lounge. Returns undefined if there are none, or several. */
const onlyTerminalOf = (lounges: readonly SceneFeature[]): string | undefined =>
  lounges.length === 1 ? lounges[0].terminal : undefined;

const refsByTerminal = (lounges: readonly SceneFeature[]): Record<string, string> =>
  Object.fromEntries(lounges.map(({ terminal, ref }) => [terminal, ref]));

function maxAircraftSize({ max_aircraft, max_length, max_span }: SceneFeature): { length: number; span: number } {
  const { length, span } = aircraftProfileFor(max_aircraft ?? 'B77W');
  return { length: max_length ?? length, span: max_span ?? span };
}
