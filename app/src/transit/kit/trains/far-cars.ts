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
 * Surfaces of a car. `bodyStripeWindow` holds how much of the train's body colour, stripe colour and window light is
 * added to `color`.
 */
const SURFACES = {
  body: { color: 0x000000, bodyStripeWindow: [1, 0, 0] },
  stripe: { color: 0x000000, bodyStripeWindow: [0, 1, 0] },
  window: { color: 0x183442, bodyStripeWindow: [0, 0, 1] },
  roof: { color: 0xd8dce0, bodyStripeWindow: [0, 0, 0] },
  under: { color: 0x20282e, bodyStripeWindow: [0, 0, 0] },
};
const WINDOW_COUNT = 6;
const LIT_WINDOW = 'vec3(1.0, 0.8, 0.55)';

/** Draws distant rail cars of any line and size in one draw call. Use `unlit` in the underground view. */
export function createFarCars({ capacity = 512, unlit = false } = {}) {
  const bodies = new Float32Array(capacity * 3);
  const stripes = new Float32Array(capacity * 4);
  const bodyColor = new InstancedBufferAttribute(bodies, 3).setUsage(DynamicDrawUsage);
  const stripeColorAndLight = new InstancedBufferAttribute(stripes, 4).setUsage(DynamicDrawUsage);
  const geometry = buildUnitCar().setAttribute('bodyColor', bodyColor);
  geometry.setAttribute('stripeColorAndLight', stripeColorAndLight);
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

  function uploadColors(look: TrainModel['look'], lit: boolean): void {
    Object.assign(lastPainted[count], { look, lit });
    colorOf(look.body).toArray(bodies, count * 3);
    colorOf(look.stripe).toArray(stripes, count * 4);
    stripes[count * 4 + 3] = lit ? 1 : 0;
    bodyColor.needsUpdate = stripeColorAndLight.needsUpdate = true;
  }

  return {
    mesh,
    /** Adds a car to this frame. `matrix` has +x along the car and y up from the rail, and is overwritten. */
    add(matrix: Matrix4, { spec, look }: Pick<TrainModel, 'spec' | 'look'>, car: number, lit: boolean): void {
      if (count === capacity) return;
      const { elements } = matrix.scale(size.set(spec.cars[car], look.height, look.width));
      // A loop, because the copying methods of three.js allocate memory for each number.
      for (let i = 0; i < 16; i++) matrices[count * 16 + i] = elements[i];
      if (lastPainted[count].look !== look || lastPainted[count].lit !== lit) uploadColors(look, lit);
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
    const onSide = (along: number, y: number) => [side * along, y, side * 0.52] as const;
    for (let i = 0; i < WINDOW_COUNT; i++) {
      const middle = ((i + 0.5) / WINDOW_COUNT - 0.5) * 0.92;
      shapes.mappedQuad(onSide, middle - 0.052, middle + 0.052, 0.54, 0.81, window);
    }
  }
  return mergeGeometries(
    shapes.finish().map(({ name, geometry }) => {
      const { color, bodyStripeWindow } = SURFACES[name as keyof typeof SURFACES];
      const repeatPerVertex = (value: number[]) =>
        new Float32BufferAttribute(new Array(geometry.attributes['position'].count).fill(value).flat(), 3);
      return geometry
        .setAttribute('color', repeatPerVertex(new Color(color).toArray()))
        .setAttribute('bodyStripeWindow', repeatPerVertex(bodyStripeWindow))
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
        attribute vec3 bodyStripeWindow;
        attribute vec3 bodyColor;
        attribute vec4 stripeColorAndLight;
        varying float vWindowLight;`,
      )
      .replace(
        '#include <color_vertex>',
        /* glsl */ `#include <color_vertex>
        float bodyShare = bodyStripeWindow.x;
        float stripeShare = bodyStripeWindow.y;
        float windowShare = bodyStripeWindow.z;
        vec3 paintedColor = vColor.rgb + bodyShare * bodyColor + stripeShare * stripeColorAndLight.rgb;
        vWindowLight = windowShare * stripeColorAndLight.a;
        vColor.rgb = mix(paintedColor, ${LIT_WINDOW}, vWindowLight);`,
      );
    shader.fragmentShader = shader.fragmentShader
      .replace('#include <common>', '#include <common>\nvarying float vWindowLight;')
      .replace('#include <emissivemap_fragment>', `totalEmissiveRadiance += 1.35 * vWindowLight * ${LIT_WINDOW};`);
  });
  return material;
}
