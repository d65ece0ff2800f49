/*
 * Checks the speed that is reported to the boarding bridges for a live aircraft: the higher of the
 * drawn and the reported speed. Drawn at 0 and reported at 6 gives 6, and a missing report counts
 * as 0.
 */
import { Object3D } from 'three';
import { expect, test } from 'vitest';
import type { SceneLayers } from '../start/scene-context';
import { listAircraftForBridges } from './ground-footprints';

test.each([
  ['reported on its way, but still drawn at its stand', 0, 6, 6],
  ['reported parked, but still drawn on its way', 20, 0, 20],
  ['without a reported speed', 0, undefined, 0],
])('an aircraft %s', (_, drawnKmh, speed_kmh, expected) => {
  const flight = { object: new Object3D(), on_ground: true, speed_kmh, renderState: { ground: true, speed: drawnKmh } };
  const traffic = { parked: new Map(), flights: new Map([['1', flight]]) };
  expect(listAircraftForBridges({ traffic } as unknown as SceneLayers)[0]!.speed).toBe(expected);
});
