/*
 * Builds a clock tower with four faces on a planted island, in coordinates relative to the centre
 * of the island. The fixed parts go into merged shapes, while the hands are instances of a single
 * box whose matrices are rewritten. The hands are set once during the build, and after that the
 * caller has to keep calling update(), which does real work only when the minute changes. night()
 * switches a point light and the glow of stone, bronze and clock faces.
 */
import {
  BoxGeometry,
  type BufferGeometry,
  CircleGeometry,
  CylinderGeometry,
  DoubleSide,
  ExtrudeGeometry,
  InstancedMesh,
  type Material,
  Matrix4,
  Mesh,
  MeshBasicMaterial,
  type Object3D,
  PlaneGeometry,
  PointLight,
  Shape,
  SphereGeometry,
  TorusGeometry,
  Vector2,
} from 'three';
import { taipeiTimeFormat } from '../../../core/taipei-time';
import { pageNow } from '../../../runtime/requests/page-clock';
import { createMergedShapes, type FaceOutline, type MergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { paintTexture } from '../../../scene/blocks/geometry/painted-texture';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { createMaterials } from '../palette';

const MATERIALS = {
  stone: { color: 0xe7e5d8, roughness: 0.8, emissive: 0xffe9c0 },
  bronze: { color: 0xc8a44d, metalness: 0.65, roughness: 0.4, emissive: 0xe8b44d },
  dark: { color: 0x263b3a },
  planting: { color: 0x526541 },
  face: { color: 0xf6f3de, emissive: 0xffeab3 },
};
const FULL_TURN = 2 * Math.PI;
const FACES = { y: 11.1, yaws: [0, 1, 2, 3].map((k) => (k * FULL_TURN) / 4) };
/**
 * Hand sizes in metres. minutesPerTurn is the time for one full turn, 12 hours for the short hand
 * and one hour for the long one.
 */
const HANDS = [
  { width: 0.09, length: 0.46, minutesPerTurn: 720 },
  { width: 0.055, length: 0.68, minutesPerTurn: 60 },
];
/** The bronze figure on top: a flying bird above clouds. */
// biome-ignore format: outlines
const CREST: readonly { depth: number; z: number; outline: FaceOutline }[] = [
  { depth: 0.35, z: 0, outline: [
    [-1.8, 0.2], [-0.9, -0.15], [0.45, 0.05], [1.3, 1.1], [1.35, 2.2], [2.1, 2.65], [1.35, 2.55], [1.05, 3], [0.82, 2.44],
    [0.5, 2.2], [0.55, 1.2], [-0.3, 0.85], [-1.5, 0.72]] },
  { depth: 0.2, z: -0.3, outline: [
    [-0.7, 0.65], [-1.5, 1.3], [-2.7, 3], [-2.4, 1.4], [-1.8, 0.95], [-3.4, 2], [-2.8, 0.45], [-1.5, 0.15]] },
  { depth: 0.35, z: 0, outline: [[-1.1, 0.65], [-1.7, -0.2], [-3, -0.7], [-3.6, -0.55], [-2.6, -1], [-1.35, -0.65], [-0.4, 0.2]] },
  { depth: 0.35, z: 0, outline: [[0.1, 0.45], [1.1, -0.2], [2.5, -0.35], [2.8, -0.1], [1.3, 0.15], [0.8, 0.9]] },
  { depth: 0.22, z: 0.3, outline: [[0.3, 0.1], [0.8, -0.9], [1.1, -1.4], [1.45, -1.15], [1.2, -0.7], [0.9, 0.6]] },
  { depth: 0.25, z: 0, outline: [[-1.4, 0.4], [-2.1, 0.55], [-3, 1.2], [-2.65, 0.25], [-1.7, -0.05]] },
];

type ClockMaterials = Record<keyof typeof MATERIALS, Material>;

/** Builds the clock tower on its traffic island. Its four faces show the time in Taipei. */
export function buildAirportLandmarkClock(
  group: Object3D,
  { center, island_radius: islandM = 8.4 }: SceneFeature & { island_radius?: number },
  now = pageNow,
): { night(on: boolean): void; update(): void } {
  group.position.set(center[0], 0, center[1]);
  const materials = createMaterials(MATERIALS);
  // The group sits at the centre of the island, so the parts below are placed around x = 0 and z =
  // 0.
  const shapes = createMergedShapes(group);
  addIsland(shapes, islandM, materials);
  addTower(shapes, materials);
  for (const yaw of FACES.yaws) addFace(shapes, yaw, materials);
  shapes.finish();
  addAirportNameSign(group);

  const light = new PointLight(0xffdeb0, 260, 35, 2);
  light.position.set(0, 15, 4);
  light.userData.runtimeLighting = true;
  light.visible = false;
  // The hands are instances, because the scene doesn't update the matrices of the tower's meshes.
  const hand = new BoxGeometry(1, 1, 0.045).translate(0, 0.4, 0);
  const hands = new InstancedMesh(hand, materials.dark, FACES.yaws.length * HANDS.length);
  hands.name = 'Clock hands';
  group.add(light, hands);

  // NaN equals no number, so the first update() is certain to set the hands.
  let shownMinute = Number.NaN;
  function update(): void {
    // now() counts in milliseconds. Whole minutes are compared, so frequent calls cost next to
    // nothing.
    const minute = Math.floor(now() / 60_000);
    if (minute === shownMinute) return;
    shownMinute = minute;
    setHands(hands, minute * 60_000);
  }
  update();

  return {
    update,
    night(on) {
      light.visible = on;
      materials.stone.emissiveIntensity = on ? 0.16 : 0;
      materials.bronze.emissiveIntensity = on ? 0.35 : 0;
      materials.face.emissiveIntensity = on ? 0.8 : 0;
    },
  };
}

function setHands(hands: InstancedMesh, instant: number): void {
  // Relies on the format giving the hour and the minute separated by a colon.
  const [hour, minute] = taipeiTimeFormat.format(instant).split(':').map(Number);
  const step = new Matrix4();
  let instance = 0;
  for (const yaw of FACES.yaws) {
    for (const { width, length, minutesPerTurn } of HANDS) {
      // Read from the last factor to the first: the hand is scaled, turned about its pivot, moved
      // out to the face and then swung round to its side of the tower. The helper matrix can be
      // reused, because each product is computed before the next step overwrites it.
      const placed = new Matrix4()
        .makeRotationY(yaw)
        .multiply(step.makeTranslation(0, FACES.y, 1.74))
        .multiply(step.makeRotationZ((-FULL_TURN * (hour * 60 + minute)) / minutesPerTurn))
        .multiply(step.makeScale(width, length, 1));
      hands.setMatrixAt(instance++, placed);
    }
  }
  // Without this flag three.js would not send the new matrices to the GPU after the first upload.
  hands.instanceMatrix.needsUpdate = true;
}

function addIsland(shapes: MergedShapes, radius: number, { stone, planting }: ClockMaterials): void {
  const [kerbM, soilM, sides] = [0.4, 0.18, 48];
  // With the default radius of 8.4 m the soil ends at 7.6 m and the shrubs stand at 6.6 m. They
  // are 0.62 m thick around their centres, so they stay within the soil.
  const soilRadius = radius - 0.8;
  shapes.column(0, 0, 0, kerbM, radius - 0.4, radius, sides, stone);
  shapes.column(0, kerbM, 0, soilM, soilRadius, soilRadius, sides, planting);
  addRingOfShrubs(shapes, radius - 1.8, planting);
}

function addRingOfShrubs({ add }: MergedShapes, radius: number, planting: Material): void {
  const count = 20;
  for (let k = 0; k < count; k++) {
    const shrub = new SphereGeometry(0.62, 8, 6).translate(0, 0.8, radius).rotateY((k * FULL_TURN) / count);
    add(shrub, planting);
  }
}

function addTower({ add, box }: MergedShapes, { stone, bronze }: ClockMaterials): void {
  box(4.1, 0.45, 4.1, 0, 0.75, 0, stone);
  box(3.25, 11.9, 3.25, 0, 6.9, 0, stone);
  box(4.4, 0.32, 4.4, 0, 12.95, 0, bronze);
  // A cylinder with four sides is a truncated pyramid. Its corners lie on the axes at first, so an
  // eighth of a turn is needed to bring its sides parallel to the walls.
  add(new CylinderGeometry(1.5, 3.15, 1.35, 4).rotateY(Math.PI / 4).translate(0, 13.75, 0), bronze);
  box(4.25, 0.24, 4.25, 0, 14.55, 0, bronze);
  box(2.1, 0.7, 2.1, 0, 15, 0, stone);
  for (const { outline, depth, z } of CREST) {
    const shape = new Shape(outline.map(([x, y]) => new Vector2(x, y)));
    const bevel = { bevelSize: 0.035, bevelThickness: 0.035, bevelSegments: 1 };
    // The extrusion starts at its own z = 0, so half the depth is taken off to centre each piece
    // on its z. Outline heights count from 16 m.
    add(new ExtrudeGeometry(shape, { depth, ...bevel }).translate(0, 16, z - depth / 2), bronze);
  }
  add(new TorusGeometry(0.6, 0.1, 6, 20).translate(0, 15.7, 0.15), bronze);
}

function addFace({ add }: MergedShapes, yaw: number, { bronze, face, dark }: ClockMaterials): void {
  const addToFace = (shape: BufferGeometry, out: number, material: Material) =>
    add(shape.translate(0, FACES.y, out).rotateY(yaw), material);
  addToFace(new TorusGeometry(0.99, 0.08, 6, 32), 1.67, bronze);
  addToFace(new CircleGeometry(0.93, 32), 1.66, face);
  for (let hour = 0; hour < 12; hour++) {
    const tick = new BoxGeometry(0.055, hour % 3 === 0 ? 0.2 : 0.12, 0.03);
    // The mark must be turned while the centre of the face is still at the origin, so this comes
    // before addToFace lifts it. Marks at 12, 3, 6 and 9 are longer.
    addToFace(tick.translate(0, 0.77, 0).rotateZ((hour * FULL_TURN) / 12), 1.7, dark);
  }
}

function addAirportNameSign(group: Object3D): void {
  const map = paintTexture(128, 1024, (pen) => {
    pen.fillStyle = '#b28a38';
    pen.font = '600 104px Inter, "PingFang TC", sans-serif';
    for (const [i, character] of [...'臺北松山機場'].entries()) pen.fillText(character, 64, 100 + 150 * i);
  });
  if (!map) return;
  // The plane has the 1:8 proportions of the texture, so the characters keep their shape. It
  // floats 1.5 cm in front of the wall to avoid flicker.
  const plane = new PlaneGeometry(0.95, 7.6).translate(0, 5.8, 1.64);
  group.add(new Mesh(plane, new MeshBasicMaterial({ map, transparent: true, side: DoubleSide })));
}
