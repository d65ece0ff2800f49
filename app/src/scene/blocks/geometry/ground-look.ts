import {
  Color,
  DataTexture,
  LinearFilter,
  LinearMipmapLinearFilter,
  type Material,
  MathUtils,
  RepeatWrapping,
  RGBAFormat,
  type Texture,
  Vector2,
  Vector4,
} from 'three';
import { smoothstep } from '../../../core/plan';
import { GROUND_KINDS, GROUND_SHADER, type GroundKind, type GroundShaderCode } from './ground-shader';
import type { PlanGrid } from './plan-map';
import { addShaderPatchWithScenePosition } from './shader-patch';

/** A texture that covers a part of the ground, and the grid of its texels. */
export type GroundTexture = { texture: Texture; grid: PlanGrid };

export type GroundLook = {
  /** Makes a material look like this kind of ground: adds grain, wear and the light of lamps. Returns the material. */
  addGroundDetail<Kind extends Material>(material: Kind, kind: GroundKind): Kind;
  /**
   * Sets the texture that all kinds of ground read. Red holds the light of street lamps, green that of apron
   * floodlights, blue is 1 on the mown airfield, and alpha grows from the shore to open water.
   */
  setSurroundingsTexture(map: GroundTexture): void;
  /** Sets the texture of the tyre marks on pavement. */
  setWearTexture(map: GroundTexture): void;
  /** Sets the brightness of the street lamps, 0 to 1. */
  setStreetLightLevel(level: number): void;
};

export type GroundLookOptions = {
  /** Colour of the land beyond the airfield. */
  countryside: number;
  /** Direction of the runway, along which the grass is mown and the concrete slabs are laid. */
  axis: readonly [dx: number, dz: number];
};

/** Creates the ground shaders of a scene. They compute all detail, so that no textures have to be loaded. */
export function createGroundLook({ countryside, axis }: GroundLookOptions): GroundLook {
  const uniforms = {
    groundNoise: { value: createNoiseTexture() },
    groundMap: { value: createSingleTexel(0, 0, 255, 0) }, // until the texture is set, all ground counts as airfield
    groundFrame: { value: new Vector4(0, 0, 1, 1) },
    groundWear: { value: createSingleTexel(0, 0, 0, 0) },
    groundWearFrame: { value: new Vector4(0, 0, 1, 1) },
    groundNight: { value: 0 },
    groundAxis: { value: new Vector2(...axis).normalize() },
    groundCountry: { value: new Color(countryside) },
  };
  const setGroundTexture = (
    textureUniform: { value: Texture },
    frameUniform: { value: Vector4 },
    { texture, grid }: GroundTexture,
  ) => {
    textureUniform.value.dispose();
    textureUniform.value = texture;
    const { left, top, step, columns, rows } = grid;
    // The texture's corner and 1 / its size. Grid points are the centres of texels.
    frameUniform.value.set(left - step / 2, top - step / 2, 1 / (columns * step), 1 / (rows * step));
  };

  return {
    addGroundDetail(material, kind) {
      addShaderPatchWithScenePosition(material, `ground-${kind}`, (shader) => {
        Object.assign(shader.uniforms, uniforms);
        const { surface, depth, street = 1, light = '' }: GroundShaderCode = GROUND_KINDS[kind];
        shader.fragmentShader = shader.fragmentShader
          .replace(
            '#include <common>',
            `#include <common>\n#define GROUND_STREET ${street.toFixed(1)}\n${GROUND_SHADER.functions}`,
          )
          .replace('#include <color_fragment>', `#include <color_fragment>\n${GROUND_SHADER.variables}\n${surface}`)
          .replace('#include <emissivemap_fragment>', `#include <emissivemap_fragment>\n${GROUND_SHADER.night}`)
          .replace('#include <lights_fragment_end>', `#include <lights_fragment_end>\n${light}`)
          .replace(
            '#include <logdepthbuf_fragment>',
            `#include <logdepthbuf_fragment>\n${createDepthOffsetShaderCode(depth)}`,
          );
      });
      return material;
    },
    setSurroundingsTexture: (map) => setGroundTexture(uniforms.groundMap, uniforms.groundFrame, map),
    setWearTexture: (map) => setGroundTexture(uniforms.groundWear, uniforms.groundWearFrame, map),
    setStreetLightLevel(level) {
      uniforms.groundNight.value = level;
    },
  };
}

