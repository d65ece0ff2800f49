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
  Vector3,
} from 'three';
import type { Point } from '../../scene/blocks/geometry/merged-shapes';
import { addShaderPatch } from '../../scene/blocks/geometry/shader-patch';
import { LAMP_OFFSET_PER_WIDTH, ROAD_COACH } from './coach-parts';

/** With yaw 0 a bus faces +z. */
export type LitBus = { id: string; x: number; y: number; z: number; yaw: number; length?: number; width?: number };

type CoachNightLights = {
  root: Group;
  update(items: readonly LitBus[], view: { night: boolean; camera?: Camera; selected?: string | null }): void;
  dispose(): void;
};

type CoachNightLightsOptions = {
  parent: Object3D;
  /**
   * Parent of the spotlights, with the same coordinate system as `parent`. Spotlights that no bus needs stay in the
   * scene with intensity 0, because three.js recompiles all materials when the number of lights changes.
   */
  nightLights?: Object3D;
  capacity?: number;
  /** Returns the height of the road. */
  surface?(x: number, z: number): number;
  /** Number of buses whose headlights are real spotlights. The others only have glowing lamps and beams. */
  spotBuses?: number;
};

const WARM_WHITE = 0xffedc8;
const REACH_M = 32;
const HEADLIGHT_HEIGHT_M = 1;
const TAIL_LIGHT_HEIGHT_M = 1.05;
const BEAM = { radiusM: 4.5, dipRad: 0.03 };
const SPOTLIGHT = {
  intensity: 90,
  distanceM: 46,
  angleRad: 0.32,
  penumbra: 0.7,
  decay: 1.5,
  aimM: 23,
  visibleWithinM: 550,
};
const SIZE = {
  // Deep enough to stick out of the coach's headlight lens, because two surfaces in the same plane would flicker.
  head: [0.46, 0.2, 0.1],
  tail: [0.32, 0.25, 0.08],
  beam: [1, 1, 1],
  lightOnRoad: [9, 1, REACH_M],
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
  const lightsOnRoad = addInstancedMesh(new PlaneGeometry().rotateX(-Math.PI / 2), createRoadLightMaterial());
  const meshes = [headlights, tailLights, beams, lightsOnRoad];

  const spotlightGroup = new Group();
  const spotlights = Array.from({ length: spotBuses * 2 }, () => {
    const { distanceM, angleRad, penumbra, decay } = SPOTLIGHT;
    const spotlight = new SpotLight(WARM_WHITE, 0, distanceM, angleRad, penumbra, decay);
    spotlightGroup.add(spotlight, spotlight.target);
    return spotlight;
  });
  parent.add(root);
  nightLights.add(spotlightGroup);

  const instance = new Object3D();
  instance.rotation.order = 'YXZ';
  const reusedPosition = new Vector3();
  const busesWithSpotlights: (LitBus | undefined)[] = [];

  function groundAt({ x, z }: Vector3, bus: LitBus): number {
    const height = surface(x, z);
    return Number.isFinite(height) ? height : bus.y;
  }

  function placeInstance(
    mesh: InstancedMesh,
    lampIndex: number,
    position: Vector3,
    size: Point,
    yaw: number,
    pitch = 0,
  ): void {
    instance.position.copy(position);
    instance.rotation.set(pitch, yaw, 0);
    instance.scale.fromArray(size);
    instance.updateMatrix();
    mesh.setMatrixAt(lampIndex, instance.matrix);
  }

  function placeLamps(bus: LitBus, lampIndex: number): void {
    const frontM = (bus.length ?? ROAD_COACH.length) / 2;
    const rearM = -frontM;
    const position = reusedPosition;
    setPointInLineWithLamp(position, bus, lampIndex, frontM + 0.04, HEADLIGHT_HEIGHT_M);
    placeInstance(headlights, lampIndex, position, SIZE.head, bus.yaw);
    setPointInLineWithLamp(position, bus, lampIndex, rearM - 0.04, TAIL_LIGHT_HEIGHT_M);
    placeInstance(tailLights, lampIndex, position, SIZE.tail, bus.yaw);
    setPointInLineWithLamp(position, bus, lampIndex, frontM + 0.1, HEADLIGHT_HEIGHT_M);
    placeInstance(beams, lampIndex, position, SIZE.beam, bus.yaw, BEAM.dipRad);
    setPointInLineWithLamp(position, bus, lampIndex, frontM + REACH_M / 2, 0);
    position.y = groundAt(position, bus) + 0.045;
    placeInstance(lightsOnRoad, lampIndex, position, SIZE.lightOnRoad, bus.yaw);
  }

  /** Returns the selected bus, otherwise the nearest one, among those that have no spotlights yet. */
  function pickBusForSpotlights(items: readonly LitBus[], count: number, eye: Vector3, selected?: string | null) {
    let chosen: LitBus | undefined;
    let lowestRank = Infinity; // the distance, but the selected bus always wins
    for (let index = 0; index < count; index++) {
      const bus = items[index];
      const distance = Math.hypot(bus.x - eye.x, bus.y - eye.y, bus.z - eye.z);
      const rank = bus.id === selected ? -Infinity : distance;
      if (distance > SPOTLIGHT.visibleWithinM || rank >= lowestRank || busesWithSpotlights.includes(bus)) continue;
      chosen = bus;
      lowestRank = rank;
    }
    return chosen;
  }

  function aimSpotlight(spotlight: SpotLight, lampIndex: number, bus: LitBus | undefined): void {
    spotlight.intensity = bus ? SPOTLIGHT.intensity : 0;
    if (!bus) return;
    const ahead = (bus.length ?? ROAD_COACH.length) / 2 + 0.12;
    const target = spotlight.target.position;
    setPointInLineWithLamp(spotlight.position, bus, lampIndex, ahead, HEADLIGHT_HEIGHT_M);
    setPointInLineWithLamp(target, bus, lampIndex, ahead + SPOTLIGHT.aimM, 0);
    target.y = groundAt(target, bus) + 0.08;
  }

  return {
    root,
    update(items, { night, camera, selected }) {
      const count = Math.min(items.length, capacity);
      root.visible = night && count > 0 && parent.visible;
      busesWithSpotlights.fill(undefined);
      if (root.visible) {
        for (let busIndex = 0; busIndex < count; busIndex++) {
          placeLamps(items[busIndex], 2 * busIndex);
          placeLamps(items[busIndex], 2 * busIndex + 1);
        }
        for (const mesh of meshes) {
          mesh.count = count * 2;
          mesh.instanceMatrix.needsUpdate = true;
        }
        for (let i = 0; camera && i < spotBuses; i++) {
          busesWithSpotlights[i] = pickBusForSpotlights(items, count, camera.position, selected);
        }
      }
      for (let lampIndex = 0; lampIndex < spotlights.length; lampIndex++)
        aimSpotlight(spotlights[lampIndex], lampIndex, busesWithSpotlights[Math.floor(lampIndex / 2)]);
    },
    dispose() {
      for (const geometry of new Set(meshes.map((mesh) => mesh.geometry))) geometry.dispose();
      for (const { material } of meshes) material.dispose();
      root.removeFromParent();
      spotlightGroup.removeFromParent();
    },
  };
}

