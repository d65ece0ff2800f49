import { DynamicDrawUsage, InterleavedBuffer, InterleavedBufferAttribute, type Object3D, Vector3 } from 'three';
import { createSoftLights, isPlainSoftLights } from './soft-lights';

const MAX_LIGHTS = 2048;
/** A larger set is worth its own draw, and stands still as a rule. */
const LARGEST_SET = 8;
/** Three numbers of each for every lamp, one after the other: so they reach the graphics card in one piece. */
const ATTRIBUTES = ['position', 'lightColor', 'lightDirection', 'lightLook'];
const STRIDE = ATTRIBUTES.length * 3;

/** One draw for the few lamps of each aircraft and vehicle. Light adds up, so their order does not matter. */
export function createSoftLightPool() {
  const points = createSoftLights([]);
  points.name = 'Pooled soft lights';
  points.frustumCulled = points.matrixAutoUpdate = false;
  points.material.defines['POOLED'] = '';
  const numbers = new Float32Array(MAX_LIGHTS * STRIDE);
  const lamps = new InterleavedBuffer(numbers, STRIDE).setUsage(DynamicDrawUsage);
  ATTRIBUTES.forEach((name, index) => {
    points.geometry.setAttribute(name, new InterleavedBufferAttribute(lamps, 3, index * 3));
  });
  const written = { start: 0, count: 0 };
  const vector = new Vector3();
  let count = 0;

  function write({ x, y, z }: Vector3, attribute: number): void {
    const at = count * STRIDE + attribute * 3;
    numbers[at] = x;
    numbers[at + 1] = y;
    numbers[at + 2] = z;
  }

  return {
    points,
    begin(): void {
      count = 0;
    },
    /** True when the pool draws these lights in this frame. */
    take(lights: Object3D): boolean {
      if (!isPlainSoftLights(lights)) return false;
      const { geometry, material, matrixWorld } = lights;
      const { position, lightColor, lightDirection } = geometry.attributes;
      const isWhole = geometry.drawRange.start === 0 && geometry.drawRange.count >= position.count;
      if (!isWhole || position.count > LARGEST_SET || count + position.count > MAX_LIGHTS) return false;
      const { size, minPixels, maxPixels, brightness } = material.uniforms;
      const diameter = Math.max(size.value, minPixels.value / 3) * matrixWorld.getMaxScaleOnAxis();
      for (let from = 0; from < position.array.length; from += 3, count++) {
        write(vector.fromArray(position.array, from).applyMatrix4(matrixWorld), 0);
        write(vector.fromArray(lightColor.array, from), 1);
        write(vector.fromArray(lightDirection.array, from).transformDirection(matrixWorld), 2);
        write(vector.set(diameter, maxPixels.value, brightness.value), 3);
      }
      return true;
    },
    end(): void {
      points.visible = count > 0;
      points.geometry.setDrawRange(0, count);
      written.count = count * STRIDE;
      lamps.updateRanges[0] = written;
      lamps.needsUpdate = true;
    },
  };
}
