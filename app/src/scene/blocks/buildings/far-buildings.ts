import { BufferAttribute, type BufferGeometry, Color, MeshStandardMaterial, Vector4 } from 'three';
import { addShaderPatch } from '../geometry/shader-patch';
import { type SlicedBuild, withoutPauses } from '../geometry/sliced-build';
import { fadeIntoHaze } from '../geometry/vertex-haze';
import type { CityLightingState } from '../lights/city-lighting';
import type { ContextBuilding } from './classes';
import { countBlockCorners, createBlocks, simplifyFootprint } from './footprints';

export type FarBuilding = {
  building: ContextBuilding;
  /** Heights in metres. */
  base: number;
  top: number;
  opacity?: number;
  /** 0 homes, 1 offices, 2 shops, 3 hotels, 4 never lit */
  windowUse?: number | undefined;
  /** Among all buildings of its city. */
  place?: number;
};
export type FarPalette = { wall: number; roof: number; window: string };

const UNLIT = 4;
const BUILDINGS_PER_STEP = 64;

/** All buildings as one shape with flat colours. */
export function* buildFarBuildingsInSlices(
  entries: readonly FarBuilding[],
  paletteOf: (building: ContextBuilding) => FarPalette,
): SlicedBuild<BufferGeometry> {
  const rings = entries.map(({ building }) => simplifyFootprint(building.points));
  const corners = rings.reduce((sum, ring) => sum + countBlockCorners(ring), 0);
  const blocks = createBlocks(corners);
  const colours = new Uint8Array(corners * 4);
  const wholeColours = new Uint32Array(colours.buffer);
  const uses = new Uint8Array(corners);
  const hue = new Color();
  const pixel = new Uint8Array(4);
  const wholePixel = new Uint32Array(pixel.buffer);
  const colourOf = (hex: number, opacity: number): number => {
    const { r, g, b } = hue.set(hex);
    pixel.set([r * 255, g * 255, b * 255, opacity * 255].map(Math.round));
    return wholePixel[0]!;
  };
  for (const [place, { building, base, top, opacity = 1, windowUse = 0 }] of entries.entries()) {
    if (place % BUILDINGS_PER_STEP === BUILDINGS_PER_STEP - 1) yield;
    const { wall, roof, window } = paletteOf(building);
    const ring = rings[place]!;
    const { first, end } = blocks.add(ring, base, top);
    const walls = first + ring.length;
    wholeColours.fill(colourOf(roof, opacity), first, walls);
    wholeColours.fill(colourOf(wall, opacity), walls, end);
    uses.fill(UNLIT, first, walls);
    uses.fill(window === 'none' ? UNLIT : windowUse, walls, end);
  }
  const geometry = blocks.finish();
  const parts = geometry.getAttribute('normal').array;
  const normals = new Int8Array(parts.length);
  for (let at = 0; at < parts.length; at++) normals[at] = parts[at]! * 127;
  geometry.setAttribute('normal', new BufferAttribute(normals, 3, true));
  geometry.setAttribute('color', new BufferAttribute(colours, 4, true));
  geometry.setAttribute('farBuildingUse', new BufferAttribute(uses, 1));
  return geometry;
}

export const buildFarBuildingGeometry = withoutPauses(buildFarBuildingsInSlices);

/** Lights the walls of far buildings with the even glow of the windows that are lit at that hour. */
export function createFarBuildingMaterial(color = 0xffffff): {
  material: MeshStandardMaterial;
  lighting(state: Partial<Pick<CityLightingState, 'windows'>>): void;
} {
  const material = new MeshStandardMaterial({ color, roughness: 0.94, vertexColors: true });
  const occupancy = { value: new Vector4() };
  addShaderPatch(material, 'airport-far-building-v1', (shader) => {
    shader.uniforms['farBuildingOccupancy'] = occupancy;
    shader.vertexShader = shader.vertexShader
      .replace('#include <common>', `${NO_SHADOWS}\n#include <common>\n${GLOW_DECLARATIONS}`)
      .replace('#include <begin_vertex>', `#include <begin_vertex>\n${GLOW}`);
    shader.fragmentShader = shader.fragmentShader
      .replace('#include <common>', `${NO_SHADOWS}\n#include <common>\nvarying vec3 vFarBuildingGlow;`)
      .replace(
        '#include <emissivemap_fragment>',
        '#include <emissivemap_fragment>\ntotalEmissiveRadiance += vFarBuildingGlow;',
      );
    fadeIntoHaze(shader);
  });
  return {
    material,
    lighting({ windows = NO_WINDOWS }) {
      occupancy.value.fromArray(windows);
    },
  };
}

const NO_WINDOWS = [0, 0, 0, 0];
/** None of these buildings receives shadows, but each corner would look up its place in the shadow map. */
const NO_SHADOWS = '#undef USE_SHADOWMAP';
const GLOW_DECLARATIONS = /* glsl */ `
attribute float farBuildingUse;
uniform vec4 farBuildingOccupancy; // holds the darkness already
varying vec3 vFarBuildingGlow;`;
const GLOW = /* glsl */ `
float farGlow = farBuildingUse > 3.5 ? 0.0
  : farBuildingUse < 0.5 ? farBuildingOccupancy.x
  : farBuildingUse < 1.5 ? farBuildingOccupancy.y
  : farBuildingUse < 2.5 ? farBuildingOccupancy.z
  : farBuildingOccupancy.w;
bool isOffice = farBuildingUse > 0.5 && farBuildingUse < 1.5;
vFarBuildingGlow = (isOffice ? vec3(0.86, 0.89, 0.95) : vec3(1.0, 0.81, 0.63)) * farGlow * 0.35;`;
