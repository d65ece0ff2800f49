import {
  BoxGeometry,
  CircleGeometry,
  CylinderGeometry,
  type Material,
  type Mesh,
  MeshBasicMaterial,
  MeshStandardMaterial,
  type Object3D,
  Raycaster,
  Vector3,
} from 'three';
import { distance, type Polyline, pointInPolygonSet, range } from '../../../core/plan';
import { addShaderPatch } from '../../../scene/blocks/geometry/shader-patch';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { applyApronIllumination } from '../../../scene/blocks/lights/apron-floodlight-pools';
import type { CityLightingState } from '../../../scene/blocks/lights/city-lighting';
import { FORECOURT_Y, isOnCarriageway } from '../forecourt/layout';
import { createRectangleCoordinates } from '../rectangle-frame';
import { addInstances, placementMatrix, toPlanPoint } from '../sheets';
import { createPlainMaterial } from '../site';
import { type Carriageway, createStreetLine, STREET_Y, type Street } from './street';

/** The foot of a lamp post, and the direction of the road beside it. */
export type FrontageLamp = { x: number; y: number; z: number; dx: number; dz: number; estimated: true; height: number };

const LAMPS = { firstM: 26, spacingM: 80, lastM: 12, minSpacingM: 32, kerbDistanceM: 1.15, height: 7 };
const ROOF = { rayHeightM: 80, minRoofHeightM: 0.2 };
/** The waiting area below the annex, in terminal coordinates. A painted line separates it from the lane. */
const WAITING_AREA = { lineX: 174, lineHalfLength: 9, benchX: 171, benchesZ: [-7, 0, 7], lightStripY: 7.8 };
/** The round pools of light on the ground below lamps and benches. */
const LIGHT_POOL = { radius: 7, sides: 16, color: 0xffd598, opacity: 0.18, overSidewalkM: 0.015, overGroundM: 0.08 };
/**
 * Faint light on the ground between the lamps' pools. It stands for the stray light of lamps, doors and lit decks.
 * Estimated by eye.
 */
const GROUND_LIGHT = { length: 62, width: 34, tint: [0.3, 0.26, 0.19] } as const;
const GLAZING = { color: 0x66858b, strength: 0.4 };
export const MIN_STREET_LIGHT_LEVEL = 0.01;

/** Places lamps on the pavement, with a minimum distance between them. None stands below a deck or a roof. */
export function* placeLampsInSlices(
  { geometry, terminals, heightAt, isUnderDeck }: Street,
  roads: readonly Carriageway[],
): SlicedBuild<FrontageLamp[]> {
  const lamps: FrontageLamp[] = [];
  for (const { points, width, isOneWay } of roads) {
    const { length, pointAt } = createStreetLine(points);
    const side = isOneWay ? 1 : -1; // right or left, seen in the direction in which the road is mapped
    for (const along of range(LAMPS.firstM, length - LAMPS.lastM, LAMPS.spacingM)) {
      const { position, direction } = pointAt(along, side * (width / 2 + LAMPS.kerbDistanceM));
      const isCrowded = lamps.some(({ x, z }) => distance(position, [x, z]) < LAMPS.minSpacingM);
      if (isCrowded || isUnderDeck(position) || !pointInPolygonSet(geometry.sidewalks, ...position)) continue;
      const y = heightAt(...position) + STREET_Y.sidewalk;
      const [dx, dz] = direction;
      lamps.push({ x: position[0], y, z: position[1], dx, dz, estimated: true, height: LAMPS.height });
    }
  }
  const ray = new Raycaster(new Vector3(), new Vector3(0, -1, 0), 0, ROOF.rayHeightM - ROOF.minRoofHeightM);
  const uncoveredLamps: FrontageLamp[] = [];
  for (const lamp of lamps) {
    yield;
    ray.ray.origin.set(lamp.x, lamp.y + ROOF.rayHeightM, lamp.z);
    if (ray.intersectObjects([terminals.root, terminals.roads]).length === 0) uncoveredLamps.push(lamp);
  }
  return uncoveredLamps;
}

/**
 * Adds the lamps, and the benches with their light strips. The returned `night` sets the brightness of the lamps, the
 * strips and their pools of light.
 */
