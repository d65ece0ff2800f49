import { MathUtils } from 'three';
import { distanceToSegment, nearestOnSegment } from '../../airports/taoyuan/plan-functions';
import type { AirportSceneData, PlanPoint } from '../../scene/scene-data';
import { type AircraftPose, copyPose, createPose } from './aircraft-pose';
import type { OtherAircraft } from './ground-planner';
import { createGuideLines, type Fit, type GuideRoute, type GuideSegment, type WayAhead } from './guide-lines';
import { driftOf, offsetLeft, settlingTime } from './join-curve';
import { isNumber, KMH_PER_MS, steer, wrapAngle, yawOfCourse } from './motion-units';
import type { ObservationSample, ObservedAircraft } from './observed-aircraft';
import { taxiTurnRadius } from './path-fillets';
import { distanceOf, stationAfter } from './route-stations';
import { courseOf } from './track-filter';

export { blendGroundObservation, type GroundObservationJoin } from './observation-blend';

/** How an aircraft moves from one report to the next. Metres, seconds of the render clock, m/s. */
export type GroundGuideState = {
  /** Names the two reports. */
  stamp: string;
  from: ObservationSample;
  to: ObservationSample;
  route: GuideRoute;
  /** Metres of the route before the older report. */
  leadIn: number;
  /** Metres between the two reports; what lies behind them is only where the aircraft may go on to. */
  covered: number;
  /** When it begins and ends to cover them: the times of the reports, unless it is ahead of these. */
  span: readonly [from: number, to: number];
  /** Metres past the newer report that it may go without another one. */
  beyond: number;
  time: number;
  distance: number;
  speed: number;
  point: [number, number];
  yaw: number;
  /** From the route to where the aircraft was drawn when it began; gone after some metres. */
  offset: [number, number];
};

export type GroundGuide = {
  /** The pose to draw: the given one, or a guided one that is good until the next call. */
  update(
    aircraft: ObservedAircraft,
    pose: AircraftPose | null,
    options: { time: number; dt?: number; lost?: boolean; others?: OtherAircraft },
  ): AircraftPose | null;
};

const STANDING_KMH = 1;
const LONGEST_GAP_S = 60;
const ROLL = {
  fromKmh: 80,
  alongRunway: MathUtils.degToRad(12),
  movedM: 10,
  behindM: 400, // a taxiing aircraft that is guided doesn't accelerate as fast as one that takes off
  joinsS: 4,
  peakSlope: 1.875, // of the blend curve
  joinsSPerRoot: 2, // of the metres that it is off: then nobody brakes harder than brakes can
  nose: MathUtils.degToRad(15),
  turnsBelowKmh: 10, // on the spot, or nearly
  turnsOff: MathUtils.degToRad(60),
  turnPerS: MathUtils.degToRad(3),
};
const SAME_PLACE_M = 0.01;
const SAME_STAND_M = 2; // what receivers are off
const OFF_ROUTE_M = 8;
const ASIDE_M = 35; // near enough to move over without a line, as between stands
const MISSED_M = 60; // so far back the way may have branched off
const OVERRUN_M = 100;
const FORK = { fitsWithinM: 2, partedAfterM: 60 };
/** Who is this near to the line ahead, and points the same way, taxies in front. */
const QUEUE = { asideM: 15, cosine: 0.7, gapM: 10, usualLengthM: 45, silentS: 30 };
const NOBODY: OtherAircraft = [];
const ROLLS_MS = 2;
const SILENT_M = 250; // what taxiing aircraft cover in half a minute
const LONGEST_PREDICTION_S = 16;
const LONGEST_SPAN_S = 0.5;
const LONGEST_FRAME_S = 0.1;
const SLICE_S = 0.05;
const FASTEST_MS = { runway: 90, taxi: 18, backwards: 3 };
const CURVE = { aheadM: 10, fromRad: 0.02, speedPerTurn: 2.2 };
const CATCH_UP_PER_S = 0.35;
const ACCELERATION_MS2 = { up: 1.2, down: 2, planned: 1 };
const REVERSING = { facing: -0.6, belowKmh: 12 };
const STOPPED_MS = 0.1;
const TRY_AGAIN_S = 1;
const GIVE_UP_S = 30; // so long an aircraft that is ahead waits for its reports to come by
// Onto another line an aircraft moves a little sideways with every metre, and its nose follows.
const SIDEWAYS_PER_M = 0.12;
const TURN_PER_S = 0.5; // rad
/** The nose turns with the wheels; what is left of a turn at the end goes by unseen. Radians. */
const TURN = { perM: 0.12, standing: 0.01 };

