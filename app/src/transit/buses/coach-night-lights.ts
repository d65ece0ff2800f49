import {
  AdditiveBlending,
  BoxGeometry,
  type BufferGeometry,
  type Camera,
  ConeGeometry,
  DoubleSide,
  Group,
  InstancedMesh,
  type Material,
  MeshBasicMaterial,
  Object3D,
  PlaneGeometry,
  SpotLight,
  type Vector3,
} from 'three';
import type { Point } from '../../scene/blocks/geometry/merged-shapes';
import { addShaderPatch } from '../../scene/blocks/geometry/shader-patch';
import { LAMP_SHARE, ROAD_COACH } from './coach-parts';

/** With yaw 0 a bus faces +z. */
export type LitCoach = { id: string; x: number; y: number; z: number; yaw: number; length?: number; width?: number };

type CoachNightLights = {
  root: Group;
  update(items: readonly LitCoach[], view: { night: boolean; camera?: Camera; selected?: string | null }): void;
  dispose(): void;
};

type CoachNightLightsOptions = {
  parent: Object3D;
  /**
   * Parent of the spot lights, in the same frame as `parent`. They stay in the scene with intensity 0 while no bus
   * needs them, because three.js recompiles all materials when the number of lights changes.
   */
  nightLights?: Object3D;
  capacity?: number;
  /** Returns the height of the road. */
  surface?(x: number, z: number): number;
  /** Number of buses whose headlights are real spot lights. The others only have glowing lamps and beams. */
  spotBuses?: number;
};

const WARM_WHITE = 0xffedc8;
const REACH_M = 32;
const BEAM = { radiusM: 4.5, dipRad: 0.03 };
const SPOT = { intensity: 90, distanceM: 46, angleRad: 0.32, penumbra: 0.7, decay: 1.5, aimM: 23, seenM: 550 };
const SIZE = {
  // Deep enough to stick out of the coach's headlight lens, because two surfaces in the same plane would flicker.
  head: [0.46, 0.2, 0.1],
  tail: [0.32, 0.25, 0.08],
  beam: [1, 1, 1],
  pool: [9, 1, REACH_M],
} satisfies Record<string, Point>;
const LIGHT_MATERIAL = { transparent: true, blending: AdditiveBlending, depthWrite: false, toneMapped: false };

/** Draws the head and tail lamps of buses, the beams in the air, and their light on the road. */
export function createCoachNightLights({
  parent,
  nightLights = parent,
  capacity = 40,
  surface = () => 0,
  spotBuses = 2,
}: CoachNightLightsOptions): CoachNightLights {
  const root = new Group();
  root.name = '巴士夜間車燈、窗燈與路面照射';
  root.visible = false;
  const addInstancedMesh = (geometry: BufferGeometry, material: Material) => {
    const mesh = new InstancedMesh(geometry, material, capacity * 2);
    mesh.frustumCulled = false;
    mesh.count = 0;
    mesh.raycast = () => {}; // Light cannot be selected.
    root.add(mesh);
    return mesh;
  };
  const lampShape = new BoxGeometry();
  const headlights = addInstancedMesh(lampShape, new MeshBasicMaterial({ color: 0xfff4d6, toneMapped: false }));
  const tailLights = addInstancedMesh(lampShape, new MeshBasicMaterial({ color: 0xff281d, toneMapped: false }));
  const beamShape = new ConeGeometry(BEAM.radiusM, REACH_M, 16, 1, true).translate(0, -REACH_M / 2, 0);
  const beams = addInstancedMesh(beamShape.rotateX(-Math.PI / 2), createBeamMaterial());
  const pools = addInstancedMesh(new PlaneGeometry().rotateX(-Math.PI / 2), createLightPoolMaterial());
  const meshes = [headlights, tailLights, beams, pools];

  const spotHolder = new Group();
  const spots = Array.from({ length: spotBuses * 2 }, () => {
    const spot = new SpotLight(WARM_WHITE, 0, SPOT.distanceM, SPOT.angleRad, SPOT.penumbra, SPOT.decay);
    spotHolder.add(spot, spot.target);
    return spot;
  });
  parent.add(root);
  nightLights.add(spotHolder);

  const lamp = new Object3D();
  lamp.rotation.order = 'YXZ';
  const spotLitBuses: (LitCoach | undefined)[] = [];

  function groundAt({ x, z }: Vector3, bus: LitCoach): number {
    const height = surface(x, z);
    return Number.isFinite(height) ? height : bus.y;
  }

  function writeInstance(mesh: InstancedMesh, slot: number, size: Point, yaw: number, dip = 0): void {
    lamp.rotation.set(dip, yaw, 0);
    lamp.scale.fromArray(size);
    lamp.updateMatrix();
    mesh.setMatrixAt(slot, lamp.matrix);
  }

  function placeLamps(bus: LitCoach, slot: number): void {
    const end = (bus.length ?? ROAD_COACH.length) / 2;
    const { position } = lamp;
    setLampPosition(position, bus, slot, end + 0.04, 1);
    writeInstance(headlights, slot, SIZE.head, bus.yaw);
    setLampPosition(position, bus, slot, -end - 0.04, 1.05);
    writeInstance(tailLights, slot, SIZE.tail, bus.yaw);
    setLampPosition(position, bus, slot, end + 0.1, 1);
    writeInstance(beams, slot, SIZE.beam, bus.yaw, BEAM.dipRad);
    setLampPosition(position, bus, slot, end + REACH_M / 2, 0);
    position.y = groundAt(position, bus) + 0.045;
    writeInstance(pools, slot, SIZE.pool, bus.yaw);
  }

  /** Returns the selected bus, otherwise the nearest one, among those that have no spot lights yet. */
  function pickBusForSpots(items: readonly LitCoach[], count: number, eye: Vector3, selected?: string | null) {
    let chosen: LitCoach | undefined;
    let lowestRank = Infinity;
    for (let index = 0; index < count; index++) {
      const bus = items[index];
      const distance = Math.hypot(bus.x - eye.x, bus.y - eye.y, bus.z - eye.z);
      const rank = bus.id === selected ? -1 : distance;
      if (distance > SPOT.seenM || rank >= lowestRank || spotLitBuses.includes(bus)) continue;
      chosen = bus;
      lowestRank = rank;
    }
    return chosen;
  }

  function aimSpot(spot: SpotLight, slot: number, bus: LitCoach | undefined): void {
    spot.intensity = bus ? SPOT.intensity : 0;
    if (!bus) return;
    const ahead = (bus.length ?? ROAD_COACH.length) / 2 + 0.12;
    const target = spot.target.position;
    setLampPosition(spot.position, bus, slot, ahead, 1);
    setLampPosition(target, bus, slot, ahead + SPOT.aimM, 0);
    target.y = groundAt(target, bus) + 0.08;
  }

  return {
    root,
    update(items, { night, camera, selected }) {
      const count = Math.min(items.length, capacity);
      root.visible = night && count > 0 && parent.visible;
      spotLitBuses.fill(undefined);
      if (root.visible) {
        for (let bus = 0; bus < count; bus++) {
          placeLamps(items[bus], 2 * bus);
          placeLamps(items[bus], 2 * bus + 1);
        }
        for (const mesh of meshes) {
          mesh.count = count * 2;
          mesh.instanceMatrix.needsUpdate = true;
        }
        for (let bus = 0; camera && bus < spotBuses; bus++) {
          spotLitBuses[bus] = pickBusForSpots(items, count, camera.position, selected);
        }
      }
      for (let slot = 0; slot < spots.length; slot++) aimSpot(spots[slot], slot, spotLitBuses[Math.floor(slot / 2)]);
    },
    dispose() {
      for (const geometry of new Set(meshes.map((mesh) => mesh.geometry))) geometry.dispose();
      for (const { material } of meshes) material.dispose();
      root.removeFromParent();
      spotHolder.removeFromParent();
    },
  };
}

