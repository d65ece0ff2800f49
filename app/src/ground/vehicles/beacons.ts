import { MathUtils, Mesh, MeshBasicMaterial, type Object3D, SphereGeometry } from 'three';
import type { Point } from '../../scene/blocks/geometry/merged-shapes';
import { createSoftLights, type SoftLights } from '../../scene/blocks/lights/soft-lights';

/** The position of a beacon on the model, and its side of the vehicle: −1 left, 1 right. */
type BeaconMount = readonly [position: Point, side: number];

/**
 * A beacon consists of a glow and a lens. Both store their side of the vehicle in their user data: the glow in
 * `tugWarningSide` (even if the vehicle is not a tug), and the lens in `serviceWarningCapSide`.
 */
type BeaconData = { tugWarningSide?: number; serviceWarningCapSide?: number };

const BRIGHTNESS = 10;
/** Each side flashes twice in each period: at its start, and again after `secondAtS`. */
const FLASH = { periodS: 0.8, lengthS: 0.09, secondAtS: 0.15 };
const SIDES = [-1, 1];
/** Positions of the beacons on the right side. */
const PATROL_BEACONS: readonly Point[] = [[-0.25, 2.3, 0.55]];
const TUG_BEACONS: readonly Point[] = [
  [1, 2.56, 0.72],
  [2.28, 0.95, 1.1],
];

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

function usualMounts(kind: string): BeaconMount[] {
  const beaconsOnRight = kind === 'patrol' ? PATROL_BEACONS : TUG_BEACONS;
  return SIDES.flatMap((side) => beaconsOnRight.map(([x, y, z]): BeaconMount => [[x, y, side * z], side]));
}

/** Adds amber warning lights to a vehicle. They are off until `flashServiceBeacons` is called. */
export function addServiceBeacons(
  vehicle: Object3D,
  { kind = 'tug', mounts = usualMounts(kind) }: { kind?: string; mounts?: readonly BeaconMount[] } = {},
): void {
  const lensShape = new SphereGeometry(0.075, 8, 6);
  const lensMaterial = new MeshBasicMaterial({ color: 0xffedaa, toneMapped: false });
  for (const [position, side] of mounts) {
    const glow = createGlow(position);
    glow.name = `${kind === 'patrol' ? 'Patrol roof' : 'Tug'} amber warning ${side < 0 ? 'left' : 'right'}`;
    glow.userData = { tugWarningSide: side, serviceWarningKind: kind, runtimeLighting: true };
    glow.visible = false;

    const lens = new Mesh(lensShape, lensMaterial);
    lens.name = 'Illuminated amber lens';
    lens.position.set(...position);
    lens.userData = { serviceWarningCapSide: side, runtimeLighting: true };
    lens.visible = false;
    vehicle.add(glow, lens);
  }
}

function createGlow(position: Point): SoftLights {
  const look = { size: 2, minPixels: 7, maxPixels: 32, brightness: BRIGHTNESS };
  const glow = createSoftLights([{ position, color: 0xffb719 }], look);
  glow.material.fragmentShader = AMBER_DISC;
  return glow;
}

/** Gives the beacons of a copied vehicle their own materials, because each vehicle fades independently. */
export function giveBeaconsOwnMaterials(copy: Object3D, source: Object3D): void {
  for (const [index, part] of copy.children.entries()) {
    const { tugWarningSide: glowSide }: BeaconData = part.userData;
    const isGlow = glowSide !== undefined;
    if (!isGlow) continue;
    const glow = part as SoftLights;
    glow.material = glow.material.clone();
    glow.onBeforeRender = source.children[index].onBeforeRender; // three.js does not copy this function
  }
}

/** Shows the beacons as they are at `time`, in seconds. The left and the right side flash alternately, twice each. */
export function flashServiceBeacons(vehicle: Object3D, time: number, options?: { enabled?: boolean }): void {
  const enabled = options?.enabled ?? true;
  const secondsInPeriod = MathUtils.euclideanModulo(time, FLASH.periodS);
  const isLeftLit = enabled && isFlash(secondsInPeriod);
  const isRightLit = enabled && isFlash(secondsInPeriod - FLASH.periodS / 2); // half a period later
  switchBeacons(vehicle, isLeftLit, isRightLit);
}

/** Whether the beacons of a side are lit `seconds` after the start of their period. */
function isFlash(seconds: number): boolean {
  const isFirstFlash = seconds >= 0 && seconds < FLASH.lengthS;
  const isSecondFlash = seconds >= FLASH.secondAtS && seconds < FLASH.secondAtS + FLASH.lengthS;
  return isFirstFlash || isSecondFlash;
}

/** Switches the beacons on an object and on its parts. */
function switchBeacons(object: Object3D, isLeftLit: boolean, isRightLit: boolean): void {
  const isCartOrLimb = object.userData.runtimeArticulation;
  if (isCartOrLimb) return; // these have no beacons
  const { tugWarningSide: glowSide, serviceWarningCapSide: lensSide }: BeaconData = object.userData;
  const side = glowSide ?? lensSide;
  if (side) object.visible = side < 0 ? isLeftLit : isRightLit;
  if (glowSide) fadeWithVehicle(object as SoftLights);
  for (let index = 0; index < object.children.length; index++) {
    switchBeacons(object.children[index], isLeftLit, isRightLit);
  }
}

/** Makes a glow as faint as its vehicle, which may be fading in or out. */
function fadeWithVehicle(glow: SoftLights): void {
  const vehicleOpacity = glow.parent?.userData.serviceOpacity ?? 1;
  glow.material.uniforms.brightness.value = BRIGHTNESS * vehicleOpacity;
}
