import { isBoardUsableFor } from '../../flights/boards';
import type { SchedulePayload } from '../../flights/schedule-payload';
import { readSchedulePayload } from '../../flights/schedule-reader';
import { startFeed } from '../../runtime/requests/feed';
import type { ScheduleTimeBasis, TrafficCapabilities } from '../traffic-capabilities';
import { shouldRequestData } from './listening';

/** Marks a schedule without dates (`clock-only`), so that its flights get no aircraft and no boarding calls. */
function applyScheduleTimeBasis(payload: SchedulePayload, basis: ScheduleTimeBasis): SchedulePayload & { date?: null } {
  if (basis !== 'clock-only') return payload;
  return {
    ...payload,
    date: null,
    service_date_status: 'not_provided',
    service_date_verified: false,
    identity_eligible: false,
    boarding_eligible: false,
    normalization_status: 'clock-only-date-unverified',
  };
}

type DateMarks = Pick<SchedulePayload, 'service_date_verified' | 'service_date_status' | 'normalization_status'>;

export const isClockOnlySchedule = (payload: DateMarks | undefined): boolean =>
  payload?.service_date_verified === false ||
  payload?.service_date_status === 'not_provided' ||
  payload?.normalization_status === 'clock-only-date-unverified';

type SceneScheduleOptions = {
  icao: string;
  capabilities: Pick<TrafficCapabilities, 'schedule' | 'scheduleTimeBasis' | 'airportName'>;
  /** Unix seconds. */
  now(): number;
  /** Called when the schedule has changed or is no longer available. */
  onChange(): void;
  fetcher?: typeof fetch | undefined;
};

type SceneSchedule = {
  refresh(): Promise<void>;
  /**
   * Returns the last valid schedule as long as it is usable. It contains a message if it cannot be updated. Later,
   * returns an empty schedule with the status "unavailable".
   */
  current(): SchedulePayload | undefined;
  /** Whether the page has become visible again and still waits for a new schedule. */
  isReloadingAfterPause(): boolean;
  dispose(): void;
};

const POLL_MS = 30_000;

export function startSceneSchedule({
  icao,
  capabilities: { schedule: isAvailable, scheduleTimeBasis: basis, airportName },
  now,
  onChange,
  fetcher,
}: SceneScheduleOptions): SceneSchedule {
  const emptySchedule = { airport: icao, flights: [], services: [] };
  let current = createInitialSchedule();

  function createInitialSchedule(): SchedulePayload | undefined {
    if (!isAvailable) return { ...emptySchedule, status: 'not_ready', message: '暫無班表' };
    return basis === 'clock-only' ? applyScheduleTimeBasis({ ...emptySchedule, status: 'loading' }, basis) : undefined;
  }
  if (!isAvailable)
    return {
      refresh: () => Promise.resolve(),
      current: () => current,
      isReloadingAfterPause: () => false,
      dispose() {},
    };

  function readResponse(payload: unknown): SchedulePayload {
    const board = readSchedulePayload(payload);
    const flights = board?.services ?? board?.flights ?? board?.rows;
    if (!board || !(flights || board.status === 'unavailable')) throw new Error('no schedule in the answer');
    return { ...board, airport: board.airport ?? icao };
  }

  const outdatedMessage = `${airportName}官方航班資料暫無法更新`;
  const createUnavailableSchedule = (): SchedulePayload => ({
    ...emptySchedule,
    status: 'unavailable',
    message: outdatedMessage,
    service_date_status: current?.service_date_status,
    service_date_verified: current?.service_date_verified,
  });

  const feed = startFeed({
    url: `/api/schedule?airport=${encodeURIComponent(icao)}&view=scene`,
    intervalMs: POLL_MS,
    fetcher,
    isNeeded: shouldRequestData,
    read: readResponse,
    onChange({ response, hasFailed }) {
      const newSchedule = hasFailed ? undefined : response;
      const hasNewFlights = newSchedule !== undefined && newSchedule.status !== 'unavailable';
      if (!hasNewFlights && current && isBoardUsableFor(current, 'showing', now())) {
        // keeps the last valid schedule, with the message that it is no longer updated
        if (current.message === outdatedMessage) return;
        current = { ...current, message: outdatedMessage };
      } else {
        current = applyScheduleTimeBasis(newSchedule ?? createUnavailableSchedule(), basis);
      }
      onChange();
    },
  });
  return {
    refresh: feed.refresh,
    current: () => current,
    isReloadingAfterPause: () => feed.isResuming,
    dispose: feed.dispose,
  };
}
