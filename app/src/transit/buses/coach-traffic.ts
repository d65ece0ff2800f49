import { MathUtils, type Object3D } from 'three';
import type { GeoPoint, SceneGeoFrame } from '../../core/geo-frame';
import type { PlanPoint } from '../../core/plan';
import { geoToSceneOrNull } from '../../runtime/location/tracker';
import { type BuildSteps, finishInSlices, type SliceOptions } from '../../scene/blocks/geometry/build-steps';
import type { SceneFeature } from '../../scene/contracts/scene-data';
import { isOutdated } from './arrivals';
import { keepBehind } from './coach-queue';
import {
  type CoachRoads,
  coachPoseAt,
  drawOnFrom,
  type PreparedCoach,
  placeOnPath,
  prepareCoachVehicle,
  RECKONED_S,
  type RoutePiece,
} from './coaches';
import type { BusNetwork, BusRoutePath } from './network';
import type { DueBus } from './passages';
import { joinPieces } from './roads/joined-pieces';
import { distancesOf } from './roads/road-pose';
import { createCoachRoadRouterSteps, type MatchedRoutePath } from './roads/router';

export const MOST_COACHES = 40;
export const ASK_EVERY_S = 30;
const STEP_S = 0.25;
/** After a shorter pause everybody still knows where they were. */
const SHORTEST_AWAY_S = 5;
/** Without new reports all have come to rest by then. */
const ALL_STAND_AFTER_S = RECKONED_S + 15;

type MovingCoach = Pick<PreparedCoach, 'motion' | 'behind' | 'speedLimit'> & { coach: PreparedCoach };

type CoachTrafficOptions = {
  network: BusNetwork;
  frame: SceneGeoFrame;
  /** Some airports have their stops only there, by name. */
  features?: readonly SceneFeature[] | undefined;
  slices?: SliceOptions | undefined;
};

