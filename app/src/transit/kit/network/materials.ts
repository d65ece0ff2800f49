/*
 * Creates the materials for drawing a metro network and switches them between day and night.
 * `createNetworkMaterials` builds one set, which starts in its daytime state, and
 * `setNetworkNight` later changes that same set in place, so every mesh that shares a material
 * follows at once. The track bed gets its sleepers from a shader patch instead of geometry, which
 * relies on the bed's texture coordinates being in metres.
 */
import {
  type ColorRepresentation,
  DoubleSide,
  LineBasicMaterial,
  MeshBasicMaterial,
  MeshStandardMaterial,
} from 'three';
import { addShaderPatch } from '../../../scene/blocks/geometry/shader-patch';
import { markPlainColour } from './still-batches';

/** Distance from a track's centre line to each of its rails, for standard gauge. */
export const RAIL_OFFSET_M = 0.7175;
/**
 * Pasted into the shader as text, like `RAIL_OFFSET_M`. Both need a decimal point there, because
 * GLSL does not divide or subtract an integer literal from a float.
 */
const SLEEPER_SPACING_M = 0.65;
const NIGHT_GLOW = { glass: 0.7, platform: 0.26 };

export const matte = (color: number, roughness = 0.8) =>
  markPlainColour(new MeshStandardMaterial({ color, roughness }));
export const unlit = (color: number) => markPlainColour(new MeshBasicMaterial({ color }));

/** Creates a transparent material for the underground view. */
export const translucent = (color: ColorRepresentation, opacity: number) =>
  new MeshBasicMaterial({
    color,
    opacity,
    transparent: true,
    depthWrite: false,
    side: DoubleSide,
    forceSinglePass: true,
    toneMapped: false, // bright enough to stand out against white roofs
  });

export function createNetworkMaterials() {
  const side = DoubleSide;
  return {
    bed: addSleeperShader(new MeshStandardMaterial({ color: 0x6c7376, roughness: 1, side })),
    rail: new MeshStandardMaterial({ color: 0xc0cbd1, metalness: 0.65, roughness: 0.4, side }),
    concrete: matte(0xb7c2c3, 0.85),
    platform: new MeshStandardMaterial({ color: 0xd4d7cf, roughness: 0.8, emissive: 0xffddaa, emissiveIntensity: 0 }),
    roof: new MeshStandardMaterial({ color: 0x78909a, roughness: 0.5, metalness: 0.25, side }),
    accent: matte(0xb8b744),
    glass: new MeshStandardMaterial({
      color: 0x3a6d7b,
      transparent: true,
      opacity: 0.46,
      roughness: 0.2,
      emissive: 0xffdfad,
      emissiveIntensity: 0,
    }),
    yellow: unlit(0xf0ce74),
    commuter: unlit(0x45bde8),
    express: unlit(0xc27ad9),
    lamp: new MeshBasicMaterial({ name: 'lamp', color: 0xffe8bf, visible: false }),
    xrayFloor: markPlainColour(translucent(0x5fd6d0, 0.22)),
    tunnelRing: new LineBasicMaterial({
      color: 0x87e7df,
      transparent: true,
      opacity: 0.3,
      depthWrite: false,
      toneMapped: false,
    }),
  };
}

export type NetworkMaterials = ReturnType<typeof createNetworkMaterials>;

/**
 * The glow colours are set when the materials are created, so only their intensity changes here.
 * The lamps have no daytime look and are hidden instead.
 */
export function setNetworkNight({ glass, platform, lamp }: NetworkMaterials, on: boolean): void {
  glass.emissiveIntensity = on ? NIGHT_GLOW.glass : 0;
  platform.emissiveIntensity = on ? NIGHT_GLOW.platform : 0;
  lamp.visible = on;
}

/** Draws bright sleeper ends under the rails. They fade out at distances where they would flicker. */
function addSleeperShader(bed: MeshStandardMaterial): MeshStandardMaterial {
  addShaderPatch(bed, 'rail-sleepers', (shader) => {
    // Both shaders must declare the same varying. It carries metres across the track, from the
    // centre line, and metres along it.
    const declarations = '#include <common>\nvarying vec2 vAcrossAlongM;';
    shader.vertexShader = shader.vertexShader
      .replace('#include <common>', declarations)
      .replace('#include <begin_vertex>', '#include <begin_vertex>\nvAcrossAlongM = uv;');
    // A sleeper end is fully bright up to 0.14 m beside the rail's line and 0.15 × 0.65 ≈ 0.1 m
    // either side of the sleeper's middle, where the colour is multiplied by 1.36. The effect
    // weakens once a pixel covers more than 0.10 m of track and is gone at 0.42 m.
    shader.fragmentShader = shader.fragmentShader.replace('#include <common>', declarations).replace(
      '#include <color_fragment>',
      /* glsl */ `#include <color_fragment>
      float pixelLengthM = fwidth(vAcrossAlongM.y);
      float toRailM = abs(abs(vAcrossAlongM.x) - ${RAIL_OFFSET_M});
      float underRailShare = 1.0 - smoothstep(0.14, 0.23, toRailM);
      float fromMiddleOfSleeper = abs(fract(vAcrossAlongM.y / ${SLEEPER_SPACING_M}) - 0.5);
      float sleeperShare = 1.0 - smoothstep(0.15, 0.23 + min(0.12, pixelLengthM), fromMiddleOfSleeper);
      float nearCameraShare = 1.0 - smoothstep(0.10, 0.42, pixelLengthM);
      diffuseColor.rgb *= 1.0 + 0.36 * underRailShare * sleeperShare * nearCameraShare;`,
    );
  });
  return bed;
}
