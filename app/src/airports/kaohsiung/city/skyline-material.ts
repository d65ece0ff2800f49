import { DoubleSide, MeshStandardMaterial } from 'three';
import { addShaderPatch } from '../../../scene/blocks/geometry/shader-patch';
import type { SkylineTower } from './records';

/** The numbers that stand for the facade patterns in the shader. */
export const facadePatternIndex = {
  grid: 0,
  band: 1,
  vertical: 2,
  glass: 3,
  balcony: 4,
  brace: 5,
} satisfies Record<SkylineTower['pattern'], number>;
export const WINDOWLESS = -1;

// The facade's pattern and the building's seed are not interpolated (`flat`). The smallest error would change the
// random value of a window and make it flicker.
const VARYINGS = 'varying vec2 vSkyCell;\nflat varying vec2 vSkyPatternAndSeed;';

const FACADE = /* glsl */ `
int skyPattern = int(round(vSkyPatternAndSeed.x));
vec2 skyInCell = fract(vSkyCell);
vec2 skyBlur = max(fwidth(vSkyCell), 0.01);
vec2 skyInset = skyPattern == ${facadePatternIndex.band} ? vec2(0.022, 0.21)
  : skyPattern == ${facadePatternIndex.vertical} ? vec2(0.18, 0.07)
  : skyPattern == ${facadePatternIndex.glass} ? vec2(0.018, 0.032)
  : skyPattern == ${facadePatternIndex.balcony} ? vec2(0.062, 0.19)
  : vec2(0.16, 0.21);
vec2 skyCover = smoothstep(skyInset - 0.5 * skyBlur, skyInset + 0.5 * skyBlur, min(skyInCell, 1.0 - skyInCell));
float skyDetail = 1.0 - smoothstep(0.25, 1.0, max(skyBlur.x, skyBlur.y)); // fades out where the pattern would shimmer
float skyPane = skyPattern == ${WINDOWLESS} ? 0.0 : skyCover.x * skyCover.y * skyDetail;
diffuseColor.rgb = mix(diffuseColor.rgb, mix(vec3(0.095, 0.15, 0.195), diffuseColor.rgb * 0.54, 0.43), skyPane * 0.9);
if (skyPattern == ${facadePatternIndex.balcony}) {
  diffuseColor.rgb *= 1.0 - 0.22 * skyDetail * (1.0 - smoothstep(0.04, 0.13, skyInCell.y));
} else if (skyPattern == ${facadePatternIndex.brace}) {
  vec2 diagonals = abs(fract(vSkyCell.x / 8.0 + vec2(1.0, -1.0) * vSkyCell.y / 10.0) - 0.5);
  float brace = 1.0 - smoothstep(0.012, 0.036, min(diagonals.x, diagonals.y));
  diffuseColor.rgb = mix(diffuseColor.rgb, vec3(0.58, 0.61, 0.60), skyDetail * brace);
}`;

const GLOW = /* glsl */ `
float skyLot = fract(sin(dot(floor(vSkyCell) + vSkyPatternAndSeed.y, vec2(13.31, 64.71))) * 43758.5453);
totalEmissiveRadiance += vec3(0.55, 0.58, 0.53) * skyWindows * skyPane * smoothstep(0.82, 0.96, skyLot);`;

/**
 * Creates a material whose shader draws windows, balconies and bracing. The vertex attribute `facade` holds the column,
 * the floor, the pattern and the building's seed.
 */
export function createSkylineFacadeMaterial(windowLight: { value: number }): MeshStandardMaterial {
  const material = new MeshStandardMaterial({ vertexColors: true, roughness: 0.76, side: DoubleSide });
  addShaderPatch(material, 'khh-observed-towers-1', (shader) => {
    shader.uniforms.skyWindows = windowLight;
    shader.vertexShader = shader.vertexShader
      .replace('#include <common>', `#include <common>\nattribute vec4 facade;\n${VARYINGS}`)
      .replace(
        '#include <begin_vertex>',
        '#include <begin_vertex>\nvSkyCell = facade.xy;\nvSkyPatternAndSeed = facade.zw;',
      );
    shader.fragmentShader = shader.fragmentShader
      .replace('#include <common>', `#include <common>\nuniform float skyWindows;\n${VARYINGS}`)
      .replace('#include <color_fragment>', `#include <color_fragment>\n${FACADE}`)
      .replace('#include <emissivemap_fragment>', `#include <emissivemap_fragment>\n${GLOW}`);
  });
  return material;
}
