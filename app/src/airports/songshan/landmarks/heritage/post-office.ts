/*
 * Builds a post office as a stack of prisms over the site outline, then dresses its walls. The
 * outline's walls are split into one joined front and the remaining faces. The remaining faces are
 * grouped into nearly straight stretches that get evenly spaced windows, while the front gets an
 * arcade, windows, columns and a pediment. The front's parts are placed by distance along the wall
 * from its middle, height, and distance out from it, and their fixed heights have to match each
 * other.
 */
import { type PlanPoint, range, rangeInclusive } from '../../../../core/plan';
import {
  AS_BODY,
  AS_DETAIL,
  addDisc,
  addPanel,
  addPost,
  closedRow,
  countDivisions,
  dot,
  type EdgeFrame,
  edgeFrame,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  rectRing,
  ringAtHeight,
  rotateIntoFrame,
  type Surface,
  wallSpan,
  wallsOf,
  withPositiveArea,
} from '../kit';

/**
 * `towards` is the direction in the scene from the building to the North Gate. The walls that face this way are the
 * front. The front of the rectangle fitted around the site can't be used, because it may face another way.
 */
const FRONT = { towards: [-0.64, -0.768] as PlanPoint, minCosine: 0.985, withinM: 0.8 };
/**
 * A cosine of 0.86 is a turn of about 31 degrees. Sharper corners end a stretch of windows.
 */
const STRAIGHT_COSINE = 0.86;
// Sill height and window height of each storey.
const SIDE_WINDOWS = [
  [1.25, 2.9],
  [6.45, 2.9],
  [10.55, 2.9],
  [15.2, 2.6],
];
/**
 * The front has no ground-storey entry because the arcade's doors stand there.
 */
const FRONT_WINDOWS = [
  [6.45, 2.95],
  [10.65, 3.05],
  [15.3, 2.65],
];
/**
 * The tiers fit between the ledges: the lower one starts just inside the arcade's top at 6.01,
 * ends under the ledge at 14.05, and the upper one starts on that ledge at 14.05 + 0.47 = 14.52.
 */
const COLUMN_TIERS = [
  { foot: 5.98, top: 14.05, radius: 0.29 },
  { foot: 14.52, top: 18.65, radius: 0.24 },
];

export const taipeiPost: LandmarkModel = (builder, frame) => {
  // The order of the points decides which way the walls' normals point, and the search for the
  // front relies on those normals, so the orientation is settled first.
  const ring = withPositiveArea(frame.ring);
  builder.prism('postTrim', ring, 0, 0.72);
  // The prisms continue one another: 0.72 + 18.08 = 18.8, and 18.8 + 0.48 = 19.28.
  builder.prism('postBrick', ring, 0.72, 18.08);
  builder.prism('postTrim', ring, 18.8, 0.48);
  builder.prism('darkStone', ring, 19.28, 0.05);
  for (const [y, thickness] of [
    [5.65, 0.46],
    [14.25, 0.46],
    [18.8, 0.29],
    [19.37, 0.29],
  ])
    builder.rail('postTrim', closedRow(ringAtHeight(ring, y)), thickness);

  const walls = splitOffFront(wallsOf(ring), rotateIntoFrame(frame, FRONT.towards));
  // Without a front, the building keeps its plain body and trim, and the side windows are left out
  // as well.
  if (!walls) return;
  for (const stretch of groupStraightFaces(walls.otherFaces)) addSideWindows(builder, stretch);
  for (const add of [addArcade, addFrontWindows, addColumns, addPediment]) add(builder, walls.front);
};

/**
 * Joins the faces at the front into one wall. Returns it and the other faces, in the order in which they follow it
 * around the building. Returns undefined if no face looks to the front.
 */
function splitOffFront(
  faces: readonly EdgeFrame[],
  towards: PlanPoint,
): { front: EdgeFrame; otherFaces: EdgeFrame[] } | undefined {
  // Looking at `from` alone is enough, because in a closed outline the end of one wall is the
  // start of the next.
  const farthest = Math.max(...faces.map(({ from }) => dot(from, towards)));
  const isFront = ({ normal, from, to }: EdgeFrame) => {
    // Measured from the wall's nearer end, so a parallel wall set back 0.5 m still counts as
    // front, but one set back 1 m doesn't.
    const distanceBehind = farthest - Math.max(dot(from, towards), dot(to, towards));
    return dot(normal, towards) > FRONT.minCosine && distanceBehind < FRONT.withinM;
  };
  // The front may run across the end of the list. For the first face, `at(-1)` gives the last one,
  // so the search finds where the run really begins.
  const frontStart = faces.findIndex((face, i) => isFront(face) && !isFront(faces.at(i - 1)!));
  if (frontStart < 0) return undefined;
  const facesFromFront = [...faces.slice(frontStart), ...faces.slice(0, frontStart)];
  // This finds a face, because the one before `frontStart` isn't at the front and now comes last.
  const frontEnd = facesFromFront.findIndex((face) => !isFront(face));
  const frontFaces = facesFromFront.slice(0, frontEnd);
  return {
    front: edgeFrame(frontFaces[0].from, frontFaces.at(-1)!.to),
    otherFaces: facesFromFront.slice(frontEnd),
  };
}

