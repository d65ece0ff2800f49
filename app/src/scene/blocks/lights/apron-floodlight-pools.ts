import {
  BoxGeometry,
  type BufferGeometry,
  CylinderGeometry,
  Group,
  type Material,
  MathUtils,
  Matrix4,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
  TorusGeometry,
  Vector3,
  Vector4,
} from 'three';
import {
  distanceToSegment,
  nearestPointOnPolyline,
  offsetPoint,
  type PlanPoint,
  type Polyline,
  pointInPolygon,
  segmentsOf,
} from '../../../core/plan';
import type { AirportSceneData, SceneFeature } from '../../contracts/scene-data';
import { mergeAndDispose } from '../geometry/join-geometries';
import { addShaderPatchWithScenePosition } from '../geometry/shader-patch';
import { createSoftLights, type SoftLightSource } from './soft-lights';

/** A pool of light: the ellipse on the ground that a floodlight mast lights up. Scene metres. */
export type ApronFloodlightPool = {
  gate: string;
  /** The building beside which the mast stands. */
  concourse?: string;
  /** Whether the gate is planned, but not built yet. */
  planned?: boolean;
  /** Centre of the pool of light. */
  x: number;
  z: number;
  /** Unit vector along the ellipse's long axis, which points away from the building. */
  dx: number;
  dz: number;
  /** Position of the lamp; y is the height of the mast. */
  source: [x: number, y: number, z: number];
};

export type ApronMast = { x: number; z: number; height: number; gate: string };

type IlluminationOptions = {
  /** Half the length and half the width of each pool, metres. */
  length?: number;
  width?: number;
  tint?: readonly [red: number, green: number, blue: number];
};

/** Adds the pools of light to a ground material. Returns a function that switches them; they are off at first. */
export function applyApronIllumination(
  material: Material,
  pools: readonly Pick<ApronFloodlightPool, 'x' | 'z' | 'dx' | 'dz'>[],
  { length = 58, width = 32, tint = [1, 0.86, 0.65] }: IlluminationOptions = {},
): (on: boolean) => void {
  const night = { value: 0 };
  const poolVectors = { value: pools.map(({ x, z, dx, dz }) => new Vector4(x, z, dx, dz)) };
  // GLSL has no empty arrays; this entry is never read
  if (pools.length === 0) poolVectors.value.push(new Vector4(0, 0, 1, 0));
  material.userData.apronLightPools = pools;

  // Meshes whose materials have the same key may be merged. So materials with different pools need different keys.
  const key = ['mapped-apron-illumination-v2', pools.length, pools[0]?.x, length, width, ...tint].join('-');
  addShaderPatchWithScenePosition(material, key, (shader) => {
    shader.uniforms.apronNight = night;
    shader.uniforms.apronPools = poolVectors;
    shader.fragmentShader = shader.fragmentShader
      .replace(
        '#include <common>',
        /* glsl */ `#include <common>
        uniform float apronNight;
        uniform vec4 apronPools[${poolVectors.value.length}];`,
      )
      .replace(
        '#include <emissivemap_fragment>',
        /* glsl */ `#include <emissivemap_fragment>
        if (apronNight > 0.5 && normalize(vSceneNormal).y > 0.9 && abs(vScenePlace.y) < 0.4) {
          float apronLight = 0.0;
          for (int i = 0; i < ${pools.length}; i++) {
            vec2 d = vScenePlace.xz - apronPools[i].xy;
            vec2 axis = apronPools[i].zw;
            vec2 u = vec2(dot(d, axis) / ${length.toFixed(1)}, dot(d, vec2(-axis.y, axis.x)) / ${width.toFixed(1)});
            float r = dot(u, u);
            if (r < 1.0) apronLight += exp(-3.5 * r) * (1.0 - smoothstep(0.7, 1.0, r));
          }
          totalEmissiveRadiance += vec3(${tint.map((part) => part.toFixed(4)).join(', ')})
            * (1.0 - exp(-0.65 * apronLight)) * apronNight;
        }`,
      );
  });
  return (on) => {
    night.value = on ? 1 : 0;
  };
}

const MAST_OBSTACLES = new Set(['terminal', 'concourse', 'connector', 'building', 'hangar', 'observation']);
const MAST_OFFSETS_M = { outward: [4, 10, 16], sideways: [6, -6, 10, -10, 14, -14, 20, -20] };
const BRIDGE_CLEARANCE_M = 3.4;

/**
 * Finds free ground for a mast near a point on a building's edge, away from the building along (dx, dz). Throws if
 * there is none. `annexes` are outlines of buildings that are not among the features.
 */
