/*
 * Assembles people from capsules, spheres and boxes. Each figure is first modelled at a fixed
 * height facing +x, then moved, turned and scaled as a whole, bag included. Clothes, stride and
 * omitted values follow from the index in the list, so inserting or reordering people changes how
 * the others look.
 */
import { BoxGeometry, CapsuleGeometry, Group, Mesh, type MeshStandardMaterial, SphereGeometry } from 'three';
import { createPaint } from './materials';

export type Person = {
  at: readonly [x: number, z: number];
  /** The direction in which the person looks: 0 is +x, 90 is +z. */
  facingDeg?: number;
  heightM?: number;
  bag?: 'suitcase' | 'camera';
};

const CLOTHES = [0x2f4b66, 0x8c4a3a, 0xd9d2c3, 0x5b6b52, 0x3a3a44, 0xb98b4e, 0x6d4f74, 0x28666e];
const TROUSERS = [0x23303f, 0x3d3a36, 0x54606b, 0x2a2a2e];
const SKIN = 0xc99a78;
const HAIR = 0x1d1714;
const FIGURE_HEIGHT_M = 1.72;

/** Builds simple figures of travellers, for pictures that show them from a distance or against the light. */
export function buildPeople(people: readonly Person[]): Group {
  const group = new Group();
  people.forEach((person, i) => {
    // Without values, the person at index 3 looks towards 411 % 360 = 51° and is 1.62 + 1 × 0.05 =
    // 1.67 m tall.
    const { at, facingDeg = (i * 137) % 360, heightM = 1.62 + ((i * 7) % 5) * 0.05, bag } = person;
    const stride = i % 2 ? 0.14 : -0.1;
    const figure = buildFigure(CLOTHES[i % CLOTHES.length]!, TROUSERS[i % TROUSERS.length]!, bag, stride);
    figure.position.set(at[0], 0, at[1]);
    // Negative, because a positive rotation about y turns +x towards −z, whereas 90° means +z
    // here.
    figure.rotation.y = (-facingDeg * Math.PI) / 180;
    figure.scale.setScalar(heightM / FIGURE_HEIGHT_M);
    group.add(figure);
  });
  return group;
}

/** Builds a figure of `FIGURE_HEIGHT_M` that faces +x. `stride` is the angle of each leg and arm, in radians. */
function buildFigure(top: number, trousers: number, bag: Person['bag'], stride: number): Group {
  const figure = new Group();
  const addPart = (
    geometry: CapsuleGeometry | SphereGeometry | BoxGeometry,
    material: MeshStandardMaterial,
    place: number[],
  ) => {
    const part = new Mesh(geometry, material);
    // After the position come the lean about the z axis and a stretch across the body, which is
    // how the torso gets wider than it is deep.
    const [x = 0, y = 0, z = 0, lean = 0, scaleZ = 1] = place;
    part.position.set(x, y, z);
    part.rotation.z = lean;
    part.scale.z = scaleZ;
    part.castShadow = true;
    figure.add(part);
    return part;
  };
  const cloth = createPaint(top);
  const legs = createPaint(trousers);
  const skin = createPaint(SKIN);
  for (const side of [-1, 1]) {
    // A positive lean brings the foot forward. The arm on the same side gets the opposite lean, so
    // arms swing against legs.
    addPart(new CapsuleGeometry(0.075, 0.68, 4, 10), legs, [side * stride * 0.8, 0.43, side * 0.095, side * stride]);
    const raised = bag === 'camera';
    addPart(
      new CapsuleGeometry(0.048, 0.48, 4, 8),
      cloth,
      raised ? [0.17, 1.33, side * 0.17, -1.15] : [0, 1.1, side * 0.25, -side * stride],
    );
  }
  addPart(new CapsuleGeometry(0.15, 0.36, 6, 14), cloth, [0, 1.16, 0, 0, 1.32]);
  addPart(new CapsuleGeometry(0.052, 0.08, 4, 8), skin, [0.01, 1.46, 0]);
  addPart(new SphereGeometry(0.105, 16, 12), skin, [0.02, 1.6, 0]);
  addPart(new SphereGeometry(0.113, 16, 12), createPaint(HAIR), [-0.012, 1.625, 0]);
  if (bag === 'suitcase') {
    // `top` is a colour, not an index, but the remainder still picks an entry: 0x2f4b66 leaves 6,
    // and (6 + 3) % 8 = 1.
    const shell = createPaint(CLOTHES[(top + 3) % CLOTHES.length]!, { roughness: 0.35 });
    addPart(new BoxGeometry(0.26, 0.58, 0.4), shell, [-0.38, 0.36, 0.3]);
    addPart(new BoxGeometry(0.02, 0.42, 0.2), createPaint(0x777777), [-0.28, 0.82, 0.3]);
  }
  if (bag === 'camera') {
    addPart(new BoxGeometry(0.1, 0.11, 0.15), createPaint(0x111111), [0.2, 1.6, 0]);
    const lens = addPart(new CapsuleGeometry(0.045, 0.26, 4, 12), createPaint(0x111111), [0.4, 1.64, 0]);
    // A capsule stands upright, so a quarter turn lays it along x. The extra 0.2 radians tilt its
    // front end up.
    lens.rotation.z = Math.PI / 2 + 0.2;
  }
  return figure;
}
