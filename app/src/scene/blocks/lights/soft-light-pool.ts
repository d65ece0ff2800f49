import { DynamicDrawUsage, InterleavedBuffer, InterleavedBufferAttribute, type Object3D, Vector3 } from 'three';
import { canMergeSoftLights, createSoftLights } from './soft-lights';

const MAX_LIGHTS = 2048;
/**
 * Maximum number of lights of an object that uses the pool. Objects with more lights are usually static, and keep a
 * draw call of their own.
 */
const MAX_SET_SIZE = 8;
/** Attributes with three numbers each. They are interleaved, so that the graphics card gets them in one upload. */
const ATTRIBUTES = ['position', 'lightColor', 'lightDirection', 'lightLook'];
const STRIDE = ATTRIBUTES.length * 3;

/**
 * Draws the few lamps of all aircraft and vehicles with one draw call. Blending is additive, so their order does not
 * matter.
 */
export function createSoftLightPool() {
  const points = createSoftLights([]);
  points.name = 'Pooled soft lights';
  points.frustumCulled = points.matrixAutoUpdate = false;
  points.material.defines['POOLED'] = '';
  const values = new Float32Array(MAX_LIGHTS * STRIDE);
  const buffer = new InterleavedBuffer(values, STRIDE).setUsage(DynamicDrawUsage);
  ATTRIBUTES.forEach((name, index) => {
    points.geometry.setAttribute(name, new InterleavedBufferAttribute(buffer, 3, index * 3));
  });
  const updateRange = { start: 0, count: 0 };
  const vector = new Vector3();
  let count = 0;

  /** Writes an attribute of the light that is being added. `attribute` is its index in `ATTRIBUTES`. */
  function write({ x, y, z }: Vector3, attribute: number): void {
    const at = count * STRIDE + attribute * 3;
    values[at] = x;
    values[at + 1] = y;
    values[at + 2] = z;
  }

  return {
    points,
    begin(): void {
      count = 0;
    },
    /** Adds lights to this frame. Returns false if the pool cannot draw them, and they must be drawn on their own. */
    tryAdd(lights: Object3D): boolean {
      if (!canMergeSoftLights(lights)) return false;
      const { geometry, material, matrixWorld } = lights;
      const { position, lightColor, lightDirection } = geometry.attributes;
      const drawsAll = geometry.drawRange.start === 0 && geometry.drawRange.count >= position.count;
      if (!drawsAll || position.count > MAX_SET_SIZE || count + position.count > MAX_LIGHTS) return false;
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
      updateRange.count = count * STRIDE;
      buffer.updateRanges[0] = updateRange;
      buffer.needsUpdate = true;
    },
  };
}
