import { MathUtils } from 'three';
import type { PlanPoint } from '../../core/plan';
import { isUnusableAge } from './arrivals';
import { queueBehindOthers } from './coach-queue';
import {
  advanceCoach,
  drawnPositionOnPath,
  keepDrawnPosition,
  MAX_EXTRAPOLATION_S,
  type PreparedCoach,
  resetMotion,
  updateCoachPose,
} from './coaches';

export const REQUEST_INTERVAL_S = 30;
const STEP_S = 0.25;
/**
 * If the last frame is longer ago, because the page was hidden, the time since then is not simulated. All positions are
 * then computed from the last reports.
 */
const MAX_SIMULATED_GAP_S = REQUEST_INTERVAL_S;
/**
 * If a response arrives within this time after its request, the simulation goes back to the request, and repeats the
 * time since then with the new reports. A later response only changes how the coaches continue.
 */
const MAX_RESPONSE_DELAY_S = 5;
/** A simulated coach stops at most this long after its last report, including the time for braking. */
const STOPS_WITHIN_S = MAX_EXTRAPOLATION_S + 15;

const LONG_AGO = -Infinity;

/** Creates the coaches that a response lists. Coaches that exist already keep their motion. */
type CoachUpdate = () => PreparedCoach[];
type SavedMotion = Pick<PreparedCoach, 'motion' | 'queuedBehind' | 'speedLimit'> & { coach: PreparedCoach };

/**
 * Simulates the coaches frame by frame. When a response arrives, goes back to the time at which its request was due,
 * and simulates the time since then again with the new reports.
 */