export function findApronMastSpot(
  { features, bridges }: Pick<AirportSceneData, 'features' | 'bridges'>,
  edgePoint: PlanPoint,
  dx: number,
  dz: number,
  annexes: readonly Polyline[] = [],
): PlanPoint {
  const bridgeSegments = bridges.flatMap(({ points }) => segmentsOf(points));
  const obstacles = features.flatMap(({ kind, points }) => (points && MAST_OBSTACLES.has(kind) ? [points] : []));
  const outlines = [...obstacles, ...annexes];
  const isBlocked = ([x, z]: PlanPoint) =>
    bridgeSegments.some(([from, to]) => distanceToSegment(from, to, x, z) < BRIDGE_CLEARANCE_M) ||
    outlines.some((outline) => pointInPolygon(outline, x, z));

  for (const outward of MAST_OFFSETS_M.outward) {
    for (const sideways of MAST_OFFSETS_M.sideways) {
      const spot = offsetPoint(edgePoint, [dx, dz], outward, sideways);
      if (!isBlocked(spot)) return spot;
    }
  }
  throw new Error(`No clear apron mast position near ${edgePoint.join()}`);
}

/** Id of the concourse to which a gate belongs, by the gate's terminal and the sign of the gate's `side`. */
const CONCOURSE_IDS: Readonly<Record<string, { ifSideIsNegative: string; otherwise: string }>> = {
  T1: { ifSideIsNegative: 'A', otherwise: 'B' },
  T2: { ifSideIsNegative: 'D', otherwise: 'C' },
  T3N: { ifSideIsNegative: 'T3N', otherwise: 'T3N' },
  T3S: { ifSideIsNegative: 'T3S', otherwise: 'T3S' },
};
/** Where the middle of a pool of light lies between the gate (0) and the stand (1). */
const POOL_CENTER_SHARE = 0.6;
const MAST_HEIGHT_M = { aboveConcourse: 13, min: 28, max: 34 };

/**
 * Plans a floodlight mast and its pool of light for each contact gate of Taoyuan. Gates without free ground for a mast
 * are left out.
 */
export function planGateFloodlightPools(data: AirportSceneData): ApronFloodlightPool[] {
  const gates = data.features.filter(({ kind }) => kind === 'gate');
  return gates.flatMap((gate) => {
    try {
      return planPoolAtGate(data, gate) ?? [];
    } catch (cause) {
      console.warn(`No floodlight at gate ${gate.ref ?? gate.id}`, cause);
      return [];
    }
  });
}

/** Plans the pool of light at a gate. Returns undefined if the gate has no stand or does not belong to a concourse. */
function planPoolAtGate(data: AirportSceneData, gate: SceneFeature): ApronFloodlightPool | undefined {
  const concourse = findConcourse(data, gate);
  if (!gate.stand || !concourse?.points?.length) return;
  const [gateX, gateZ] = gate.center;
  const [standX, standZ] = gate.stand;
  const distanceToStand = Math.hypot(standX - gateX, standZ - gateZ);
  if (distanceToStand < 1) return;
  const [dx, dz] = [(standX - gateX) / distanceToStand, (standZ - gateZ) / distanceToStand];
  const wallPoint = nearestPointOnPolyline([...concourse.points, concourse.points[0]], gate.center).point;
  const [mastX, mastZ] = findApronMastSpot(data, wallPoint, dx, dz);
  const { aboveConcourse, min, max } = MAST_HEIGHT_M;
  const mastHeight = MathUtils.clamp((concourse.height ?? 0) + aboveConcourse, min, max);
  return {
    gate: gate.id,
    concourse: concourse.id,
    planned: gate.status === 'planned',
    x: gateX + POOL_CENTER_SHARE * distanceToStand * dx,
    z: gateZ + POOL_CENTER_SHARE * distanceToStand * dz,
    dx,
    dz,
    source: [mastX, mastHeight, mastZ],
  };
}

function findConcourse({ features }: AirportSceneData, gate: SceneFeature): SceneFeature | undefined {
  if (!gate.terminal || !Object.hasOwn(CONCOURSE_IDS, gate.terminal)) return undefined;
  const { ifSideIsNegative, otherwise } = CONCOURSE_IDS[gate.terminal];
  const concourseId = (gate.side ?? 0) < 0 ? ifSideIsNegative : otherwise;
  return features.find(({ id }) => id === concourseId);
}

const MIN_MAST_SPACING_M = 12;

/**
 * Builds the floodlight masts for the given pools of light. Stores the pools in the group's userData, where
 * `createApronFloodlights` finds them. The lamps are off at first.
 */
