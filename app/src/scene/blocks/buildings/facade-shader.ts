/*
 * Builds the GLSL that draws roofs, walls and windows on plain building geometry without textures.
 * In the vertex shader, describeFacade turns the height, packed seed and kind of a building into
 * colours, a surface look and a window grid, and hands them on as varyings. The fragment code for
 * the colour then works out facadeLook, facadeCell, facadePane and facadeNear, which the code for
 * roughness, metalness and glow reads, so it must come first in the shader. Where vFacade.x is 0,
 * each of these steps leaves the material as it was. The palette code is generated from the
 * TypeScript palettes while the module loads.
 */
import { Color } from 'three';
import { ROOF_STEP, roofMaterials } from './classes';
import { facadePalettes, roofPalettes } from './palettes';

// Shader code of the facades. Values that belong to a whole building are computed in the vertex shader, which is
// faster. Pseudo-random choices must be made there: interpolated values differ slightly from pixel to pixel, so a
// choice that the fragment shader makes from them would become noise. Integers can be passed on, because the fragment
// shader rounds them.

/**
 * Kinds of surfaces. The order matters: roofs come first, up to TILE_ROOF, and walls with windows last, from
 * STANDARD_WINDOWS on.
 */
const LOOKS = [
  'PLAIN_ROOF',
  'CONCRETE_ROOF',
  'METAL_ROOF',
  'TILE_ROOF',
  'PLAIN_WALL',
  'STANDARD_WINDOWS',
  'TALL_WINDOWS',
  'GRILLE_WINDOWS',
]
  .map((name, number) => `#define ${name} ${number}`)
  .join('\n');
/**
 * Number of steps in which a seed travels to the fragment shader, written as a GLSL float literal.
 * The vertex shader sends floor(seed * 65536), and the fragment shader rounds and divides by the
 * same number, so both must use this constant. A seed of 0.3 travels as 19660; if interpolation
 * yields 19660.02, rounding still gives 19660, and all pixels of the building get the same
 * 0.29999.
 */
const SEED_STEPS = '65536.0';

/**
 * Both shaders include this text, because a varying must be declared with the same type in both
 * for the program to link. The defines for the looks come along, so that both stages agree on the
 * numbers. Within one wall or roof only vFacadePlace and vFacadeReview change from vertex to
 * vertex. On walls vFacadePlace.y is below 0 under the lowest row and above the number of rows at
 * the parapet, and no window is drawn there.
 */
const VARYINGS = /* glsl */ `
varying vec4 vFacade; // x: 1 if there is a facade, otherwise 0, y: kind of surface, z: rows of windows, w: seed
varying vec2 vFacadePlace; // position: on walls counted in windows and rows, on roofs in metres
varying vec3 vFacadeSurface;
varying vec3 vFacadeTrim;
varying vec4 vFacadeGlass; // colour of the glass, and the share of lit windows
// Only for roofs with a pattern of their own: x and y are the position on the roof (0 to 1), z is the pattern's number.
varying vec3 vFacadeReview;
${LOOKS}`;

