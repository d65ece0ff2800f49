import type { Camera, Object3D } from 'three';
import { createGroundPlanner } from '../../aircraft/motion/ground/planner';
import { createRunwayLifecycle } from '../../aircraft/motion/runway/lifecycle';
import type { ObservedAircraft } from '../../aircraft/motion/track/observed-aircraft';
import { createStandPlacer, type StandPlacer } from '../../aircraft/placement/stand-placement';
import { aircraftProfileFor } from '../../aircraft/types/profiles';
import { createGroundServices } from '../../ground/services/ground-services';
import { createNullGroundOperations } from '../../ground/services/null-ground-operations';
import type { SelectEntity } from '../../scene/contracts/entity';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { WindVector } from '../../scene/environment/weather';
import { createBoardingStands } from '../stands/boarding-stands';
import type { TrafficCapabilities } from '../traffic-capabilities';
import { createOccupancyFor } from './ground-traffic';
import type { TrafficAircraft } from './traffic-aircraft';

type GroundPartnersOptions = {
  data: AirportSceneData;
  capabilities: Pick<TrafficCapabilities, 'ground' | 'traffic'>;
  group: Object3D;
  nightLights: Object3D;
  camera: Camera;
  standLayout: StandPlacer | null;
  /** Page clock, seconds. */
  now(): number;
  /** A clock that is never corrected, milliseconds. Measures how long the route search takes. */
  clock?(): number;
  /** Called after the aircraft at the stands were updated from the schedule. */
  onSync(): void;
  isNight(): boolean;
  isLightingEnabled(): boolean;
  wind?(): WindVector | undefined;
  selectEntity: SelectEntity;
  onGate(gate: string): void;
  moveCamera(point: readonly [number, number, number], distance?: number): void;
};
export type GroundPartners = ReturnType<typeof createGroundPartners>;

/**
 * Creates the features that move, park and serve aircraft on the ground. Airports without ground operations get
 * placeholders that do nothing.
 */
export function createGroundPartners({
  data,
  capabilities,
  standLayout: customStandLayout,
  now,
  clock,
  onSync,
  isNight,
  isLightingEnabled,
  ...sceneOptions
}: GroundPartnersOptions) {
  const standLayout = customStandLayout ?? createStandPlacer(data);
  const occupancy = createOccupancyFor(data.meta.icao, standLayout, now);
  const modelFor = (aircraft: ObservedAircraft) => (aircraft as TrafficAircraft).modelType;
  const noGroundOperations = createNullGroundOperations();

  const plannerOptions = { data, standLayout, modelFor, staticPreparation: true };
  const groundPlanner = capabilities.ground ? createGroundPlanner({ ...plannerOptions, occupancy }) : null;
  const routePlanner = groundPlanner ?? createGroundPlanner(plannerOptions);
  const lifecycle = createRunwayLifecycle({
    data,
    routing: capabilities.traffic ? routePlanner : null,
    modelFor,
    profileFor: aircraftProfileFor,
    occupancy,
  });

  const services = capabilities.ground
    ? createGroundServices({
        ...sceneOptions,
        data,
        standLayout,
        clock,
        isNight,
        isLightingEnabled,
      })
    : null;
  const parking = capabilities.ground
    ? createBoardingStands({
        ...sceneOptions,
        data,
        standLayout,
        occupancy,
        routes: routePlanner,
        clock,
        onSync,
        serviceObstacles: (owner) => services?.obstaclesFor(owner) ?? [],
      })
    : noGroundOperations.parking;

  return {
    standLayout,
    occupancy,
    lifecycle,
    arrivals: groundPlanner ?? { ...noGroundOperations.arrivals, end: () => null },
    parking,
    groundServices: services,
    services: services ?? { ...noGroundOperations.services, resume() {}, updateLabels() {}, dispose() {} },
  };
}
