/*
 * Builds the input for tests of the flight panels: an airport with one runway, aircraft records,
 * schedule rows, and a traffic view that joins them. `openFlightPage` puts the body of the
 * rendered airport page into the document and ties the view to a `known` object. Clock, schedule
 * and snapshot are read from that object on each call, so a test can change them and the panel
 * sees the new values at its next read, without a new page. The map of flights is shared in the
 * same way.
 */
import { Group } from 'three';
import { type AircraftPose, createAircraftPose } from '../../aircraft/motion/aircraft-pose';
import { goAroundLabel } from '../../aircraft/motion/runway/go-around';
import type { TrafficSnapshot } from '../../aircraft/motion/track/position-snapshot';
import { positionStatusOf } from '../../aircraft/motion/track/position-status';
import { SCENE_CAPABILITIES } from '../../airports/facts';
import type { AirportCode } from '../../core/capabilities';
import type { SchedulePayload, ScheduleRow } from '../../flights/schedule-payload';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import { renderAirportPage } from '../../scene/page/airport-page';
import { createShownAircraft } from '../fleet/shown-aircraft';
import type { TrafficAircraft } from '../fleet/traffic-aircraft';
import { createTrafficVisibility } from '../fleet/visibility';
import type { ParkedAircraft } from '../stands/boarding-stands';
import { trafficCapabilitiesOf } from '../traffic-capabilities';
import type { TrafficView } from '../traffic-view';

/**
 * In seconds, because `Date.parse` returns milliseconds. The offset fixes the moment at 04:00 UTC,
 * whatever the time zone of the test machine.
 */
export const NOON = Date.parse('2026-03-20T12:00:00+08:00') / 1000;
const BEARING = 90; // +x is east

/** A runway from west to east, 3000 m long. Its first point is the end with the second designator. */
export const testAirport = (icao: AirportCode = 'RCTP'): AirportSceneData =>
  ({
    meta: { icao, name: '測試機場', short_name: '測試', bearing: BEARING },
    capabilities: SCENE_CAPABILITIES[icao],
    features: [
      {
        id: 'RWY',
        kind: 'runway',
        name: '09/27',
        center: [1500, 0],
        points: [
          [3000, 0],
          [0, 0],
        ],
        width: 60,
      },
    ],
  }) as never;

type Change = Omit<Partial<TrafficAircraft>, 'renderState'> & { renderState?: Partial<AircraftPose> };

/** An aircraft that stands 500 m south of the runway and was reported ten seconds before noon. */
export function testAircraft({ renderState, ...change }: Change = {}): TrafficAircraft {
  // The object gets copies of these numbers, while the record keeps the array itself. Moving one
  // later does not move the other.
  const position = change.position ?? [900, 5.2, 500];
  const object = new Group() as never as TrafficAircraft['object'];
  object.position.set(...position);
  // Values in `change` replace the defaults, but `object` comes after them, so it is always the
  // new group. A pose exists only if the test asks for one. With `{ on_ground: false, renderState:
  // {} }` its `ground` is false, unless `renderState` sets `ground` itself.
  return {
    id: '899001',
    callsign: 'CAL100',
    flight_code: 'CI100',
    model: 'A320',
    modelType: 'A320',
    observed_at: NOON - 10,
    on_ground: true,
    speed_kmh: 0,
    history: [],
    label: document.createElement('button'),
    visibility: createTrafficVisibility(),
    drawnPose: createAircraftPose(),
    ...change,
    position,
    object,
    ...(renderState && { renderState: { ...createAircraftPose(), ground: change.on_ground ?? true, ...renderState } }),
  };
}

export const testService = (change: ScheduleRow = {}): ScheduleRow => ({
  service_id: 'S1',
  kind: 'departure',
  date: '2026-03-20',
  code: 'CI100',
  airline: '中華航空',
  scheduled: '2026-03-20T12:20:00',
  gate: 'A5',
  route_place: { city: '東京', airport_name: '成田', iata: 'NRT' },
  ...change,
});

/**
 * By default the data was fetched ten seconds before `NOON`.
 */
export const testSchedule = (services: ScheduleRow[], change: Partial<SchedulePayload> = {}): SchedulePayload => ({
  airport: 'RCTP',
  status: 'live',
  fetched_at: '2026-03-20T11:59:50+08:00',
  services,
  ...change,
});

export type TestTraffic = TrafficView & {
  now(): number;
  /** Time and data of the page, which tests change. */
  known: { now: number; schedule?: SchedulePayload; snapshot?: TrafficSnapshot };
  /**
   * Tests call `delete` or `clear` on this map to make an aircraft disappear.
   */
  flights: Map<string, TrafficAircraft>;
};

type Open = { icao?: AirportCode; aircraft?: TrafficAircraft[]; schedule?: SchedulePayload; parked?: ParkedAircraft[] };

/** Opens the page of an airport, with traffic data but without a scene or server. */
export function openFlightPage({ icao = 'RCTP', aircraft = [], schedule, parked = [] }: Open = {}): TestTraffic {
  // Takes the markup between the body tag and the first script, so no script of the page gets into
  // the test document. Without a match this line throws.
  document.body.innerHTML = /<body[^>]*>(.*?)<script/s.exec(renderAirportPage(icao))![1]!;
  const known: TestTraffic['known'] = { now: NOON, schedule };
  const data = testAirport(icao);
  // Decided once, from the aircraft given at the start. One added to `flights` later does not
  // change it.
  const hasTaxiSimulation = aircraft.some(({ groundContinuation }) => groundContinuation);
  const now = () => known.now;
  // Both `retain` callbacks answer from fields of the aircraft, so a test controls them with
  // `modelLanding` and `arrivalPlan` and runs no simulation.
  const shown = createShownAircraft({
    retainLastSeen: true,
    taxiSimulation: hasTaxiSimulation ? ({} as never) : null,
    runwaySimulation: { retain: ({ renderState }) => renderState?.modelLanding === true },
    arrivals: { retain: ({ arrivalPlan }) => Boolean(arrivalPlan) },
    now,
  });
  return {
    known,
    data,
    capabilities: trafficCapabilitiesOf(data),
    flights: new Map(aircraft.map((one) => [one.id, one])),
    parking: {
      parked: new Map(parked.map((one) => [one.flight.key, one])),
      states: new Map(),
      // An empty generator is finished at its first step, so a loop over it ends at once.
      *syncInSlices() {},
      update() {},
      updateLabels() {},
      find: () => undefined,
    },
    now,
    // Undefined until a test sets `known.snapshot`.
    getSnapshot: () => known.snapshot,
    getSchedule: () => known.schedule,
    ...shown,
    statusOf: (one) => positionStatusOf(one, { ...shown.visibilityOf(one), goAround: goAroundLabel(one) }),
    hasTaxiSimulation,
  };
}
