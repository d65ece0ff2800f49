// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { buildNationalRail } from './layer';
import { bindNationalTrainLabels } from './train-labels';

const START = Date.parse('2026-12-30T23:00:00+08:00');

afterEach(() => {
  vi.useRealTimers();
});

test('when the last train of one station has left, the trains of other stations keep running', async () => {
  // Only `Date` is faked. `setImmediate` stays real, so `play` can wait on it.
  vi.useFakeTimers({ now: START, toFake: ['Date'] });
  const points = [0, 4000].map((x): [number, number] => [x, 0]);
  const station = (id: string, distance: number) => {
    const point: [number, number] = [distance, 0];
    return { id, name: id, system: 'TRA' as const, point, latitude: 24, longitude: 120, track: 0, distance };
  };
  const layer = buildNationalRail({
    airport: 'RCMQ',
    tracks: [{ system: 'TRA', level: 'surface', points }],
    stations: [station('busy', 1000), station('quiet', 3000)],
  });
  // The assumed arrival is 18 s earlier, 132 s after the start. Trains are shown from 180 s before
  // arrival until 150 s after departure, so this one is within its time window throughout the 210
  // s played.
  const due = START / 1000 + 150;
  const departures = [{ train: '123', destination: '臺中', scheduled: due, expected: due }];
  // `station` is the last query parameter, so the URL ends with the station's id. The quiet
  // station answers successfully but without rows.
  const fetcher = async (url: unknown) =>
    Response.json({
      status: 'available',
      fetched_at: Date.now() / 1000,
      departures: String(url).endsWith('busy') ? departures : [],
    });
  const createLabel = () => document.createElement('button');
  const binding = bindNationalTrainLabels('RCMQ', layer, createLabel, () => {}, { fetcher });
  const drawServices = vi.spyOn(layer, 'drawServices');
  async function play(seconds: number): Promise<void> {
    for (let second = 0; second < seconds; second++) {
      vi.setSystemTime(Date.now() + 1000);
      binding.tick(Date.now() - START);
      // Lets the pending responses be read before the next frame.
      await new Promise(setImmediate);
    }
  }
  await play(10);
  // Forgets the frames drawn before the first departures had arrived.
  drawServices.mockClear();
  await play(200);
  // Removing all trains draws a separate, empty map, so a single removal would add a 0 to this
  // set.
  expect(new Set(drawServices.mock.calls.map(([services]) => services.size))).toEqual(new Set([1]));
  binding.dispose();
});
