import {
  type Material,
  type MeshStandardMaterial,
  Vector2,
  Vector4,
  type WebGLProgramParametersWithUniforms,
} from 'three';
import { FACADE_FRAGMENT, FACADE_VERTEX } from '../buildings/facade-shader';
import { addScenePositionVaryings, addShaderPatch } from '../geometry/shader-patch';
import type { CityLightingState } from './city-lighting';

export type WindowLightingOptions = {
  /** Lit windows fade out between these distances from the city's centre, metres. */
  range?: readonly [near: number, far: number];
  strength?: number;
  /**
   * What all buildings are used for, such as homes or offices: a value of `LIGHTING_USE`. If null, the use of each
   * building is read from the vertex attribute `cityUse`.
   */
  windowUse?: number | null;
};
export type CityLighting = (state: Pick<CityLightingState, 'windows' | 'darkness'>) => void;

export type FacadeHandle = {
  readonly enabled: boolean;
  setEnabled(on: boolean): void;
  lighting: CityLighting;
};

/** With low precision, phones compute pseudo-random numbers that show as stripes on the walls. */
const PRECISION = 'highp';

/** Makes a material show lit windows on the walls of buildings. How many are lit depends on the hour. */
export function applyWindowLighting(
  material: Material,
  { range = [4500, 8500], strength = 0.65, windowUse = null }: WindowLightingOptions = {},
): CityLighting {
  const occupancy = { value: new Vector4() };
  const darkness = { value: 0 };
  const fade = { value: new Vector2(...range) };
  const brightness = { value: strength };
  material.userData['cityWindowLighting'] = true;
  material.precision = PRECISION;

  addShaderPatch(material, `-city-occupancy-v2-${windowUse}`, (shader) => {
    Object.assign(shader.uniforms, {
      cityOccupancy: occupancy,
      cityDarkness: darkness,
      cityFade: fade,
      cityStrength: brightness,
    });
    addWindowGrid(shader);
    if (windowUse === null) {
      shader.vertexShader = shader.vertexShader
        .replace('#include <common>', '#include <common>\nattribute float cityUse;\nvarying float vCityUse;')
        .replace('#include <begin_vertex>', '#include <begin_vertex>\nvCityUse = cityUse;');
    }
    shader.fragmentShader = shader.fragmentShader
      .replace(
        '#include <common>',
        /* glsl */ `#include <common>
        uniform vec4 cityOccupancy;
        uniform float cityDarkness;
        uniform vec2 cityFade;
        uniform float cityStrength;
        ${windowUse === null ? '#define CITY_USE\nvarying float vCityUse;' : `const float vCityUse = ${windowUse.toFixed(1)};`}`,
      )
      .replace('#include <emissivemap_fragment>', `#include <emissivemap_fragment>\n${OCCUPIED_WINDOWS}`);
  });

  return (state) => {
    occupancy.value.fromArray(state.windows);
    darkness.value = state.darkness;
  };
}

/**
 * Draws complete facades, with walls, windows, roofs, and lit windows at night. Only buildings whose `FacadeMeta` asks
 * for a detailed facade get them.
 */
export function applyContextFacadeShader(
  material: Material,
  { enabled = true }: { enabled?: boolean } = {},
): FacadeHandle {
  const shown = { value: enabled ? 1 : 0 };
  const darkness = { value: 0 };
  const occupancy = { value: new Vector4() };
  material.userData['contextFacadePilot'] = true;
  material.precision = PRECISION;

  addShaderPatch(material, '-context-facade-pilot-multi-airport-complete-window-rows-v14', (shader) => {
    Object.assign(shader.uniforms, { cfEnabled: shown, cfDarkness: darkness, cfOccupancy: occupancy });
    for (const [anchor, code] of Object.entries(FACADE_VERTEX)) {
      shader.vertexShader = shader.vertexShader.replace(anchor, code);
    }
    for (const [anchor, code] of Object.entries(FACADE_FRAGMENT)) {
      shader.fragmentShader = shader.fragmentShader.replace(anchor, code);
    }
  });

  return {
    get enabled() {
      return shown.value === 1;
    },
    setEnabled(on) {
      shown.value = on ? 1 : 0;
    },
    lighting(state) {
      darkness.value = state.darkness;
      occupancy.value.fromArray(state.windows);
    },
  };
}

const WARM_WINDOWS = 0xffd6a0;

/**
 * Adds lit windows, always the same ones, whatever the hour. Returns a function that switches all of them on or off.
 * Replaces earlier changes of the material's shader.
 */
