import { expect, test } from 'vitest';
import { aircraftFootprint } from '../../aircraft/placement/footprints';
import type { StandPlacer } from '../../aircraft/placement/stand-placement';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { TrafficAircraft } from '../fleet/traffic-aircraft';
import { type AllocationRun, createStandChoice } from './stand-choice';
import type { StandDeparture } from './stand-departures';

test('at Kaohsiung, a gate keeps its stand for its own departure, which waits while the stand is taken', () => {
  const stand = { kind: 'stand', route_types: ['international'], max_aircraft: 'A321' };
  const features = [
    { ...stand, id: 'STAND-22', ref: '22', center: [0, 0] },
    { ...stand, id: 'STAND-23', ref: '23', center: [100, 0] },
    { kind: 'gate', id: 'GATE-22', ref: '22', center: [0, 0], candidate_stands: ['22'] },
  ];
  const standLayout: StandPlacer = {
    clear: () => true,
    place: (model, { center }) => ({ ...aircraftFootprint(model, center, [0, -1]), yaw: Math.PI / 2, adjusted: false }),
  };
  const choice = createStandChoice({
    data: { meta: { icao: 'RCKH' }, features, bridges: [] } as unknown as AirportSceneData,
    standLayout,
    hasOccupancyRegistry: true,
    departureRouteStatus: () => 'passed',
    blocksOtherDeparture: () => false,
  });
  const departureFrom = (gate?: string) =>
    ({ key: `${gate}`, gate, model: 'A321', models: ['A321'], route_type: 'international' }) as StandDeparture;
  const reportedAt22 = { on_ground: true, object: { position: { x: 2, z: 0 } } } as unknown as TrafficAircraft;
  const standFor = (departure: StandDeparture, taken: Partial<AllocationRun> = {}) => {
    const run = { recentlyReported: [], assignedRefs: new Set<string>(), announcedRefs: new Set(['22']), ...taken };
    const request = choice.createStandRequest(departure, undefined)!;
    return choice.findStandFor(request, run, () => [], undefined, undefined)?.gate.ref;
  };
  expect([standFor(departureFrom('22')), standFor(departureFrom())]).toEqual(['22', '23']);
  expect(standFor(departureFrom('22'), { recentlyReported: [reportedAt22] })).toBeUndefined();
  expect(standFor(departureFrom('22'), { assignedRefs: new Set(['22']) })).toBeUndefined();
});
