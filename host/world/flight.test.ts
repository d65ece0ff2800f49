import { expect, test } from 'vitest';
import { airTimeOf } from './flight';
import { airfieldOf } from './movement/airfield';
import { DAY, midnightOf } from './taipei';
import type { Leg } from './timetable/aircraft-links';
import { aircraftSpecsOf } from './timetable/fleet';

// Otherwise the flights of a day would depend on which days were planned before.
test('the flight time from a smaller airport depends on the direction in which its runway is used', () => {
  const [[landingEnd]] = airfieldOf('RCSS').runways;
  const createLeg = (departs: number) =>
    ({
      service: { from: 'KNH', to: 'TSA', departs },
      aircraft: { type: 'AT76' },
      specs: aircraftSpecsOf('AT76'),
    }) as Leg;
  const firstDeparture = midnightOf('2026-09-01');
  const airTimes = new Set<number>();
  for (let day = 0; day < 30; day++) airTimes.add(airTimeOf(createLeg(firstDeparture + day * DAY), landingEnd));
  expect(airTimes.size).toBe(2);
});
