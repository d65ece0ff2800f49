import type { Camera, Object3D } from 'three';
import type { GroundOccupancy } from '../../aircraft/motion/ground/occupancy';
import { createGroundPlanner, type GroundPlanner } from '../../aircraft/motion/ground/planner';
import { createRunwayLifecycle, type RunwayLifecycle } from '../../aircraft/motion/runway/lifecycle';
import type { ObservedAircraft } from '../../aircraft/motion/track/observed-aircraft';
import type { Footprint } from '../../aircraft/placement/footprints';
import { createStandPlacer, type StandPlacer } from '../../aircraft/placement/stand-placement';
import { aircraftProfileFor } from '../../aircraft/types/profiles';
import { createGroundServices, type GroundServices } from '../../ground/services/ground-services';
import { createNullGroundOperations } from '../../ground/services/null-ground-operations';
import type { SelectEntity } from '../../scene/contracts/entity';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { WindVector } from '../../scene/environment/weather';
import { type BoardingStands, createBoardingStands } from '../stands/boarding-stands';
import type { TrafficCapabilities } from '../traffic-capabilities';
import { createGroundOccupancyFor } from './ground-traffic';
import type { TrafficAircraft } from './traffic-aircraft';

type GroundOperationsOptions = {
  data: AirportSceneData;
  capabilities: Pick<TrafficCapabilities, 'ground' | 'traffic'>;
  group: Object3D;
  nightLights: Object3D;
  camera: Camera;
  standLayout: StandPlacer | null;
  /** The page clock: the server's time, Unix seconds. */
  now(): number;
  /** Milliseconds, as from `performance.now()`. Measures how long the route search takes. */
  clock?(): number;
  /** Whether a reported aircraft will touch this footprint within the next seconds. */
  isInReportedPath(footprint: Footprint): boolean;
  /** Called after the aircraft at the stands were updated from the schedule. */
  onParkedAircraftUpdated(): void;
  isNight(): boolean;
  isLightingEnabled(): boolean;
  wind?(): WindVector | undefined;
  selectEntity: SelectEntity;
  onGate(gate: string): void;
  moveCamera(point: readonly [number, number, number], distance?: number): void;
};

/** What moves, parks and serves aircraft on the ground. */
export type GroundOperations = {
  standLayout: StandPlacer;
  /** Knows which ground is occupied or reserved. Null at airports that do not keep track of this. */
  occupancy: GroundOccupancy | null;
  /** Simulates landings and take-offs. */
  runwaySimulation: RunwayLifecycle;
  /** Simulates how aircraft taxi to their stands after their reports have ended. */
  arrivals: Pick<GroundPlanner, 'prepare' | 'sample' | 'end' | 'retain' | 'retainCandidate'>;
  /** Parks aircraft according to the schedule. */
  parking: BoardingStands;
  /** Vehicles and people that serve parked aircraft. Null at airports without them. */
  services: GroundServices | null;
};

/**
 * Creates what moves, parks and serves aircraft on the ground. At airports without these simulations, `arrivals` and
 * `parking` do nothing.
 */
export function createGroundOperations({
  data,
  capabilities,
  standLayout: customStandLayout,
  now,
  clock,
  onParkedAircraftUpdated,
  isNight,
  isLightingEnabled,
  ...sceneOptions
}: GroundOperationsOptions): GroundOperations {
  const standLayout = customStandLayout ?? createStandPlacer(data);
  const occupancy = createGroundOccupancyFor(data.meta.icao, standLayout, now);
  const modelTypeOf = (aircraft: ObservedAircraft) => (aircraft as TrafficAircraft).modelType;

  const { traffic: hasReportedAircraft, ground: simulatesGroundTraffic } = capabilities;
  const planner =
    hasReportedAircraft || simulatesGroundTraffic
      ? createGroundPlanner({
          data,
          standLayout,
          modelFor: modelTypeOf,
          staticPreparation: true, // prepares the obstacles only once, because buildings do not change
          occupancy,
        })
      : null;
  const runwaySimulation = createRunwayLifecycle({
    data,
    routing: hasReportedAircraft ? planner : null, // landed aircraft taxi off the runway
    modelFor: modelTypeOf,
    profileFor: aircraftProfileFor,
    occupancy,
  });
  if (!planner || !simulatesGroundTraffic) {
    const { arrivals, parking } = createNullGroundOperations();
    return {
      standLayout,
      occupancy,
      runwaySimulation,
      arrivals: { ...arrivals, end: () => null },
      parking,
      services: null,
    };
  }

  const services = createGroundServices({ ...sceneOptions, data, standLayout, clock, isNight, isLightingEnabled });
  const parking = createBoardingStands({
    ...sceneOptions,
    data,
    standLayout,
    occupancy,
    routes: planner,
    clock,
    onParkedAircraftUpdated,
    serviceObstacles: services.obstaclesFor,
  });
  return { standLayout, occupancy, runwaySimulation, arrivals: planner, parking, services };
}
