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
 * Maximum time without frames that is simulated step by step. After a longer one, positions are computed from the last
 * reports.
 */
const MAX_SIMULATED_GAP_S = REQUEST_INTERVAL_S;
/**
 * Maximum wait for a response. One that comes later is applied from now on, without simulating again the time since its
 * request.
 */
const MAX_RESPONSE_DELAY_S = 5;
/** Time after its last report by which every coach has stopped. */
const STOPS_WITHIN_S = MAX_EXTRAPOLATION_S + 15;

type SavedMotion = Pick<PreparedCoach, 'motion' | 'queuedBehind' | 'speedLimit'> & { coach: PreparedCoach };

/**
 * Simulates the coaches frame by frame. When a response arrives, goes back to the moment when its request was due, and
 * simulates the time since then again with the new reports.
 */
export function createCoachSimulation() {
  const drawnCoaches: PreparedCoach[] = [];
  let simulatedUntil = -Infinity;
  /** Creates the coaches of the latest response from the present ones. Undefined once the response has been applied. */
  let createUpdatedCoaches: (() => PreparedCoach[]) | undefined;
  /**
   * The state when the last request was sent: when it was due, up to when the coaches were simulated, and how they were
   * moving.
   */
  const lastRequest = { dueAt: Infinity, simulatedUntil: -Infinity, savedMotions: [] as SavedMotion[] };
  /**
   * Whether the positions wait for a fresh response: after the page was opened, and after a long time without frames.
   */
  let isOutOfDate = true;
  /** When the first request after a long time without frames was sent. */
  let resumedAt = -Infinity;

  function simulateStep(coaches: readonly PreparedCoach[], now: number, dt: number): void {
    simulatedUntil = now;
    drawnCoaches.length = 0;
    for (const coach of coaches) {
      const isVisible = advanceCoach(coach, simulation.airportStops, now, dt) !== undefined;
      if (isVisible) drawnCoaches.push(coach);
    }
    for (const coach of drawnCoaches) moveBehindOthers(coach, now);
  }

  /**
   * Moves a coach back if it would overlap one ahead of it. It may then overlap the next one, so it is checked again.
   */
  function moveBehindOthers(coach: PreparedCoach, now: number): void {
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
   * Decides how a response is applied. Usually, the time since its request was due is simulated again, even if the page
   * sent the request late or the response took a while. So coaches have the same positions on every device, and queue
   * in the same order.
   */
  function chooseUpdateMethod(): 'restart from reports' | 'replay since request' | 'continue from now' | 'wait' {
    if (isOutOfDate) return 'restart from reports';
    // NaN if no frame was simulated since the page was opened. The coaches then continue from now, too.
    const responseDelayS = simulatedUntil - lastRequest.simulatedUntil;
    const hasArrivedInTime = responseDelayS < MAX_RESPONSE_DELAY_S;
    if (!hasArrivedInTime) return 'continue from now';
    // On a slow page, the simulation may not yet have reached the moment when the request was due.
    return simulatedUntil >= lastRequest.dueAt ? 'replay since request' : 'wait';
  }

  /** Applies a response. If it must wait, `update` tries again. */
  function applyUpdate(createCoaches: () => PreparedCoach[]): void {
    const method = chooseUpdateMethod();
    if (method === 'wait') return;
    createUpdatedCoaches = undefined;
    if (method === 'restart from reports') {
      restartFromReports(createCoaches);
      return;
    }
    const drawnPositions = new Map(simulation.coaches.map((coach) => [coach.id, drawnPositionOnPath(coach)]));
    if (method === 'replay since request') replaySinceRequest(createCoaches);
    else simulation.coaches = createCoaches();
    for (const coach of simulation.coaches) keepDrawnPosition(coach, drawnPositions.get(coach.id));
  }

  function restartFromReports(createCoaches: () => PreparedCoach[]): void {
    simulation.coaches = createCoaches();
    isOutOfDate = simulation.coaches.length === 0;
    simulatedUntil = -Infinity; // so that `update` computes all positions from the last reports
  }

  function replaySinceRequest(createCoaches: () => PreparedCoach[]): void {
    const currentTime = simulatedUntil;
    restoreMotionsAtLastRequest();
    simulateUntil(lastRequest.dueAt);
    simulation.coaches = createCoaches();
    simulateUntil(currentTime);
  }

  function restoreMotionsAtLastRequest(): void {
    simulatedUntil = lastRequest.simulatedUntil;
    lastRequest.simulatedUntil = -Infinity;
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
    /** Coaches are shown only within 1 km of these points. */
    airportStops: [] as PlanPoint[],
    /**
     * Whether all coaches stay hidden until the next response, because it would move them far. True for at most 5 s
     * after a long time without frames.
     */
    isAwaitingResponse: (now: number): boolean => isOutOfDate && now - resumedAt < MAX_RESPONSE_DELAY_S,
    /** Simulates all coaches up to `now` and returns those to draw, with their poses. The last call may be long ago. */
    update(now: number): readonly PreparedCoach[] {
      if (createUpdatedCoaches) applyUpdate(createUpdatedCoaches);
      if (simulation.isAwaitingResponse(now)) drawnCoaches.length = 0;
      else if (Math.abs(now - simulatedUntil) < MAX_SIMULATED_GAP_S) simulateUntil(now);
      else replayFromReports(now);
      return drawnCoaches;
    },
    /** Call it when a request is sent. Requests are due every `REQUEST_INTERVAL_S` seconds, but may be late. */
    recordRequest(now: number): void {
      if (!isOutOfDate && now - simulatedUntil >= MAX_SIMULATED_GAP_S) {
        isOutOfDate = true;
        resumedAt = now;
      }
      lastRequest.dueAt = MathUtils.clamp(lastRequest.dueAt + REQUEST_INTERVAL_S, simulatedUntil, now);
      lastRequest.simulatedUntil = simulatedUntil;
      lastRequest.savedMotions = simulation.coaches.map((coach) => {
        const { motion, queuedBehind, speedLimit } = coach;
        return { coach, motion: motion && { ...motion }, queuedBehind, speedLimit };
      });
    },
    receiveUpdate(createCoaches: () => PreparedCoach[]): void {
      createUpdatedCoaches = createCoaches;
      applyUpdate(createCoaches);
    },
  };
  return simulation;
}
