/*
 * Sends rays along the space that the trains need near both ends of each route and expects no
 * building in the way. A failure lists where the walls were hit.
 */
import { Raycaster, Vector3 } from 'three';
import { expect, test } from 'vitest';
import { readGeneratedFile } from '../../../../data/lib/made-files';
import { buildTaoyuan } from '../../airports/taoyuan/build-taoyuan';
import { TAP_LAYER } from '../../scene/blocks/geometry/mesh-batch';
import { createTrackPath } from '../kit/track-path';
import { GUIDEWAY_OFFSET_M, pointBesidePath } from './guideway';
import { apmRoutes } from './routes';

const STEP_M = 20;

test("trains pass through the openings in the terminals' walls at all four ends", () => {
  const { root, groups } = buildTaoyuan(JSON.parse(readGeneratedFile('build/packages/RCTP/airport.json').toString()));
  root.updateMatrixWorld();
  const ray = new Raycaster();
  // A raycaster tests only layer 0 by default, so objects on the tap layer would be missed.
  ray.layers.enable(TAP_LAYER);
  const walls = new Set<string>();
  for (const path of apmRoutes.map(createTrackPath)) {
    // Five steps of 20 m cover the stretch from 2 to 102 m from each end.
    const starts = [2, 22, 42, 62, 82].flatMap((fromEnd) => [fromEnd, path.length - fromEnd - STEP_M]);
    for (const start of starts) {
      // Two opposite corners of the train's cross-section: 1.4 m is half the car's width of 2.8 m.
      for (const [right, up] of [
        [-1.4, 1],
        [1.4, 3.7],
      ]) {
        const [from, to] = [start, start + STEP_M].map(
          (at) => new Vector3(...pointBesidePath(path, at, GUIDEWAY_OFFSET_M + right, up)),
        );
        ray.set(from, to.sub(from).normalize());
        ray.far = STEP_M;
        for (const { distance } of ray.intersectObject(groups.buildings))
          walls.add(`${path.id} at ${Math.round(start + distance)} of ${Math.round(path.length)} m, ${up} m up`);
      }
    }
  }
  expect([...walls]).toEqual([]);
});