export function buildApronMasts(
  parent: Object3D,
  pools: readonly ApronFloodlightPool[],
): { root: Group; night(on: boolean): void } {
  const root = new Group();
  root.name = 'Apron high-mast fixtures';
  const materials = {
    structure: new MeshStandardMaterial({ color: 0xa2acb1, metalness: 0.5, roughness: 0.65 }),
    housing: new MeshStandardMaterial({ color: 0x4c565d, metalness: 0.3, roughness: 0.7 }),
    lens: new MeshStandardMaterial({ color: 0xdbe1db, emissive: 0xfff0d5, emissiveIntensity: 0, roughness: 0.35 }),
  };
  const parts: Record<keyof typeof materials, BufferGeometry[]> = { structure: [], housing: [], lens: [] };
  const sources: SoftLightSource[] = [];
  const masts: ApronMast[] = [];
  for (const pool of pools) {
    const [x, height, z] = pool.source;
    if (masts.some((mast) => Math.hypot(mast.x - x, mast.z - z) < MIN_MAST_SPACING_M)) continue;
    masts.push({ x, z, height, gate: pool.gate });
    addMast(pool, parts, sources);
  }

  for (const kind of ['structure', 'housing', 'lens'] as const) {
    if (parts[kind].length === 0) continue;
    const mesh = new Mesh(mergeAndDispose(parts[kind]), materials[kind]);
    mesh.name = kind === 'lens' ? 'Apron floodlight lenses' : 'Apron mast structure';
    root.add(mesh);
  }
  const lights = createSoftLights(sources, { size: 3.5, minPixels: 3.5, maxPixels: 15, brightness: 2.1 });
  lights.name = 'Apron high-mast light sources';
  lights.userData.runtimeLighting = true;
  root.add(lights);
  Object.assign(root.userData, { apronFloodlightPools: pools, masts, gates: pools.map((pool) => pool.gate) });
  parent.add(root);

  function setNight(isNight: boolean): void {
    materials.lens.emissiveIntensity = isNight ? 2.4 : 0;
    lights.visible = isNight;
  }
  setNight(false);
  return { root, night: setNight };
}

function addMast(
  { dx, dz, source: [x, height, z] }: ApronFloodlightPool,
  parts: Record<'structure' | 'housing' | 'lens', BufferGeometry[]>,
  sources: SoftLightSource[],
): void {
  const across = new Vector3(-dz, 0, dx);
  const forward = new Vector3(dx, 0, dz);
  const foot = new Vector3(x, 0, z);
  const upright = new Matrix4().makeBasis(across, new Vector3(0, 1, 0), new Vector3().crossVectors(across, UP));
  const placePart = (geometry: BufferGeometry, y: number, sideways = 0) =>
    geometry.applyMatrix4(upright).translate(foot.x + across.x * sideways, y, foot.z + across.z * sideways);

  const pole = placePart(new CylinderGeometry(0.14, 0.28, height, 8), height / 2);
  const foundation = placePart(new BoxGeometry(1.3, 0.35, 1.3), 0.2);
  const crossbar = placePart(new BoxGeometry(5.2, 0.18, 0.25), height - 0.7);
  const ring = placePart(new TorusGeometry(0.95, 0.055, 5, 16).rotateX(Math.PI / 2), height - 1.8);
  const ringPosts = [0.85, -0.85].map((sideways) =>
    placePart(new BoxGeometry(0.06, 1.05, 0.06), height - 2.3, sideways),
  );
  parts.structure.push(pole, foundation, crossbar, ring, ...ringPosts);

  const aim = new Vector3(0.85 * dx, -0.53, 0.85 * dz).normalize();
  const tilted = new Matrix4().makeBasis(across, new Vector3().crossVectors(aim, across), aim);
  for (const sideways of [-1.8, 0, 1.8]) {
    const lamp = foot
      .clone()
      .setY(height - 0.42)
      .addScaledVector(across, sideways)
      .addScaledVector(forward, 0.28);
    const lens = lamp.clone().addScaledVector(aim, 0.29);
    parts.housing.push(new BoxGeometry(0.85, 0.9, 0.5).applyMatrix4(tilted).translate(lamp.x, lamp.y, lamp.z));
    parts.lens.push(new BoxGeometry(0.74, 0.76, 0.08).applyMatrix4(tilted).translate(lens.x, lens.y, lens.z));
    sources.push({ position: lens.addScaledVector(aim, 0.08).toArray(), color: 0xfff0da });
  }
}

const UP = new Vector3(0, 1, 0);
