import { MeshStandardMaterial } from 'three';
import { addScenePositionVaryings, addShaderPatch } from '../../../scene/blocks/geometry/shader-patch';

// Both patterns fade out when their cells become small on the screen. Otherwise distant paving would show moiré.
const STONE_JOINTS = /* glsl */ `
vec2 stone = vScenePlace.xz / 1.5;
vec2 stonePixel = clamp(fwidth(stone), 0.002, 0.5);
float stoneBlur = max(stonePixel.x, stonePixel.y);
vec2 stoneEdge = abs(fract(stone) - 0.5);
float stoneSeam = smoothstep(0.478 - stoneBlur, 0.499, max(stoneEdge.x, stoneEdge.y));
diffuseColor.rgb *= 1.0 - stoneSeam * 0.16 * (1.0 - smoothstep(0.10, 0.48, stoneBlur));`;

const PANEL_JOINTS = /* glsl */ `
vec2 panelCell = vScenePlace.xz / vec2(7.5, 6.0);
vec2 panelPixel = max(fwidth(panelCell), 0.001);
vec2 panelSeam = 1.0 - smoothstep(panelPixel * 0.55, panelPixel * 1.7 + 0.007, abs(fract(panelCell - 0.5) - 0.5));
float panelTone = fract(sin(dot(floor(panelCell), vec2(51.07, 16.58))) * 12597.3);
float panelDetail = 1.0 - smoothstep(0.075, 0.32, max(panelPixel.x, panelPixel.y));
diffuseColor.rgb *= 1.0 + panelDetail * ((panelTone - 0.5) * 0.037 - 0.105 * max(panelSeam.x, panelSeam.y));`;

function addPavingJoints(material: MeshStandardMaterial, key: string, jointGlsl: string): MeshStandardMaterial {
  addShaderPatch(material, key, (shader) => {
    addScenePositionVaryings(shader);
    shader.fragmentShader = shader.fragmentShader.replace('#include <color_fragment>', `$&\n${jointGlsl}`);
  });
  return material;
}

/** The paving of the civic squares: stone tiles of 1.5 m. */
export const civicPavingMaterial = addPavingJoints(
  new MeshStandardMaterial({ color: 0xb9b3a8, roughness: 0.93 }),
  'civic-paving-joints-v1',
  STONE_JOINTS,
);

/** Returns a copy of the concrete with joints between panels of 7.5 by 6 m, each in a slightly different tone. */
export function createApronPanelMaterial(concrete: MeshStandardMaterial): MeshStandardMaterial {
  const panels = concrete.clone();
  panels.name = 'Songshan concrete panel joints';
  return addPavingJoints(panels, 'songshan-concrete-panels-v1', PANEL_JOINTS);
}
