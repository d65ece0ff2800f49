import { MathUtils, Mesh, MeshBasicMaterial, type Object3D, SphereGeometry } from 'three';
import type { Point } from '../../scene/blocks/geometry/merged-shapes';
import { createSoftLights, type SoftLights } from '../../scene/blocks/lights/soft-lights';

/** The position of a beacon on the model, and its side of the vehicle: −1 left, 1 right. */
type BeaconMount = readonly [position: Point, side: number];

const BRIGHTNESS = 10;
const FLASH = { periodS: 0.8, lengthS: 0.09, secondAtS: 0.15 };
const SIDES = [-1, 1];

const AMBER_DISC = /* glsl */ `
#include <common>
#include <logdepthbuf_pars_fragment>
uniform float brightness;
varying vec3 vLightColor;
varying float vOpacity;
void main() {
  float r = length(gl_PointCoord - 0.5) * 2.0;
  if (r > 1.0) discard;
  #include <logdepthbuf_fragment>
  float core = 1.0 - smoothstep(0.12, 0.27, r);
  float halo = exp(-2.7 * r * r) * (1.0 - smoothstep(0.8, 1.0, r));
  vec3 light = mix(vLightColor, vec3(1.0, 0.96, 0.75), core) * brightness * (core + 0.3 * halo);
  gl_FragColor = vec4(light, vOpacity);
  #include <colorspace_fragment>
}`;

const usualMounts = (kind: string): BeaconMount[] =>
  SIDES.flatMap((side): BeaconMount[] =>
    kind === 'patrol'
      ? [[[-0.25, 2.3, side * 0.55], side]]
      : [
          [[1, 2.56, side * 0.72], side],
          [[2.28, 0.95, side * 1.1], side],
        ],
  );

/** Adds amber warning lights to a vehicle. They are off until `flashServiceBeacons` is called. */
export function addServiceBeacons(
  object: Object3D,
  { kind = 'tug', mounts = usualMounts(kind) }: { kind?: string; mounts?: readonly BeaconMount[] } = {},
): void {
  const lensShape = new SphereGeometry(0.075, 8, 6);
  const lensLook = new MeshBasicMaterial({ color: 0xffedaa, toneMapped: false });
  for (const [position, side] of mounts) {
    const look = { size: 2, minPixels: 7, maxPixels: 32, brightness: BRIGHTNESS };
    const sprite = createSoftLights([{ position, color: 0xffb719 }], look);
    sprite.material.fragmentShader = AMBER_DISC;
    sprite.name = `${kind === 'patrol' ? 'Patrol roof' : 'Tug'} amber warning ${side < 0 ? 'left' : 'right'}`;
    sprite.userData = { tugWarningSide: side, serviceWarningKind: kind, runtimeLighting: true };
    const lens = new Mesh(lensShape, lensLook);
    lens.name = 'Illuminated amber lens';
    lens.position.set(...position);
    lens.userData = { serviceWarningCapSide: side, runtimeLighting: true };
    sprite.visible = false;
    lens.visible = false;
    object.add(sprite, lens);
  }
}

/** Gives the beacons of a copied vehicle their own materials, because each vehicle fades independently. */
export function giveBeaconsOwnMaterials(copy: Object3D, source: Object3D): void {
  for (const [index, part] of copy.children.entries()) {
    if (!part.userData.tugWarningSide) continue;
    const sprite = part as SoftLights;
    sprite.material = sprite.material.clone();
    sprite.onBeforeRender = source.children[index].onBeforeRender;
  }
}

const isFlash = (phase: number): boolean =>
  (phase >= 0 && phase < FLASH.lengthS) || (phase >= FLASH.secondAtS && phase < FLASH.secondAtS + FLASH.lengthS);

/**
 * Switches the beacons on or off for the moment `time`, in seconds. The left and the right side flash alternately,
 * twice each.
 */
export function flashServiceBeacons(object: Object3D, time: number, options?: { enabled?: boolean }): void {
  const enabled = options?.enabled ?? true;
  const phase = MathUtils.euclideanModulo(time, FLASH.periodS);
  switchBeacons(object, enabled && isFlash(phase), enabled && isFlash(phase - FLASH.periodS / 2));
}

function switchBeacons(part: Object3D, left: boolean, right: boolean): void {
  const {
    tugWarningSide: glowSide,
    serviceWarningCapSide: lensSide,
    runtimeArticulation: isMovingPart,
  } = part.userData;
  if (isMovingPart) return; // carts, arms and legs have no beacons
  const side = glowSide ?? lensSide;
  if (side) part.visible = side < 0 ? left : right;
  if (glowSide) {
    const opacity = part.parent?.userData.serviceOpacity ?? 1;
    (part as SoftLights).material.uniforms.brightness.value = BRIGHTNESS * opacity;
  }
  for (let index = 0; index < part.children.length; index++) switchBeacons(part.children[index], left, right);
}
