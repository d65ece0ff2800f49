/*
 * Creates one set of materials for the skyline's buildings and splices procedural patterns into
 * two of them, the glass of the 101 tower and that of the Shinkong tower. The patterns are GLSL
 * snippets that work from a fragment's place in the scene, so the walls need no texture
 * coordinates. `createSkylineMaterials` returns the materials together with `shinkongOrigin`, a
 * vector that the tower's builder fills in, and `setDaylight`, which changes the glow of both
 * glasses.
 */
import { type Material, Vector3 } from 'three';
import { addShaderPatchWithScenePosition } from '../../../scene/blocks/geometry/shader-patch';
import { createLightStripMaterial, createMaterial } from './solids';

export const CROWN_RED = 0xff463d;
/** Brightness of the glass, which reflects the sky. By day, each tower's own value is added to `night`. */
const SKY_GLOW = { night: 0.015, taipei101: 0.205, shinkong: 0.165 };

// Draws mullions and floors about 2.6 m and 3.4 m apart. They fade out at a distance where they would shimmer.
const CURTAIN_GRID = /* glsl */ `
{
  vec2 cell = vec2((vScenePlace.x + vScenePlace.z) / 2.6, vScenePlace.y / 3.4);
  vec2 seam = abs(fract(cell) - 0.5);
  float detail = 1.0 - smoothstep(0.25, 0.8, max(fwidth(cell.x), fwidth(cell.y)));
  float frame = smoothstep(0.445, 0.49, max(seam.x, seam.y)) * detail;
  diffuseColor.rgb = mix(diffuseColor.rgb, vec3(0.34, 0.46, 0.48), 0.45 * frame);
}`;

// Draws a ribbon window in each storey; the podium has windows only above its entrances. From afar, the ribbons blend
// into their average colour.
const GLASS_RIBBONS = /* glsl */ `
{
  vec3 local = vScenePlace - shinkongOrigin;
  vec3 n = normalize(vSceneNormal);
  float across = dot(local.xz, normalize(vec2(n.z + 0.0001, -n.x)));
  vec2 grid = vec2(across / 2.7, local.y / 4.12);
  vec2 cell = abs(fract(grid) - 0.5);
  vec2 aa = max(fwidth(grid), vec2(0.009));
  float detail = 1.0 - smoothstep(0.22, 0.74, max(aa.x, aa.y));
  float ribbon = 1.0 - smoothstep(0.205 - aa.y, 0.205 + aa.y, cell.y);
  float upper = smoothstep(54.0, 64.0, local.y);
  float podiumOpening = (1.0 - smoothstep(5.0, 8.4, abs(across))) * smoothstep(0.52, 0.83, abs(n.z));
  float face = 1.0 - smoothstep(0.18, 0.46, abs(n.y));
  float window = mix(0.41, ribbon, detail) * mix(podiumOpening, 1.0, upper) * face;
  float seam = smoothstep(0.469, 0.5, cell.x) * detail * face;
  vec3 cladding = diffuseColor.rgb * (1.0 + 0.125 * cos(PI2 * grid.y) * detail - 0.10 * seam);
  vec3 glazing = vec3(0.077, 0.132, 0.165) + vec3(0.008, 0.013, 0.016) * cos(1.53 * floor(grid.y));
  diffuseColor.rgb = mix(cladding, glazing * (1.0 - 0.23 * seam), 0.98 * window);
}`;

export type SkylineMaterials = ReturnType<typeof createSkylineMaterials>;

export function createSkylineMaterials() {
  const glass101 = createMaterial('101 blue glass curtain wall', 0x348d9d, 0.3, {
    metalness: 0.18,
    emissive: 0x2b7083,
  });
  addWallPattern(glass101, '101-blue-glass-v1', CURTAIN_GRID);
  // The shader reads this same vector object through its uniform, so the builder must change it in
  // place with `set`. Replacing the vector would leave the pattern measuring from the old one.
  const shinkongOrigin = new Vector3();
  const shinkongGlass = createMaterial('Shinkong sky-reflecting grey glass', 0x98746c, 0.69, {
    metalness: 0.03,
    emissive: 0x392a29,
  });
  // The pattern subtracts the origin, so storeys of 4.12 m are counted from the tower's own
  // ground. Full-width ribbons are absent up to 54 m, at half strength at 59 m and complete from
  // 64 m.
  addWallPattern(shinkongGlass, 'shinkong-horizontal-ribbon-glass', GLASS_RIBBONS, { shinkongOrigin });

  function setDaylight(daylight: number): void {
    // At full daylight this gives 0.015 + 0.205 = 0.22, and at 0 the glass keeps a faint 0.015.
    glass101.emissiveIntensity = SKY_GLOW.night + SKY_GLOW.taipei101 * daylight;
    shinkongGlass.emissiveIntensity = SKY_GLOW.night + SKY_GLOW.shinkong * daylight;
  }
  setDaylight(1);

  return {
    plannedShaft: createMaterial('Planned shaft', 0x71817d, 0.7, { metalness: 0.08 }),
    lightGrey: createMaterial('Skyline light grey', 0xb4b9b5, 0.9),
    sitePad: createMaterial('Site pad', 0x9c9e95, 1),
    shinkongBase: createMaterial('Shinkong base', 0x9b776e, 0.82),
    shinkongGlass,
    shinkongOrigin,
    glass101,
    crown: createLightStripMaterial('101 weekday crown lighting', CROWN_RED, 1),
    tierEdges: createLightStripMaterial('101 blue tier edges', 0x4b9bd0, 1),
    corners: createLightStripMaterial('101 restrained white corners', 0x9eaea8, 1),
    setDaylight,
  };
}

function addWallPattern(
  material: Material,
  key: string,
  patternGlsl: string,
  vectorUniforms: Record<string, Vector3> = {},
): void {
  addShaderPatchWithScenePosition(material, key, (shader) => {
    for (const [name, value] of Object.entries(vectorUniforms)) {
      shader.uniforms[name] = { value };
      // The key of `vectorUniforms` becomes the GLSL identifier, so it must be spelt exactly as in
      // the pattern.
      shader.fragmentShader = `uniform vec3 ${name};\n${shader.fragmentShader}`;
    }
    // The pattern goes after the include, where `diffuseColor` already holds the material's
    // colour, and before lighting is worked out. The include itself must stay in the replacement.
    shader.fragmentShader = shader.fragmentShader.replace(
      '#include <color_fragment>',
      `#include <color_fragment>\n${patternGlsl}`,
    );
  });
}
