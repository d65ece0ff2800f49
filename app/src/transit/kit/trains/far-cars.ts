import {
  type BufferGeometry,
  Color,
  DynamicDrawUsage,
  Float32BufferAttribute,
  Group,
  InstancedBufferAttribute,
  InstancedMesh,
  type Material,
  type Matrix4,
  MeshBasicMaterial,
  MeshStandardMaterial,
  Vector3,
} from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import { createMergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { addShaderPatch } from '../../../scene/blocks/geometry/shader-patch';
import { buildCarShell } from './car-shell';
import type { TrainModel } from './train-model';

/**
 * Surfaces of a car. `paintShares` holds how much of the train's body colour, stripe colour and window light is added
 * to `color`, in this order.
 */
const SURFACES = {
  body: { color: 0x000000, paintShares: [1, 0, 0] },
  stripe: { color: 0x000000, paintShares: [0, 1, 0] },
  window: { color: 0x183442, paintShares: [0, 0, 1] },
  roof: { color: 0xd8dce0, paintShares: [0, 0, 0] },
  under: { color: 0x20282e, paintShares: [0, 0, 0] },
};
/** Windows on a car's side. Sizes and positions are shares of the car's length, height and width. */
const WINDOWS = { count: 6, width: 0.104, minY: 0.54, maxY: 0.81, z: 0.52, sideLength: 0.92 };
const LIT_WINDOW = 'vec3(1.0, 0.8, 0.55)';

/** Draws distant rail cars of any line and size in one draw call. Use `unlit` in the underground view. */
export function createFarCars({ capacity = 512, unlit = false } = {}) {
  const bodyColors = new Float32Array(capacity * 3);
  const stripeColors = new Float32Array(capacity * 4);
  const bodyColor = new InstancedBufferAttribute(bodyColors, 3).setUsage(DynamicDrawUsage);
  const stripeColorAndWindowLight = new InstancedBufferAttribute(stripeColors, 4).setUsage(DynamicDrawUsage);
  const geometry = buildUnitCar().setAttribute('bodyColor', bodyColor);
  geometry.setAttribute('stripeColorAndWindowLight', stripeColorAndWindowLight);
  const material = createFarCarMaterial(unlit);
  const mesh = new InstancedMesh(geometry, material, capacity);
  mesh.name = 'Far rail cars';
  mesh.instanceMatrix.setUsage(DynamicDrawUsage);
  mesh.frustumCulled = mesh.visible = false;
  const matrices = mesh.instanceMatrix.array;
  const size = new Vector3();
  const colors = new Map<number, Color>();
  /**
   * The look and the lighting with which each instance was last painted. Its colours are uploaded again only when these
   * have changed.
   */
  const lastPainted: { look?: TrainModel['look']; lit?: boolean }[] = Array.from({ length: capacity }, () => ({}));
  let count = 0;

  function colorOf(hex: number): Color {
    const cached = colors.get(hex);
    if (cached) return cached;
    const color = new Color(hex);
    colors.set(hex, color);
    return color;
  }

  function uploadColors(instanceIndex: number, look: TrainModel['look'], lit: boolean): void {
    Object.assign(lastPainted[instanceIndex], { look, lit });
    colorOf(look.body).toArray(bodyColors, instanceIndex * 3);
    colorOf(look.stripe).toArray(stripeColors, instanceIndex * 4);
    stripeColors[instanceIndex * 4 + 3] = lit ? 1 : 0;
    bodyColor.needsUpdate = stripeColorAndWindowLight.needsUpdate = true;
  }

  return {
    mesh,
    /** Adds a car to this frame. `matrix` has +x along the car and y up from the rail, and is overwritten. */
    add(matrix: Matrix4, { spec, look }: Pick<TrainModel, 'spec' | 'look'>, car: number, lit: boolean): void {
      if (count === capacity) return;
      const { elements } = matrix.scale(size.set(spec.cars[car], look.height, look.width));
      // Copied in a loop, because V8 allocates memory for each number that `Matrix4.toArray` copies.
      for (let i = 0; i < 16; i++) matrices[count * 16 + i] = elements[i];
      if (lastPainted[count].look !== look || lastPainted[count].lit !== lit) uploadColors(count, look, lit);
      count++;
    },
    /** Uploads the cars of this frame, and begins the next frame. */
    commit(): void {
      mesh.count = count;
      mesh.visible = count > 0;
      mesh.instanceMatrix.clearUpdateRanges();
      mesh.instanceMatrix.addUpdateRange(0, count * 16);
      mesh.instanceMatrix.needsUpdate = true;
      count = 0;
    },
    dispose(): void {
      mesh.removeFromParent().dispose();
      geometry.dispose();
      material.dispose();
    },
  };
}

/** Builds a car one metre long, high and wide. Each instance scales it to its own size. */
function buildUnitCar(): BufferGeometry {
  const shapes = createMergedShapes(new Group());
  const [body, stripe, window, roof, under] = Object.keys(SURFACES).map((name) => new MeshBasicMaterial({ name }));
  const section = { width: 0.5, shoulder: 0.885, roof: 1 };
  const ends = [-0.49, 0.49].map((x) => ({ x, ...section }));
  const shell = buildCarShell(ends, { bottom: 0.22, segments: 4 });
  shapes.add(shell.body, body);
  shapes.add(shell.roof, roof);
  shapes.box(0.92, 0.18, 0.76, 0, 0.13, 0, under);
  shapes.box(0.99, 0.11, 1.04, 0, 0.36, 0, stripe);
  shapes.box(0.985, 0.045, 1.04, 0, 0.865, 0, stripe);
  shapes.box(0.99, 0.3, 0.8, 0, 0.68, 0, window);
  for (const side of [-1, 1]) {
    shapes.box(0.12, 0.06, 0.56, side * 0.13, 1.02, 0, body);
    const pointOnSide = (x: number, y: number) => [side * x, y, side * WINDOWS.z] as const;
    for (let i = 0; i < WINDOWS.count; i++) {
      const middleX = ((i + 0.5) / WINDOWS.count - 0.5) * WINDOWS.sideLength;
      const minX = middleX - WINDOWS.width / 2;
      shapes.mappedQuad(pointOnSide, minX, middleX + WINDOWS.width / 2, WINDOWS.minY, WINDOWS.maxY, window);
    }
  }
  return mergeGeometries(
    shapes.finish().map(({ name, geometry }) => {
      const { color, paintShares } = SURFACES[name as keyof typeof SURFACES];
      const repeatPerVertex = (value: number[]) =>
        new Float32BufferAttribute(new Array(geometry.attributes['position'].count).fill(value).flat(), 3);
      return geometry
        .setAttribute('color', repeatPerVertex(new Color(color).toArray()))
        .setAttribute('paintShares', repeatPerVertex(paintShares))
        .deleteAttribute('uv');
    }),
  );
}

function createFarCarMaterial(unlit: boolean): Material {
  const material = unlit
    ? new MeshBasicMaterial({ vertexColors: true })
    : new MeshStandardMaterial({ vertexColors: true, roughness: 0.5, metalness: 0.3 });
  addShaderPatch(material, 'far-rail-car', (shader) => {
    shader.vertexShader = shader.vertexShader
      .replace(
        '#include <common>',
        /* glsl */ `#include <common>
        attribute vec3 paintShares;
        attribute vec3 bodyColor;
        attribute vec4 stripeColorAndWindowLight;
        varying float vWindowLight;`,
      )
      .replace(
        '#include <color_vertex>',
        /* glsl */ `#include <color_vertex>
        float bodyShare = paintShares.x;
        float stripeShare = paintShares.y;
        float windowShare = paintShares.z;
        vec3 paintedColor = vColor.rgb + bodyShare * bodyColor + stripeShare * stripeColorAndWindowLight.rgb;
        vWindowLight = windowShare * stripeColorAndWindowLight.a;
        vColor.rgb = mix(paintedColor, ${LIT_WINDOW}, vWindowLight);`,
      );
    shader.fragmentShader = shader.fragmentShader
      .replace('#include <common>', '#include <common>\nvarying float vWindowLight;')
      .replace('#include <emissivemap_fragment>', `totalEmissiveRadiance += 1.35 * vWindowLight * ${LIT_WINDOW};`);
  });
  return material;
}
