/*
 * Builds a check-in hall from boxes, planes and simple figures. Each row gets a wall, desks on
 * both sides and two copies of its sign, while the travellers of both rows are collected and built
 * in one call at the end. Positions come from arithmetic on the loop indices, so each build gives
 * the same hall.
 */
import { CanvasTexture, Group, Mesh, MeshStandardMaterial, type Object3D, PlaneGeometry, SRGBColorSpace } from 'three';
import { createBox, createGlow, createPaint } from './materials';
import { buildPeople, type Person } from './people';

const ISLANDS = [-10.5, 10.5];
/**
 * The row is 60 long with its centre at x = −4. `desk` is the distance from one desk to the next.
 */
const ISLAND = { from: -34, to: 26, desk: 1.9 };
const SIGN = { width: 11, height: 1.5, y: 5.2 };

/** Rows of check-in counters along x, with travellers beside them. The floor is at y = 0. */
export function buildDeparturesHall(): Object3D {
  const hall = new Group();
  hall.add(createFloor());

  const white = createPaint(0xf1efe9, { roughness: 0.35 });
  const wood = createPaint(0xa97c50, { roughness: 0.5 });
  const steel = createPaint(0x9aa2a8, { metalness: 0.6, roughness: 0.35 });
  const people: Person[] = [];
  ISLANDS.forEach((rowZ, island) => {
    hall.add(createBox(wood, [ISLAND.to - ISLAND.from, 2.5, 1.1], [(ISLAND.from + ISLAND.to) / 2, 0, rowZ]));
    for (const side of [-1, 1]) {
      for (let x = ISLAND.from + 1; x < ISLAND.to; x += ISLAND.desk) {
        const desk = rowZ + side * 2.5;
        hall.add(createBox(white, [1.5, 1.08, 0.7], [x, 0, desk]));
        hall.add(createBox(steel, [0.5, 0.35, 1.5], [x + 0.95, 0, rowZ + side * 2.1]));
        hall.add(createBox(createGlow(0x7fc4ff, 1.2), [1.3, 0.55, 0.06], [x, 2.62, rowZ + side * 0.58]));
      }
      for (let i = 0; i < 13; i++) {
        // Offsets run from 0 to 57, so travellers stay within the row. As 53 and 58 share no
        // factor, no two on a side coincide: 0, 53, 48 and so on.
        const offset = (i * 53 + island * 17 + (side + 1) * 9) % 58;
        // People stand 4 to 6.7 from the row's centre and face its desks, give or take 25°. Nobody
        // stands between z = −3.8 and 3.8, the aisle between the rows.
        people.push({
          at: [ISLAND.from + offset, rowZ + side * (4 + ((i * 5) % 4) * 0.9)],
          facingDeg: side * -90 + ((i * 31) % 50) - 25,
          ...(i % 3 ? { bag: 'suitcase' as const } : {}),
        });
      }
    }
    const sign = createSign(['A B C', 'D E F'][island]!);
    for (const x of [ISLAND.to + 1.2, -6]) {
      // The copies share geometry, material and texture.
      const copy = sign.clone();
      copy.position.set(x, SIGN.y, rowZ);
      copy.rotation.y = Math.PI / 2;
      hall.add(copy);
      for (const end of [-4.6, 4.6]) hall.add(createBox(steel, [0.12, SIGN.y + 0.6, 0.12], [x - 0.1, 0, rowZ + end]));
    }
  });
  hall.add(buildPeople(people));
  return hall;
}

function createFloor(): Mesh {
  const mesh = new Mesh(
    new PlaneGeometry(150, 110).rotateX(-Math.PI / 2),
    createPaint(0xc9c3b8, { roughness: 0.16, metalness: 0.15 }),
  );
  mesh.position.y = -0.01;
  mesh.receiveShadow = true;
  return mesh;
}

function createSign(text: string): Mesh {
  const canvas = document.createElement('canvas');
  // 1024 / 140 and 11 / 1.5 are both about 7.3, so the text isn't stretched. Setting the size
  // resets the context, so it must precede the drawing.
  [canvas.width, canvas.height] = [1024, 140];
  const context = canvas.getContext('2d')!;
  context.fillStyle = '#10283a';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.fillStyle = '#ffd23f';
  context.font = '700 92px sans-serif';
  context.textBaseline = 'middle';
  context.fillText(text, 44, 74);
  context.fillStyle = '#fff';
  context.font = '600 60px "Noto Sans CJK TC", sans-serif';
  context.fillText('報到櫃檯 Check-in', 420, 74);
  const map = new CanvasTexture(canvas);
  map.colorSpace = SRGBColorSpace;
  const face = new MeshStandardMaterial({
    color: 0x000000,
    emissive: 0xffffff,
    emissiveMap: map,
    emissiveIntensity: 0.95,
  });
  return new Mesh(new PlaneGeometry(SIGN.width, SIGN.height), face);
}