/**
 * Moves `position` to a point in line with one of a bus's headlights, `forward` metres ahead of the middle of the bus.
 * Even slots are the headlights on the −x side.
 */
function setLampPosition(position: Vector3, bus: LitCoach, slot: number, forward: number, up: number): void {
  const side = slot % 2 === 0 ? -1 : 1;
  const lateral = side * LAMP_SHARE * (bus.width ?? ROAD_COACH.width);
  const cos = Math.cos(bus.yaw);
  const sin = Math.sin(bus.yaw);
  position.set(bus.x + lateral * cos + forward * sin, bus.y + up, bus.z - lateral * sin + forward * cos);
}

function createBeamMaterial(): Material {
  const material = new MeshBasicMaterial({ ...LIGHT_MATERIAL, side: DoubleSide, forceSinglePass: true });
  patchLampShader(
    material,
    'bus-headlight-beam-v1',
    `vec2(position.z / ${REACH_M.toFixed(1)}, 0.0)`,
    'diffuseColor = vec4(1.0, 0.91, 0.72, 0.035 * sin(PI * clamp(vLampPlace.x, 0.0, 1.0)));',
  );
  return material;
}

function createLightPoolMaterial(): Material {
  const offset = { polygonOffset: true, polygonOffsetFactor: -1 };
  const material = new MeshBasicMaterial({ ...LIGHT_MATERIAL, ...offset, color: WARM_WHITE, opacity: 0.3 });
  patchLampShader(
    material,
    'bus-headlight-road-projection-v1',
    'uv',
    /* glsl */ `float forwardShare = 1.0 - vLampPlace.y;
    float halfWidth = mix(0.12, 1.0, forwardShare);
    float fromMiddle = abs(vLampPlace.x - 0.5) * 2.0 / halfWidth;
    float fadeToSides = max(0.0, 1.0 - fromMiddle * fromMiddle);
    float fadeToEnds = sin(PI * forwardShare);
    diffuseColor.a *= fadeToSides * fadeToSides * fadeToEnds;`,
  );
  return material;
}

/**
 * Patches a material's shader. `colouring` is GLSL that changes `diffuseColor` and may read `vLampPlace`, which is set
 * to the vertex expression `place`.
 */
function patchLampShader(material: Material, key: string, place: string, colouring: string): void {
  const declared = '#include <common>\nvarying vec2 vLampPlace;';
  addShaderPatch(material, key, (shader) => {
    shader.vertexShader = shader.vertexShader
      .replace('#include <common>', declared)
      .replace('#include <begin_vertex>', `#include <begin_vertex>\nvLampPlace = ${place};`);
    shader.fragmentShader = shader.fragmentShader
      .replace('#include <common>', declared)
      .replace('#include <color_fragment>', `#include <color_fragment>\n${colouring}`);
  });
}
