/*
 * Checks the two ground textures by drawing small made-up airports and reading single texels back.
 * Each test runs the sliced drawing to its end and then compares points well inside, on the border
 * of and far from a shape. Distances are chosen against the blur widths, so moving a shape or
 * widening a blur can break an expectation.
 */
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../core/plan';
import type { AirportSceneData } from '../../contracts/scene-data';

import type { GroundTexture } from './ground-look';
import { drawSurroundingsTextureInSlices, drawWearTextureInSlices } from './ground-pictures';
import { finishNow } from './sliced-build';

const square = (x: number, z: number, half: number): PlanPoint[] => [
  [x - half, z - half],
  [x + half, z - half],
  [x + half, z + half],
  [x - half, z + half],
];

/** Returns the channels of the texel nearest to a point, 0 to 255. */
function getTexel({ texture, grid: { left, top, step, columns } }: GroundTexture, x: number, z: number): number[] {
  // The channel count follows from the data length, so the helper reads both the wear texture and
  // the four-layer surroundings.
  const { data: pixels, width, height } = texture.image as { data: Uint8Array; width: number; height: number };
  const channels = pixels.length / (width * height);
  // Grid points are texel centres, hence rounding. The point must lie inside the grid, as an x
  // beyond the right edge would land in another row.
  const texel = Math.round((z - top) / step) * columns + Math.round((x - left) / step);
  return [...pixels.subarray(texel * channels, (texel + 1) * channels)];
}

test('draws tyre marks along taxi lines and where aircraft touch down', () => {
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
  const onLine = getTexel(wear, 0, 200)[0]!;
  expect(onLine).toBeGreaterThan(40);
  expect(getTexel(wear, 0, 230)[0]).toBeLessThan(onLine / 8);
  // This is 500 m from the runway's end, so the share is (500 - 220) / 760 = 0.37, close to the
  // peak of the rubber curve.
  expect(getTexel(wear, -1000, 0)[0]).toBeGreaterThan(100);
  // The middle is 1500 m from both ends, past the 980 m limit, and 200 m from the taxi line.
  expect(getTexel(wear, 0, 0)[0]).toBe(0);
});

test('draws lit streets, floodlit aprons, the mown airfield and open water', () => {
  const data = {
    meta: { airport_boundary: { points: square(0, 0, 800) } },
    roads: [],
    aprons: [{ points: square(0, 0, 300) }],
  } as unknown as AirportSceneData;
  // The row runs from z = -500 to 486 and is the sole source of street light here, since there are
  // no roads or yards.
  const lamps = Array.from({ length: 30 }, (_, i) => [1000, 8, -500 + 34 * i] as const);
  const texture = finishNow(
    drawSurroundingsTextureInSlices(data, {
      bounds: [-2500, 2500, -2500, 2500],
      water: [[[square(-1700, -1700, 700)]]],
      lamps,
    }),
  );
  const [streets, aprons, airfield, water] = [0, 1, 2, 3];
  expect(getTexel(texture, 1000, 0)[streets]).toBeGreaterThan(80);
  expect(getTexel(texture, 1150, 0)[streets]).toBe(0);
  expect(getTexel(texture, 0, 0)[aprons]).toBe(255);
  expect(getTexel(texture, 0, 700)[aprons]).toBe(0);
  expect([getTexel(texture, 600, 600)[airfield], getTexel(texture, 1000, 600)[airfield]]).toEqual([255, 0]);
  expect(getTexel(texture, -1700, -1700)[water]).toBe(255);
  // x = -1000 is exactly the edge of the water square, where the blur leaves a value between land
  // and open water.
  expect(getTexel(texture, -1000, -1700)[water]).toBeGreaterThan(60); // the shore
  expect(getTexel(texture, -1000, -1700)[water]).toBeLessThan(190);
});