/** How an aircraft that is drawn elsewhere comes to its place on the runway. Render time, seconds, metres, m/s. */
type RollJoin = {
  /** The frame drawn last, and the time of the report that it led to. */
  time: number;
  stamp: number;
  at: number;
  away: PlanPoint;
  drift: PlanPoint;
  duration: number;
  settles: number;
};

type Between = { from: ObservationSample; to: ObservationSample };
type Detour = Pick<GroundGuideState, 'route' | 'leadIn' | 'covered' | 'distance'> &
  Partial<Pick<GroundGuideState, 'span'>>;
/** The way between two reports, and where the reports are on the lines; a rolling aircraft doesn't turn on the spot. */
type Rejoin = Pick<Detour, 'route' | 'covered'> & {
  ends: { first: Fit; next: ObservationSample; latest: ObservationSample };
  radius: number;
  rolls: boolean;
};
type GuideStart = Pick<GroundGuideState, 'time' | 'speed' | 'yaw'> & { point: PlanPoint };

/** Keeps aircraft that are reported every few seconds on the pavement: they follow the centre lines between reports. */
export function createGroundGuide(data: AirportSceneData): GroundGuide {
  const lines = createGuideLines(data);
  const runways = lines.segments.filter(({ kind }) => kind === 'runway');
  const { bearing } = data.meta;
  const guided = createPose();
  const between = {} as Between;
  /** Aircraft for which there was no way, and since when. */
  const refused = new WeakMap<ObservedAircraft, Between & { since: number; until: number }>();

  const joins = new WeakMap<ObservedAircraft, RollJoin>();

  /** False when the aircraft is not between two reports that belong together. */
  function findReports(history: readonly ObservationSample[], time: number): boolean {
    if (!history.length) return false;
    let index = 0;
    while (index < history.length && history[index].observed_at < time) index++;
    between.to = history[Math.min(index, history.length - 1)];
    between.from = index > 0 && index < history.length ? history[index - 1] : between.to;
    const { from, to } = between;
    if (from.on_ground !== true || to.on_ground !== true || from.source !== to.source) return false;
    return to.observed_at - from.observed_at < LONGEST_GAP_S;
  }

  function draw(pose: AircraftPose, x: number, z: number, waiting: boolean): AircraftPose {
    copyPose(pose, guided);
    guided.position[0] = x;
    guided.position[2] = z;
    guided.groundGuided = true;
    guided.groundGuidanceWaiting = waiting;
    guided.recoveryUnaligned = false;
    return guided;
  }

  function wait({ renderState }: ObservedAircraft, pose: AircraftPose): AircraftPose {
    const last = renderState && wasGuided(renderState) ? renderState : null;
    const [x, , z] = (last ?? between.from).position;
    draw(pose, x, z, true);
    guided.yaw = last?.yaw ?? pose.yaw;
    guided.speed = 0;
    guided.waiting = true;
    return guided;
  }

  // ── On a runway ──

  function runwayUnder({ position: [x, , z], yaw, speed }: AircraftPose): GuideSegment | undefined {
    if (speed < ROLL.fromKmh || !isNumber(yaw)) return undefined;
    const [fromX, , fromZ] = between.from.position;
    const [toX, , toZ] = between.to.position;
    const moved = (toX - fromX) * Math.cos(yaw) - (toZ - fromZ) * Math.sin(yaw);
    if (moved <= ROLL.movedM) return undefined;
    for (const segment of runways) {
      const { a, b, direction, width } = segment;
      if (Math.abs(Math.sin(yaw - direction)) > Math.sin(ROLL.alongRunway)) continue;
      if (distanceToSegment(a, b, fromX, fromZ) > width / 2) continue;
      if (distanceToSegment(a, b, toX, toZ) > width / 2 || distanceToSegment(a, b, x, z) > width / 2) continue;
      return segment;
    }
    return undefined;
  }

  /** From where an aircraft was drawn, and as fast, it gets to its place on the runway while it rolls. */
  function joinRunway(
    aircraft: ObservedAircraft,
    { speed, yaw }: AircraftPose,
    { direction }: GuideSegment,
    [x, z]: PlanPoint,
    { time, dt }: { time: number; dt: number },
  ): RollJoin {
    const known = joins.get(aircraft);
    const { renderState: drawn } = aircraft;
    const stamp = between.to.observed_at;
    // A report that ends a prediction moves the track.
    const isCorrected = drawn?.predicted && known?.stamp !== stamp;
    if (known && !isCorrected && Math.abs(time - known.time) <= LONGEST_SPAN_S) {
      known.stamp = stamp;
      return known;
    }
    const join: RollJoin = { stamp, time, at: time, away: [0, 0], drift: [0, 0], duration: 1, settles: 1 };
    joins.set(aircraft, join);
    if (!drawn || (drawn.lastObserved && !drawn.groundGuided)) return join;
    const [is, was] = [speed / KMH_PER_MS, drawn.speed / KMH_PER_MS];
    const [course, before] = [yaw ?? direction, drawn.yaw ?? direction];
    const [wasX, wasZ] = [was * Math.cos(before), -was * Math.sin(before)];
    const away: PlanPoint = [drawn.position[0] + wasX * dt - x, drawn.position[2] + wasZ * dt - z];
    const aside = Math.abs(away[0] * Math.sin(direction) + away[1] * Math.cos(direction));
    if (aside > ASIDE_M || Math.hypot(...away) > (drawn.groundGuided || wasDriven(drawn) ? ROLL.behindM : ASIDE_M))
      return join;
    const duration = Math.max(ROLL.joinsS, ROLL.joinsSPerRoot * Math.sqrt(Math.hypot(...away)));
    const ahead = away[0] * Math.cos(course) - away[1] * Math.sin(course);
    if ((ROLL.peakSlope * ahead) / duration > is + 1) return join; // nobody rolls back: it is drawn anew
    join.away = away;
    join.duration = duration;
    join.drift = [wasX - is * Math.cos(course), wasZ + is * Math.sin(course)];
    join.settles = settlingTime(Math.hypot(...join.drift));
    return join;
  }

  function roll(
    aircraft: ObservedAircraft,
    pose: AircraftPose,
    runway: GuideSegment,
    { time, dt }: { time: number; dt: number },
  ): AircraftPose {
    const { a, b, direction } = runway;
    const t = nearestOnSegment(a, b, pose.position[0], pose.position[2]);
    const onLine: PlanPoint = [a[0] + (b[0] - a[0]) * t, a[1] + (b[1] - a[1]) * t];
    const join = joinRunway(aircraft, pose, runway, onLine, { time, dt });
    const elapsed = time - join.time;
    join.time = time;
    const left = offsetLeft((time - join.at) / join.duration);
    const carried = join.settles * driftOf((time - join.at) / join.settles);
    const [awayX, awayZ] = join.away;
    const [driftX, driftZ] = join.drift;
    draw(pose, onLine[0] + awayX * left + driftX * carried, onLine[1] + awayZ * left + driftZ * carried, false);
    const { renderState } = aircraft;
    if (renderState && elapsed > 0) {
      // Whoever takes over goes on as fast as it was drawn, not as fast as its track.
      const [x, , z] = renderState.position;
      guided.speed = (Math.hypot(guided.position[0] - x, guided.position[2] - z) / elapsed) * KMH_PER_MS;
    }
    const { yaw, speed } = pose;
    if (!isNumber(yaw)) return guided;
    const along = Math.cos(yaw - direction) < 0 ? direction + Math.PI : direction;
    const off = Math.abs(wrapAngle(along - yaw));
    if (speed < ROLL.fromKmh) {
      // On the centre line its nose points along it, also when the next report is from the way off the runway.
      const nose = speed > ROLL.turnsBelowKmh && off < ROLL.turnsOff ? along : yaw;
      if (renderState && wasDriven(renderState)) guided.yaw = steer(renderState.yaw ?? nose, nose, TURN_PER_S * dt);
      return guided;
    }
    if (off >= ROLL.nose) return guided;
    const drawn = renderState?.ground ? renderState.yaw : null;
    const before = isNumber(drawn) && Math.abs(wrapAngle(drawn - yaw)) < ROLL.nose ? drawn : yaw;
    const most = ROLL.turnPerS * MathUtils.clamp(dt, 0, LONGEST_FRAME_S);
    guided.yaw = steer(before, along, most);
    return guided;
  }

  // ── On taxiways ──

  /** Where an aircraft moves to, as its report says. */
  function yawOf(report: ObservationSample): number | null {
    const course = courseOf(report);
    return course === null ? null : yawOfCourse(course, bearing);
  }

  const snapsOf = (report: ObservationSample): Fit[] =>
    lines.snaps(report.position[0], report.position[2], yawOf(report), report);

  /** Just behind a fork a report fits both lines: which one it was laid on says nothing. */
  function isAtFork(report: ObservationSample, { stations }: GuideRoute, yaw: number): boolean {
    const [best, ...others] = snapsOf(report);
    const { point } = stations[stationAfter(stations, FORK.partedAfterM)];
    return others.some(
      (other) =>
        other.score < best.score + FORK.fitsWithinM &&
        nearestOnRoute(lines.wayAhead(other, yaw, FORK.partedAfterM), point).away > OFF_ROUTE_M,
    );
  }

  /** The way between the two reports of this moment, joined to where the aircraft is drawn; null without one. */
  function createState(
    { object, groundGuide, renderState, history }: ObservedAircraft,
    pose: AircraftPose,
    { stamp, time, dt, afresh }: { stamp: string; time: number; dt: number; afresh: boolean },
  ): GroundGuideState | null {
    const { from, to } = between;
    const length = object?.userData.profile.length;
    const radius = taxiTurnRadius(length);
    const found = lines.routeBetween(snapsOf(from), snapsOf(to), radius);
    if (!found) return null;
    let { route } = found;
    let covered = route.length;
    let beyond = 0;
    if (covered < SAME_PLACE_M) {
      covered = 0;
      const yaw = isNumber(to.track) ? yawOfCourse(to.track, bearing) : (pose.yaw ?? found.end.segment.direction);
      const ahead = lines.wayAhead(found.end, yaw, LONGEST_PREDICTION_S * FASTEST_MS.taxi);
      route = ahead;
      beyond = isAtFork(to, ahead, yaw) ? 0 : surePart(ahead, length ?? 0);
    } else {
      // Whoever comes too fast to stop at the report brakes on the lines behind it.
      route = joined(route, lines.wayAhead(found.end, yawAt(route, covered, 0), OVERRUN_M));
    }

    const drawn = renderState && isOnItsWay(renderState, route) ? renderState : null;
    const start = afresh ? null : (groundGuide ?? (drawn && startAt(drawn, time - dt)));
    const span = [from.observed_at, to.observed_at] as const;
    const state: GroundGuideState = {
      stamp,
      from,
      to,
      route,
      leadIn: 0,
      covered,
      span,
      beyond,
      time: start?.time ?? time - dt,
      distance: covered * shareOf(span, time),
      speed: start?.speed ?? pose.speed / KMH_PER_MS,
      point: [0, 0],
      yaw: start?.yaw ?? Number.NaN,
      offset: [0, 0],
    };
    if (!start) return state;
    const nearest = nearestOnRoute(route, start.point);
    state.distance = nearest.distance;
    if (nearest.away > OFF_ROUTE_M) {
      const latest = history[history.length - 1];
      const rolls =
        !renderState?.reverse && !isPushed(from, to) && (start.speed > ROLLS_MS || pose.speed >= STANDING_KMH);
      const ends = { first: found.start, next: to, latest };
      const detour = detourFrom(start, { route, covered, ends, radius, rolls });
      if (detour) Object.assign(state, detour);
      else if (nearest.away > ASIDE_M) return null;
    }
    writePoint(state);
    state.offset = [start.point[0] - state.point[0], start.point[1] - state.point[1]];
    return state;
  }

  /** How an aircraft that is drawn elsewhere gets onto the way between its reports; null when no lines lead there. */
  function detourFrom(
    { point, yaw, time }: GuideStart,
    { route, covered, ends, radius, rolls }: Rejoin,
  ): Detour | null {
    const [x, z] = point;
    const here = lines.snaps(x, z, yaw);
    /** Whoever rolls must arrive with his nose where the report's is. */
    function way(from: readonly Fit[], to: readonly Fit[], course: number | null): GuideRoute | undefined {
      const found = lines.routeBetween(from, to, radius, rolls ? yaw : null)?.route;
      const meets = found && rolls && course !== null && Math.cos(yawAt(found, found.length, yaw) - course) < 0;
      return meets ? undefined : found;
    }
    const wayTo = (report: ObservationSample) => way(here, snapsOf(report), yawOf(report));
    const onward = yawAt(route, 0, yaw);
    const before = (leadIn: GuideRoute, distance = 0): Detour => ({
      route: joined(leadIn, route),
      leadIn: leadIn.length,
      covered,
      distance,
    });

    const leadIn = way(here, [ends.first], onward);
    // The older report itself may be where no way leads.
    const straightOn = leadIn ? undefined : wayTo(ends.next);
    const shortcut = rolls && ends.latest !== ends.next ? wayTo(ends.latest) : undefined;
    if (shortcut && shortcut.length < ((leadIn ?? straightOn)?.length ?? Infinity) + covered) {
      // It is ahead of its reports: they come by where it goes now.
      return {
        route: shortcut,
        leadIn: 0,
        covered: shortcut.length,
        distance: 0,
        span: [time, ends.latest.observed_at],
      };
    }
    if (leadIn) return before(leadIn);
    if (straightOn) {
      const passed = nearestOnRoute(straightOn, route.stations[0].point).distance;
      return { route: straightOn, leadIn: passed, covered: covered && straightOn.length - passed, distance: 0 };
    }
    if (!rolls) return null;

    // It may have been drawn a little past the place where it turned off.
    const behind = lines.snaps(x - Math.cos(yaw) * MISSED_M, z + Math.sin(yaw) * MISSED_M, yaw);
    const missed = way(behind, [ends.first], onward);
    const along = missed && nearestOnRoute(missed, point);
    return missed && along && along.away < ASIDE_M ? before(missed, along.distance) : null;
  }

  /** Drawn where its reports will come by if they go straight on. */
  function isAheadOfReports({ history, renderState }: ObservedAircraft): boolean {
    const latest = history[history.length - 1];
    const [[place], yaw] = [snapsOf(latest), yawOf(latest)];
    if (!renderState || !place || yaw === null) return false;
    const [x, , z] = renderState.position;
    return nearestOnRoute(lines.wayAhead(place, yaw, SILENT_M), [x, z]).away < OFF_ROUTE_M;
  }

  /** Returns how far the nose may turn meanwhile. */
  function advance(
    state: GroundGuideState,
    pose: AircraftPose,
    time: number,
    dt: number,
    onRunway: boolean,
    roomM: number,
  ): number {
    const { route, to, distance: before } = state;
    const predicted = MathUtils.clamp(time - to.observed_at, 0, LONGEST_PREDICTION_S);
    const predicts = state.span[0] === state.span[1];
    const ahead = predicts
      ? Math.min(state.beyond, ((to.speed_kmh ?? 0) / KMH_PER_MS) * predicted)
      : state.covered * shareOf(state.span, time);
    const stop = Math.min(before + roomM, predicts ? Math.min(route.length, state.leadIn + state.beyond) : Infinity);
    const target = Math.min(route.length, state.leadIn + ahead);
    const since = time - state.time;
    const seconds = since >= 0 && since <= LONGEST_SPAN_S ? since : MathUtils.clamp(dt, 0, LONGEST_FRAME_S);
    const fastest = onRunway ? FASTEST_MS.runway : FASTEST_MS.taxi;
    for (let left = seconds; left > 1e-9; left -= SLICE_S) {
      const slice = Math.min(SLICE_S, left);
      const here = yawAt(route, state.distance, 0);
      const turn = Math.abs(wrapAngle(yawAt(route, state.distance + CURVE.aheadM, here) - here));
      const stopsInTime = Math.sqrt(2 * ACCELERATION_MS2.planned * Math.max(0, stop - state.distance));
      const most = Math.cos(here - state.yaw) < REVERSING.facing ? FASTEST_MS.backwards : fastest;
      const limit = Math.min(most, stopsInTime, turn > CURVE.fromRad ? CURVE.speedPerTurn / turn : Infinity);
      const wanted = pose.speed / KMH_PER_MS + CATCH_UP_PER_S * (target - state.distance);
      const change = MathUtils.clamp(wanted, 0, limit) - state.speed;
      const speed = state.speed + MathUtils.clamp(change, -ACCELERATION_MS2.down * slice, ACCELERATION_MS2.up * slice);
      // Never ahead of its reports; but whoever is brakes, and doesn't stop at once.
      const braked = Math.max(0, state.speed - ACCELERATION_MS2.down * slice);
      const furthest = Math.max(target, state.distance + braked * slice);
      const next = MathUtils.clamp(
        state.distance + speed * slice,
        0,
        predicts ? Math.min(route.length, furthest) : furthest,
      );
      state.speed = (next - state.distance) / slice;
      shorten(state.offset, SIDEWAYS_PER_M * (next - state.distance));
      state.distance = next;
    }
    state.time = time;
    return Math.min(TURN_PER_S * seconds, TURN.perM * (state.distance - before)) + TURN.standing * seconds;
  }

  function taxi(state: GroundGuideState, pose: AircraftPose, mostTurn: number): AircraftPose {
    const { route, distance, speed, point } = state;
    writePoint(state);
    const along = yawAt(route, distance, pose.yaw ?? 0);
    const reverse =
      isNumber(pose.yaw) && pose.speed < REVERSING.belowKmh && Math.cos(pose.yaw - along) < REVERSING.facing;
    const stands = speed < STOPPED_MS && pose.speed < STANDING_KMH;
    const yaw = stands && isNumber(pose.yaw) ? pose.yaw : along + (reverse ? Math.PI : 0);
    state.yaw = Number.isNaN(state.yaw) ? wrapAngle(yaw) : steer(state.yaw, yaw, mostTurn);
    draw(pose, point[0], point[1], false);
    guided.yaw = state.yaw;
    guided.speed = speed * KMH_PER_MS;
    guided.reverse = reverse;
    return guided;
  }

  return {
    update(aircraft, pose, { time, dt = 0, lost = false, others = NOBODY }) {
      if (!lines.segments.length || !pose) return pose;
      const elsewhere = pose.lastObserved || pose.reanchored || pose.inferredArrival || pose.inferredGround;
      if (!pose.ground || lost || elsewhere || pose.modelTakeoff || pose.landingHandoff) {
        aircraft.groundGuide = null;
        return pose;
      }
      const reported = aircraft.speed_kmh ?? pose.speed;
      const { renderState: drawn, groundGuide } = aircraft;
      const isAtItsPlace = !groundGuide && !(drawn && wasLeftElsewhere(drawn, pose));
      if (pose.speed < STANDING_KMH && reported < STANDING_KMH && isAtItsPlace) return pose;
      if (!findReports(aircraft.history, time)) return pose;
      const { from, to } = between;
      if (!lines.contains(to.position[0], to.position[2])) return pose;

      const fromSnap = lines.snap(from.position[0], from.position[2], pose.yaw, from);
      const toSnap = lines.snap(to.position[0], to.position[2], pose.yaw, to);
      if (!fromSnap || !toSnap) return wait(aircraft, pose);
      const onRunway = toSnap.segment.kind === 'runway';
      const runway =
        runwayUnder(pose) ?? (fromSnap.segment === toSnap.segment && onRunway ? toSnap.segment : undefined);
      if (runway && !taxiesTo(runway, aircraft)) {
        aircraft.groundGuide = null;
        return roll(aircraft, pose, runway, { time, dt });
      }

      let state = aircraft.groundGuide;
      if (state?.from !== from || state.to !== to) {
        const stamp = `${from.observed_at}:${to.observed_at}:${from.source}`;
        if (state?.stamp !== stamp) {
          const failed = refused.get(aircraft);
          if (failed?.from === from && failed.to === to && time < failed.until) return wait(aircraft, pose);
          const since = failed && time - failed.until < GIVE_UP_S ? failed.since : time;
          state = createState(aircraft, pose, { stamp, time, dt, afresh: false });
          if (!state && (time - since > GIVE_UP_S || (from !== to && !isAheadOfReports(aircraft)))) {
            state = createState(aircraft, pose, { stamp, time, dt, afresh: true });
          }
          if (!state) {
            refused.set(aircraft, { from, to, since, until: time + TRY_AGAIN_S });
            return wait(aircraft, pose);
          }
          refused.delete(aircraft);
          aircraft.groundGuide = state;
        }
        state.from = from;
        state.to = to;
      }
      const isFast = onRunway && !taxiesTo(toSnap.segment, aircraft);
      const mostTurn = advance(state, pose, time, dt, isFast, roomAhead(aircraft, state, others, time));
      return taxi(state, pose, mostTurn);
    },
  };
}