/**
 * Moves `position` to a point in line with one of a bus's lamps, `forwardM` metres ahead of the middle of the bus.
 * Lamps with an even index are on the −x side.
 */
function setPointInLineWithLamp(
  position: Vector3,
  bus: LitBus,
  lampIndex: number,
  forwardM: number,
  upM: number,
): void {
  const side = lampIndex % 2 === 0 ? -1 : 1;
  const lateralM = side * LAMP_OFFSET_PER_WIDTH * (bus.width ?? ROAD_COACH.width);
  const cos = Math.cos(bus.yaw);
  const sin = Math.sin(bus.yaw);
  position.set(bus.x + lateralM * cos + forwardM * sin, bus.y + upM, bus.z - lateralM * sin + forwardM * cos);
}

function createBeamMaterial(): Material {
  const material = new MeshBasicMaterial({ ...LIGHT_MATERIAL, side: DoubleSide, forceSinglePass: true });
  patchLightShader(
    material,
    'bus-headlight-beam-v1',
    `vec2(0.0, position.z / ${REACH_M.toFixed(1)})`,
    'diffuseColor = vec4(1.0, 0.91, 0.72, 0.035 * sin(PI * clamp(vLightUv.y, 0.0, 1.0)));',
  );
  return material;
}

function createRoadLightMaterial(): Material {
  const offset = { polygonOffset: true, polygonOffsetFactor: -1 };
  const material = new MeshBasicMaterial({ ...LIGHT_MATERIAL, ...offset, color: WARM_WHITE, opacity: 0.3 });
  patchLightShader(
    material,
    'bus-headlight-road-projection-v1',
    'uv',
    /* glsl */ `float forwardShare = 1.0 - vLightUv.y;
    float halfWidth = mix(0.12, 1.0, forwardShare);
    float fromMiddle = abs(vLightUv.x - 0.5) * 2.0 / halfWidth;
    float fadeToSides = max(0.0, 1.0 - fromMiddle * fromMiddle);
    float fadeToEnds = sin(PI * forwardShare);
    diffuseColor.a *= fadeToSides * fadeToSides * fadeToEnds;`,
  );
  return material;
}

/**
 * Patches a material's shader. `colourGlsl` changes `diffuseColor`. It may read `vLightUv`, the position within the
 * light, which the vertex shader computes with the expression `lightUvGlsl`.
 */
function patchLightShader(material: Material, cacheKey: string, lightUvGlsl: string, colourGlsl: string): void {
  const declarations = '#include <common>\nvarying vec2 vLightUv;';
  addShaderPatch(material, cacheKey, (shader) => {
    shader.vertexShader = shader.vertexShader
      .replace('#include <common>', declarations)
      .replace('#include <begin_vertex>', `#include <begin_vertex>\nvLightUv = ${lightUvGlsl};`);
    shader.fragmentShader = shader.fragmentShader
      .replace('#include <common>', declarations)
      .replace('#include <color_fragment>', `#include <color_fragment>\n${colourGlsl}`);
  });
}
