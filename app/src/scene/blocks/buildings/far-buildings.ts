/*
 * Merges many distant buildings into one geometry and creates the material that draws them.
 * Footprints are simplified and their vertices counted first, so that all arrays get their final
 * size before the first block is added. Each block then returns its vertex range, and colours and
 * window uses are filled over that range. The `farBuildingUse` attribute joins the two halves: the
 * builder writes it, and the vertex shader uses it to choose one of the four lit shares that
 * `lighting` stores in a uniform.
 */
import { BufferAttribute, type BufferGeometry, Color, MeshStandardMaterial, Vector4 } from 'three';

import { addShaderPatch } from '../geometry/shader-patch';
import { type SlicedBuild, withoutPauses } from '../geometry/sliced-build';
import { mixFogByVertexAlpha } from '../geometry/vertex-haze';
import type { CityLightingState } from '../lights/city-lighting';
import { type ContextBuilding, LIGHTING_USE } from './classes';
import { countBlockVertices, createBlockBuilder, simplifyFootprint } from './footprints';

export type FarBuilding = {
  building: ContextBuilding;
  /** Heights of the bottom and the top, metres. */
  base: number;
  top: number;
  /**
   * From 0 to 1, and 1 if left out. It ends up in the alpha byte of the vertex colour.
   */
  opacity?: number;
  /** Decides when the windows are lit: a value of `LIGHTING_USE`. */
  windowUse?: number | undefined;
};
/**
 * `window` is compared with 'none' here and has no other effect: such a building stays dark at
 * night.
 */
export type FarPalette = { wall: number; roof: number; window: string };

const BUILDINGS_PER_STEP = 64;

/** Builds one geometry with all buildings, in flat colours. */
export function* buildFarBuildingsInSlices(
  entries: readonly FarBuilding[],
  paletteOf: (building: ContextBuilding) => FarPalette,
): SlicedBuild<BufferGeometry> {
  const rings = entries.map(({ building }) => simplifyFootprint(building.points));
  // The count must come from the same simplified rings that are added below. Typed arrays cannot
  // grow, and writes past their end are silently dropped.
  const vertexCount = rings.reduce((sum, ring) => sum + countBlockVertices(ring), 0);
  const blocks = createBlockBuilder(vertexCount);
  const colours = new Uint8Array(vertexCount * 4);
  // A second view of the same bytes, so one 32-bit write sets red, green, blue and alpha of a
  // vertex.
  const packedColours = new Uint32Array(colours.buffer);
  const windowUses = new Uint8Array(vertexCount);
  const color = new Color();
  const rgba = new Uint8Array(4);
  const sameBytesAsInteger = new Uint32Array(rgba.buffer);
  // Packs a colour into one integer. Writing bytes and reading them back as an integer keeps the
  // channel order right on any byte order. White with opacity 0.5 gives the bytes 255, 255, 255,
  // 128.
  const packColour = (hex: number, opacity: number): number => {
    const { r, g, b } = color.set(hex);
    rgba.set([r * 255, g * 255, b * 255, opacity * 255].map(Math.round));
    return sameBytesAsInteger[0]!;
  };
  for (const [index, { building, base, top, opacity = 1, windowUse = LIGHTING_USE.home }] of entries.entries()) {
    // The first pause comes at index 63, before that building is added, and then after every 64
    // more.
    if (index % BUILDINGS_PER_STEP === BUILDINGS_PER_STEP - 1) yield;
    const { wall, roof, window } = paletteOf(building);
    const ring = rings[index]!;
    const { firstVertex, endVertex } = blocks.add(ring, base, top);
    // Roof vertices come first, one per ring point. A square that starts at vertex 0 has its roof
    // in 0 to 3 and its walls in 4 to 19.
    const firstWallVertex = firstVertex + ring.length;
    packedColours.fill(packColour(roof, opacity), firstVertex, firstWallVertex);
    packedColours.fill(packColour(wall, opacity), firstWallVertex, endVertex);
    windowUses.fill(LIGHTING_USE.neverLit, firstVertex, firstWallVertex);
    windowUses.fill(window === 'none' ? LIGHTING_USE.neverLit : windowUse, firstWallVertex, endVertex);
  }
  const geometry = blocks.finish();
  const floatNormals = geometry.getAttribute('normal').array;
  const normals = new Int8Array(floatNormals.length);
  // Scales -1…1 to a signed byte, which takes 3 bytes per normal instead of 12. The `true` below
  // makes the GPU divide by 127 again.
  for (let at = 0; at < floatNormals.length; at++) normals[at] = floatNormals[at]! * 127;
  geometry.setAttribute('normal', new BufferAttribute(normals, 3, true));
  geometry.setAttribute('color', new BufferAttribute(colours, 4, true));
  // Not normalised, so the shader reads the plain number and can compare it with its thresholds.
  geometry.setAttribute('farBuildingUse', new BufferAttribute(windowUses, 1));
  return geometry;
}

