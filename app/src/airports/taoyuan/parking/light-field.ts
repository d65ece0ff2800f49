import { DataTexture, LinearFilter, type Material, Vector4 } from 'three';
import { smoothstep } from '../../../core/plan';
import { addShaderPatchWithScenePosition } from '../../../scene/blocks/geometry/shader-patch';
import type { ParkingLamp } from './lamps';

/**
 * The light of many lamps as a texture of the ground. Its red channel has the lamps at ground level, its green channel
 * those on raised roads.
 */
export type ParkingLightField = {
  texture: DataTexture;
  /** Minimum x and z, width and depth of the ground that the texture covers, scene metres. */
  bounds: [x: number, z: number, width: number, depth: number];
  bytes: number;
};

const COLUMNS = 384;
const ROWS = 144;
const MARGIN_M = 2;
const HIGHEST_GROUND_LAMP_M = 1.3;

/**
 * Draws the light that all lamps cast on the ground into one texture. A texture lookup is much cheaper than a light
 * source for each lamp.
 */
export function bakeParkingLightField(lamps: readonly ParkingLamp[]): ParkingLightField {
  const bounds = computeLitRectangle(lamps);
  const [originX, originZ, width, depth] = bounds;
  const [cellX, cellZ] = [width / (COLUMNS - 1), depth / (ROWS - 1)];
  const layers = [new Float32Array(COLUMNS * ROWS), new Float32Array(COLUMNS * ROWS)];
  for (const { x, y, z, reach, poolX: litX = x, poolZ: litZ = z } of lamps) {
    const layer = layers[y > HIGHEST_GROUND_LAMP_M ? 1 : 0];
    const [firstColumn, lastColumn] = cellRange(litX - originX, reach, cellX, COLUMNS);
    const [firstRow, lastRow] = cellRange(litZ - originZ, reach, cellZ, ROWS);
    for (let row = firstRow; row <= lastRow; row++) {
      const dz = originZ + row * cellZ - litZ;
      for (let column = firstColumn; column <= lastColumn; column++) {
        const dx = originX + column * cellX - litX;
        layer[row * COLUMNS + column] += poolBrightness((dx * dx + dz * dz) / (reach * reach));
      }
    }
  }

  const pixels = new Uint8Array(COLUMNS * ROWS * 4);
  for (let i = 0; i < COLUMNS * ROWS; i++) {
    pixels[i * 4] = brightnessToByte(layers[0][i]);
    pixels[i * 4 + 1] = brightnessToByte(layers[1][i]);
    pixels[i * 4 + 3] = 255;
  }
  const texture = new DataTexture(pixels, COLUMNS, ROWS);
  texture.name = 'TPE parking lighting field · 216 KiB';
  texture.magFilter = LinearFilter;
  texture.minFilter = LinearFilter;
  texture.needsUpdate = true;
  return { texture, bounds, bytes: pixels.byteLength };
}

/** Returns the rectangle that the lamps illuminate: minimum x and z, width and depth. */
function computeLitRectangle(lamps: readonly ParkingLamp[]): ParkingLightField['bounds'] {
  if (lamps.length === 0) return [0, 0, 1, 1];
  let [minX, maxX, minZ, maxZ] = [Infinity, -Infinity, Infinity, -Infinity];
  for (const { x, z, reach, poolX: litX = x, poolZ: litZ = z } of lamps) {
    minX = Math.min(minX, x - reach, litX - reach);
    maxX = Math.max(maxX, x + reach, litX + reach);
    minZ = Math.min(minZ, z - reach, litZ - reach);
    maxZ = Math.max(maxZ, z + reach, litZ + reach);
  }
  const width = maxX - minX + 2 * MARGIN_M;
  const depth = maxZ - minZ + 2 * MARGIN_M;
  return [minX - MARGIN_M, minZ - MARGIN_M, width, depth];
}

const cellRange = (center: number, reach: number, cell: number, count: number): [first: number, last: number] => [
  Math.max(0, Math.floor((center - reach) / cell)),
  Math.min(count - 1, Math.ceil((center + reach) / cell)),
];

/**
 * Brightness of a pool of light. `distanceShare` is the squared distance from its centre divided by its squared radius.
 */
function poolBrightness(distanceShare: number): number {
  if (distanceShare >= 1) return 0;
  return Math.exp(-4 * distanceShare) * (1 - smoothstep(0.65, 1, distanceShare));
}

/** Converts a brightness to a byte. Where the light of lamps overlaps it gets brighter, but never white. */
const brightnessToByte = (light: number): number => Math.round((1 - Math.exp(-0.8 * light)) * 255);

/** Adds the light field to a material. Returns a function that sets its brightness, from 0 (the initial value) to 1. */
export function applyParkingLightField(
  material: Material,
  { texture, bounds }: Pick<ParkingLightField, 'texture' | 'bounds'>,
): (level: number) => void {
  const night = { value: 0 };
  material.userData.parkingLightingField = true;
  addShaderPatchWithScenePosition(material, '-parking-reflected-field-v2', (shader) => {
    Object.assign(shader.uniforms, {
      parkingNight: night,
      parkingField: { value: texture },
      parkingBounds: { value: new Vector4(...bounds) },
    });
    shader.fragmentShader = shader.fragmentShader
      .replace(
        '#include <common>',
        /* glsl */ `#include <common>
        uniform float parkingNight;
        uniform sampler2D parkingField;
        uniform vec4 parkingBounds;`,
      )
      .replace(
        '#include <lights_fragment_end>',
        /* glsl */ `#if defined( RE_IndirectDiffuse )
          if (parkingNight > 0.001) {
            vec2 parkingPlace = (vScenePlace.xz - parkingBounds.xy) / parkingBounds.zw;
            if (all(greaterThanEqual(parkingPlace, vec2(0.0))) && all(lessThanEqual(parkingPlace, vec2(1.0)))) {
              vec2 parkingLayers = texture2D(parkingField, parkingPlace).rg;
              float parkingLight = mix(parkingLayers.r, parkingLayers.g, smoothstep(3.0, 5.0, vScenePlace.y));
              irradiance += vec3(1.0, 0.91, 0.77) * parkingLight * parkingNight * 1.8
                * (0.24 + 0.76 * max(0.0, normalize(vSceneNormal).y));
            }
          }
        #endif
        #include <lights_fragment_end>`,
      );
  });
  return (level) => {
    night.value = level;
  };
}
