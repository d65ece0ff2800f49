import { BufferAttribute, type BufferGeometry, Color, MeshStandardMaterial, Vector4 } from 'three';
import { addShaderPatch } from '../geometry/shader-patch';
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
};
export type FarPalette = { wall: number; roof: number; window: string };

const UNLIT = 4;

/** All buildings as one shape with flat colours. */
export function buildFarBuildingGeometry(
  entries: readonly FarBuilding[],
  paletteOf: (building: ContextBuilding) => FarPalette,
): BufferGeometry {
  const rings = entries.map(({ building }) => simplifyFootprint(building.points));
  const corners = rings.reduce((sum, ring) => sum + countBlockCorners(ring), 0);
  const blocks = createBlocks(corners);
  const colours = new Uint8Array(corners * 4);
  const uses = new Uint8Array(corners);
  const hue = new Color();
  entries.forEach(({ building, base, top, opacity = 1, windowUse = 0 }, place) => {
    const { wall, roof, window } = paletteOf(building);
    const [wallBytes, roofBytes] = [wall, roof].map((hex) => [...hue.set(hex).toArray(), opacity].map(toByte));
    const ring = rings[place]!;
    const { first, end } = blocks.add(ring, base, top);
    const walls = first + ring.length;
    for (let vertex = first; vertex < end; vertex += 1) {
      colours.set(vertex < walls ? roofBytes! : wallBytes!, vertex * 4);
      uses[vertex] = vertex < walls || window === 'none' ? UNLIT : windowUse;
    }
  });
  const geometry = blocks.finish();
  const normals = Int8Array.from(geometry.getAttribute('normal').array, (part) => part * 127);
  geometry.setAttribute('normal', new BufferAttribute(normals, 3, true));
  geometry.setAttribute('color', new BufferAttribute(colours, 4, true));
  geometry.setAttribute('farBuildingUse', new BufferAttribute(uses, 1));
  return geometry;
}

const toByte = (share: number): number => Math.round(share * 255);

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
      .replace('#include <common>', `#include <common>\n${GLOW_DECLARATIONS}`)
      .replace('#include <begin_vertex>', `#include <begin_vertex>\n${GLOW}`);
    shader.fragmentShader = shader.fragmentShader
      .replace('#include <common>', '#include <common>\nvarying vec3 vFarBuildingGlow;')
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
