/*
 * Makes tagged materials glow at night. `collectNightMaterials` gathers them from a finished
 * model, `applyTransparentGlazing` turns those that aren't tagged as opaque lights into panes, and
 * `switchNightGlow` sets the emissive values for day or night. The glazing step leaves a `glazing`
 * flag in `userData` that the switch reads, so it must come first. The switch changes only
 * emissive colour and intensity, and the patched shader draws rooms wherever their product isn't
 * black.
 */
import {
  DoubleSide,
  type Material,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
  type WebGLProgramParametersWithUniforms,
} from 'three';
import { addScenePositionVaryings, allowMergingMeshesWith } from '../../scene/blocks/geometry/shader-patch';
import type { NightTags } from './palette';

const WARM_WHITE = 0xffe7c6;
const GLAZING = { opacity: 0.43, nightGlow: 0.025 };

/** Returns all materials below `root` that glow at night. */
export function collectNightMaterials(root: Object3D): Set<MeshStandardMaterial> {
  const found = new Set<MeshStandardMaterial>();
  root.traverse((object) => {
    if (!(object instanceof Mesh)) return;
    // A mesh has one material or an array of them; wrapping and flattening covers both.
    for (const material of [object.material].flat() as Material[]) {
      // A `nightGlow` of 0 counts as missing, so a material with only `dayGlow` isn't collected.
      // The set holds shared materials once.
      if (material instanceof MeshStandardMaterial && material.userData.nightGlow) found.add(material);
    }
  });
  return found;
}

/** Makes window panes transparent. Lit surfaces and interiors stay opaque. */
export function applyTransparentGlazing(materials: Iterable<MeshStandardMaterial>): void {
  for (const material of materials) {
    const tags = material.userData as NightTags;
    // Without the `glazing` flag, these keep their own `nightGlow` as their brightness at night.
    if (tags.interiorLight || tags.surfaceLight) continue;
    material.setValues({
      transparent: true,
      opacity: tags.glazingOpacity ?? GLAZING.opacity,
      depthWrite: false,
      side: DoubleSide,
      metalness: 0.12,
      roughness: 0.22,
    });
    material.userData.glazing = true;
    // the same key for all materials, so that they share one shader program
    material.onBeforeCompile = addRoomLightShader;
    material.customProgramCacheKey = () => 'transparent-glazing-v2';
    allowMergingMeshesWith(material);
    // The shader patch runs only on compilation, so a material that has already been drawn must be
    // compiled again.
    material.needsUpdate = true;
  }
}

/**
 * Makes a pane glow as if lit rooms lay behind it: with unequal brightness, brightest below the ceiling, and whiter
 * than the glass.
 */
function addRoomLightShader(shader: WebGLProgramParametersWithUniforms): void {
  addScenePositionVaryings(shader);
  // On a wall, x = 10, y = 5, z = 3 gives 13 / 6.5 = 2 and 5 / 4.3 = 1.16, so room (2, 1), a
  // little above its floor.
  shader.fragmentShader = shader.fragmentShader.replace(
    '#include <emissivemap_fragment>',
    /* glsl */ `#include <emissivemap_fragment>
    if (emissive.b > 0.0) {
      // Rooms are 6.5 m wide and 4.3 m high, and those below glass roofs 9 m long and wide.
      bool isRoof = abs(normalize(vSceneNormal).y) > 0.9;
      vec2 placeInRooms = isRoof
        ? vScenePlace.xz / 9.0
        : vec2((vScenePlace.x + vScenePlace.z) / 6.5, vScenePlace.y / 4.3);
      vec2 room = floor(placeInRooms);
      vec2 roomsPerPixel = fwidth(placeInRooms);
      // 1 where single rooms can be seen. From afar, all have the same mean brightness, because they would flicker.
      float detail = 1.0 - smoothstep(0.3, 0.9, max(roomsPerPixel.x, roomsPerPixel.y));

      // a random number for each room, from 0 to 1
      vec3 roomHash = fract(room.xyx * vec3(0.1031, 0.1030, 0.0973));
      roomHash += dot(roomHash, roomHash.yxz + 33.33);
      float roomBrightness = fract((roomHash.x + roomHash.y) * roomHash.z);

      float ceilingLight = isRoof ? 0.5 : 0.35 + 0.65 * smoothstep(0.35, 0.9, fract(placeInRooms.y));
      // rooms are bright even behind faintly glowing glass
      float glassGlow = max(0.4, max(emissive.r, max(emissive.g, emissive.b)));
      vec3 lampColor = vec3(1.0, 0.88, 0.70);
      vec3 roomLight = lampColor * glassGlow * mix(0.28, roomBrightness * ceilingLight * 0.9, detail);
      totalEmissiveRadiance = (emissive * 0.72 + roomLight) * mix(1.0, 0.55 + 0.9 * roomBrightness, detail);
    }`,
  );
}

export function switchNightGlow(materials: Iterable<MeshStandardMaterial>, on: boolean): void {
  for (const material of materials) {
    const tags: NightTags & { glazing?: boolean } = material.userData;
    const { nightColor = WARM_WHITE, nightGlow = 0, dayGlow = 0, glazingNightGlow = GLAZING.nightGlow } = tags;
    // The shader draws no rooms while the emissive colour is black, which is how panes without
    // `dayGlow` go dark by day.
    material.emissive.setHex(on || dayGlow > 0 ? nightColor : 0x000000);
    // For a pane, `nightGlow` only gets it collected. The palette's `glass` has 0.4 there but
    // glows at 0.025.
    const glowAtNight = tags.glazing ? glazingNightGlow : nightGlow;
    material.emissiveIntensity = on ? glowAtNight : dayGlow;
  }
}