/**
 * Returns shader code that moves fragments away from the camera by `steps` millionths of the depth range. Depth is
 * logarithmic, so a step is longer at larger distances: 8 cm at 8 km.
 */
const createDepthOffsetShaderCode = (steps: number) => /* glsl */ `
#if defined( USE_LOGARITHMIC_DEPTH_BUFFER )
  gl_FragDepth += ${steps.toFixed(1)}e-6;
#endif`;

function createSingleTexel(...channels: [number, number, number, number]): DataTexture {
  const texture = new DataTexture(new Uint8Array(channels), 1, 1);
  texture.needsUpdate = true;
  return texture;
}

const NOISE_SIZE = 256;
const CELLS_PER_OCTAVE = [7, 13, 29, 61];

/**
 * Creates a texture with three channels of cloud-like noise that tiles without a seam. Its smaller mipmaps approach the
 * mean, one half.
 */
function createNoiseTexture(): DataTexture {
  const pixels = new Uint8Array(NOISE_SIZE * NOISE_SIZE * 4).fill(255);
  for (let layer = 0; layer < 3; layer++) {
    const values = new Float32Array(NOISE_SIZE * NOISE_SIZE);
    CELLS_PER_OCTAVE.forEach((cells, octave) => {
      addNoise(values, cells, 0.5 ** octave, layer * CELLS_PER_OCTAVE.length + octave + 1);
    });
    let sum = 0;
    let squares = 0;
    for (let i = 0; i < values.length; i++) {
      sum += values[i]!;
      squares += values[i]! ** 2;
    }
    const mean = sum / values.length;
    const contrast = 48 / Math.sqrt(squares / values.length - mean ** 2);
    for (let i = 0; i < values.length; i++) {
      pixels[i * 4 + layer] = MathUtils.clamp(127.5 + (values[i]! - mean) * contrast, 0, 255);
    }
  }
  const texture = new DataTexture(pixels, NOISE_SIZE, NOISE_SIZE, RGBAFormat);
  texture.wrapS = texture.wrapT = RepeatWrapping;
  texture.magFilter = LinearFilter;
  texture.minFilter = LinearMipmapLinearFilter;
  texture.generateMipmaps = true;
  texture.needsUpdate = true;
  return texture;
}

function addNoise(values: Float32Array, cells: number, amplitude: number, seed: number): void {
  const corners = Float32Array.from({ length: cells * cells }, (_, i) => {
    const wave = Math.sin(i * 12.9898 + seed * 78.233) * 43_758.5453;
    return wave - Math.floor(wave);
  });
  // For each column and row of texels: the noise cell that contains it, and the weight of the following cell's value.
  const cellBefore = new Uint8Array(NOISE_SIZE);
  const weight = new Float64Array(NOISE_SIZE);
  for (let i = 0; i < NOISE_SIZE; i++) {
    const at = (i * cells) / NOISE_SIZE;
    cellBefore[i] = Math.floor(at);
    weight[i] = smoothstep(0, 1, at - cellBefore[i]!);
  }
  for (let y = 0, texel = 0; y < NOISE_SIZE; y++) {
    const rowAbove = cellBefore[y]! * cells;
    const rowBelow = ((cellBefore[y]! + 1) % cells) * cells;
    for (let x = 0; x < NOISE_SIZE; x++, texel++) {
      const left = cellBefore[x]!;
      const right = (left + 1) % cells;
      const upper = corners[rowAbove + left]! + (corners[rowAbove + right]! - corners[rowAbove + left]!) * weight[x]!;
      const lower = corners[rowBelow + left]! + (corners[rowBelow + right]! - corners[rowBelow + left]!) * weight[x]!;
      values[texel]! += amplitude * (upper + (lower - upper) * weight[y]!);
    }
  }
}
