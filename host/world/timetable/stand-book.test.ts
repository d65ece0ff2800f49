/*
 * Checks, with no other aircraft parked, that the choice of a stand weighs the arriving flight and
 * the one after it.
 */
import { expect, test } from 'vitest';
import { airfieldOf } from '../movement/airfield';
import { HOUR, midnightOf } from '../taipei';
import { aircraftSpecsOf } from './fleet';
import { createStandReservations } from './stand-book';
import type { Service } from './timetable';

test('an aircraft that arrives from an island and departs for abroad gets a stand for both kinds of flights', () => {
  const noon = midnightOf('2026-12-23') + 12 * HOUR;
  // The stand search ignores these times: the stay comes from its own arguments.
  const trip = { airline: 'B7', callsign: 'UIA', partners: [], departs: noon, arrives: noon };
  const home: Service = { ...trip, code: 'B78602', from: 'MZG', to: 'TSA', kind: 'domestic' };
  const abroad: Service = { ...trip, code: 'B7511', from: 'TSA', to: 'XMN', kind: 'international' };

  const book = createStandReservations(airfieldOf('RCSS'));
  // Each kind that a stand does not accept costs 20, against at most 6 for no gate and a bus, so a
  // stand for both kinds ranks first.
  const [stand] = book.findFreeStands(aircraftSpecsOf('AT76'), home, noon, noon + HOUR, 1, abroad);
  expect(stand.serviceKinds).toEqual(expect.arrayContaining(['domestic', 'international']));
});
