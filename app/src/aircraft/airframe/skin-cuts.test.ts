/*
 * Builds whole fuselages for real type designators and checks which kind of surface the cutter
 * left at chosen points. Points are looked up in side view, in the model frame, where the nose tip
 * is at half the length and x falls towards the tail. The windscreen tests read the z coordinates
 * of the glass instead, because a centre post can't be seen from the side.
 */
import type { BufferGeometry } from 'three';
import { expect, test } from 'vitest';
import { aircraftFamilyOf } from '../types/families';
import { aircraftProfiles } from '../types/profiles';
import { buildFuselage } from './fuselage-loft';
import { hasCockpitSurround } from './skin-cuts';
import type { SkinKind } from './skin-surfaces';

const build = (designator: string) => {
  const family = aircraftFamilyOf(designator);
  return buildFuselage(aircraftProfiles[family], family, { model: designator });
};
const halfLength = (designator: string) => aircraftProfiles[aircraftFamilyOf(designator)].length / 2;

/** The kind of surface at a point of the side view, on the side of `z`. */
function kindAt(skin: ReturnType<typeof build>, x: number, y: number, side: -1 | 1): SkinKind | undefined {
  // What remains without the stations is one geometry per kind of surface.
  const { stations: _, ...surfaces } = skin;
  for (const [kind, geometry] of Object.entries(surfaces) as [SkinKind, BufferGeometry][]) {
    const { position } = geometry.attributes;
    for (let i = 0; i < position.count; i += 3) {
      const corners = [0, 1, 2].map((k) => [position.getX(i + k), position.getY(i + k), position.getZ(i + k)]);
      // Both sides overlap in side view, so triangles that reach across to the other side are
      // skipped. Corners at z = 0 count for either side.
      if (corners.some(([, , z]) => z * side < 0)) continue;
      const turns = corners.map(([ax, ay], k) => {
        const [bx, by] = corners[(k + 1) % 3];
        return Math.sign((bx - ax) * (y - ay) - (by - ay) * (x - ax));
      });
      // The point is inside if it lies on the same side of all three edges. Either sign will do,
      // since the winding is mirrored between left and right. A point exactly on an edge does not
      // match.
      if (turns[0] !== 0 && turns.every((turn) => turn === turns[0])) return kind;
    }
  }
}

test('cuts windows, panels, handles and seams of doors into the skin, each on its own side', () => {
  const skin = build('AT76');
  const x = halfLength('AT76') - 3.75; // the service door, which only the right side has
  expect(kindAt(skin, x, 0.02 + 0.49, 1)).toBe('glass');
  expect(kindAt(skin, x + 0.17, 0.04, 1)).toBe('doorSeam'); // the handle
  expect(kindAt(skin, x, -0.3, 1)).toBe('body');
  expect(kindAt(skin, x - 0.326, -0.3, 1)).toBe('doorSeam'); // its edge
  expect(kindAt(skin, x, 0.02 + 0.49, -1)).toBe('body'); // the cargo door
  // Ten window pitches of 0.72 m behind 4.5 m, thus 11.7 m behind the nose tip.
  const window = halfLength('AT76') - 4.5 - 10 * 0.72;
  expect([-1, 1].map((side) => kindAt(skin, window, 0.51, side as -1 | 1))).toEqual(['cabinGlass', 'cabinGlass']);
});

test.each([
  ['A321', 0.055, undefined],
  ['A21N', 0.055, 'mask'],
  ['B738', 0.035, undefined],
])(
  'the windscreen of a %s is divided by a post %d m to each side; its surround: %s',
  (designator, halfPost, surround) => {
    const skin = build(designator);
    const { position } = skin.glass!.attributes;
    let nearest = Infinity;
    for (let i = 0; i < position.count; i++) nearest = Math.min(nearest, Math.abs(position.getZ(i)));
    // The glass vertex nearest to the centre plane lies on the edge of the post.
    expect(nearest).toBeCloseTo(halfPost, 5);
    expect(skin.mask && 'mask').toBe(surround);
  },
);

test.each([
  ['A359', true],
  ['A21N', true],
  ['A320-neo', true],
  ['A339', true],
  ['A321', false],
  ['B789', false],
])('%s: dark cockpit surround %s', (designator, masked) => {
  expect(hasCockpitSurround(aircraftFamilyOf(designator), designator)).toBe(masked);
});

test('gives a C-130 a dark radome and a windscreen without a centre post', () => {
  const skin = build('C130');
  expect(kindAt(skin, halfLength('C130') - 0.6, -0.8, -1)).toBe('radome');
  const { position } = skin.glass!.attributes;
  // Every third value is a z coordinate. A zero means that the glass reaches the centre plane,
  // which a post would prevent.
  expect(Array.from(position.array).some((value, i) => i % 3 === 2 && value === 0)).toBe(true);
});
