import { MathUtils } from 'three';
import { classifyRunwayActivity } from '../../aircraft/motion/runway/activity';
import { runwayEndInUse } from '../../aircraft/motion/runway/end';
import { goAroundLabel, isGoAroundActive } from '../../aircraft/motion/runway/go-around';
import { formatDayAndTime } from '../../core/taipei-time';
import { expectedTimeMs, isTodayOrNearNow } from '../../flights/flight-day';
import { isCancelledOrDiverted } from '../../flights/flight-status-text';
import type { ScheduleKind, SchedulePayload, ScheduleRow } from '../../flights/schedule-payload';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { TrafficAircraft } from '../fleet/traffic-aircraft';

export type ObservedMovement = { aircraft: TrafficAircraft; state: string; runway?: string; order: number };
export type ScheduledMovement = { row: ScheduleRow; state: string };
export type RunwayMovement = ObservedMovement | ScheduledMovement;

const MAX_REPORT_AGE_S = 45;
const MAX_AHEAD_S = 1800;

type RunwayMovementsOptions = {
  data: AirportSceneData;
  aircraft: readonly TrafficAircraft[];
  /** Flights of the schedule are listed if no aircraft were observed. */
  schedule: SchedulePayload | undefined;
  /** The page clock: the server's time, Unix seconds. */
  now: number;
};

/** Returns the next departures and arrivals: observed aircraft, or else flights from the schedule. */
export function runwayMovements({
  data,
  aircraft,
  schedule,
  now,
}: RunwayMovementsOptions): Record<ScheduleKind, RunwayMovement[]> {
  const departures: ObservedMovement[] = [];
  const arrivals: ObservedMovement[] = [];
  /** Fast aircraft on a runway that may be taking off or landing. They are listed after the departures. */
  const movementsOfUnknownKind: ObservedMovement[] = [];
  const lists = { departure: departures, arrival: arrivals, runway: movementsOfUnknownKind };
  for (const one of aircraft) {
    if (now - one.observed_at >= MAX_REPORT_AGE_S) continue;
    if (isGoAroundActive(one)) {
      arrivals.push({ aircraft: one, state: goAroundLabel(one), order: 0 });
      continue;
    }
    if (one.renderState?.inferredArrival) {
      const landing = simulatedLanding(data, one);
      if (landing) arrivals.push(landing);
      continue;
    }
    const activity = classifyRunwayActivity(data, one, now);
    if (activity) lists[activity.kind].push({ aircraft: one, ...activity });
  }
  const byOrder = (left: ObservedMovement, right: ObservedMovement) => left.order - right.order;
  const nextDepartures = departures.length ? departures.sort(byOrder) : scheduledMovements(schedule, 'departure', now);
  const nextArrivals = arrivals.length ? arrivals.sort(byOrder) : scheduledMovements(schedule, 'arrival', now);
  return { departure: [...nextDepartures, ...movementsOfUnknownKind], arrival: nextArrivals };
}

/**
 * Returns the landing of an aircraft that the page simulates, or undefined once it has left the runway. Its reports
 * cannot show this, because they are half a minute ahead of the drawn aircraft.
 */
function simulatedLanding({ meta }: AirportSceneData, aircraft: TrafficAircraft): ObservedMovement | undefined {
  const { runwayLifecycle: landing, renderState } = aircraft;
  if (!landing || landing.runwayClear) return undefined;
  const { runway, yaw } = landing.runwayFrame;
  const courseDeg = meta.bearing - MathUtils.radToDeg(yaw);
  return {
    aircraft,
    state: renderState?.phase ?? '',
    runway: runwayEndInUse(runway.name ?? '', courseDeg),
    order: Math.abs(landing.along),
  };
}

function scheduledMovements(
  schedule: SchedulePayload | undefined,
  kind: ScheduleKind,
  now: number,
): ScheduledMovement[] {
  return (schedule?.services ?? [])
    .filter(
      (row) => row.kind === kind && isTodayOrNearNow(row, now * 1000) && !row.completed && !isCancelledOrDiverted(row),
    )
    .map((row) => ({ row, at: expectedTimeMs(row) / 1000 }))
    .filter(({ at }) => at >= now && at <= now + MAX_AHEAD_S)
    .sort((left, right) => left.at - right.at)
    .map(({ row, at }) => ({
      row,
      state: `${row.estimated ? '預計' : '表訂'} ${formatDayAndTime(at * 1000, now * 1000)}`,
    }));
}
