import type { SchedulePayload } from '../../flights/schedule-payload';
import { readSchedulePayload } from '../../flights/schedule-reader';
import { isAppForeground } from '../../runtime/page/sight';
import { appFetch } from '../../runtime/requests/app-fetch';
import type { ScheduleTimeBasis, TrafficCapabilities } from '../traffic-capabilities';

/** A board of bare clocks says nothing of the day: its flights are never matched to aircraft and never board. */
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
  /** The schedule was replaced, by a new one or by the word that there is none. */
  onChange(): void;
  fetcher?: typeof fetch;
  inForeground?: () => boolean;
};

type SceneSchedule = {
  /** Never rejects: after a failure the schedule says that it is unavailable. */
  poll(): Promise<void>;
  current(): SchedulePayload | undefined;
};

export function createSceneSchedule({
  icao,
  capabilities: { schedule: ready, scheduleTimeBasis: basis, airportName },
  onChange,
  fetcher = appFetch,
  inForeground = isAppForeground,
}: SceneScheduleOptions): SceneSchedule {
  const url = `/api/schedule?airport=${encodeURIComponent(icao)}&view=scene`;
  const empty = { airport: icao, flights: [], services: [] };
  let current = firstSchedule();
  let asking = false;

  function firstSchedule(): SchedulePayload | undefined {
    if (!ready) return { ...empty, status: 'not_ready', message: '暫無班表' };
    return basis === 'clock-only' ? applyScheduleTimeBasis({ ...empty, status: 'loading' }, basis) : undefined;
  }

  async function ask(): Promise<SchedulePayload> {
    const response = await fetcher(url, { cache: 'no-store' });
    if (!response.ok) throw new Error('unavailable');
    const board = readSchedulePayload(await response.json());
    if (!board) throw new Error('no schedule in the answer');
    return { ...board, airport: board.airport ?? icao };
  }

  const unavailable = (): SchedulePayload => ({
    ...empty,
    status: 'unavailable',
    message: `${airportName}官方航班資料暫無法更新`,
    service_date_status: current?.service_date_status,
    service_date_verified: current?.service_date_verified,
  });

  return {
    async poll() {
      if (asking || !ready || !inForeground()) return;
      asking = true;
      try {
        const answer = await ask().catch((cause: unknown) => {
          if (inForeground()) console.warn('No new schedule', cause);
          return unavailable();
        });
        if (!inForeground()) return;
        current = applyScheduleTimeBasis(answer, basis);
        onChange();
      } finally {
        asking = false;
      }
    },
    current: () => current,
  };
}
