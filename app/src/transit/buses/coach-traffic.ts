import type { Object3D } from 'three';
import type { GeoPoint, SceneGeoFrame } from '../../core/geo-frame';
import type { PlanPoint } from '../../core/plan';
import { geoToSceneOrNull } from '../../runtime/location/tracker';
import { yieldToMain } from '../../runtime/page/yield-to-main';
import { finishInSlices, type SlicedBuild, type SliceOptions } from '../../scene/blocks/geometry/sliced-build';
import type { SceneFeature } from '../../scene/contracts/scene-data';
import { createCoachSimulation } from './coach-playback';
import { type CoachPath, type CoachRoads, type PreparedCoach, prepareCoachVehicle } from './coaches';
import type { BusNetwork, BusRoutePath } from './network';
import { joinPieces } from './roads/joined-pieces';
import { cachedDistances } from './roads/road-pose';
import { createCoachRoadRouterInSlices, type MatchedRoutePath } from './roads/router';
import type { DueBus } from './route-position';

export const MAX_COACHES = 40;

type CoachTrafficOptions = {
  network: BusNetwork;
  frame: SceneGeoFrame;
  /**
   * Named objects of the airport's model. If `network` lacks a bus stop, the feature with its name gives the position.
   */
  features?: readonly SceneFeature[] | undefined;
  slices?: SliceOptions | undefined;
};

/**
 * Turns the network's vehicle reports into coaches on the scene's roads. There are no coaches until `openRoads` has
 * been called.
 */
export function createCoachTraffic({ network, frame, features = [], slices }: CoachTrafficOptions) {
  const project = (place: GeoPoint) => geoToSceneOrNull(place, frame);
  const projectAll = (places: readonly GeoPoint[] = []) => places.map(project).filter((point) => point !== null);
  const simulation = createCoachSimulation();
  let roads: CoachRoads | undefined;
  /** The routes to which `roads.paths` belong, as JSON. */
  let matchedRoutesKey = '';
  let lastJob = Promise.resolve();

  function* matchRoutesInSlices(
    routes: readonly BusRoutePath[],
    { router, routesVersion }: CoachRoads,
  ): SlicedBuild<CoachPath[]> {
    const coachPaths: CoachPath[] = [];
    const pathsByPoints = new Map<string, MatchedRoutePath<object>[]>(); // many routes have the same points
    for (const { points, ...route } of routes) {
      const pointsKey = JSON.stringify(points);
      let paths = pathsByPoints.get(pointsKey);
      if (!paths) {
        const pieces = yield* router.matchRouteToRoadsInSlices({ points: projectAll(points) });
        paths = joinPieces(pieces);
        pathsByPoints.set(pointsKey, paths);
      }
      for (const path of paths) {
        const length = cachedDistances(path.points).at(-1)!;
        coachPaths.push({ ...route, ...path, length, key: `${routesVersion}/${coachPaths.length}` });
      }
    }
    return coachPaths;
  }

  function findStop(name: string): PlanPoint | null | undefined {
    const stop = network.stops.find(({ live_stop_names }) => live_stop_names.includes(name));
    return stop ? project(stop.coordinate) : features.find((feature) => feature.name === name)?.center;
  }

  function listDueBuses(): DueBus[] {
    const { services = [], calculated_at = Number.NaN } = network.realtime ?? {};
    return services.map((report) => ({
      ...report,
      stop: findStop(report.stop_name),
      dueAt: calculated_at + report.estimated_seconds,
    }));
  }

  function prepareCoaches(currentRoads: CoachRoads): PreparedCoach[] {
    const { vehicles = [] } = network.realtime ?? {};
    const dueBuses = listDueBuses();
    const previousCoaches = new Map(simulation.coaches.map((coach) => [coach.id, coach]));
    const coaches = new Map<string, PreparedCoach>();
    for (const vehicle of vehicles.slice(0, MAX_COACHES)) {
      const previous = previousCoaches.get(vehicle.id);
      const isOnCurrentRoutes = previous?.motionGeneration === currentRoads.routesVersion;
      const isReportKnown = previous !== undefined && previous.observed_at >= vehicle.observed_at;
      const canKeep = isOnCurrentRoutes && isReportKnown;
      const coach = canKeep ? previous : prepareCoachVehicle(vehicle, dueBuses, currentRoads, previous);
      if (coach?.id) coaches.set(coach.id, coach);
    }
    return [...coaches.values()];
  }

  async function applyNetworkChanges(): Promise<void> {
    if (!roads) return;
    await yieldToMain(); // The response has just been parsed, which may have taken most of a frame.
    const routes = network.realtime?.paths ?? [];
    const routesKey = JSON.stringify(routes);
    if (routesKey !== matchedRoutesKey) {
      const next = { ...roads, routesVersion: roads.routesVersion + 1 };
      const paths = await finishInSlices(matchRoutesInSlices(routes, next), slices);
      roads = { ...next, paths };
      matchedRoutesKey = routesKey;
    }
    simulation.airportStops = projectAll(network.realtime?.anchors);
    const currentRoads = roads;
    simulation.replaceCoaches(() => prepareCoaches(currentRoads));
  }

  /** Runs the jobs one after another. Never rejects. */
  function enqueue(job: () => Promise<void>): Promise<void> {
    lastJob = lastJob.then(job).catch((cause) => console.warn('The coaches cannot be laid on the roads', cause));
    return lastJob;
  }

  return Object.assign(simulation, {
    /** Call it when the network has changed. */
    onNetworkChange: () => enqueue(applyNetworkChanges),
    /** Call it once, when all roads of the scene are built. */
    openRoads: (roadGroup: Object3D) =>
      enqueue(async () => {
        const stops = projectAll(network.realtime?.anchors ?? network.stops.map(({ coordinate }) => coordinate));
        const anchors: PlanPoint[] = stops.length > 0 ? stops : [[0, 0]];
        const router = await finishInSlices(createCoachRoadRouterInSlices(roadGroup, { anchors }), slices);
        roads = { router, paths: [], routesVersion: 0, project };
        await applyNetworkChanges();
      }),
  });
}