/** Code for the vertex shader, by the line of the three.js shader that it replaces. */
export const FACADE_VERTEX: Readonly<Record<string, string>> = {
  '#include <common>': /* glsl */ `#include <common>
// x: height, y: roof material and seed in one number (see packRandomSeedAndRoof), z: kind of facade,
// w: 1 if the building has a detailed facade, otherwise 0
attribute vec4 contextFacadeMeta;
// Walls: metres along the wall, metres up, 1.
// Roofs: metres along the building's front, metres out from the front, 0.
attribute vec3 contextFacadeLocal;
attribute vec3 contextRoofReview;
uniform float cfEnabled;
uniform float cfDarkness;
uniform vec4 cfOccupancy;
${VARYINGS}

void describeFacade() {
  float height = contextFacadeMeta.x;
  float seed = fract(contextFacadeMeta.y);
  float roofMaterial = floor(contextFacadeMeta.y / ${ROOF_STEP.toFixed(1)});
  float kind = contextFacadeMeta.z;
  vec4 seeds = fract(seed * vec4(17.0, 31.0, 47.0, 73.0));

  vec3 wall = vec3(1.0);
  vec3 roof = vec3(0.5);
  vec3 trim = vec3(0.5);
  vec3 glass = vec3(0.3);
${facadePaletteShaderSource()}
  wall = wall * mix(0.90, 1.08, seeds.z) + (seeds.w - 0.5) * vec3(0.012, 0.008, -0.008);
  roof *= mix(0.88, 1.08, fract(109.0 * seed));
  trim *= mix(0.93, 1.07, fract(151.0 * seed));
  glass *= mix(0.94, 1.06, fract(193.0 * seed));

  bool isRoof = contextFacadeLocal.z < 0.5;
  bool isLandmark = kind > 3.5;
  bool isIndustrial = kind > 1.5;
  bool isOffice = kind > 0.5 && !isIndustrial;
  int look = PLAIN_WALL;
  float rows = 0.0;
  vFacadePlace = contextFacadeLocal.xy;
  if (isRoof) {
    look = isLandmark ? PLAIN_ROOF : CONCRETE_ROOF + int(roofMaterial + 0.5);
  } else if (kind < 2.5) {
    bool hasGrilles = kind < 0.5 && height <= 22.0 && seeds.w > 0.4;
    look = isOffice ? TALL_WINDOWS : hasGrilles ? GRILLE_WINDOWS : STANDARD_WINDOWS;
    // whole rows fit between the sill and the parapet
    float bottom = isIndustrial ? 0.55 * height : 0.65;
    float span = max(0.01, height - 0.5 - bottom);
    float allRows = clamp(floor(span / (isIndustrial ? 4.8 : 3.3) + 0.5), 1.0, 100.0);
    rows = span >= 1.2 ? allRows : 0.0;
    float bay = isIndustrial ? 5.5 : isOffice ? 3.0 : 3.8;
    vFacadePlace = vec2(contextFacadeLocal.x / bay, (contextFacadeLocal.y - bottom) * allRows / span);
  }

  vFacade = vec4(cfEnabled * contextFacadeMeta.w, float(look), rows, floor(seed * ${SEED_STEPS}));
  vFacadeSurface = isLandmark ? vec3(1.0) : isRoof ? roof : wall;
  vFacadeTrim = trim;
  vFacadeGlass = vec4(glass, kind < 0.5 ? cfOccupancy.x : cfOccupancy.y);
  vFacadeReview = isRoof && !isLandmark ? contextRoofReview : vec3(0.0);
}`,
  '#include <project_vertex>': /* glsl */ `#include <project_vertex>
  describeFacade();
  #ifdef USE_COLOR_ALPHA
    // buildings with a facade are clear of the haze when they are near, and almost clear at night
    float facadeClear = max(1.0 - smoothstep(1500.0, 3500.0, length(mvPosition.xyz)), 0.82 * cfDarkness);
    vColor.a = mix(vColor.a, 1.0, contextFacadeMeta.w * facadeClear);
  #endif`,
};

/**
 * Each roof pattern fades out twice: with distance, from 180 to 750 m, and when a pixel covers too
 * much of one repeat, which would otherwise shimmer. Ribs, for example, start to fade at 0.12 *
 * 0.6 = 0.072 m per pixel and are gone at 0.27 m. The blur is passed in because derivatives taken
 * after fract would jump at every joint. The code after the two branches draws concrete panels of
 * 3 m. reviewedRoof then covers 95 % of that result at any distance; its later conditions
 * overwrite earlier ones, so for profile 2 the last tone also covers the right edge.
 */
