/*
 * Furnishes a room that reaches from the front at x = 0 back to x = −15. The front consists of
 * posts and rails only, so nothing covers the view inside. Luminous strips make lamps and shelf
 * edges look bright, while two point lights do the actual lighting. Each shelf draws its bottles
 * as one instanced mesh, which keeps hundreds of them cheap.
 */
import { Color, CylinderGeometry, Group, InstancedMesh, Matrix4, type Object3D, PointLight } from 'three';
import { createBox, createGlow, createPaint } from './materials';
import { buildPeople } from './people';

// A shop in the terminal, behind a glass wall. +x points out of the shop to the apron, and the floor is at y = 0.
const ROOM = { depth: 15, width: 34, height: 5.2 };
const PANE_M = 2.85;
const GOODS = [0xc9a227, 0x7d1f2f, 0xe7e2d6, 0x24566b, 0xd98e73, 0x3f6b4d, 0xb7b9c4, 0x8a5a3c];

export function buildShop(): Object3D {
  const room = new Group();
  const { depth, width, height } = ROOM;
  const frame = createPaint(0x39424a, { metalness: 0.4 });
  // The box is 0.3 thick and starts at −0.3, so its top is the floor at y = 0.
  room.add(
    createBox(createPaint(0x9b8a78, { roughness: 0.2, metalness: 0.1 }), [depth, 0.3, width], [-depth / 2, -0.3, 0]),
  );
  room.add(createBox(createPaint(0xded7ca), [depth, 0.3, width], [-depth / 2, height, 0]));
  for (let z = -width / 2; z <= width / 2; z += PANE_M) room.add(createBox(frame, [0.22, height, 0.09], [0, 0, z]));
  for (const y of [0, 1.02, height - 0.5]) room.add(createBox(frame, [0.16, 0.1, width], [0, y, 0]));
  for (const z of [-9.5, -3.2, 3.2, 9.5])
    room.add(createBox(createGlow(0xffe9c8, 2.2), [depth - 1, 0.05, 0.22], [-depth / 2, height - 0.06, z]));

  for (const [x, z, length] of [
    [-4.6, -7.2, 5.6],
    [-4.6, 7.2, 5.6],
    [-9.6, -9.8, 6],
    [-9.6, 9.8, 6],
  ] as const) {
    const shelf = createShelf(length);
    shelf.position.set(x, 0, z);
    room.add(shelf);
  }
  // Emissive materials don't light other objects in three.js, so these lamps light the goods and
  // people.
  for (const z of [-6, 6]) {
    const lamp = new PointLight(0xffd9a8, 16, 14, 1.7);
    lamp.position.set(-6, height - 1.9, z);
    room.add(lamp);
  }
  room.add(
    buildPeople([
      { at: [-2.2, -2.6], facingDeg: 20, bag: 'suitcase' },
      { at: [-2.4, -1.7], facingDeg: -10 },
      { at: [-1.4, 3.4], facingDeg: 0 },
      { at: [-6.2, 4.3], facingDeg: 80 },
      { at: [-7.2, -4.4], facingDeg: -95 },
    ]),
  );
  return room;
}

/** Creates a shelf that is open on both sides, with illuminated edges and bottles on it. */
function createShelf(length: number): Object3D {
  const shelf = new Group();
  const wood = createPaint(0x5d4330, { roughness: 0.45 });
  shelf.add(createBox(wood, [length, 0.22, 1.1], [0, 0, 0]), createBox(wood, [length, 1.95, 0.08], [0, 0.2, 0]));
  shelf.add(createBox(createGlow(0xffc77d, 1.6), [length, 0.05, 1.12], [0, 2.12, 0]));
  // A shelf of 5.6 holds 32 bottles in a row. The 8 rows below are 4 levels times 2 sides; change
  // that factor with the loops, because it fixes the number of instances.
  const perRow = Math.floor(length / 0.17);
  const bottles = new InstancedMesh(
    new CylinderGeometry(0.045, 0.06, 0.3, 12),
    createPaint(0xffffff, { roughness: 0.25 }),
    perRow * 8,
  );
  let i = 0;
  for (const level of [0.28, 0.76, 1.24, 1.7]) {
    shelf.add(createBox(wood, [length, 0.04, 0.96], [0, level - 0.04, 0]));
    shelf.add(createBox(createGlow(0xffd9a0, 1.3), [length, 0.025, 0.98], [0, level - 0.06, 0]));
    for (const side of [-0.3, 0.3]) {
      for (let n = 0; n < perRow; n++) {
        // `n >> 2` gives four neighbours the same height and colour, like a group of one product.
        const tall = 0.75 + (((n >> 2) * 37 + level * 10) % 5) * 0.08;
        // The cylinder is centred, so half its scaled height lifts its base onto the board. Scale
        // comes first, because makeScale would overwrite the position.
        const matrix = new Matrix4()
          .makeScale(1, tall, 1)
          .setPosition((n + 0.5) * 0.17 - length / 2, level + 0.15 * tall, side);
        bottles.setMatrixAt(i, matrix);
        // For n = 5 on level 0.76 at the side 0.3, this is (1 + 5 + 3) % 8 = 1, the second colour.
        // The white paint leaves it unchanged.
        bottles.setColorAt(i, new Color(GOODS[((n >> 2) + Math.round(level * 7) + (side > 0 ? 3 : 0)) % GOODS.length]));
        i++;
      }
    }
  }
  shelf.add(bottles);
  return shelf;
}