export function addFixtures(street: Street, lamps: readonly FrontageLamp[]) {
  const { root, terminals, heightAt } = street;
  const { benchX, lightStripY } = WAITING_AREA;
  const { forecourt } = terminals.study.records;
  const isInLane = (z: number) => isOnCarriageway(forecourt, [benchX, z]);
  const benchesZ = WAITING_AREA.benchesZ.filter((z) => !isInLane(z));
  const metal = createPlainMaterial(0x778587, 0.7);
  const glow = new MeshBasicMaterial({ color: 0xffdba2, toneMapped: false });
  const lightPoolMaterial = createLightPoolMaterial();
  const lampMatrices = (lift: number) => lamps.map(({ x, y, z }) => placementMatrix([x, y + lift, z]));
  const benchMatrices = (y: number, offset = 0) =>
    benchesZ.map((z) => placementMatrix(terminals.toScene([benchX, y, z + offset]), terminals.root.rotation.y));

  paintWaitingLine(street);
  addInstances(
    root,
    'Estimated sheltered waiting benches',
    new BoxGeometry(0.65, 0.12, 1.8),
    metal,
    benchMatrices(0.44),
  );
  const legs = [...benchMatrices(0.23, -0.65), ...benchMatrices(0.23, 0.65)];
  addInstances(root, 'Estimated waiting bench legs', new CylinderGeometry(0.04, 0.04, 0.36, 6), metal, legs);
  const pole = new CylinderGeometry(0.07, 0.1, LAMPS.height, 8);
  addInstances(root, 'Estimated Zhonghang roadside light poles', pole, metal, lampMatrices(LAMPS.height / 2));

  const poolsAtBenches = benchesZ.map((benchZ) => {
    const [x, , z] = terminals.toScene([benchX, 0, benchZ]);
    return placementMatrix([x, heightAt(x, z) + LIGHT_POOL.overGroundM, z]);
  });
  const disc = new CircleGeometry(LIGHT_POOL.radius, LIGHT_POOL.sides).rotateX(-Math.PI / 2);
  const lights = [
    addInstances(
      root,
      'Estimated roadside lamp heads',
      new BoxGeometry(0.65, 0.14, 0.4),
      glow,
      lampMatrices(LAMPS.height),
    ),
    addInstances(
      root,
      'Estimated sheltered waiting light strips',
      new BoxGeometry(0.18, 0.08, 1.7),
      glow,
      benchMatrices(lightStripY),
    ),
    addInstances(root, 'Estimated roadside light pools', disc, lightPoolMaterial, [
      ...lampMatrices(LIGHT_POOL.overSidewalkM),
      ...poolsAtBenches,
    ]),
  ].filter((mesh) => mesh !== undefined);

  const glazing = findGlazing(terminals.root);
  function setLighting({ street: level }: Pick<CityLightingState, 'street'>): void {
    for (const mesh of lights) mesh.visible = level > MIN_STREET_LIGHT_LEVEL;
    lightPoolMaterial.opacity = LIGHT_POOL.opacity * level;
    for (const glass of glazing) {
      glass.emissive.setHex(GLAZING.color);
      glass.emissiveIntensity = GLAZING.strength * level;
    }
  }
  return { night: setLighting, shelterLightCount: benchesZ.length };
}

function paintWaitingLine({ terminals, paint }: Street): void {
  const { lineX, lineHalfLength } = WAITING_AREA;
  const ends = [-lineHalfLength, lineHalfLength].map((z) => toPlanPoint(terminals.toScene([lineX, 0, z])));
  paint.push(buildRibbonGeometry(ends, 0.18, FORECOURT_Y.paint));
}

function findGlazing(terminals: Object3D): Set<MeshStandardMaterial> {
  const glazing = new Set<MeshStandardMaterial>();
  terminals.traverse((part) => {
    const { material } = part as Mesh;
    if (/glazing/i.test(part.name) && material instanceof MeshStandardMaterial) glazing.add(material);
  });
  return glazing;
}

/** Lights the ground between the lamps and in the car parks. Returns a function that switches this light on or off. */
export function createGroundLightSwitch(
  materials: readonly Material[],
  lamps: readonly FrontageLamp[],
  carParks: readonly Polyline[],
): (on: boolean) => void {
  const carParkLights = carParks.map((rectangle) => {
    const { pointAt } = createRectangleCoordinates(rectangle);
    const [centre, pointAhead] = [pointAt(0, 0), pointAt(1, 0)];
    return { x: centre[0], z: centre[1], dx: pointAhead[0] - centre[0], dz: pointAhead[1] - centre[1] };
  });
  const lightSwitches = materials.map((material) =>
    applyApronIllumination(material, [...lamps, ...carParkLights], GROUND_LIGHT),
  );
  return (on) => {
    for (const switchLight of lightSwitches) switchLight(on);
  };
}

/** Creates the material of the light pools, which are brightest in the centre and fade out towards the rim. */
function createLightPoolMaterial(): MeshBasicMaterial {
  const material = new MeshBasicMaterial({
    color: LIGHT_POOL.color,
    opacity: 0,
    transparent: true,
    depthWrite: false,
    polygonOffset: true,
    polygonOffsetFactor: -1,
  });
  material.defines = { USE_UV: '' };
  addShaderPatch(material, 'rcmq-soft-road-light-pool-v2', (shader) => {
    shader.fragmentShader = shader.fragmentShader.replace(
      '#include <color_fragment>',
      '#include <color_fragment>\ndiffuseColor.a *= pow(max(0.0, 1.0 - 2.0 * distance(vUv, vec2(0.5))), 2.0);',
    );
  });
  return material;
}
