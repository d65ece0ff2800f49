/*
 * Builds two city blocks from stacked prisms of the outline, then dresses single walls picked by
 * direction or by their place in the ring. Compass directions are given in scene axes and turned
 * into the frame before walls or corners are compared with them. The second block first replaces
 * one corner by a short edge, and its later steps rely on that edge being the ring's first wall.
 */
import { lerpPlanPoint, type PlanPoint } from '../../../../core/plan';
import { paintTexture } from '../../../../scene/blocks/geometry/painted-texture';
import {
  AS_BODY,
  addNameBoard,
  addPanel,
  addPost,
  addSign,
  addWindowBand,
  countDivisions,
  dot,
  type EdgeFrame,
  edgeFrame,
  indices,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  maxBy,
  type Ring,
  rotateIntoFrame,
  scaleRing,
  wallSpan,
  wallsOf,
} from '../kit';

const CORNER_CUT_M = 3.6;

export const ximenNewWorld: LandmarkModel = (builder, frame) => {
  const { ring } = frame;
  builder.prism('darkGlass', ring, 0, 4.7);
  builder.prism('paleGlass', ring, 4.7, 17.7);
  builder.prism('white', ring, 22.4, 1.45);
  for (const y of [4.6, 8.25, 11.9, 15.55, 19.2, 22.4]) builder.prism('white', scaleRing(ring, 1.012), y, 0.28);
  addWindowBand(builder, ring, 4.95, 17.4, { glass: 'paleGlass', bay: 2.85, opening: 0.97 });

  const east = rotateIntoFrame(frame, [1, 0]);
  // The threshold depends on `east` having length 1: with unit normals, 0.4 admits walls facing up
  // to about 66° away from east. The longest of them gets the screen.
  const eastern = wallsOf(ring).filter(({ normal }) => dot(normal, east) > 0.4);
  const screen = maxBy(eastern, ({ length }) => length);
  addPanel(builder, 'shade', screen, wallSpan(screen, 0, 0.67 * screen.length), [10.2, 17.7], 0.28, AS_BODY);
};

/** The north-eastern corner of the building is cut off and carries its name. */
export const ximenWannian: LandmarkModel = (builder, frame, _, modelGroup) => {
  // This vector isn't of unit length, which doesn't matter, because only the largest product is
  // looked for.
  const northEast = rotateIntoFrame(frame, [1, -1]);
  const northEastCorner = maxBy(frame.ring, (point) => dot(point, northEast));
  const ring = cutOffCorner(frame.ring, northEastCorner);
  builder.prism('darkGlass', ring, 0, 4.3);
  // Spans 3.2 to 5.4 m and stands out slightly, so it covers the gap between the dark ground
  // floor, which ends at 4.3 m, and the tiles.
  builder.prism('warmWhite', scaleRing(ring, 1.012), 3.2, 2.2);
  builder.prism('wannianTile', ring, 5.4, 29.1);
  builder.prism('white', scaleRing(ring, 1.008), 34.5, 0.35);

  const [corner, ...faces] = wallsOf(ring);
  for (const face of faces) {
    // The walls next to the cut corner are the first and the last of the remaining ones, because
    // the ring starts with the cut.
    const isOnStreet = face === faces[0] || face === faces.at(-1);
    addWannianFace(builder, face, isOnStreet);
  }
  addNameBoard(modelGroup, corner, '萬年商業大樓', 0.82 * corner.length, 19, 19, 0.12, true);
  // The emblems are 2.15 m wide and their middles 2.24 m apart, which leaves 9 cm between them.
  for (const [name, along] of [
    ['年', -1.12],
    ['萬', 1.12],
  ] as const) {
    addSign(modelGroup, paintEmblem(name), {
      name,
      width: 2.15,
      height: 2.15,
      at: corner.point(along, 32.2, 0.18),
      angle: corner.angle,
      look: { alphaTest: 0.4 },
    });
  }
};

/** Replaces a corner of a ring by an edge, with which the new ring begins. */
function cutOffCorner(ring: Ring, corner: PlanPoint): Ring {
  // `indexOf` compares by identity, so `corner` must be the very point held in the ring, not an
  // equal copy.
  const index = ring.indexOf(corner);
  const others = [...ring.slice(index + 1), ...ring.slice(0, index)];
  const pointTowards = (neighbour: PlanPoint) =>
    lerpPlanPoint(corner, neighbour, CORNER_CUT_M / edgeFrame(corner, neighbour).length);
  // For a ring A, B, C, D cut at B, the result is B moved towards A, B moved towards C, then C, D,
  // A. The direction of travel stays the same, so walls keep facing outwards. Both edges at the
  // corner must be longer than the cut: on an 18 m edge the share is 3.6 / 18 = 0.2.
  return [pointTowards(others.at(-1)!), pointTowards(others[0]), ...others];
}

/** Adds the posts of a wall. Walls on a street also have posts on the ground floor, and some small dark panels. */
function addWannianFace(builder: LandmarkShapeBuilder, face: EdgeFrame, isOnStreet: boolean): void {
  const count = countDivisions(face.length, 2.8);
  for (const k of indices(count)) {
    const share = (k + 0.5) / count;
    addPost(builder, 'silver', face, share, [5.4, 34.48], 0.05, 0.18);
    if (!isOnStreet) continue;
    addPost(builder, 'silver', face, share, [0, 3.2], 0.04, 0.12);
    // Picks the bays 2, 7, 12 and so on. These are even and odd in turn, so the panels alternate
    // between 10.2 and 18.6 m.
    const hasDarkPanel = k % 5 === 2;
    if (!hasDarkPanel) continue;
    const panelFoot = k % 2 === 1 ? 18.6 : 10.2;
    // `wallSpan` wants metres from the wall's middle. On a 28 m wall, a share of 0.25 becomes −7
    // m.
    const panelSpan = wallSpan(face, (share - 0.5) * face.length, 0.86);
    addPanel(builder, 'shade', face, panelSpan, [panelFoot, panelFoot + 0.7], 0.12);
  }
}

const paintEmblem = (character: string) =>
  paintTexture(96, 96, (pen) => {
    Object.assign(pen, { fillStyle: '#79624e', strokeStyle: '#dfd0aa', lineWidth: 5 });
    pen.beginPath();
    // With half the line width, the disc reaches 46.5 pixels from the centre and so stays inside
    // the 96-pixel square.
    pen.arc(48, 48, 44, 0, 2 * Math.PI);
    pen.fill();
    pen.stroke();
    Object.assign(pen, { fillStyle: '#ebe0c5', font: 'bold 56px serif' });
    pen.fillText(character, 48, 50);
  });