/**
 * How far an aircraft of this length surely goes. A wrong guess can't be taken back, since nobody turns round on a
 * taxiway: so it waits for its next report where it has a choice, and with its nose at the end of a stand.
 */
const surePart = ({ forks, endsAtStand, length }: WayAhead, aircraftLength: number): number =>
  forks[0] ?? Math.max(0, length - (endsAtStand ? aircraftLength / 2 : 0));

/** Metres to the next aircraft in the queue: one that has been silent is drawn behind its true place. */
function roomAhead(aircraft: ObservedAircraft, { point, yaw }: GroundGuideState, others: OtherAircraft, time: number) {
  let room = Infinity;
  for (const other of others as readonly ObservedAircraft[]) {
    const drawn = other.renderState;
    if (other === aircraft || !drawn?.groundGuided || time - other.observed_at > QUEUE.silentS) continue;
    const dx = drawn.position[0] - point[0];
    const dz = drawn.position[2] - point[1];
    const ahead = dx * Math.cos(yaw) - dz * Math.sin(yaw);
    const isInFront = ahead > 0 && Math.abs(dx * Math.sin(yaw) + dz * Math.cos(yaw)) < QUEUE.asideM;
    if (!isInFront || !(Math.cos((drawn.yaw ?? Number.NaN) - yaw) > QUEUE.cosine)) continue;
    room = Math.min(room, ahead - (lengthOf(aircraft) + lengthOf(other)) / 2 - QUEUE.gapM);
  }
  return room;
}

