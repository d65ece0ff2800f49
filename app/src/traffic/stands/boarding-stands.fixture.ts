import { Group, PerspectiveCamera } from 'three';
import { vi } from 'vitest';
import type { AircraftModel } from '../../aircraft/aircraft-model';
import type { DepartureRoute } from '../../aircraft/motion/ground/planner';
import { locateOnRoute } from '../../aircraft/motion/ground/route-stations';
import { aircraftFootprint, type Footprint } from '../../aircraft/placement/footprints';
import { createStandPlacer, type StandPlacer } from '../../aircraft/placement/stand-placement';
import { aircraftFamilyOf } from '../../aircraft/types/families';
import type { AirportCode } from '../../core/capabilities';
import type { SchedulePayload, ScheduleRow } from '../../flights/schedule-payload';
import { finishNow } from '../../scene/blocks/geometry/sliced-build';
import type { AirportSceneData, SceneFeature } from '../../scene/contracts/scene-data';
import { openTestSelection } from '../../scene/selection/entity-selection.fixture';
import { createGroundOccupancyFor } from '../fleet/ground-traffic';
import type { TrafficAircraft } from '../fleet/traffic-aircraft';
import { NOON, openFlightPage, testSchedule, testService } from '../panels/flight-page.fixture';
import { type BoardingStandsOptions, createBoardingStands } from './boarding-stands';

/** Returns the Taipei time a number of seconds after noon. */
export const clockAt = (seconds: number): string =>
  new Date((NOON + seconds + 8 * 3600) * 1000).toISOString().slice(0, 19);

/**
 * A departure a number of seconds after noon. Each gate has a destination of its own, so that rows of different gates
 * are different departures.
 */
export const departure = (seconds: number, change: ScheduleRow = {}): ScheduleRow => {
  const gate = change.gate ?? 'A5';
  const id = `S-${gate}`;
  return testService({ id, service_id: id, scheduled: clockAt(seconds), model: 'A320', other: 'NRT', ...change });
};

export const boardAt = (now: number, services: ScheduleRow[], change: Partial<SchedulePayload> = {}): SchedulePayload =>
  testSchedule(services, { fetched_at: new Date(now * 1000).toISOString(), ...change });

/** A gate whose aircraft points north. Neighbouring gates are 100 m apart. */
export const gateAt = (ref: string, x: number, change: Partial<SceneFeature> = {}): SceneFeature => ({
  id: `GATE-${ref}`,
  kind: 'gate',
  ref,
  center: [x, 0],
  stand: [x, 30],
  ...change,
});
const GATES = [gateAt('A5', 0), gateAt('A6', 100), gateAt('B1', 200, { boarding_type: 'bus' })];

const APRON = [
  [-2000, -2000],
  [2000, -2000],
  [2000, 2000],
  [-2000, 2000],
] as const;

type Open = Partial<BoardingStandsOptions> & {
  icao?: AirportCode;
  features?: SceneFeature[];
  /** Reference of a stand that is too small for every aircraft. */
  full?: string;
  route?: DepartureRoute | null;
};

export function openStands({ icao = 'RCTP', features = GATES, full, route = null, ...options }: Open = {}) {
  const traffic = openFlightPage({ icao });
  const site = { ...traffic.data, features, bridges: [], aprons: [{ points: APRON }], taxiways: [], stands: [] };
  const data = site as never as AirportSceneData;
  const { clear } = createStandPlacer({ ...data, features: [] });
  const standLayout: StandPlacer = {
    clear,
    place(model, { ref, stand, center }, occupied, accept = () => true) {
      const fit = { ...aircraftFootprint(model, stand ?? center, [0, -1]), yaw: Math.PI / 2, adjusted: false };
      return ref !== full && clear(fit, occupied) && accept(fit) ? fit : null;
    },
  };
  const onGate = vi.fn();
  const group = new Group();
  const camera = new PerspectiveCamera();
  const stands = createBoardingStands({
    data,
    group,
    camera,
    standLayout,
    occupancy: createGroundOccupancyFor(icao, standLayout, () => traffic.known.now),
    routes: {
      locate: locateOnRoute,
      *departureRouteSteps() {
        yield { phase: 'test' };
        return route;
      },
    },
    // biome-ignore lint/correctness/useYield: one step
    *buildModel(model = '') {
      const object = new Group() as AircraftModel;
      Object.assign(object.userData, { model, family: aircraftFamilyOf(model) });
      return object;
    },
    clock: () => 0,
    selectEntity: (kind, id) => selection.selectEntity(kind, id),
    onGate,
    ...options,
  });

  const selection = openTestSelection([{ kind: 'parked', find: stands.find }]);

  /** Runs a whole stand allocation at once. */
  const sync = (schedule: SchedulePayload, flights: readonly TrafficAircraft[], at: number): void =>
    finishNow(stands.syncInSlices(schedule, flights, () => at));

  let now = NOON;
  /** Plays the scene second by second, until `until` seconds after noon. */
  function play(until: number, services: ScheduleRow[], blockers: readonly Footprint[] = []): void {
    for (; now < NOON + until; ) {
      now = Math.min(now + 1, NOON + until);
      traffic.known.now = now;
      stands.update(now, blockers);
      sync(boardAt(now, services, { airport: icao }), [], now);
      selection.update(now * 1000);
    }
  }
  return { ...stands, sync, onGate, selection, data, group, camera, traffic, play };
}
