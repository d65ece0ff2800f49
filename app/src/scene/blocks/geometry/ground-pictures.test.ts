import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import type { AirportSceneData } from '../../contracts/scene-data';
import type { GroundPicture } from './ground-look';
import { drawSurroundingsTextureInSlices, drawWearTextureInSlices } from './ground-pictures';
import { finishNow } from './sliced-build';

const square = (x: number, z: number, half: number): PlanPoint[] => [
  [x - half, z - half],
  [x + half, z - half],
  [x + half, z + half],
  [x - half, z + half],
];

/** What the picture holds nearest to a place, from 0 to 255 in each channel. */
function at({ texture, grid: { left, top, step, columns } }: GroundPicture, x: number, z: number): number[] {
  const { data: pixels, width, height } = texture.image as { data: Uint8Array; width: number; height: number };
  const channels = pixels.length / (width * height);
  const texel = Math.round((z - top) / step) * columns + Math.round((x - left) / step);
  return [...pixels.subarray(texel * channels, (texel + 1) * channels)];
}

test('tyres wear the pavement along taxi lines and where aircraft touch down', () => {
  const runway = {
    id: 'R',
    kind: 'runway',
    points: [
      [-1500, 0],
      [1500, 0],
    ] as PlanPoint[],
  };
  const data = {
    features: [runway],
    taxiways: [
      {
        points: [
          [-500, 200],
          [500, 200],
        ] as PlanPoint[],
      },
    ],
  };
  const wear = finishNow(drawWearTextureInSlices(data as unknown as AirportSceneData, []))!;
  const onLine = at(wear, 0, 200)[0]!;
  expect(onLine).toBeGreaterThan(40);
  expect(at(wear, 0, 230)[0]).toBeLessThan(onLine / 8);
  expect(at(wear, -1000, 0)[0]).toBeGreaterThan(100);
  expect(at(wear, 0, 0)[0]).toBe(0);
});

test('the ground knows lit streets, floodlit aprons, the mown airfield and open water', () => {
  const data = {
    meta: { airport_boundary: { points: square(0, 0, 800) } },
    roads: [],
    aprons: [{ points: square(0, 0, 300) }],
  } as unknown as AirportSceneData;
  const lamps = Array.from({ length: 30 }, (_, i) => [1000, 8, -500 + 34 * i] as const);
  const picture = finishNow(
    drawSurroundingsTextureInSlices(data, {
      bounds: [-2500, 2500, -2500, 2500],
      water: [[[square(-1700, -1700, 700)]]],
      lamps,
    }),
  );
  const [streets, aprons, airfield, water] = [0, 1, 2, 3];
  expect(at(picture, 1000, 0)[streets]).toBeGreaterThan(80);
  expect(at(picture, 1150, 0)[streets]).toBe(0);
  expect(at(picture, 0, 0)[aprons]).toBe(255);
  expect(at(picture, 0, 700)[aprons]).toBe(0);
  expect([at(picture, 600, 600)[airfield], at(picture, 1000, 600)[airfield]]).toEqual([255, 0]);
  expect(at(picture, -1700, -1700)[water]).toBe(255);
  expect(at(picture, -1000, -1700)[water]).toBeGreaterThan(60); // the shore
  expect(at(picture, -1000, -1700)[water]).toBeLessThan(190);
});