const lengthOf = ({ object }: ObservedAircraft): number => object?.userData.profile.length ?? QUEUE.usualLengthM;

/** One of the reports has it moving tail first. */
const isPushed = (...reports: ObservationSample[]): boolean =>
  reports.some(
    ({ heading, track }) => isNumber(heading) && isNumber(track) && Math.cos(MathUtils.degToRad(heading - track)) < 0,
  );

/** How much of the way between two reports lies behind at a time. */
function shareOf(span: GroundGuideState['span'], time: number): number {
  return span[1] > span[0] ? MathUtils.clamp((time - span[0]) / (span[1] - span[0]), 0, 1) : 0;
}

const wasGuided = ({ ground, groundGuided, lastObserved }: AircraftPose): boolean =>
  ground && groundGuided === true && !lastObserved;

/** By the guide or a model. */
function wasDriven(drawn: AircraftPose): boolean {
  const { ground, lastObserved, inferredArrival, inferredGround, landingHandoff } = drawn;
  return wasGuided(drawn) || (ground && !lastObserved && Boolean(inferredArrival || inferredGround || landingHandoff));
}

/** A model drove it, or it was lost on its way: also when it is reported standing, it has yet to get there. */
function wasLeftElsewhere(drawn: AircraftPose, { position: [x, , z] }: AircraftPose): boolean {
  if (!drawn.lastObserved) return !wasGuided(drawn) && wasDriven(drawn);
  return drawn.ground && Math.hypot(drawn.position[0] - x, drawn.position[2] - z) > SAME_STAND_M;
}

