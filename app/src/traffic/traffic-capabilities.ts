import type { AirportSceneData } from '../scene/contracts/scene-data';

export type ScheduleTimeBasis = 'dated' | 'clock-only';

/** What the traffic layer of an airport shows. */
export type TrafficCapabilities = {
  /** Whether another layer draws the aircraft. The traffic layer then requests no positions and shows no status. */
  receivedDisplay: boolean;
  traffic: boolean;
  schedule: boolean;
  /** Whether only reported positions are drawn, without any simulation. */
  observedOnly: boolean;
  landingSimulation: boolean;
  scheduleTimeBasis: ScheduleTimeBasis;
  announcements: boolean;
  /**
   * Whether aircraft are parked according to the schedule, served at their stands, and simulated on their way there.
   */
  ground: boolean;
  /** Whether an aircraft fades out after its reports have ended. Otherwise it disappears at once. */
  retainLastSeen: boolean;
  airportName: string;
};

export function trafficCapabilitiesOf({
  meta,
  capabilities,
}: Pick<AirportSceneData, 'meta' | 'capabilities'>): TrafficCapabilities {
  if (capabilities?.airport !== meta.icao || !Array.isArray(capabilities.ready)) {
    throw new Error('航班場景能力設定不一致');
  }
  const { ready, schedule_time_basis: scheduleTimeBasis = 'dated' } = capabilities;
  if (scheduleTimeBasis !== 'dated' && scheduleTimeBasis !== 'clock-only') throw new Error('班表時間語意設定不一致');

  const observedOnly = capabilities.observed_only === true;
  const schedule = ready.includes('schedule');
  return {
    receivedDisplay: capabilities.received_display === true,
    traffic: ready.includes('traffic'),
    schedule,
    observedOnly,
    landingSimulation: capabilities.landing_simulation === true,
    scheduleTimeBasis,
    announcements: schedule && ready.includes('announcements'),
    ground: !observedOnly && schedule && ready.includes('ground'),
    retainLastSeen: !observedOnly && capabilities.retain_last_seen === true,
    airportName: meta.short_name || meta.name || capabilities.airport,
  };
}
