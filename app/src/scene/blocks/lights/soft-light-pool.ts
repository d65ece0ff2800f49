import { BufferAttribute, DynamicDrawUsage, type Object3D, Vector3 } from 'three';
import { createSoftLights, isPlainSoftLights } from './soft-lights';

const MOST_LIGHTS = 2048;
/** A larger set is worth its own draw, and stands still as a rule. */
const LARGEST_SET = 8;

/** One draw for the few lamps of each aircraft and vehicle. Light adds up, so their order does not matter. */
export function createSoftLightPool() {
  const points = createSoftLights([]);
  points.name = 'Pooled soft lights';
  points.frustumCulled = points.matrixAutoUpdate = false;
  points.material.defines['POOLED'] = '';
  const [places, colours, directions, looks] = ['position', 'lightColor', 'lightDirection', 'lightLook'].map((name) => {
    const attribute = new BufferAttribute(new Float32Array(MOST_LIGHTS * 3), 3).setUsage(DynamicDrawUsage);
    points.geometry.setAttribute(name, attribute);
    return attribute;
  });
  const attributes = [places, colours, directions, looks];
  const written = attributes.map(() => ({ start: 0, count: 0 }));
  const vector = new Vector3();
  let count = 0;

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
      if (!isWhole || position.count > LARGEST_SET || count + position.count > MOST_LIGHTS) return false;
      const { size, minPixels, maxPixels, brightness } = material.uniforms;
      const diameter = Math.max(size.value, minPixels.value / 3) * matrixWorld.getMaxScaleOnAxis();
      for (let light = 0; light < position.count; light++, count++) {
        vector
          .fromBufferAttribute(position, light)
          .applyMatrix4(matrixWorld)
          .toArray(places.array, count * 3);
        vector.fromBufferAttribute(lightColor, light).toArray(colours.array, count * 3);
        vector
          .fromBufferAttribute(lightDirection, light)
          .transformDirection(matrixWorld)
          .toArray(directions.array, count * 3);
        looks.setXYZ(count, diameter, maxPixels.value, brightness.value);
      }
      return true;
    },
    end(): void {
      points.visible = count > 0;
      points.geometry.setDrawRange(0, count);
      for (let at = 0; at < attributes.length; at++) {
        written[at].count = count * 3;
        attributes[at].updateRanges[0] = written[at];
        attributes[at].needsUpdate = true;
      }
    },
  };
}