export function applySteadyFacadeWindows(material: MeshStandardMaterial): (on: boolean) => void {
  material.emissive.set(WARM_WINDOWS);
  material.emissiveIntensity = 0;
  material.userData['facadeLighting'] = true;
  material.precision = PRECISION;
  material.onBeforeCompile = (shader) => {
    addWindowGrid(shader);
    shader.fragmentShader = shader.fragmentShader.replace(
      '#include <emissivemap_fragment>',
      `#include <emissivemap_fragment>\n${STEADY_WINDOWS}`,
    );
  };
  material.customProgramCacheKey = () => 'steady-facade-windows-v1';
  material.needsUpdate = true;
  return (on) => {
    material.emissiveIntensity = on ? 0.9 : 0;
  };
}

/** Adds GLSL functions that divide each wall into a grid of windows. */
function addWindowGrid(shader: WebGLProgramParametersWithUniforms): void {
  shader.fragmentShader = shader.fragmentShader.replace(
    '#include <common>',
    /* glsl */ `#include <common>
    vec2 cityWindowGrid(vec3 place, vec3 normal, vec2 window) {
      vec2 along = normalize(vec2(normal.z + 0.00001, -normal.x));
      return vec2(dot(place.xz, along), place.y) / window;
    }
    float cityHash(vec2 cell) {
      return fract(sin(dot(cell, vec2(12.9898, 78.233))) * 43758.5453);
    }`,
  );
  addScenePositionVaryings(shader);
}

// Lights some windows of each building. How many depends on its use. They fade with the distance from the centre of the
// city, which is at (0, 260) in the scene. Facades that draw their own windows are skipped.
const OCCUPIED_WINDOWS = /* glsl */ `
{
  vec3 normal = normalize(vSceneNormal);
  vec2 grid = cityWindowGrid(vScenePlace, normal, vec2(5.6, 3.4));
  vec2 blur = fwidth(grid);
  bool shown = cityDarkness > 0.0 && abs(normal.y) <= 0.2 && vScenePlace.y >= 2.0;
  #ifdef CONTEXT_FACADE
    shown = shown && vFacade.x < 0.001;
  #endif
  if (shown) {
    vec2 cell = fract(grid);
    float density = vCityUse > 3.5 ? 0.0
      : vCityUse < 0.5 ? cityOccupancy.x
      : vCityUse < 1.5 ? cityOccupancy.y
      : vCityUse < 2.5 ? cityOccupancy.z
      : cityOccupancy.w;
    float chance = cityHash(floor(grid));
    float lit = density < 0.0001 ? 0.0 : 1.0 - smoothstep(density - 0.006, density + 0.006, chance);
    float detail = 1.0 - smoothstep(0.22, 0.65, max(blur.x, blur.y));
    float pane = smoothstep(0.26, 0.32, cell.x) * (1.0 - smoothstep(0.67, 0.73, cell.x))
      * smoothstep(0.31, 0.37, cell.y) * (1.0 - smoothstep(0.66, 0.72, cell.y));
    float fade = 1.0 - smoothstep(cityFade.x, cityFade.y, distance(vScenePlace.xz, vec2(0.0, 260.0)));
    // single windows nearby, an even glow from a distance
    float glow = fade * (pane * lit * detail + (1.0 - detail) * density * 0.055);
    bool isOffice = vCityUse > 0.5 && vCityUse < 1.5;
    vec3 neutral = vec3(1.0, 0.94, 0.84);
    vec3 tint = mix(isOffice ? vec3(0.76, 0.85, 1.0) : neutral, isOffice ? neutral : vec3(1.0, 0.69, 0.40),
      fract(chance * 74.83));
    totalEmissiveRadiance += tint * glow * cityStrength * cityDarkness;
  }
}`;

const STEADY_WINDOWS = /* glsl */ `
{
  vec3 normal = normalize(vSceneNormal);
  vec2 grid = cityWindowGrid(vScenePlace, normal, vec2(3.2, 3.4));
  vec2 cell = fract(grid);
  bool pane = cell.x >= 0.2 && cell.x <= 0.76 && cell.y >= 0.3 && cell.y <= 0.73;
  bool lit = pane && cityHash(floor(grid)) >= 0.24 && abs(normal.y) <= 0.2 && vScenePlace.y >= 1.5;
  totalEmissiveRadiance *= lit ? 1.0 : 0.0;
}`;