function groupStraightFaces(faces: readonly EdgeFrame[]): EdgeFrame[][] {
  const stretches: EdgeFrame[][] = [];
  for (const [i, face] of faces.entries()) {
    // Compares neighbours, not the first face of the stretch. A wall that bends by 20 degrees
    // twice therefore stays one stretch, although its ends differ by 40.
    if (i === 0 || dot(face.normal, faces[i - 1].normal) < STRAIGHT_COSINE) stretches.push([]);
    stretches.at(-1)!.push(face);
  }
  return stretches;
}

/**
 * Adds evenly spaced windows along a row of walls that meet at slight angles. A window at such a corner is split
 * between the two walls.
 */
function addSideWindows(builder: LandmarkShapeBuilder, stretch: readonly EdgeFrame[]): void {
  const length = stretch.reduce((sum, face) => sum + face.length, 0);
  if (length < 2) return;
  const spacing = length / countDivisions(length, 3.55);
  let previousLength = 0;
  for (const face of stretch) {
    for (const middle of range(spacing / 2, length, spacing)) {
      const halfWidth = 0.265 * spacing;
      // Turns distances along the stretch into shares of this face. With walls of 5 and 9.2 m and
      // a spacing of 3.55, the window around 5.325 runs from 0.88 to 1.25 on the first wall and
      // from -0.07 to 0.14 on the second; the clamping below leaves 0.88 to 1 and 0 to 0.14.
      const [left, centre, right] = [middle - halfWidth, middle, middle + halfWidth].map(
        (along) => (along - previousLength) / face.length,
      );
      // Skips windows that lie wholly on other faces; clamping them would give a reversed or empty
      // span.
      if (right <= 0 || left >= 1) continue;
      const span = [Math.max(0, left), Math.min(1, right)] as const;
      for (const [sill, height] of SIDE_WINDOWS) {
        addPanel(builder, 'postGlass', face, span, [sill, sill + height], 0.09);
        builder.rail(
          'postTrim',
          span.map((end) => face.atShare(end, sill, 0.12)),
          0.2,
        );
        builder.rail(
          'postSash',
          span.map((end) => face.atShare(end, sill + 0.62 * height, 0.12)),
          0.08,
        );
        // The half-open range gives a split window a single centre post: a centre exactly on the
        // corner has share 1 on one wall and 0 on the next.
        if (centre >= 0 && centre < 1) addPost(builder, 'postSash', face, centre, [sill, sill + height], 0.12, 0.08);
      }
    }
    previousLength += face.length;
  }
}

type Ledge = { length: number; depth: number; y: number; height: number };

/** Adds a horizontal slab that projects from the front by `depth` metres. */
function addLedge(
  builder: LandmarkShapeBuilder,
  surface: Surface,
  { point }: EdgeFrame,
  { length, depth, y, height }: Ledge,
): void {
  // The slab reaches from 0.2 m inside the wall to `depth` outside it, which leaves no gap behind
  // it.
  const plan = rectRing(length, depth + 0.2, 0, depth / 2 - 0.1).map(([along, out]) => point(along, 0, out));
  builder.prism(
    surface,
    plan.map(([x, , z]) => [x, z]),
    y,
    height,
  );
}

/** Adds a double door with its frame. `along` is the distance of its middle from the middle of the front. */
function addDoor(builder: LandmarkShapeBuilder, front: EdgeFrame, along: number, width: number): void {
  const [left, right] = wallSpan(front, along, width);
  const middle = 0.5 + along / front.length;
  const height = 4.1;
  addPanel(builder, 'darkGlass', front, [left, right], [0, height], 0.2);
  for (const share of [left, right, middle]) addPost(builder, 'postSash', front, share, [0, height], 0.24, 0.12);
  builder.bar('postSash', front.atShare(left, height, 0.24), front.atShare(right, height, 0.24), 0.12);
}

