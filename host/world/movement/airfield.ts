import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { runwayEndInUse } from '../../../app/src/aircraft/motion/runway/end';
import { displacedThreshold } from '../../../app/src/aircraft/motion/runway/runways';
import { aircraftProfileFor } from '../../../app/src/aircraft/types/profiles';
import type { AirportCode } from '../../../app/src/core/capabilities';
import { geoToScene } from '../../../app/src/core/geo-frame';
import type { PlanPoint, Polyline } from '../../../app/src/core/plan';
import type { AirportSceneData, SceneFeature } from '../../../app/src/scene/contracts/scene-data';
import { REPOSITORY } from '../../../data/lib/sources';
import { courseBetween, latitudeOf, longitudeOf, type RegionPoint, toRegion } from '../region';
import { createTaxiNetwork } from './taxi-network';

/** A runway, used in one direction. `from` is its start, `farEnd` its far end, and `course` the direction between them. */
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
  routes: readonly ('domestic' | 'international')[];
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
  exitLines: readonly (readonly RegionPoint[])[];
};

export type Airfield = ReturnType<typeof readAirfield>;

// Elevation of the airports above the sea, metres, from official sources. Used if an airport's scene data has none.
const ELEVATION_M: Record<AirportCode, number> = { RCTP: 32, RCSS: 5, RCKH: 9, RCMQ: 202.7 };

const airfields = new Map<AirportCode, Airfield>();
export function airfieldOf(icao: AirportCode): Airfield {
  let airfield = airfields.get(icao);
  if (!airfield) airfields.set(icao, (airfield = readAirfield(icao)));
  return airfield;
}

/**
 * Reads the runways, stands and taxiways of an airport from its map package. The app draws the airport from the same
 * data.
 */
function readAirfield(icao: AirportCode) {
  const file = join(REPOSITORY, 'build/packages', icao, 'airport.json');
  let data: AirportSceneData;
  try {
    data = JSON.parse(readFileSync(file, 'utf8')) as AirportSceneData;
  } catch (cause) {
    throw new Error(`The simulated day needs the map package of ${icao}: run "npm run data"`, { cause });
  }
  const { meta } = data;
  const elevation = meta.origin.elevation_m ?? ELEVATION_M[icao];
  const toScene = ([east, north]: RegionPoint): PlanPoint =>
    geoToScene({ latitude: latitudeOf(north), longitude: longitudeOf(east) }, meta);
  const fromScene = invertProjection(toScene, toRegion(meta.origin.lat, meta.origin.lon));
  const line = (points: Polyline): RegionPoint[] => points.map(fromScene);

  const runways = data.features
    .filter(({ kind }) => kind === 'runway')
    .map((feature): readonly [RunwayEnd, RunwayEnd] => {
      const [first, second] = line(feature.points!);
      const end = (start: RegionPoint, farEnd: RegionPoint): RunwayEnd => {
        const course = courseBetween(start, farEnd);
        const name = runwayEndInUse(feature.name!, course);
        return {
          runway: feature.id,
          name,
          start,
          farEnd,
          course,
          length: feature.length!,
          thresholdM: displacedThreshold(feature, start === first),
          elevation,
        };
      };
      return [end(first, second), end(second, first)];
    });

  return {
    icao,
    bearing: meta.bearing,
    elevation,
    origin: toRegion(meta.origin.lat, meta.origin.lon),
    toScene,
    runways,
    stands: readStands(data, line),
    taxiways: createTaxiNetwork(
      data.taxiways.filter(({ current_status }) => !current_status).map(({ points }) => line(points)),
      runways.map(([end]) => end),
    ),
  };
}

/**
 * Returns the inverse function of `toScene`. It is found by Newton's method. Three steps are exact enough, because
 * `toScene` is almost linear.
 */
function invertProjection(toScene: (point: RegionPoint) => PlanPoint, origin: RegionPoint) {
  const [x0, z0] = toScene(origin);
  const [xEast, zEast] = toScene([origin[0] + 1000, origin[1]]);
  const [xNorth, zNorth] = toScene([origin[0], origin[1] + 1000]);
  const [xPerEast, xPerNorth, zPerEast, zPerNorth] = [xEast - x0, xNorth - x0, zEast - z0, zNorth - z0].map(
    (metres) => metres / 1000,
  );
  const determinant = xPerEast * zPerNorth - xPerNorth * zPerEast;
  return ([x, z]: PlanPoint): RegionPoint => {
    let point = origin;
    for (let step = 0; step < 3; step++) {
      const [px, pz] = toScene(point);
      point = [
        point[0] + (zPerNorth * (x - px) - xPerNorth * (z - pz)) / determinant,
        point[1] + (xPerEast * (z - pz) - zPerEast * (x - px)) / determinant,
      ];
    }
    return point;
  };
}

function readStands(data: AirportSceneData, line: (points: Polyline) => RegionPoint[]): Stand[] {
  const openGates = data.features.filter(({ kind, status }) => kind === 'gate' && status !== 'planned');
  const gatesWithPosition = openGates.filter(({ stand }) => stand);
  const standFeatures = data.features.filter(({ kind }) => kind === 'stand');
  // Some gates have no separate stands in the data. Aircraft then park at the position of the gate.
  const gatesWithoutStands = gatesWithPosition.filter(({ candidate_stands }) => !candidate_stands?.length);
  return [...gatesWithoutStands, ...standFeatures].flatMap((feature) => {
    const lines = data.stands.filter(({ id }) => id?.startsWith(`LEAD-${feature.ref}-`));
    const leadInLine = lines.find(({ id }) => id!.endsWith('-AXIS'));
    const exitLines = lines.filter((lead) => lead !== leadInLine);
    if (!leadInLine || !exitLines.length) return [];
    const gate =
      feature.kind === 'gate' ? feature : gatesWithPosition.find((one) => one.candidate_stands?.includes(feature.ref!));
    const lounges = openGates.filter(
      ({ stand, candidate_stands }) => !stand && candidate_stands?.includes(feature.ref!),
    );
    const { length, span } = maxAircraftSize(feature);
    return [
      {
        ref: feature.ref!,
        ...(gate && { gate: gate.ref }),
        terminal: gate?.terminal ?? (lounges.length === 1 ? lounges[0].terminal : undefined),
        ...(lounges.length > 0 && { lounges: Object.fromEntries(lounges.map(({ terminal, ref }) => [terminal, ref])) }),
        routes: feature.route_types ?? ['international'],
        byBus: feature.boarding_type !== 'bridge',
        freight: feature.max_aircraft?.endsWith('F') ?? false,
        length,
        span,
        leadInLine: line(leadInLine.points),
        exitLines: exitLines.map(({ points }) => line(points)),
      } satisfies Stand,
    ];
  });
}

function maxAircraftSize({ max_aircraft, max_length, max_span }: SceneFeature): { length: number; span: number } {
  const { length, span } = aircraftProfileFor(max_aircraft ?? 'B77W');
  return { length: max_length ?? length, span: max_span ?? span };
}