/** Its reports are on the runway already, but it is drawn behind them, on the way there. */
function taxiesTo({ a, b, direction }: GuideSegment, { groundGuide, renderState: drawn }: ObservedAircraft): boolean {
  if (!drawn?.ground || !(groundGuide || drawn.lastObserved)) return false;
  const isInLine = Math.abs(Math.sin((drawn.yaw ?? direction) - direction)) < Math.sin(ROLL.alongRunway);
  return !isInLine || distanceToSegment(a, b, drawn.position[0], drawn.position[2]) > OFF_ROUTE_M;
}

/**
 * Whoever drove the aircraft before, the way begins there. One that only stood must stand beside it, and one that was
 * not heard for a while must not have come far.
 */
function isOnItsWay(drawn: AircraftPose, route: GuideRoute): boolean {
  if (wasDriven(drawn)) return true;
  if (!drawn.ground) return false;
  const [x, , z] = drawn.position;
  if (drawn.lastObserved) return distanceOf([x, z], route.stations[0].point) < SILENT_M;
  return nearestOnRoute(route, [x, z]).away < OFF_ROUTE_M;
}

function startAt({ position: [x, , z], speed, yaw }: AircraftPose, time: number): GuideStart {
  return { time, speed: speed / KMH_PER_MS, point: [x, z], yaw: yaw ?? 0 };
}