export function createCoachSimulation() {
  const drawnCoaches: PreparedCoach[] = [];
  let simulatedUntil = -Infinity;
  /** The latest response, if it has not been applied yet. */
  let pendingUpdate: CoachUpdate | undefined;
  /** The last request for reports. */
  const lastRequest = {
    /** When the request was due. It may have been sent later. */
    scheduledAt: Infinity,
    /** Simulated time at which the request was sent, or `LONG_AGO` if there was none. */
    sentAt: LONG_AGO,
    /** How the coaches were moving when the request was sent. */
    savedMotions: [] as SavedMotion[],
  };
  /**
   * Whether the coaches' positions are too old to continue from. True until the first response after the page was
   * opened, or became visible again after a long time.
   */
  let needsNewReports = true;
  /** Time of the first request after the page was hidden for a long time. */
  let resumedAt = -Infinity;

  function simulateStep(coaches: readonly PreparedCoach[], now: number, dt: number): void {
    simulatedUntil = now;
    drawnCoaches.length = 0;
    for (const coach of coaches) {
      const visiblePose = advanceCoach(coach, simulation.airportStops, now, dt);
      if (visiblePose) drawnCoaches.push(coach);
    }
    for (const coach of drawnCoaches) keepBehindCoachesAhead(coach, now);
  }

  /**
   * Moves a coach back if it would overlap one ahead of it. It may then overlap one farther back, so it is checked
   * again.
   */
  function keepBehindCoachesAhead(coach: PreparedCoach, now: number): void {
    for (let attempt = 0; attempt < drawnCoaches.length; attempt++) {
      const wasMovedBack = queueBehindOthers(coach, drawnCoaches);
      if (!wasMovedBack) return;
      updateCoachPose(coach, simulation.airportStops, now);
    }
  }

  function simulateUntil(now: number): void {
    while (now - simulatedUntil > STEP_S) simulateStep(simulation.coaches, simulatedUntil + STEP_S, STEP_S);
    simulateStep(simulation.coaches, now, Math.max(0, now - simulatedUntil));
  }

  /**
   * Computes all positions from the last reports. Simulates all coaches together from there, because a coach's position
   * also depends on those ahead of it.
   */
  function replayFromReports(now: number): void {
    const { coaches } = simulation;
    const reportTimes = coaches
      .map(({ observed_at }) => observed_at)
      .filter((time) => time < now && !isUnusableAge(now - time));
    const firstReportAt = Math.min(now, ...reportTimes);
    const allStoppedAt = Math.max(...reportTimes) + STOPS_WITHIN_S;
    const replayUntil = Math.min(now, allStoppedAt);
    coaches.forEach(resetMotion);
    for (let time = firstReportAt; time < replayUntil; time += STEP_S) {
      const reportedCoaches = coaches.filter(({ observed_at }) => observed_at <= time);
      simulateStep(reportedCoaches, time, STEP_S);
    }
    simulateStep(coaches, now, 0);
  }

  /**
   * Decides how a response is applied. Usually, the simulation goes back to the time at which the request was due, and
   * repeats the time since then with the new reports. So the positions do not depend on how long the request took, and
   * coaches queue in the same order on every device.
   */
  function chooseUpdateMethod(): 'restart' | 'replay since request' | 'replace now' | 'wait' {
    if (needsNewReports) return 'restart';
    // NaN if no frame has been simulated yet. `hasArrivedInTime` is then false, as for a late response.
    const responseDelayS = simulatedUntil - lastRequest.sentAt;
    const hasArrivedInTime = responseDelayS < MAX_RESPONSE_DELAY_S;
    if (!hasArrivedInTime) return 'replace now';
    // On a slow page, the simulation may not yet have reached the time at which the request was due.
    return simulatedUntil >= lastRequest.scheduledAt ? 'replay since request' : 'wait';
  }

  /** Applies a response. If it must wait, `update` tries again. */
  function applyUpdate(createCoaches: CoachUpdate): void {
    const method = chooseUpdateMethod();
    if (method === 'wait') return;
    pendingUpdate = undefined;
    if (method === 'restart') {
      restartSimulation(createCoaches);
      return;
    }
    const drawnPositions = new Map(simulation.coaches.map((coach) => [coach.id, drawnPositionOnPath(coach)]));
    if (method === 'replace now') simulation.coaches = createCoaches();
    else replaySinceLastRequest(createCoaches);
    for (const coach of simulation.coaches) keepDrawnPosition(coach, drawnPositions.get(coach.id));
  }

  function restartSimulation(createCoaches: CoachUpdate): void {
    simulation.coaches = createCoaches();
    needsNewReports = simulation.coaches.length === 0;
    simulatedUntil = -Infinity; // so that `update` computes all positions from the last reports
  }

  function replaySinceLastRequest(createCoaches: CoachUpdate): void {
    const currentTime = simulatedUntil;
    restoreStateAtLastRequest();
    simulateUntil(lastRequest.scheduledAt);
    simulation.coaches = createCoaches();
    simulateUntil(currentTime);
  }

  function restoreStateAtLastRequest(): void {
    simulatedUntil = lastRequest.sentAt;
    // The saved motions are used up now. If another response arrives before the next request, it counts as late, so
    // that they are not restored again.
    lastRequest.sentAt = LONG_AGO;
    for (const { coach, motion, queuedBehind, speedLimit } of lastRequest.savedMotions) {
      // Writes into the existing record. Copies would make frames 20 % slower.
      if (motion && coach.motion) Object.assign(coach.motion, motion);
      else coach.motion = motion;
      coach.queuedBehind = queuedBehind;
      coach.speedLimit = speedLimit;
    }
  }

  const simulation = {
    coaches: [] as PreparedCoach[],
    /** Positions of the airport's bus stops. Coaches are shown only within 1 km of them. */
    airportStops: [] as PlanPoint[],
    /**
     * Whether the coaches are hidden because the page was hidden for a long time, and no response with their new
     * positions has arrived yet. They stay hidden for at most 5 s.
     */
    isAwaitingResponse: (now: number): boolean => needsNewReports && now - resumedAt < MAX_RESPONSE_DELAY_S,
    /** Simulates all coaches up to `now` and returns those to draw, with their poses. The last call may be long ago. */
    update(now: number): readonly PreparedCoach[] {
      if (pendingUpdate) applyUpdate(pendingUpdate);
      if (simulation.isAwaitingResponse(now)) drawnCoaches.length = 0;
      else if (Math.abs(now - simulatedUntil) < MAX_SIMULATED_GAP_S) simulateUntil(now);
      else replayFromReports(now);
      return drawnCoaches;
    },
    /** Call it when a request is sent. Requests are scheduled every `REQUEST_INTERVAL_S` seconds, but may be late. */
    recordRequest(now: number): void {
      if (!needsNewReports && now - simulatedUntil >= MAX_SIMULATED_GAP_S) {
        needsNewReports = true;
        resumedAt = now;
      }
      const nextScheduledAt = lastRequest.scheduledAt + REQUEST_INTERVAL_S;
      lastRequest.scheduledAt = MathUtils.clamp(nextScheduledAt, simulatedUntil, now);
      lastRequest.sentAt = simulatedUntil;
      lastRequest.savedMotions = simulation.coaches.map((coach) => {
        const { motion, queuedBehind, speedLimit } = coach;
        return { coach, motion: motion && { ...motion }, queuedBehind, speedLimit };
      });
    },
    /**
     * Replaces the coaches by those of a new response. If the simulation has not yet reached the time at which the
     * request was due, `update` replaces them later.
     */
    replaceCoaches(createCoaches: CoachUpdate): void {
      pendingUpdate = createCoaches;
      applyUpdate(createCoaches);
    },
  };
  return simulation;
}
