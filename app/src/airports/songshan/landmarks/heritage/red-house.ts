import { MathUtils } from 'three';
import {
  lerpPlanPoint,
  meanPoint,
  midpoint,
  type PlanPoint,
  type Polyline,
  planLine,
  segmentsOf,
} from '../../../../core/plan';
import { BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import {
  addArchedPane,
  addNameBoard,
  addWindowBand,
  dot,
  type EdgeFrame,
  indices,
  type LandmarkModel,
  type LandmarkShapeBuilder,
  maxBy,
  type Ring,
  ringAtHeight,
  rotateIntoFrame,
  scaleRing,
  wallsOf,
} from '../kit';

const WALL_M = 9.2;
const WING = { eavesM: 5.45, ridgeM: 7.65 };
/** Outline of a gable: offset from the middle as a share of its width, and height. */
const GABLE = [
  [-0.5, 9.26],
  [-0.5, 10.45],
  [-0.34, 10.45],
  [0, 11.33],
  [0.34, 10.45],
  [0.5, 10.45],
  [0.5, 9.26],
];

/** The site's first outline is the octagonal hall, its second the market behind it. */
export const ximenRedHouse: LandmarkModel = (builder, frame, outlineIndex, modelGroup) => {
  const { ring } = frame;
  if (outlineIndex > 0) return addMarketHall(builder, ring);
  builder.prism('brick', ring, 0, WALL_M);
  builder.prism('darkStone', scaleRing(ring, 1.012), 0, 0.3);
  for (const y of [3.42, 4.4, 5.95, 7.72]) builder.prism('postTrim', scaleRing(ring, 1.014), y, 0.15);
  for (const y of [8.72, 9.12]) builder.prism('postTrim', scaleRing(ring, 1.014), y, 0.24);
  const roof = [ringAtHeight(ring, 9.32, 0.986), ringAtHeight(ring, 12.25, 0.3), ringAtHeight(ring, 12.65, 0.035)];
  builder.loft('tile', roof);
  builder.cap('tile', roof[2]);
  const faces = wallsOf(ring);
  for (const face of faces) addFace(builder, face);

  const east = rotateIntoFrame(frame, [1, 0]);
  const front = maxBy(faces, ({ normal }) => dot(normal, east));
  const lineAlongFront = (y: number, out: number) => [front.atShare(0.23, y, out), front.atShare(0.77, y, out)];
  const [canopyEdge, canopyTop] = [lineAlongFront(3.32, 1.78), lineAlongFront(3.58, 0.18)];
  builder.sheet('roofSteel', [canopyEdge, canopyTop]);
  builder.rail('postSash', canopyEdge, 0.15);
  addNameBoard(modelGroup, front, '紅 西門 樓', 0.5 * front.length, 0.9, 4.01, 0.38);
};

function addFace(builder: LandmarkShapeBuilder, face: EdgeFrame): void {
  const { length, point } = face;
  for (const side of BOTH_SIDES) {
    const pilasterAlong = 0.23 * side * length;
    builder.bar('brick', point(pilasterAlong, 0.3, 0.13), point(pilasterAlong, 9.55, 0.13), 0.46);
    for (const y of [3.44, 4.42, 5.97, 7.74, 8.74, 9.15])
      builder.bar('postTrim', point(pilasterAlong - 0.28, y, 0.29), point(pilasterAlong + 0.28, y, 0.29), 0.2);
    const along = 0.37 * side * length;
    addSashWindow(builder, face, { along, y: 0.48, width: 0.19 * length, height: 2.83, archRise: 0.38 });
    addSashWindow(builder, face, { along, y: 4.55, width: 0.2 * length, height: 3.03 });
  }
  addSashWindow(builder, face, { along: 0, y: 0.48, width: 0.32 * length, height: 2.83, archRise: 0.38 });
  addSashWindow(builder, face, { along: 0, y: 4.55, width: 0.29 * length, height: 3.03, archRise: 0.7 });
  addGable(builder, face);
}

function addGable(builder: LandmarkShapeBuilder, face: EdgeFrame): void {
  const width = 0.58 * face.length;
  const outlineAt = (out: number) => GABLE.map(([share, y]) => face.point(share * width, y, out)).reverse();
  const [back, front] = [outlineAt(-1.55), outlineAt(0.09)];
  builder.loft('brick', [back, front]);
  builder.cap('brick', front);
  builder.cap('brick', back.toReversed());
  builder.rail('postTrim', front.slice(1, -1), 0.28);
  addSashWindow(builder, face, { along: 0, y: 9.42, width: 0.64 * width, height: 1.07, archRise: 0.34, out: 0.18 });
}

function addSashWindow(
  builder: LandmarkShapeBuilder,
  face: EdgeFrame,
  sash: { along: number; y: number; width: number; height: number; archRise?: number; out?: number },
): void {
  const { along, y: sillY, width, height, archRise = 0, out = 0.09 } = sash;
  const topY = sillY + height;
  const archFootY = topY - archRise;
  const slices = archRise ? 10 : 1;
  addArchedPane(builder, 'postSash', face, { along, width, sillY, archFootY, rise: archRise, slices, out });

  const crossbarY = archFootY - 0.42;
  const [left, right] = [along - width / 2, along + width / 2];
  const pointOnBar = (barAlong: number, y: number) => face.point(barAlong, y, out + 0.05);
  builder.bar('steel', pointOnBar(along, sillY), pointOnBar(along, topY), 0.07);
  builder.bar('steel', pointOnBar(left, crossbarY), pointOnBar(right, crossbarY), 0.07);
}

/**
 * Builds the market hall, whose plan is a cross. Each of its wings lies between two inner corners of the outline and
 * has a roof ridge of its own.
 */
function addMarketHall(builder: LandmarkShapeBuilder, ring: Ring): void {
  builder.prism('brick', ring, 0, WING.eavesM);
  addWindowBand(builder, ring, 0.9, 2.55, { glass: 'postSash', frame: 'postTrim', bay: 3.1, opening: 0.63 });
  const wings = splitAtInnerCorners(ring);
  const centre = meanPoint(wings.map(([innerCorner]) => innerCorner));
  for (const wing of wings) addWingRoof(builder, wing, centre);
}

/** Returns the parts of a ring from each inner corner to the next. */
function splitAtInnerCorners(ring: Ring): Polyline[] {
  const walls = wallsOf(ring);
  const innerCorners = indices(ring.length).filter((i) => {
    const [before, after] = [walls.at(i - 1)!.normal, walls[i].normal];
    const sineOfTurn = before[0] * after[1] - before[1] * after[0];
    return sineOfTurn < -0.5;
  });
  const ringTwice = [...ring, ...ring]; // because the last part continues beyond the end of the ring
  return innerCorners.map((start, k) => {
    const end = innerCorners[k + 1] ?? innerCorners[0] + ring.length;
    return ringTwice.slice(start, end + 1);
  });
}

/** Adds the roof of a wing. Its ridge runs from the centre of the cross to the middle of the wing's end wall. */
function addWingRoof(builder: LandmarkShapeBuilder, wing: Polyline, centre: PlanPoint): void {
  const { outerEnd, nearestRidgePoint } = findWingRidge(wing, centre);
  const eaves = ringAtHeight(wing, WING.eavesM);
  const ridge = ringAtHeight(wing.map(nearestRidgePoint), WING.ridgeM);
  const [ridgeAtCentre, ridgeAtEnd] = ringAtHeight([centre, outerEnd], WING.ridgeM);
  // The valleys between two wings run from the inner corners up to the centre. So these corners appear twice.
  const [firstInnerCorner, lastInnerCorner] = [eaves[0], eaves.at(-1)!];
  const slopeFoot = [firstInnerCorner, ...eaves, lastInnerCorner];
  const slopeTop = [ridgeAtCentre, ...ridge, ridgeAtCentre];
  builder.sheet('tile', [slopeFoot, slopeTop]);
  builder.bar('darkStone', ridgeAtCentre, ridgeAtEnd, 0.16);
}

/** Finds the outer end of a wing's ridge. Also returns a function for the point of the ridge nearest to a corner. */
function findWingRidge(wing: Polyline, centre: PlanPoint) {
  const innerEnd = midpoint(wing[0], wing.at(-1)!);
  const { toLocal } = planLine(centre, innerEnd);
  const distanceAlongWing = (point: PlanPoint) => toLocal(point)[0];
  const middlesOfWalls = segmentsOf(wing).map(([from, to]) => midpoint(from, to));
  const outerEnd = maxBy(middlesOfWalls, distanceAlongWing);
  const wingLength = distanceAlongWing(outerEnd) - distanceAlongWing(innerEnd) || 1;
  const nearestRidgePoint = (corner: PlanPoint): PlanPoint => {
    const share = (distanceAlongWing(corner) - distanceAlongWing(innerEnd)) / wingLength;
    return lerpPlanPoint(innerEnd, outerEnd, MathUtils.clamp(share, 0, 1));
  };
  return { outerEnd, nearestRidgePoint };
}