/** The network's vehicles on the scene's roads. There are none until `openRoads` has been called. */
export function createCoachTraffic({ network, frame, features = [], slices }: CoachTrafficOptions) {
  const project = (place: GeoPoint) => geoToSceneOrNull(place, frame);
  const projectAll = (places: readonly GeoPoint[] = []) => places.map(project).filter((point) => point !== null);
  let roads: CoachRoads | undefined;
  let matchedShapes = '';
  let work = Promise.resolve();

  function* matchSteps(
    paths: readonly BusRoutePath[],
    { router, motionGeneration }: CoachRoads,
  ): BuildSteps<RoutePiece[]> {
    const pieces: RoutePiece[] = [];
    const byShape = new Map<string, MatchedRoutePath<object>[]>(); // many routes drive the same way
    for (const { points, ...route } of paths) {
      const shape = JSON.stringify(points);
      if (!byShape.has(shape)) byShape.set(shape, joinPieces(yield* router.routeSteps({ points: projectAll(points) })));
      for (const piece of byShape.get(shape)!) {
        const length = distancesOf(piece.points).at(-1)!;
        pieces.push({ ...route, ...piece, length, key: `${motionGeneration}/${pieces.length}` });
      }
    }
    return pieces;
  }

  function prepareCoaches(on: CoachRoads): PreparedCoach[] {
    const { vehicles = [], services = [], calculated_at = Number.NaN } = network.realtime ?? {};
    const due = services.map((report): DueBus => {
      const listed = network.stops.find(({ live_stop_names }) => live_stop_names.includes(report.stop_name));
      const stop = listed ? project(listed.coordinate) : features.find(({ name }) => name === report.stop_name)?.center;
      return { ...report, stop, dueAt: calculated_at + report.estimated_seconds };
    });
    const known = new Map(traffic.coaches.map((coach) => [coach.id, coach]));
    const prepared = new Map<string, PreparedCoach>();
    for (const vehicle of vehicles.slice(0, MOST_COACHES)) {
      const former = known.get(vehicle.id);
      const stays = former?.motionGeneration === on.motionGeneration && former.observed_at >= vehicle.observed_at;
      const coach = stays ? former : prepareCoachVehicle(vehicle, due, on, former);
      if (coach?.id) prepared.set(coach.id, coach);
    }
    return [...prepared.values()];
  }

  async function catchUp(): Promise<void> {
    if (!roads) return;
    const paths = network.realtime?.paths ?? [];
    const shapes = JSON.stringify(paths);
    if (shapes !== matchedShapes) {
      const next = { ...roads, motionGeneration: roads.motionGeneration + 1 };
      roads = { ...next, pieces: await finishInSlices(matchSteps(paths, next), slices) };
      matchedShapes = shapes;
    }
    traffic.anchors = projectAll(network.realtime?.anchors);
    hasNews = true;
    takeOver(roads);
  }

  /**
   * An answer counts from when its question was due, however late the page asked and heard: what it has played since is
   * played once more. So coaches come to the same places on every page, and wait for the same others.
   */
  function takeOver(on: CoachRoads): void {
    const heardAt = playedAt;
    const isKnown = !isPutAnew && heardAt - asked.playedAt < SHORTEST_AWAY_S;
    const from = isKnown ? asked.dueAt : heardAt;
    if (from > heardAt) return; // a slow page has yet to play up to then
    hasNews = false;
    const seen = new Map(traffic.coaches.map((coach) => [coach.id, placeOnPath(coach)]));
    if (isKnown) {
      goBackToQuestion();
      play(from - asked.playedAt, from);
      asked.playedAt = -Infinity;
    }
    traffic.coaches = prepareCoaches(on);
    play(heardAt - from, heardAt);
    for (const coach of traffic.coaches) drawOnFrom(coach, seen.get(coach.id));
  }

  function goBackToQuestion(): void {
    for (const { coach, motion, behind, speedLimit } of asked.moving) {
      // Into the record that was there: frames cost a fifth more with copies
      coach.motion = motion && Object.assign(coach.motion ?? motion, motion);
      coach.behind = behind;
      coach.speedLimit = speedLimit;
    }
  }

  /** One job after the other; none rejects. */
  function queue(job: () => Promise<void>): Promise<void> {
    work = work.then(job).catch((cause) => console.warn('The coaches cannot be laid on the roads', cause));
    return work;
  }

  const drawn: PreparedCoach[] = [];
  let isPutAnew = true;
  let missedS = 0;
  let playedAt = -Infinity;
  /** An answer is still to be taken over. */
  let hasNews = false;
  /** The last question: when it was due, how far the page had played when it went out, and how all were moving then. */
  const asked = { dueAt: Infinity, playedAt: -Infinity, moving: [] as MovingCoach[] };

  function step(coaches: readonly PreparedCoach[], now: number, dt: number): void {
    playedAt = now;
    drawn.length = 0;
    for (const coach of coaches) if (coachPoseAt(coach, traffic.anchors, now, dt)) drawn.push(coach);
    for (const coach of drawn) {
      for (let i = 0; i < drawn.length && keepBehind(coach, drawn); i++) coachPoseAt(coach, traffic.anchors, now);
    }
  }

  /** So many seconds, up to `until`. */
  function play(seconds: number, until: number): void {
    for (let left = seconds; left > 0; left -= STEP_S)
      step(traffic.coaches, until - Math.max(0, left - STEP_S), Math.min(left, STEP_S));
  }

  /**
   * Where a coach is depends on those that it has followed. So after a pause all drive on from their last reports, and
   * are where they would be if somebody had looked.
   */
  function driveFromReports(now: number): void {
    const { coaches } = traffic;
    const ages = coaches.map(({ observed_at }) => now - observed_at).filter((age) => age > 0 && !isOutdated(age));
    const untilAge = Math.max(0, Math.min(...ages) - ALL_STAND_AFTER_S);
    for (const coach of coaches) coach.motion = coach.speedLimit = undefined;
    for (let age = Math.max(0, ...ages); age > untilAge; age -= STEP_S) {
      const time = now - age;
      step(
        coaches.filter(({ observed_at }) => observed_at <= time),
        time,
        STEP_S,
      );
    }
  }

  const traffic = {
    coaches: [] as PreparedCoach[],
    /** Coaches are shown only near these. */
    anchors: [] as PlanPoint[],
    /** One frame: the coaches to draw, each in its new pose. */
    drive(now: number, dt: number): readonly PreparedCoach[] {
      if (roads && hasNews) takeOver(roads);
      play(missedS, now - dt);
      missedS = 0;
      if (isPutAnew && traffic.coaches.length > 0) {
        driveFromReports(now);
        isPutAnew = false;
      }
      step(traffic.coaches, now, dt);
      return drawn;
    },
    resume(awayS = Infinity): void {
      if (awayS < SHORTEST_AWAY_S) missedS = awayS;
      else isPutAnew = true;
    },
    /** The page asks for news: `ASK_EVERY_S` after the last time, or later if something has held it up. */
    ask(now: number): void {
      asked.dueAt = MathUtils.clamp(asked.dueAt + ASK_EVERY_S, playedAt, now);
      asked.playedAt = playedAt;
      asked.moving = traffic.coaches.map((coach) => {
        const { motion, behind, speedLimit } = coach;
        return { coach, motion: motion && { ...motion }, behind, speedLimit };
      });
    },
    /** After the network has changed. */
    follow: () => queue(catchUp),
    /** Once, when all roads of the scene are built. */
    openRoads: (roadGroup: Object3D) =>
      queue(async () => {
        const places = projectAll(network.realtime?.anchors ?? network.stops.map(({ coordinate }) => coordinate));
        const anchors: PlanPoint[] = places.length > 0 ? places : [[0, 0]];
        const router = await finishInSlices(createCoachRoadRouterSteps(roadGroup, { anchors }), slices);
        roads = { router, pieces: [], motionGeneration: 0, project };
        await catchUp();
      }),
  };
  return traffic;
}