const ROOFS = /* glsl */ `
vec3 roofSurface(vec3 surface, int look, vec2 place, vec2 blur, float viewDistance, float seed) {
  float near = 1.0 - smoothstep(180.0, 750.0, viewDistance);
  if (near <= 0.0 || look == PLAIN_ROOF) return surface;
  if (look == METAL_ROOF) { // a rib every 0.6 m
    float rib = 0.5 + 0.5 * cos(6.2831853 * place.x / 0.6);
    float resolve = 1.0 - smoothstep(0.12, 0.45, max(blur.x / 0.6, 0.001));
    return surface * mix(1.0, mix(0.84, 1.06, rib), near * resolve);
  }
  if (look == TILE_ROOF) { // odd rows are shifted by half a tile
    vec2 size = vec2(0.40, 0.30);
    vec2 tile = place / size;
    vec2 soft = max(blur / size, vec2(0.0001));
    tile.x += 0.5 * mod(floor(tile.y), 2.0);
    vec2 gap = 1.0 - smoothstep(vec2(0.035, 0.07), vec2(0.035, 0.07) + soft, fract(tile));
    float resolve = 1.0 - smoothstep(0.12, 0.40, max(soft.x, soft.y));
    return surface * mix(1.0, 1.0 - 0.28 * max(gap.x, gap.y), near * resolve);
  }
  vec2 panel = place / 3.0;
  vec2 soft = max(blur / 3.0, vec2(0.0001));
  vec2 edge = 0.5 - abs(fract(panel) - 0.5);
  vec2 gap = 1.0 - smoothstep(vec2(0.004), vec2(0.004) + soft, edge);
  float tone = fract(sin(dot(floor(panel), vec2(12.9898, 78.233)) + 31.0 * seed) * 43758.5453);
  float resolve = 1.0 - smoothstep(0.15, 0.45, max(soft.x, soft.y));
  return surface * mix(1.0, mix(0.94, 1.04, tone) - 0.09 * max(gap.x, gap.y), near * resolve);
}

vec3 reviewedRoof(vec3 surface, vec3 review) {
  if (review.z < 0.5) return surface;
  vec2 place = clamp(review.xy, 0.0, 1.0);
  int profile = int(review.z + 0.5);
  vec3 tone;
  if (profile == 1) {
    tone = ${toLinearVec3(0xa6a79c)};
    if (place.x > 0.28 && place.x < 0.48) tone = ${toLinearVec3(0x717b70)};
    if (place.x > 0.73) tone = ${toLinearVec3(0x8c8e80)};
  } else if (profile == 4) {
    tone = ${toLinearVec3(0x888b82)};
  } else {
    tone = ${toLinearVec3(0x424844)};
    if (place.x < 0.13 || place.x > 0.83 || place.y < 0.12 || place.y > 0.88) tone = ${toLinearVec3(0x989b8f)};
    if (place.x > 0.45 && place.x < 0.53) tone = ${toLinearVec3(0x687c69)};
    if (profile == 2 && place.x > 0.55) tone = ${toLinearVec3(0x929b8d)};
  }
  float seam = 1.0 - smoothstep(0.012, 0.025, abs(fract(6.0 * place.x) - 0.5));
  return mix(surface, tone * (1.0 - 0.09 * seam), 0.95);
}`;

/**
 * The fragment code uses these panes for both glass and glow, so lit areas match the drawn
 * windows. Their area also sets the average glow from afar: a usual pane fills 0.64 * 0.49 = 0.31
 * of its cell, so half the windows lit give about 0.16. The softness must stay above 0, since
 * smoothstep is undefined for equal edges; facadeBlur has a minimum for this. A grille divides the
 * pane into 4 by 2 fields, other windows get one bar in the middle of the cell. Bars also extend
 * outside the pane, so the caller multiplies them by facadePane.
 */
const WINDOWS = /* glsl */ `
// Edges of a pane within its cell, 0 to 1: left, bottom, right, top.
const vec4 TALL_PANE = vec4(0.06, 0.07, 0.94, 0.93);
const vec4 USUAL_PANE = vec4(0.18, 0.29, 0.82, 0.78);

float withinBox(vec2 cell, vec4 box, vec2 soft) {
  vec2 inside = smoothstep(box.xy - soft, box.xy + soft, cell) * (1.0 - smoothstep(box.zw - soft, box.zw + soft, cell));
  return inside.x * inside.y;
}

float windowBars(vec2 cell, vec4 pane, vec2 soft, int look, float viewDistance) {
  if (look != GRILLE_WINDOWS) {
    float mullion = 1.0 - smoothstep(0.012, 0.012 + soft.x, abs(cell.x - 0.5));
    return mullion * (1.0 - smoothstep(0.12, 0.4, soft.x));
  }
  vec2 steps = vec2(4.0, 2.0) / (pane.zw - pane.xy);
  vec2 grid = (cell - pane.xy) * steps;
  vec2 blur = soft * steps;
  vec2 line = 1.0 - smoothstep(vec2(0.045), vec2(0.045) + blur, 0.5 - abs(fract(grid) - 0.5));
  return max(line.x, line.y) * (1.0 - smoothstep(130.0, 450.0, viewDistance))
    * (1.0 - smoothstep(0.12, 0.45, max(blur.x, blur.y)));
}`;

