import { expect, test } from 'vitest';
import { transponderOf } from '../movement/reports';
import { MINUTE } from '../taipei';
import { flightsOnCalendarDate } from '../world';
import { createBoardRow, findBoardEntries } from './board';

const departuresOf = (icao: string) =>
  flightsOnCalendarDate('2026-03-20').filter(({ departure }) => departure?.airport === icao);

test.each(['RCTP', 'RCSS', 'RCKH'])(
  'about a quarter of the departures from the gates of %s are not received until they reach the runway',
  (icao) => {
    const fromGates = departuresOf(icao).filter(({ departure }) => departure!.stand.gate);
    const unheard = fromGates.filter((flight) => transponderOf(flight).transmitsFrom > flight.start);
    expect(unheard.length / fromGates.length).toBeGreaterThan(0.12);
    expect(unheard.length / fromGates.length).toBeLessThan(0.38);
    for (const flight of unheard) expect(transponderOf(flight).transmitsFrom).toBeLessThan(flight.takeOff);
  },
);

test('at Taoyuan, the board names a lounge for a departure from a remote stand, and the aircraft is received in time for the bus', () => {
  const remote = departuresOf('RCTP').filter(({ departure }) => /^[67]/.test(departure!.stand.ref));
  const lounges = new Set<string>();
  for (const flight of remote) {
    const { gate, lounge, terminal } = createBoardRow(
      findBoardEntries('RCTP', flight.service, flight)[0],
      flight.start - 20 * MINUTE,
    );
    if (!lounge!.endsWith('R')) continue; // Terminal 1 has no lounge north of the terminals
    expect(gate).toBe(lounge);
    expect(terminal).toBe(gate === 'B1R' ? 'T1' : 'T2');
    lounges.add(gate!);
  }
  expect([...lounges].sort()).toEqual(['B1R', 'C5R', 'D14R', 'D5R']);
  const early = remote.filter((flight) => transponderOf(flight).transmitsFrom <= flight.start - 30 * MINUTE);
  expect(early.length).toBeGreaterThan(remote.length / 2); // the others have not arrived yet
});
