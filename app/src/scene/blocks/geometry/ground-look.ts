import {
  Color,
  DataTexture,
  LinearFilter,
  LinearMipmapLinearFilter,
  type Material,
  RepeatWrapping,
  RGBAFormat,
  type Texture,
  Vector2,
  Vector4,
} from 'three';
import { GROUND_KINDS, GROUND_SHADER, type GroundCode, type GroundKind } from './ground-shader';
import type { PlanGrid } from './plan-map';
import { addPositionPatch } from './shader-patch';

/** A picture of the ground plan and where it lies. */
export type GroundPicture = { texture: Texture; grid: PlanGrid };

export type GroundLook = {
  /** Adds the grain, wear and stray light of a kind of ground to a material's shader. Returns the material. */
  addGroundDetail<Kind extends Material>(material: Kind, kind: GroundKind): Kind;
  /**
   * What the whole ground shares: red the light of streets, green that of aprons, blue how much of a place is mown
   * airfield, alpha how open the water is.
   */
  showSurroundings(picture: GroundPicture): void;
  /** How worn the pavement is by tyres. */
  showWear(picture: GroundPicture): void;
  /** The street lamps' level, 0 to 1. */
  light(level: number): void;
};

export type GroundLookOptions = {
  /** The land beyond the airfield. */
  countryside: number;
  /** Along this line the grass is mown and the slabs are laid. */
  axis: readonly [dx: number, dz: number];
};

/** One look for all the ground of a scene: shaders give it detail, so that it needs no pictures to load. */
export function createGroundLook({ countryside, axis }: GroundLookOptions): GroundLook {
  const uniforms = {
    groundNoise: { value: createNoise() },
    groundMap: { value: singleTexel(0, 0, 255, 0) }, // without surroundings all is airfield
    groundFrame: { value: new Vector4(0, 0, 1, 1) },
    groundWear: { value: singleTexel(0, 0, 0, 0) },
    groundWearFrame: { value: new Vector4(0, 0, 1, 1) },
    groundNight: { value: 0 },
    groundAxis: { value: new Vector2(...axis).normalize() },
    groundCountry: { value: new Color(countryside) },
  };
  const show = (picture: { value: Texture }, frame: { value: Vector4 }, { texture, grid }: GroundPicture) => {
    picture.value.dispose();
    picture.value = texture;
    const { left, top, step, columns, rows } = grid;
    // the samples are the middles of the texels
    frame.value.set(left - step / 2, top - step / 2, 1 / (columns * step), 1 / (rows * step));
  };

  return {
    addGroundDetail(material, kind) {
      addPositionPatch(material, `ground-${kind}`, (shader) => {
        Object.assign(shader.uniforms, uniforms);
        const { surface, depth, street = 1, light = '' }: GroundCode = GROUND_KINDS[kind];
        shader.fragmentShader = shader.fragmentShader
          .replace(
            '#include <common>',
            `#include <common>\n#define GROUND_STREET ${street.toFixed(1)}\n${GROUND_SHADER.functions}`,
          )
          .replace('#include <color_fragment>', `#include <color_fragment>\n${GROUND_SHADER.place}\n${surface}`)
          .replace('#include <emissivemap_fragment>', `#include <emissivemap_fragment>\n${GROUND_SHADER.night}`)
          .replace('#include <lights_fragment_end>', `#include <lights_fragment_end>\n${light}`)
          .replace('#include <logdepthbuf_fragment>', `#include <logdepthbuf_fragment>\n${stepBack(depth)}`);
      });
      return material;
    },
    showSurroundings: (picture) => show(uniforms.groundMap, uniforms.groundFrame, picture),
    showWear: (picture) => show(uniforms.groundWear, uniforms.groundWearFrame, picture),
    light(level) {
      uniforms.groundNight.value = level;
    },
  };
}

/** The share of the distance is the same everywhere, as the depth is a logarithm: 8 cm a step, seen from 8 km. */
const stepBack = (steps: number) => /* glsl */ `
#if defined( USE_LOGARITHMIC_DEPTH_BUFFER )
  gl_FragDepth += ${steps.toFixed(1)}e-6;
#endif`;

function singleTexel(...channels: [number, number, number, number]): DataTexture {
  const texture = new DataTexture(new Uint8Array(channels), 1, 1);
  texture.needsUpdate = true;
  return texture;
}

const NOISE_TEXELS = 256;
const OCTAVES = [7, 13, 29, 61];

/** Three layers of cloudy noise that repeat without a seam; from afar each goes over into its mean, one half. */
function createNoise(): DataTexture {
  const pixels = new Uint8Array(NOISE_TEXELS * NOISE_TEXELS * 4).fill(255);
  for (let layer = 0; layer < 3; layer++) {
    const values = new Float32Array(NOISE_TEXELS * NOISE_TEXELS);
    OCTAVES.forEach((cells, octave) => {
      addNoise(values, cells, 0.5 ** octave, layer * OCTAVES.length + octave + 1);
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
      pixels[i * 4 + layer] = Math.min(255, Math.max(0, 127.5 + (values[i]! - mean) * contrast));
    }
  }
  const texture = new DataTexture(pixels, NOISE_TEXELS, NOISE_TEXELS, RGBAFormat);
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
  // Where each texel lies between the corners beside it: the same on both axes.
  const before = new Uint8Array(NOISE_TEXELS);
  const share = new Float64Array(NOISE_TEXELS);
  for (let i = 0; i < NOISE_TEXELS; i++) {
    const at = (i * cells) / NOISE_TEXELS;
    before[i] = Math.floor(at);
    const t = at - before[i]!;
    share[i] = t * t * (3 - 2 * t);
  }
  for (let y = 0, texel = 0; y < NOISE_TEXELS; y++) {
    const above = before[y]! * cells;
    const below = ((before[y]! + 1) % cells) * cells;
    for (let x = 0; x < NOISE_TEXELS; x++, texel++) {
      const left = before[x]!;
      const right = (left + 1) % cells;
      const high = corners[above + left]! + (corners[above + right]! - corners[above + left]!) * share[x]!;
      const low = corners[below + left]! + (corners[below + right]! - corners[below + left]!) * share[x]!;
      values[texel]! += amplitude * (high + (low - high) * share[y]!);
    }
  }
}