export const buildFarBuildingGeometry = withoutPauses(buildFarBuildingsInSlices);

/**
 * Creates the material of distant buildings. At night their walls glow evenly, with the average brightness of lit and
 * dark windows.
 */
export function createFarBuildingMaterial(color = 0xffffff): {
  material: MeshStandardMaterial;
  lighting(state: Partial<Pick<CityLightingState, 'windows'>>): void;
} {
  const material = new MeshStandardMaterial({ color, roughness: 0.94, vertexColors: true });
  // Created outside the patch, so `lighting` can set values before the shader is compiled, and
  // later changes reach it without a new compilation.
  const shareUniform = { value: new Vector4() };
  addShaderPatch(material, 'airport-far-building-v1', (shader) => {
    shader.uniforms['farBuildingOccupancy'] = shareUniform;
    shader.vertexShader = shader.vertexShader
      .replace('#include <common>', `${NO_SHADOWS}\n#include <common>\n${GLOW_DECLARATIONS}`)
      .replace('#include <begin_vertex>', `#include <begin_vertex>\n${GLOW}`);
    shader.fragmentShader = shader.fragmentShader
      .replace('#include <common>', `${NO_SHADOWS}\n#include <common>\nvarying vec3 vFarBuildingGlow;`)
      .replace(
        '#include <emissivemap_fragment>',
        '#include <emissivemap_fragment>\ntotalEmissiveRadiance += vFarBuildingGlow;',
      );
    mixFogByVertexAlpha(shader);
  });
  return {
    material,
    // A state without `windows` turns all glow off; it does not keep the previous shares.
    lighting({ windows: litWindowShares = ALL_WINDOWS_DARK }) {
      shareUniform.value.fromArray(litWindowShares);
    },
  };
}

/** Shares of lit windows in homes, offices, shops and hotels. */
const ALL_WINDOWS_DARK = [0, 0, 0, 0];
/**
 * Shader line that removes the shadow code for distant buildings. With `receiveShadow = false` alone, each vertex would
 * still compute its position in the shadow map.
 */
const NO_SHADOWS = '#undef USE_SHADOWMAP';
const GLOW_DECLARATIONS = /* glsl */ `
attribute float farBuildingUse;
// Shares of lit windows in homes, offices, shops and hotels. All are 0 by day.
uniform vec4 farBuildingOccupancy;
varying vec3 vFarBuildingGlow;`;
/**
 * The thresholds lie halfway between whole numbers, so small float errors cannot pick the wrong
 * share. An office (1) with a share of 0.4 gets 0.4 × 0.35 = 0.14 of its bluish colour. Values
 * above 3.5 give no glow.
 */
const GLOW = /* glsl */ `
float farLitShare = farBuildingUse > 3.5 ? 0.0
  : farBuildingUse < 0.5 ? farBuildingOccupancy.x
  : farBuildingUse < 1.5 ? farBuildingOccupancy.y
  : farBuildingUse < 2.5 ? farBuildingOccupancy.z
  : farBuildingOccupancy.w;
bool isOffice = farBuildingUse > 0.5 && farBuildingUse < 1.5;
vFarBuildingGlow = (isOffice ? vec3(0.86, 0.89, 0.95) : vec3(1.0, 0.81, 0.63)) * farLitShare * 0.35;`;