function writePoint({ route: { stations }, distance, point, offset }: GroundGuideState): void {
  const index = stationAfter(stations, distance);
  const [before, after] = [stations[Math.max(0, index - 1)], stations[index]];
  // Past its end the way leads straight on.
  const part = Math.max(0, (distance - before.distance) / (after.distance - before.distance || 1));
  point[0] = MathUtils.lerp(before.point[0], after.point[0], part) + offset[0];
  point[1] = MathUtils.lerp(before.point[1], after.point[1], part) + offset[1];
}

function shorten(offset: [number, number], by: number): void {
  const length = Math.hypot(offset[0], offset[1]);
  const share = length > by ? 1 - by / length : 0;
  offset[0] *= share;
  offset[1] *= share;
}

const joined = (first: GuideRoute, then: GuideRoute): GuideRoute => ({
  stations: [
    ...first.stations,
    ...then.stations.slice(1).map(({ point, distance }) => ({ point, distance: distance + first.length })),
  ],
  length: first.length + then.length,
});

function nearestOnRoute({ stations }: GuideRoute, [x, z]: PlanPoint): { distance: number; away: number } {
  const best = { distance: 0, away: Infinity };
  for (let index = 1; index < stations.length; index++) {
    const [from, to] = [stations[index - 1], stations[index]];
    const t = nearestOnSegment(from.point, to.point, x, z);
    const away = distanceToSegment(from.point, to.point, x, z);
    if (away >= best.away) continue;
    best.away = away;
    best.distance = MathUtils.lerp(from.distance, to.distance, t);
  }
  return best;
}

/** Where the route leads at a distance; `otherwise` on one that leads nowhere. */
function yawAt({ stations }: GuideRoute, distance: number, otherwise: number): number {
  const index = stationAfter(stations, distance);
  const [from, to] = [stations[Math.max(0, index - 1)].point, stations[index].point];
  if (from[0] === to[0] && from[1] === to[1]) return otherwise;
  return Math.atan2(from[1] - to[1], to[0] - from[0]);
}