function addArcade(builder: LandmarkShapeBuilder, front: EdgeFrame): void {
  const { length, point } = front;
  // Five equal bays, with middles from -2 to 2 bays, fill the front exactly.
  const bay = length / 5;
  for (const along of rangeInclusive(-2 * bay, 2 * bay, bay)) {
    addDoor(builder, front, along, 0.73 * bay);
    const [openingWidth, openingHeight] = [0.86 * bay, 4.35];
    const archFoot = point(along, 0, 1.85);
    builder.arch('postTrim', bay, 5.15, 0.72, ...archFoot, openingWidth, openingHeight, AS_BODY, front.angle);
    const lamp = point(along, openingHeight, 2.24);
    builder.cylinder('warmWhite', 0.16, 0.43, ...lamp, AS_DETAIL, 0.22);
  }
  addLedge(builder, 'postTrim', front, { length: length + 0.44, depth: 2.65, y: 5.15, height: 0.52 });
  addLedge(builder, 'postBrick', front, { length: length + 0.1, depth: 2.48, y: 5.67, height: 0.34 });
}

function addFrontWindows(builder: LandmarkShapeBuilder, front: EdgeFrame): void {
  const paneWidth = 0.058 * front.length;
  for (const groupShare of [-0.3, 0, 0.3]) {
    // The nine windows leave room for the column pairs: the groups end at shares 0.078 and 0.222
    // of the length, with a pair at 0.15 between them.
    for (const shareInGroup of [-0.078, 0, 0.078]) {
      const shareFromMiddle = groupShare + shareInGroup;
      const along = shareFromMiddle * front.length;
      const pane = wallSpan(front, along, paneWidth);
      const sash = wallSpan(front, along, paneWidth + 0.2);
      for (const [sill, height] of FRONT_WINDOWS) {
        // The layers step outwards, sash 0.16, glass 0.2, bars 0.23, so that the larger sash shows
        // as a border around the glass.
        addPanel(builder, 'postSash', front, sash, [sill - 0.1, sill + height + 0.1], 0.16);
        addPanel(builder, 'postGlass', front, pane, [sill, sill + height], 0.2);
        addPost(builder, 'postSash', front, 0.5 + shareFromMiddle, [sill, sill + height], 0.23, 0.08);
        for (const barY of [sill + 0.46 * height, sill + 0.78 * height]) {
          const [left, right] = pane.map((side) => front.atShare(side, barY, 0.23));
          builder.bar('postSash', left, right, 0.08);
        }
      }
    }
  }
}

function addColumns(builder: LandmarkShapeBuilder, front: EdgeFrame): void {
  const { length, point } = front;
  const middlesOfPairs = [-0.46, -0.15, 0.15, 0.46].map((share) => share * length);
  for (const along of middlesOfPairs.flatMap((middle) => [middle - 0.38, middle + 0.38])) {
    for (const { foot, top, radius } of COLUMN_TIERS) {
      builder.cylinder('postTrim', 1.25 * radius, 0.3, ...point(along, foot, 0.4));
      builder.cylinder('postTrim', radius, top - foot, ...point(along, foot, 0.4), AS_BODY, 0.88 * radius);
      // The capital flares around the top 0.4 m of the shaft instead of adding to its height.
      builder.cylinder('postTrim', radius, 0.4, ...point(along, top - 0.4, 0.4), AS_DETAIL, 1.3 * radius);
    }
  }
  addLedge(builder, 'postTrim', front, { length: length + 0.4, depth: 1.08, y: 14.05, height: 0.47 });
  addLedge(builder, 'postTrim', front, { length: length + 0.45, depth: 1.14, y: 18.65, height: 0.62 });
}

function addPediment(builder: LandmarkShapeBuilder, front: EdgeFrame): void {
  const { length, point } = front;
  const [out, clockY] = [1.16, 19.69];
  const createTriangle = (distanceFromWall: number) => [
    point(-0.16 * length, 19.05, distanceFromWall),
    point(0.16 * length, 19.05, distanceFromWall),
    point(0, 20.65, distanceFromWall),
  ];
  const [back, face] = [createTriangle(0), createTriangle(out)];
  builder.loft('postTrim', [back, face]);
  builder.cap('postTrim', face);
  // Reversed so that this cap faces the wall, opposite to the front one.
  builder.cap('postTrim', back.toReversed());
  // The smaller white disc lies 0.04 m further out, leaving a dark rim 0.12 m wide; the hands lie
  // in front of both.
  addDisc(builder, 'postSash', front, clockY, 0.67, out + 0.04);
  addDisc(builder, 'white', front, clockY, 0.55, out + 0.08);
  const clockCentre = point(0, clockY, out + 0.12);
  const handTips = [point(0.26, clockY + 0.16, out + 0.12), point(-0.36, clockY + 0.27, out + 0.12)];
  for (const tip of handTips) builder.bar('postSash', clockCentre, tip, 0.06);
}
