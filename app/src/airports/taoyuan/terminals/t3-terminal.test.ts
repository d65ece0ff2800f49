/*
 * Checks Terminal 3's roof heights, its cloud ceiling and the concourses' road façades without a
 * renderer. The tests build real scene objects and read back instance matrices, visibility and
 * shader text. What a renderer would otherwise trigger, such as updating matrices, switching
 * levels of detail and patching shaders, is therefore called by hand, and has to happen before the
 * results are read.
 */
import {
  Group,
  type InstancedMesh,
  type LOD,
  Matrix4,
  MeshStandardMaterial,
  type Object3D,
  PerspectiveCamera,
  ShaderLib,
  Vector3,
  type WebGLProgramParametersWithUniforms,
  type WebGLRenderer,
} from 'three';
import { expect, test } from 'vitest';
import { withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import { createBuildOperations } from '../build-operations';
import { applyCloudBounceShader, buildT3CloudCeiling } from './t3-cloud-ceiling';
import { buildT3ConcourseRoadFacade } from './t3-concourse-facades';
import { buildT3WaveRoofInSlices, t3RoofHeight } from './t3-terminal';
import { sceneToTerminal, terminalToScene } from './terminal-frames';

const buildT3WaveRoof = withoutPauses(buildT3WaveRoofInSlices);

const feature = (id: string) => ({ id, kind: 'concourse', center: [0, 0] as [number, number], height: 21.5 });

// The drops towards the sides add up: 6.4 m at x = 78 and 10 m at z = ±139.5 give 43.2 − 16.4 =
// 26.8 at the corner.
test.each([
  [0, 0, 43.2],
  [78, 0, 36.8],
  [0, -139.5, 33.2],
  [78, 139.5, 26.8],
])('the roof at (%d, %d) is %d m high', (x, z, height) => {
  expect(t3RoofHeight(x, z)).toBeCloseTo(height, 1);
});

test("hides the ceiling's discs when the hall is far away, but never its lamps", () => {
  const scene = new Group();
  buildT3WaveRoof(scene, feature('T3'));
  scene.updateMatrixWorld(true);
  const discs = scene.getObjectByName('T3 cloud reflector discs') as InstancedMesh;
  const lamps = scene.getObjectByName('T3 cloud ceiling halo lamps') as InstancedMesh;
  // The grid has 111 × 60 = 6660 places. Lamps are in columns 3, 9 … 105 and rows 3, 9 … 57, which
  // makes 18 × 10.
  expect([discs.count, lamps.count]).toEqual([6660, 180]);

  const switcher = discs.parent!.parent as LOD;
  const camera = new PerspectiveCamera();
  const isSeenFrom = (distance: number, object: Object3D) => {
    camera.position.set(-727, distance, 42);
    // The level of detail is chosen from world matrices, so the camera's must be current before
    // the update.
    camera.updateMatrixWorld();
    switcher.update(camera);
    let seen = true;
    // The switch hides a group above the discs and leaves their own flag set, so all ancestors
    // have to be checked.
    for (let at: Object3D | null = object; at; at = at.parent) seen &&= at.visible;
    return seen;
  };
  // The order matters because of the hysteresis. Discs vanish beyond 700 m but return only below
  // 700 × 0.9 = 630 m, so at 650 m they are still hidden after 750 m.
  expect([600, 750, 650, 600].map((distance) => isSeenFrom(distance, discs))).toEqual([true, false, false, true]);
  expect(isSeenFrom(5000, lamps)).toBe(true);
});

test('keeps the discs above the top floor, however low the roof is', () => {
  const hall = new Group();
  buildT3CloudCeiling(hall, () => 25, 'T3');
  const { count, instanceMatrix } = hall.getObjectByName('T3 cloud reflector discs') as InstancedMesh;
  // A matrix takes 16 numbers, column by column, and number 13 is the y of its translation.
  const heights = Array.from({ length: count }, (_, i) => instanceMatrix.array[16 * i + 13]);
  expect(Math.min(...heights)).toBeCloseTo(23.2 - 0.8); // those with a lamp
});

test('finds the places in the shaders of the standard material where the lamp light is added', () => {
  const material = new MeshStandardMaterial();
  applyCloudBounceShader(material, true, 75);
  const { vertexShader, fragmentShader } = ShaderLib.standard;
  // A new object keeps the patch from overwriting the shared texts in `ShaderLib`.
  const shader = { vertexShader, fragmentShader } as WebGLProgramParametersWithUniforms;
  material.onBeforeCompile(shader, undefined as unknown as WebGLRenderer);
  // `replace` returns the text unchanged if the searched include is missing, so a renamed include
  // would raise no error and the effect would just disappear.
  expect(shader.vertexShader).toContain('t3CloudXZ = instanceMatrix[3].xz');
  expect(shader.fragmentShader).toContain('totalEmissiveRadiance *=');
  // Materials with equal keys can share a compiled program, so the key has to contain both
  // parameters that alter the shader text.
  expect(material.customProgramCacheKey()).toBe('t3-cloud-bounce-true-75');
});

test.each([
  ['T3N', -180, 1],
  ['T3S', 180, -1],
])(
  'the facade of %s turns to the road, whichever way its wall was drawn, and leaves the links their place',
  (id, wallZ, towardsRoad) => {
    // The wall is deliberately uneven about the axis, 300 m to one side and 100 m to the other, so
    // that measuring from the wrong end would move the gap.
    const [west, east] = [terminalToScene('T3', -300, wallZ), terminalToScene('T3', 100, wallZ)];
    for (const [start, end] of [
      [west, east],
      [east, west],
    ]) {
      const { batchBox, finishBatches } = createBuildOperations(new MeshStandardMaterial());
      const group = new Group();
      buildT3ConcourseRoadFacade(group, start, end, feature(id), batchBox);
      const boxes = finishBatches();
      group.updateMatrixWorld(true);
      const [matrix, corner] = [new Matrix4(), new Vector3()];
      // `west` and `east` become the box corners nearest to the axis on either side, `near` and
      // `far` the extremes across the wall.
      const reach = { west: -Infinity, east: Infinity, near: Infinity, far: -Infinity };
      for (const mesh of boxes) {
        for (let i = 0; i < mesh.count; i++) {
          mesh.getMatrixAt(i, matrix);
          // The instance's matrix applies first, then the mesh's, so the world matrix has to be
          // multiplied from the left.
          matrix.premultiply(mesh.matrixWorld);
          for (const cornerX of [-0.5, 0.5]) {
            for (const cornerZ of [-0.5, 0.5]) {
              corner.set(cornerX, 0, cornerZ).applyMatrix4(matrix);
              const [x, z] = sceneToTerminal('T3', corner.x, corner.z);
              const out = (z - wallZ) * towardsRoad;
              reach.near = Math.min(reach.near, out);
              reach.far = Math.max(reach.far, out);
              if (x < 0) reach.west = Math.max(reach.west, x);
              else reach.east = Math.min(reach.east, x);
            }
          }
        }
      }
      expect(reach.near).toBeGreaterThan(-0.2); // the coping lies on the wall
      // The stair's treads reach furthest, to 1.66 + 1.13 / 2 = 2.225 m. A façade turned the wrong
      // way would fail the check above instead, as they would then lie behind the wall.
      expect(reach.far).toBeLessThan(2.26);
      // Zero digits allow a deviation of 0.5 m, which leaves room for the joints that stick out 6
      // cm into the gap.
      expect([reach.west, reach.east]).toEqual([expect.closeTo(-16, 0), expect.closeTo(16, 0)]);
    }
  },
);
