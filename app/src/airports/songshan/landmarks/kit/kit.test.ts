/*
 * Tests the kit through its public functions: the choice of a site's frame, the visibility of
 * shapes, and the lighting of windows. Shapes are drawn into a real group and probed with rays or
 * by their child objects, while shader uniforms are collected by calling the material's compile
 * hook by hand, so no renderer is needed.
 */
import {
  Group,
  LOD,
  type Mesh,
  type MeshStandardMaterial,
  Raycaster,
  ShaderLib,
  Vector3,
  type WebGLProgramParametersWithUniforms,
} from 'three';
import { expect, test } from 'vitest';
import {
  addHipRoof,
  addWindowBand,
  createTaipeiLandmarkKit,
  fitFootprintFrame,
  type LandmarkShapeBuilder,
  rectRing,
  type Surface,
} from '.';

/**
 * Tests that change the lighting pass in their own kit, so that the materials drawn here are the
 * ones that kit controls.
 */
function built(draw: (builder: LandmarkShapeBuilder) => void, kit = createTaipeiLandmarkKit()): Group {
  const group = new Group();
  const builder = kit.start(group);
  draw(builder);
  builder.flush(100);
  return group;
}

test.each([[1], [-1]])('turns the frame of a square site to the side that the site faces (%i)', (z) => {
  const { angle, center, width } = fitFootprintFrame(rectRing(10, 10, 30, 40), [0, z]);
  // All candidate rectangles of a square have the same area, so only the penalty for facing the
  // wrong way decides. The cosine of the angle is then 1 for a front towards +z and −1 for −z.
  expect([Math.cos(angle), ...center, width].map(Math.round)).toEqual([z, 30, 40, 10]);
});

test('makes roofs and windows visible from outside, and hides only details by distance', () => {
  const house = built((b) => {
    addWindowBand(b, rectRing(10, 10), 0, 3, { frame: null });
    addHipRoof(b, 'tile', 12, 12, 4, 3);
  });
  const first = (from: number[], way: number[]) =>
    new Raycaster(new Vector3(...from), new Vector3(...way)).intersectObject(house)[0];
  // The wall is at z = 5 and the glazing 0.11 m before it. Rays respect the side a material shows,
  // so a hit also proves that the pane faces outwards.
  expect(first([0.1, 1, 20], [0, 0, -1]).point.z).toBeCloseTo(5.11);
  expect(first([10 / 6, 1, 20], [0, 0, -1])).toBeUndefined(); // between the second and the third of three panes
  expect(first([0.1, 20, 2], [0, -1, 0]).point.y).toBeGreaterThan(5);
  // Starts inside the house and looks up, so it must hit the underside of the roof near the eaves
  // at 4 m.
  expect(first([0.1, 1, 2], [0, 1, 0]).point.y).toBeLessThan(4.1);
  // The roof is a plain child and stays visible; the windows are details and sit in an LOD.
  expect(house.children.map((child) => child instanceof LOD)).toEqual([false, true]);
  expect(built((b) => b.block('stone', 1, 1, 1, 0, 0, 0)).children).toHaveLength(1);
});

test("lights windows by a number or by the city's lighting state, but never stone or the atrium", () => {
  const kit = createTaipeiLandmarkKit();
  const uniformsOf = (surface: Surface) => {
    const { material } = built((b) => b.block(surface, 1, 1, 1, 0, 0, 0), kit).children[0] as Mesh<
      never,
      MeshStandardMaterial
    >;
    // Starts without uniforms, so whatever is found afterwards was added by the material's hook.
    const shader = { ...ShaderLib.standard, uniforms: {} } as WebGLProgramParametersWithUniforms;
    material.onBeforeCompile(shader, undefined as never);
    return shader.uniforms;
  };
  expect([uniformsOf('stone'), uniformsOf('atriumGlass')]).toEqual([{}, {}]);
  // Taken once and read again after each change, which works only if the kit updates these same
  // uniform objects.
  const { cityDarkness, cityOccupancy } = uniformsOf('hotelGlass');
  const after = (state: Parameters<typeof kit.lighting>[0]) => {
    kit.lighting(state);
    return [cityDarkness.value, cityOccupancy.value.w];
  };
  expect(after(0.5)).toEqual([0.5, 0.045]);
  // Daylight is the complement of darkness: 1 − 0.25 = 0.75.
  expect(after({ daylight: 0.25 })[0]).toBe(0.75);
  expect(after({ darkness: 1, windows: [0, 0, 0, 0] })).toEqual([1, 0]);
  // An empty state resets both values instead of keeping the previous ones.
  expect(after({})).toEqual([0, 0]);
});
