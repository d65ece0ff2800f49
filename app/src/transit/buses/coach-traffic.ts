import type { Object3D } from 'three';
import type { GeoPoint, SceneGeoFrame } from '../../core/geo-frame';
import type { PlanPoint } from '../../core/plan';
import { geoToSceneOrNull } from '../../runtime/location/tracker';
import { yieldToMain } from '../../runtime/page/yield-to-main';
import { finishInSlices, type SlicedBuild, type SliceOptions } from '../../scene/blocks/geometry/sliced-build';
import type { SceneFeature } from '../../scene/contracts/scene-data';
import { createCoachSimulation } from './coach-playback';
import { type CoachRoads, type PreparedCoach, prepareCoachVehicle, type RoutePiece } from './coaches';
import type { BusNetwork, BusRoutePath } from './network';
import type { DueBus } from './passages';
import { joinPieces } from './roads/joined-pieces';
import { cachedDistances } from './roads/road-pose';
import { createCoachRoadRouterInSlices, type MatchedRoutePath } from './roads/router';

export const MAX_COACHES = 40;

type CoachTrafficOptions = {
  network: BusNetwork;
  frame: SceneGeoFrame;
  /** Features with the names of bus stops. At some airports, only these give the stops' positions. */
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
  const playback = createCoachSimulation();
  let roads: CoachRoads | undefined;
  let matchedShapes = '';
  let lastJob = Promise.resolve();

  function* matchRoutesInSlices(
    paths: readonly BusRoutePath[],
    { router, motionGeneration }: CoachRoads,
  ): SlicedBuild<RoutePiece[]> {
    const pieces: RoutePiece[] = [];
    const piecesByShape = new Map<string, MatchedRoutePath<object>[]>(); // many routes share the same shape
    for (const { points, ...route } of paths) {
      const shape = JSON.stringify(points);
      if (!piecesByShape.has(shape))
        piecesByShape.set(shape, joinPieces(yield* router.matchRouteToRoadsInSlices({ points: projectAll(points) })));
      for (const piece of piecesByShape.get(shape)!) {
        const length = cachedDistances(piece.points).at(-1)!;
        pieces.push({ ...route, ...piece, length, key: `${motionGeneration}/${pieces.length}` });
      }
    }
    return pieces;
  }

  function prepareCoaches(currentRoads: CoachRoads): PreparedCoach[] {
    const { vehicles = [], services = [], calculated_at = Number.NaN } = network.realtime ?? {};
    const dueBuses = services.map((report): DueBus => {
      const listed = network.stops.find(({ live_stop_names }) => live_stop_names.includes(report.stop_name));
      const stop = listed ? project(listed.coordinate) : features.find(({ name }) => name === report.stop_name)?.center;
      return { ...report, stop, dueAt: calculated_at + report.estimated_seconds };
    });
    const previousCoaches = new Map(playback.coaches.map((coach) => [coach.id, coach]));
    const prepared = new Map<string, PreparedCoach>();
    for (const vehicle of vehicles.slice(0, MAX_COACHES)) {
      const previous = previousCoaches.get(vehicle.id);
      const isUnchanged =
        previous?.motionGeneration === currentRoads.motionGeneration && previous.observed_at >= vehicle.observed_at;
      const coach = isUnchanged ? previous : prepareCoachVehicle(vehicle, dueBuses, currentRoads, previous);
      if (coach?.id) prepared.set(coach.id, coach);
    }
    return [...prepared.values()];
  }

  async function applyNetworkChanges(): Promise<void> {
    if (!roads) return;
    await yieldToMain(); // The response has just been parsed, which may have taken most of a frame.
    const paths = network.realtime?.paths ?? [];
    const shapes = JSON.stringify(paths);
    if (shapes !== matchedShapes) {
      const next = { ...roads, motionGeneration: roads.motionGeneration + 1 };
      roads = { ...next, pieces: await finishInSlices(matchRoutesInSlices(paths, next), slices) };
      matchedShapes = shapes;
    }
    playback.anchors = projectAll(network.realtime?.anchors);
    const currentRoads = roads;
    playback.receiveUpdate(() => prepareCoaches(currentRoads));
  }

  /** Runs the jobs one after another. Never rejects. */
  function enqueue(job: () => Promise<void>): Promise<void> {
    lastJob = lastJob.then(job).catch((cause) => console.warn('The coaches cannot be laid on the roads', cause));
    return lastJob;
  }

  return Object.assign(playback, {
    /** Call it when the network has changed. */
    onNetworkChange: () => enqueue(applyNetworkChanges),
    /** Call it once, when all roads of the scene are built. */
    openRoads: (roadGroup: Object3D) =>
      enqueue(async () => {
        const places = projectAll(network.realtime?.anchors ?? network.stops.map(({ coordinate }) => coordinate));
        const anchors: PlanPoint[] = places.length > 0 ? places : [[0, 0]];
        const router = await finishInSlices(createCoachRoadRouterInSlices(roadGroup, { anchors }), slices);
        roads = { router, pieces: [], motionGeneration: 0, project };
        await applyNetworkChanges();
      }),
  });
}
