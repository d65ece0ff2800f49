/*
 * Creates one material for each named colour of the landmarks, all with the same roughness and
 * drawn from both sides. The solar material alone also gets a shader patch that draws panel seams
 * from the position in plan, without a texture or texture coordinates.
 */
import { DoubleSide, MeshStandardMaterial } from 'three';
import { addShaderPatch } from '../geometry/shader-patch';

const COLOURS = {
  glass: 0x567785,
  silver: 0xb5c0bf,
  stone: 0xc5bfb3,
  green: 0x67835c,
  scoreboard: 0x243338,
  clay: 0xb7805e,
  water: 0x507c89,
  asphalt: 0x676d72,
  solar: 0x46697e,
  track: 0x4384a8,
  exhibitWall: 0xe1ded5,
  redTile: 0x875349,
};
export type LandmarkMaterial = keyof typeof COLOURS;
/**
 * Derived from the keys of `COLOURS`, so a new colour there becomes a material and a valid name
 * without further changes.
 */
export type LandmarkMaterials = Record<LandmarkMaterial, MeshStandardMaterial>;

export function createLandmarkMaterials(): LandmarkMaterials {
  const entries = Object.entries(COLOURS).map(([name, color]) => [
    name,
    new MeshStandardMaterial({ color, roughness: 0.78, side: DoubleSide }),
  ]);
  const materials = Object.fromEntries(entries) as LandmarkMaterials;
  addShaderPatch(materials.solar, 'solar-panel-seams', (shader) => {
    // Takes the position before any transform, so the seam grid is fixed to the geometry's own x
    // and z axes and moves along with the object.
    shader.vertexShader = shader.vertexShader
      .replace('#include <common>', '#include <common>\nvarying vec2 vSolarPlace;')
      .replace('#include <begin_vertex>', '#include <begin_vertex>\nvSolarPlace = position.xz;');
    // The seams go in after `color_fragment`, when `diffuseColor` already holds the base colour,
    // and before lighting, so they are shaded like the panels. They fade out once a pixel spans
    // 0.8 to 2 m, where they would flicker.
    shader.fragmentShader = shader.fragmentShader
      .replace('#include <common>', '#include <common>\nvarying vec2 vSolarPlace;')
      .replace('#include <color_fragment>', `#include <color_fragment>\n${SOLAR_SEAMS}`);
  });
  return materials;
}

// Draws pale seams between solar panels of 3.0 × 4.2 m.
const SOLAR_SEAMS = /* glsl */ `
vec2 solarPanel = abs(fract(vSolarPlace / vec2(3.0, 4.2)) - 0.5);
vec2 solarBlur = clamp(fwidth(vSolarPlace), 0.02, 2.0);
vec2 solarEdge = smoothstep(0.44 - 0.05 * solarBlur, vec2(0.49), solarPanel);
float solarSeam = max(solarEdge.x, solarEdge.y) * (1.0 - smoothstep(0.8, 2.0, max(solarBlur.x, solarBlur.y)));
diffuseColor.rgb = mix(diffuseColor.rgb, 1.48 * diffuseColor.rgb, 0.36 * solarSeam);`;