/** Code for the fragment shader, by the line of the three.js shader that it replaces. */
export const FACADE_FRAGMENT: Readonly<Record<string, string>> = {
  '#include <common>': /* glsl */ `#include <common>
#define CONTEXT_FACADE
uniform float cfDarkness;
${VARYINGS}
${ROOFS}
${WINDOWS}`,

  '#include <color_fragment>': /* glsl */ `#include <color_fragment>
  int facadeLook = int(vFacade.y + 0.5);
  float facadeRows = floor(vFacade.z + 0.5);
  float facadeSeed = floor(vFacade.w + 0.5) / ${SEED_STEPS};
  vec2 facadeGrid = vec2(vFacadePlace.x, min(vFacadePlace.y, facadeRows - 0.001));
  vec2 facadeCell = fract(facadeGrid);
  vec2 facadeBlur = max(fwidth(vFacadePlace), vec2(0.0001));
  float facadeActive = vFacadePlace.y >= 0.0 && vFacadePlace.y <= facadeRows ? 1.0 : 0.0;
  float facadeNear = 0.0; // how much of the walls' detail is drawn
  float facadePane = 0.0;
  if (vFacade.x > 0.001) {
    vec3 surface = vFacadeSurface;
    float viewDistance = length(vViewPosition);
    if (facadeLook <= TILE_ROOF) {
      surface = roofSurface(surface, facadeLook, vFacadePlace, facadeBlur, viewDistance, facadeSeed);
      surface = reviewedRoof(surface, vFacadeReview);
    } else if (facadeLook >= STANDARD_WINDOWS) {
      facadeNear = (1.0 - smoothstep(550.0, 1400.0, viewDistance))
        * (1.0 - smoothstep(0.12, 0.4, max(facadeBlur.x, facadeBlur.y)));
    }
    if (facadeNear > 0.001) {
      vec4 box = facadeLook == TALL_WINDOWS ? TALL_PANE : USUAL_PANE;
      float frame = withinBox(facadeCell, box + vec4(-0.035, -0.035, 0.035, 0.035), facadeBlur) * facadeActive;
      facadePane = withinBox(facadeCell, box, facadeBlur) * facadeActive;
      surface = mix(surface, vFacadeTrim, frame * facadeNear);
      surface = mix(surface, vFacadeGlass.rgb, facadePane * facadeNear);
      float bars = windowBars(facadeCell, box, facadeBlur, facadeLook, viewDistance);
      surface = mix(surface, 0.8 * vFacadeTrim, bars * facadePane * facadeNear);
      facadePane *= 1.0 - bars;
      float band = 1.0 - smoothstep(0.02, 0.06, abs(facadeCell.y - 0.06));
      surface *= 1.0 - band * facadeActive * facadeNear * 0.10;
    }
    diffuseColor.rgb *= mix(vec3(1.0), surface, vFacade.x);
  }`,

  '#include <roughnessmap_fragment>': /* glsl */ `#include <roughnessmap_fragment>
  float facadeRoughness = facadeLook > TILE_ROOF ? 0.90
    : facadeLook == METAL_ROOF ? 0.48
    : facadeLook == TILE_ROOF ? 0.82
    : 0.96;
  roughnessFactor = mix(roughnessFactor, mix(facadeRoughness, 0.28, facadePane * facadeNear), vFacade.x);`,

  '#include <metalnessmap_fragment>': /* glsl */ `#include <metalnessmap_fragment>
  metalnessFactor = mix(metalnessFactor, facadeLook == METAL_ROOF ? 0.12 : 0.0, vFacade.x);`,

  '#include <lights_physical_fragment>': /* glsl */ `
  if (vFacade.x > 0.001) {
    float facadeGlow = 0.0;
    if (cfDarkness > 0.0 && facadeLook >= STANDARD_WINDOWS) {
      float density = vFacadeGlass.a;
      #ifdef CITY_USE
        if (vCityUse > 3.5) density = 0.0; // never lit, such as houses inside the airport
      #endif
      vec4 box = facadeLook == TALL_WINDOWS ? TALL_PANE : USUAL_PANE;
      vec2 cell = floor(facadeGrid) + 31.0 * facadeSeed;
      // not <=, because the random number can be 0: then some windows would be lit at a density of 0
      float lit = fract(sin(dot(cell, vec2(12.9898, 78.233))) * 43758.5453) < density ? 1.0 : 0.0;
      float mean = (box.z - box.x) * (box.w - box.y) * density;
      float resolve = 1.0 - smoothstep(0.18, 0.75, max(facadeBlur.x, facadeBlur.y));
      // windows still glow at distances where the walls have no detail
      facadeGlow = mix(mean, withinBox(facadeCell, box, facadeBlur) * lit, resolve) * facadeActive;
      facadeGlow = mix(facadeGlow, facadePane * lit, facadeNear);
    }
    totalEmissiveRadiance = mix(totalEmissiveRadiance, vec3(1.0, 0.72, 0.42) * facadeGlow * 2.5 * cfDarkness, vFacade.x);
  }
  #include <lights_physical_fragment>`,
};

