/*
 * Builds the mall and a Ferris wheel on it, and returns functions that turn the wheel and switch
 * its night lighting. Supports and axle stand still in the wheel's group, while rims, spokes and
 * coloured lights sit in a child group that rotates about the hub. The gondolas are outside that
 * child group: turnWheel moves them along the circle from the same angle, so they stay upright.
 * Gondola and spoke positions must therefore use the same direction of turning.
 */
import {
  BoxGeometry,
  type BufferGeometry,
  Color,
  CylinderGeometry,
  DynamicDrawUsage,
  Float32BufferAttribute,
  type Group,
  InstancedMesh,
  Matrix4,
  Mesh,
  MeshBasicMaterial,
  type Object3D,
  TorusGeometry,
} from 'three';
import { mergeAndDispose } from '../../../scene/blocks/geometry/join-geometries';
import { createMergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup, BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import { updatePartMatrices } from '../../../scene/contracts/frozen-matrices';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { createMaterials } from '../palette';
import { buildMiramarMall, type MallMaterials } from './miramar-mall';

export type MiramarFeature = SceneFeature &
  Record<'roof_height' | 'wheel_yaw' | 'hub_height' | 'wheel_radius' | 'cabins', number>;

const MATERIALS = {
  cream: { color: 0xe2d7bf },
  roof: { color: 0xb5b8ae },
  green: { color: 0x20746a, metalness: 0.38 },
  steel: { color: 0xd8e4df, metalness: 0.65, roughness: 0.35 },
  glass: { color: 0x356579, metalness: 0.3, roughness: 0.25, emissive: 0xffd49a },
  gondolaGlass: { color: 0x6d9aab, metalness: 0.25, roughness: 0.2, emissive: 0xffd49a },
};
/** `y` is the height of a part above the point from which its gondola hangs. */
const GONDOLA_PARTS = [
  { name: 'Gondola glazing', size: [2.3, 2.1, 2.4], material: 'gondolaGlass', y: -2.15 },
  { name: 'Gondola roofs', size: [2.65, 0.3, 2.7], material: 'green', y: -0.95 },
  { name: 'Gondola floors', size: [2.5, 0.35, 2.6], material: 'cream', y: -3.35 },
  { name: 'Gondola suspension', size: [0.18, 0.9, 0.18], material: 'steel', y: -0.45 },
] as const;
const FULL_TURN = 2 * Math.PI;
const TURN_DURATION_S = 600;
const HUB_RADIUS_M = 2.5;
/**
 * Gondolas hang at z = 0 between the two rims. Their widest part reaches 1.35 to each side, and
 * the rim tubes begin at 2.5 - 0.23 = 2.27.
 */
const RIM_Z = 2.5;
const RAINBOW = { colours: 12, z: 2.8 };

/** Builds the mall and the Ferris wheel on its roof. The wheel turns in the x-y plane of its group. */
export function buildMiramarWheel(
  group: Object3D,
  feature: MiramarFeature,
): { update(dt?: number): void; night(on: boolean): void } {
  const { center, wheel_radius: radius, hub_height: hubY, cabins: gondolaCount } = feature;
  const materials = createMaterials(MATERIALS, { roughness: 0.65 });
  buildMiramarMall(group, feature, materials);

  const wheel = addGroup(group, 'Miramar rooftop Ferris wheel');
  // The group stays at y = 0, so the deck and hub heights of the feature serve unchanged as local
  // heights.
  wheel.position.set(center[0], 0, center[1]);
  wheel.rotation.y = feature.wheel_yaw;
  addSupports(wheel, feature, materials);
  const turningWheel = addTurningWheel(wheel, feature, materials);
  const rainbow = addRainbow(turningWheel, radius);
  const gondolaPartMeshes = GONDOLA_PARTS.map(({ name, size, material }) => {
    const meshes = new InstancedMesh(new BoxGeometry(...size), materials[material], gondolaCount);
    meshes.name = name;
    meshes.castShadow = true;
    // The matrices are rewritten on each update, which this usage hint tells the graphics driver.
    meshes.instanceMatrix.setUsage(DynamicDrawUsage);
    return meshes;
  });
  addGroup(wheel, 'Miramar 48 upright gondolas').add(...gondolaPartMeshes);
  // Runs after supports, rims, lights and gondolas have been added, because it marks just the
  // meshes that exist by now. The mall is not below `wheel` and stays unmarked.
  wheel.traverse((part) => {
    if (part instanceof Mesh) part.userData.skipSelection = true;
  });

  let angle = 0;
  const gondolaMatrix = new Matrix4();
  function turnWheel(dt = 0): void {
    // `dt` is in seconds: 150 adds a quarter turn. Zero, negative or non-finite values leave the
    // angle as it is, but the matrices are still written. The remainder keeps the angle below a
    // full turn, so it doesn't lose precision over time.
    if (Number.isFinite(dt) && dt > 0) angle = (angle + (dt * FULL_TURN) / TURN_DURATION_S) % FULL_TURN;
    // A growing angle moves the gondolas from the top towards +x, which is clockwise seen from +z.
    // Positive rotation about z is counterclockwise, hence the minus sign.
    turningWheel.rotation.z = -angle;
    updatePartMatrices(turningWheel);
    for (let part = 0; part < gondolaPartMeshes.length; part++) {
      for (let gondola = 0; gondola < gondolaCount; gondola++) {
        const gondolaAngle = (FULL_TURN * gondola) / gondolaCount + angle;
        // Replaces just the translation. The matrix keeps its identity rotation, which holds the
        // gondolas upright, and is reused to avoid allocations on each update.
        gondolaMatrix.setPosition(
          radius * Math.sin(gondolaAngle),
          hubY + radius * Math.cos(gondolaAngle) + GONDOLA_PARTS[part].y,
          0,
        );
        gondolaPartMeshes[part].setMatrixAt(gondola, gondolaMatrix);
      }
      gondolaPartMeshes[part].instanceMatrix.needsUpdate = true;
      // Three.js caches this sphere and uses it for culling, so it has to follow the new matrices.
      gondolaPartMeshes[part].computeBoundingSphere();
    }
  }

  function setNight(on: boolean): void {
    rainbow.visible = on;
    // The mall uses the same glass material, so its windows and balustrades light up with the
    // wheel.
    materials.glass.emissiveIntensity = on ? 0.45 : 0;
    materials.gondolaGlass.emissiveIntensity = on ? 0.65 : 0;
  }

  // Places the gondolas and sets the daytime state before the caller's first update.
  turnWheel();
  setNight(false);
  return { update: turnWheel, night: setNight };
}

function addSupports(wheel: Group, { roof_height: deckY, hub_height: hubY }: MiramarFeature, materials: MallMaterials) {
  const { box, strut, finish } = createMergedShapes(wheel);
  box(48, 0.35, 29, 0, deckY + 0.625, 0, materials.roof);
  for (const x of [-19, 19]) {
    for (const side of BOTH_SIDES) {
      box(5, 1.3, 4, x, deckY + 1.7, side * 8.5, materials.cream);
      // The four legs lean inwards, from 19 beside and 8.5 in front of or behind the centre to the
      // axle at z = 4 and -4.
      strut([x, deckY + 2, side * 8.5], [0, hubY, side * 4], 1.05, materials.green, 8);
    }
  }
  strut([0, hubY, -9], [0, hubY, 9], 1.7, materials.steel, 16);
  finish();
}

/** Adds the part that turns: two rims side by side, the spokes and the hub. */
function addTurningWheel(wheel: Group, feature: MiramarFeature, { steel, green }: MallMaterials): Group {
  const { wheel_radius: radius, cabins: gondolaCount } = feature;
  const turningWheel = addGroup(wheel, 'Miramar rotating rim');
  // With the origin at the hub, rotation about z turns the wheel around its axle.
  turningWheel.position.y = feature.hub_height;
  const shapes = createMergedShapes(turningWheel);
  const spokeLength = radius - HUB_RADIUS_M;
  // Moves the spoke out so that it runs from the hub's surface to the rim. With a radius of 35 it
  // is 32.5 long, centred at 18.75, and spans 2.5 to 35.
  const spoke = new CylinderGeometry(0.105, 0.105, spokeLength, 5).translate(0, (radius + HUB_RADIUS_M) / 2, 0);
  const spokes = new InstancedMesh(spoke, green, 2 * gondolaCount);
  const spokeMatrix = new Matrix4();
  for (const [rimIndex, z] of [-RIM_Z, RIM_Z].entries()) {
    for (const ringRadius of [radius, radius - 2.4])
      shapes.add(new TorusGeometry(ringRadius, 0.23, 6, 144).translate(0, 0, z), steel);
    for (let k = 0; k < gondolaCount; k++) {
      // The negative angle turns spoke k towards gondola k, as turnWheel places it.
      spokeMatrix.makeRotationZ((-FULL_TURN * k) / gondolaCount).setPosition(0, 0, z);
      // The second rim's spokes follow those of the first: with 48 gondolas they take the slots 48
      // to 95.
      spokes.setMatrixAt(rimIndex * gondolaCount + k, spokeMatrix);
    }
  }
  shapes.strut([0, 0, -3], [0, 0, 3], HUB_RADIUS_M, green, 16);
  shapes.finish();
  return turningWheel.add(spokes);
}

/** Adds the coloured lights of the rim, all in one mesh. */
function addRainbow(turningWheel: Group, radius: number): Group {
  const sector = FULL_TURN / RAINBOW.colours;
  const tubes: BufferGeometry[] = [];
  for (let k = 0; k < RAINBOW.colours; k++) {
    const colour = new Color().setHSL(k / RAINBOW.colours, 0.9, 0.62).toArray();
    // Each arc is 0.025 radians shorter than its 30-degree sector, which leaves a gap between
    // neighbouring colours.
    const arcs = BOTH_SIDES.map((side) =>
      new TorusGeometry(radius, 0.18, 5, 14, sector - 0.025).translate(0, 0, side * RAINBOW.z),
    );
    const rod = new CylinderGeometry(0.09, 0.09, radius - 1, 5)
      .rotateZ(-Math.PI / 2)
      .translate((radius - 1) / 2, 0, RAINBOW.z);
    for (const tube of [...arcs, rod]) {
      // The colour is repeated for each vertex, so that twelve colours fit in one mesh with one
      // material. Merging also needs the same attributes on every tube.
      const colours = Array.from({ length: tube.attributes.position.count }, () => colour).flat();
      tubes.push(tube.rotateZ(k * sector).setAttribute('color', new Float32BufferAttribute(colours, 3)));
    }
  }
  // This material ignores scene lights, so the colours keep their full brightness at night.
  const lights = new Mesh(mergeAndDispose(tubes), new MeshBasicMaterial({ vertexColors: true }));
  return addGroup(turningWheel, 'Miramar rainbow illumination').add(lights);
}