/**
 * Returns GLSL code that chooses the colours of wall, trim, glass and roof in the same way as `computeFacadePalette`.
 */
export function facadePaletteShaderSource(): string {
  // The index in facadePalettes is the kind that the attribute carries, so reordering the palettes
  // recolours buildings. A kind without a palette keeps the defaults set in describeFacade. Trim
  // and glass reuse seeds that also vary the wall's brightness and tint, so these choices are not
  // independent of each other.
  const walls = facadePalettes.map(
    ({ walls, trim, glass }, kind) => /* glsl */ `  if (abs(kind - ${kind}.0) < 0.5) {
${createColourChoiceCode('wall', 'seeds.x', walls)}
${createColourChoiceCode('trim', 'seeds.z', trim)}
${createColourChoiceCode('glass', 'seeds.w', glass)}
  }`,
  );
  // The index in roofMaterials must match the number packed into the attribute. describeFacade
  // also adds that number to CONCRETE_ROOF to get the look, so 1 means METAL_ROOF and 2 means
  // TILE_ROOF. A new order here needs the same order in LOOKS.
  const roofs = roofMaterials.map(
    (material, number) => /* glsl */ `  if (abs(roofMaterial - ${number}.0) < 0.5) {
${createColourChoiceCode('roof', 'seeds.y', roofPalettes[material])}
  }`,
  );
  // The result is pasted into describeFacade after the default colours and before the random
  // brightness, and relies on the local names declared there.
  return [...walls, ...roofs].join('\n');
}

/**
 * Writes one assignment for each colour, and the last one whose threshold the seed reaches wins.
 * With four colours the thresholds are 0.25, 0.5 and 0.75, so a seed of 0.6 sets colours 0, 1 and
 * 2 in turn and ends with 2. This works only while the thresholds ascend. An empty list yields no
 * code, and the default colour stays.
 */
function createColourChoiceCode(target: string, seed: string, colours: readonly number[]): string {
  return colours
    .map((colour, index) => {
      // The fixed decimals make this a float literal in GLSL, such as 0.500000 for the second of
      // two colours.
      const minSeed = (index / colours.length).toFixed(6);
      // The first colour needs no condition, because it also serves the seeds below the first
      // threshold.
      const condition = index > 0 ? `if (${seed} >= ${minSeed}) ` : '';
      return `    ${condition}${target} = ${toLinearVec3(colour)};`;
    })
    .join('\n');
}

/**
 * Color converts the sRGB hex value to three.js's linear working space, in which the shader
 * calculates; 0x808080 becomes about 0.21586 per channel, not 0.5. This must remain a hoisted
 * function declaration, because the shader constants above call it while the module loads.
 */
function toLinearVec3(hex: number): string {
  // Fixed decimals keep the point in whole values such as 1.00000 and avoid exponents. Five digits
  // suffice: the darkest 8-bit steps are about 0.0003 apart.
  const parts = new Color(hex).toArray().map((part) => part.toFixed(5));
  return `vec3(${parts.join(', ')})`;
}
