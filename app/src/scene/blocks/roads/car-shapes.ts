/*
 * Models a car from one extruded body and many small boxes, rods, discs and quads. On the first
 * request for a type, `buildCarParts` has `buildPartGeometries` create it: the add functions
 * append pieces to one list for each part, and each list is merged into one geometry. Body, cabin
 * and windows share the dimensions from `getCabinSize`, so glass and paint follow the same slopes.
 * The origin is at the middle of the car's width and length, 0.18 m below the tyres.
 */
import {
  BoxGeometry,
  BufferGeometry,
  CylinderGeometry,
  ExtrudeGeometry,
  Float32BufferAttribute,
  Quaternion,
  Shape,
  Vector3,
} from 'three';
import { keepPositionAndNormal, mergeAndDispose } from '../geometry/join-geometries';
import { BOTH_SIDES } from '../geometry/scene-objects';

/**
 * The parts of a car, one for each material. Keep the order, because the precomputed geometries in the vehicle package
 * replace these parts by index.
 */
export const CAR_PARTS = ['paint', 'glass', 'trim', 'metal', 'head', 'tail', 'plate', 'rubber'] as const;
export type CarPart = (typeof CAR_PARTS)[number];
export type CarType = keyof typeof CAR_SIZES;

// Metres; x is across, y up, z along the car, with the front towards −z. Estimated proportions of common cars.
const CAR_SIZES = {
  sedan: {
    width: 1.8,
    length: 4.48,
    underside: 0.45,
    bodyHeight: 0.58,
    roofY: 1.46,
    windscreenBottomZ: -1.13,
    roofFrontZ: -0.52,
    roofRearZ: 0.72,
    rearWindowBottomZ: 1.5,
    tyreRadius: 0.31,
    tailLampHeight: 0.13,
    roofRails: false,
  },
  suv: {
    width: 1.88,
    length: 4.56,
    underside: 0.52,
    bodyHeight: 0.67,
    roofY: 1.78,
    windscreenBottomZ: -1.19,
    roofFrontZ: -0.64,
    roofRearZ: 1.44,
    rearWindowBottomZ: 1.89,
    tyreRadius: 0.36,
    tailLampHeight: 0.22,
    roofRails: true,
  },
};
const GROUND_Y = 0.18; // lowest point of the tyres
const AXLES_Z = [-1.4, 1.42];
const SLOPE_ABOVE_BELT_M = 0.02; // windscreen and rear window begin to slant this far above the belt line
/**
 * Measured along z. Without this gap, glass and paint would lie in the same plane and flicker.
 */
const GLASS_OFFSET_M = 0.025;
/** Width of the paint around windscreen and rear window. */
const FRAME_M = { below: 0.07, aboveWindscreen: 0.07, aboveRearWindow: 0.08, besideBottom: 0.1, besideTop: 0.07 };
const SPOKES = 5;

type Point = readonly [x: number, y: number, z: number];
type Pieces = Record<CarPart, BufferGeometry[]>;

const partsByType = new Map<CarType, BufferGeometry[]>();

/** Returns one geometry for each part, in the order of `CAR_PARTS`. They are copies that the caller may change. */
export function buildCarParts(type: CarType): BufferGeometry[] {
  let parts = partsByType.get(type);
  if (!parts) {
    parts = buildPartGeometries(type);
    partsByType.set(type, parts); // modelled once for all car parks
  }
  // The cached geometries are not handed out. If a caller moved or disposed of one, the next car
  // of that type would be affected.
  return parts.map((part) => part.clone());
}

function buildPartGeometries(type: CarType): BufferGeometry[] {
  const pieces = Object.fromEntries(CAR_PARTS.map((part) => [part, []])) as unknown as Pieces;
  addBody(pieces, type);
  addWindows(pieces, type);
  for (const side of BOTH_SIDES) addSide(pieces, type, side);
  addFrontAndRear(pieces, type);
  for (const side of BOTH_SIDES) for (const z of AXLES_Z) addWheel(pieces, type, side, z);
  // Quads have no uv, whereas three's boxes, cylinders and extrusions do, and geometries can only
  // be merged when their attributes agree. Mapping over `CAR_PARTS` fixes the order of the result.
  return CAR_PARTS.map((part) => mergeAndDispose(pieces[part].map(keepPositionAndNormal)));
}

/**
 * Returns the car's dimensions, the height of the belt line (the lower edge of the side windows), and half the cabin's
 * width at the belt line and at the roof.
 */
function getCabinSize(type: CarType) {
  const size = CAR_SIZES[type];
  // For the sedan, the belt line is at 0.45 + 0.58 = 1.03, and the cabin's half width shrinks from
  // 0.9 − 0.08 = 0.82 there to 0.68 at the roof.
  const halfWidthAtBelt = size.width / 2 - 0.08;
  return { ...size, beltY: size.underside + size.bodyHeight, halfWidthAtBelt, halfWidthAtRoof: halfWidthAtBelt - 0.14 };
}

function addBody({ paint }: Pieces, type: CarType): void {
  const {
    width,
    length,
    underside,
    beltY,
    roofY,
    windscreenBottomZ,
    roofFrontZ,
    roofRearZ,
    rearWindowBottomZ,
    halfWidthAtBelt,
    halfWidthAtRoof,
  } = getCabinSize(type);
  // The bevels add 0.12 at each end, hence the reduced depth: the sedan's 4.24 grows back to 4.48,
  // and the shift below makes it run from −2.24 to 2.24. Between the bevels, `bevelSize` also
  // widens the section by 0.06 all round, so the top of the body lies at `beltY` + 0.06.
  const body = new ExtrudeGeometry(createBodySection(width / 2, underside, beltY, 0.12, 0.1), {
    depth: length - 0.24,
    bevelSegments: 2,
    bevelSize: 0.06,
    bevelThickness: 0.12,
    curveSegments: 3,
  });
  paint.push(body.translate(0, 0, 0.12 - length / 2));

  const createCabinSection = (z: number, topY: number, halfWidth: number): Point[] => [
    [-halfWidth, beltY, z],
    [halfWidth, beltY, z],
    [halfWidth, topY, z],
    [-halfWidth, topY, z],
  ];
  // Ordered from front to rear. The first and last sections are only 0.02 high and can stay open,
  // because they end inside the body, whose top is 0.06 above the belt line.
  const cabinSections = [
    createCabinSection(windscreenBottomZ, beltY + SLOPE_ABOVE_BELT_M, halfWidthAtBelt),
    createCabinSection(roofFrontZ, roofY, halfWidthAtRoof),
    createCabinSection(roofRearZ, roofY, halfWidthAtRoof),
    createCabinSection(rearWindowBottomZ, beltY + SLOPE_ABOVE_BELT_M, halfWidthAtBelt),
  ];
  for (let i = 1; i < cabinSections.length; i++) {
    const [front, rear] = [cabinSections[i - 1], cabinSections[i]];
    // The corners run bottom left, bottom right, top right, top left. Together with the order from
    // front to rear, this makes all four quads face outwards.
    for (let k = 0; k < 4; k++) paint.push(createQuad(front[k], front[(k + 1) % 4], rear[(k + 1) % 4], rear[k]));
  }
}

/** Returns the cross-section of the body, a rectangle with rounded corners. */
function createBodySection(
  halfWidth: number,
  bottom: number,
  top: number,
  lowerRadius: number,
  upperRadius: number,
): Shape {
  return new Shape()
    .moveTo(lowerRadius - halfWidth, bottom)
    .lineTo(halfWidth - lowerRadius, bottom)
    .quadraticCurveTo(halfWidth, bottom, halfWidth, bottom + lowerRadius)
    .lineTo(halfWidth, top - upperRadius)
    .quadraticCurveTo(halfWidth, top, halfWidth - upperRadius, top)
    .lineTo(upperRadius - halfWidth, top)
    .quadraticCurveTo(-halfWidth, top, -halfWidth, top - upperRadius)
    .lineTo(-halfWidth, bottom + lowerRadius)
    .quadraticCurveTo(-halfWidth, bottom, lowerRadius - halfWidth, bottom);
}

/** Adds the windscreen and the rear window. */
function addWindows({ glass }: Pieces, type: CarType): void {
  const { windscreenBottomZ, roofFrontZ, roofRearZ, rearWindowBottomZ } = getCabinSize(type);
  const windscreen = getWindowCorners(type, windscreenBottomZ, roofFrontZ, FRAME_M.aboveWindscreen);
  const rearWindow = getWindowCorners(type, rearWindowBottomZ, roofRearZ, FRAME_M.aboveRearWindow);
  // Left and right mean −x and +x, not the view of someone facing the glass. The rear window
  // therefore starts at its right corner, so that it faces backwards while the windscreen faces
  // forwards.
  glass.push(
    createQuad(windscreen.topLeft, windscreen.topRight, windscreen.bottomRight, windscreen.bottomLeft),
    createQuad(rearWindow.topRight, rearWindow.topLeft, rearWindow.bottomLeft, rearWindow.bottomRight),
  );
}

/** Returns the corners of the windscreen or the rear window, in the surface that slants up to the roof. */
function getWindowCorners(type: CarType, slopeBottomZ: number, slopeTopZ: number, frameAbove: number) {
  const { beltY, roofY, halfWidthAtBelt, halfWidthAtRoof } = getCabinSize(type);
  const getZ = (y: number) => {
    // How far up the slope `y` is: 0 at its bottom, 1 at the roof.
    const share = (y - beltY - SLOPE_ABOVE_BELT_M) / (roofY - beltY - SLOPE_ABOVE_BELT_M);
    // The sign moves the glass away from the cabin: forwards for the windscreen, whose z is
    // negative, and backwards for the rear window. The lower edge of the sedan's windscreen, at y
    // = 1.1, has a share of 0.05 / 0.41 ≈ 0.12, so z ≈ −1.13 + 0.61 × 0.12 − 0.025 ≈ −1.08.
    return slopeBottomZ + (slopeTopZ - slopeBottomZ) * share + Math.sign(slopeBottomZ) * GLASS_OFFSET_M;
  };
  const [bottomY, topY] = [beltY + FRAME_M.below, roofY - frameAbove];
  const bottomRightX = halfWidthAtBelt - FRAME_M.besideBottom;
  const topRightX = halfWidthAtRoof - FRAME_M.besideTop;
  return {
    bottomLeft: [-bottomRightX, bottomY, getZ(bottomY)] as const,
    bottomRight: [bottomRightX, bottomY, getZ(bottomY)] as const,
    topLeft: [-topRightX, topY, getZ(topY)] as const,
    topRight: [topRightX, topY, getZ(topY)] as const,
  };
}

function addSide({ paint, glass, trim, metal }: Pieces, type: CarType, side: 1 | -1): void {
  const {
    width,
    length,
    underside,
    beltY,
    roofY,
    windscreenBottomZ,
    roofFrontZ,
    roofRearZ,
    rearWindowBottomZ,
    halfWidthAtBelt,
    halfWidthAtRoof,
  } = getCabinSize(type);
  /** Returns a point on the slanted side of the cabin. */
  const pointOnSide = (y: number, z: number): Point => {
    // The side leans in evenly from belt line to roof, as the cabin's quads do, and the 0.012
    // below keeps the glass outside the paint. In the sedan, y = 1.1 gives 0.07 / 0.43 × 0.14 ≈
    // 0.023 inwards, so x ≈ ±0.809.
    const inward = ((y - beltY) / (roofY - beltY)) * (halfWidthAtBelt - halfWidthAtRoof);
    return [side * (halfWidthAtBelt - inward + 0.012), y, z];
  };
  const createPane = (bottomFrontZ: number, bottomRearZ: number, topFrontZ: number, topRearZ: number) => {
    const [bottomY, topY] = [beltY + 0.07, roofY - 0.08];
    const corners = [
      pointOnSide(bottomY, bottomFrontZ),
      pointOnSide(bottomY, bottomRearZ),
      pointOnSide(topY, topRearZ),
      pointOnSide(topY, topFrontZ),
    ];
    // The corners as listed face −x. On the +x side they must be reversed, or the pane would face
    // into the car.
    if (side > 0) corners.reverse();
    return createQuad(corners[0], corners[1], corners[2], corners[3]);
  };
  glass.push(
    createPane(windscreenBottomZ + 0.12, 0.1, roofFrontZ + 0.08, 0.1),
    createPane(0.22, rearWindowBottomZ - 0.12, 0.22, roofRearZ - 0.08),
    createBox([0.018, 0.07, 0.17], [side * (halfWidthAtBelt + 0.23), beltY + 0.1, windscreenBottomZ + 0.22]),
  );
  for (const z of [0.16, rearWindowBottomZ - 0.04]) {
    const x = side * (halfWidthAtBelt + 0.035);
    trim.push(createRod([x, underside + 0.08, z], [x, beltY - 0.01, z], 0.009));
  }
  for (const z of [-0.12, rearWindowBottomZ - 0.34]) {
    metal.push(createBox([0.045, 0.035, 0.16], [side * (halfWidthAtBelt + 0.06), beltY - 0.1, z]));
  }
  paint.push(createBox([0.16, 0.11, 0.25], [side * (halfWidthAtBelt + 0.14), beltY + 0.1, windscreenBottomZ + 0.2]));
  trim.push(createBox([0.045, 0.065, length - 0.65], [side * (width / 2 + 0.02), underside + 0.1, 0]));
  // The rails have fixed positions that fit the SUV. Another type with rails needs a roof that
  // reaches beyond x = ±0.64 and covers z = −0.45 to 1.35.
  if (CAR_SIZES[type].roofRails) {
    metal.push(createRod([side * 0.64, roofY + 0.06, -0.45], [side * 0.64, roofY + 0.06, 1.35], 0.035));
  }
}

function addFrontAndRear({ trim, metal, head: headLamps, tail: tailLamps, plate }: Pieces, type: CarType): void {
  const { width, length, underside, beltY, tailLampHeight } = getCabinSize(type);
  const [front, rear] = [-length / 2, length / 2];
  trim.push(
    createBox([width - 0.3, 0.2, 0.05], [0, underside + 0.24, front - 0.065]),
    createBox([width - 0.15, 0.1, 0.06], [0, underside + 0.06, rear + 0.04]),
  );
  for (const side of BOTH_SIDES) {
    headLamps.push(createBox([0.4, 0.12, 0.055], [side * (width / 2 - 0.29), beltY - 0.16, front - 0.07]));
    tailLamps.push(createBox([0.33, tailLampHeight, 0.055], [side * (width / 2 - 0.24), beltY - 0.16, rear + 0.07]));
  }
  for (const z of [front - 0.1, rear + 0.1]) plate.push(createBox([0.36, 0.1, 0.018], [0, underside + 0.19, z]));
  for (const above of [0.2, 0.27]) metal.push(createBox([0.65, 0.018, 0.02], [0, underside + above, front - 0.1]));
}

/**
 * The body has no wheel arches, so the tyre's outer face, 0.075 beyond `width / 2`, must stand out
 * from the body's side at 0.06. The faces of the rim at 0.0975, the hub at 0.1175 and the spokes
 * at up to 0.123 lie further out in turn, so that none is hidden by the one before.
 */
function addWheel({ rubber, metal, trim }: Pieces, type: CarType, side: 1 | -1, z: number): void {
  const { width, tyreRadius } = CAR_SIZES[type];
  const y = GROUND_Y + tyreRadius;
  const createDisc = (radius: number, thickness: number, segments: number, distanceFromBody: number) =>
    new CylinderGeometry(radius, radius, thickness, segments)
      .rotateZ(Math.PI / 2)
      .translate(side * (width / 2 + distanceFromBody), y, z);
  rubber.push(createDisc(tyreRadius, 0.23, 12, -0.04));
  metal.push(createDisc(0.64 * tyreRadius, 0.025, 10, 0.085));
  trim.push(createDisc(0.07, 0.035, 8, 0.1));
  for (let k = 0; k < SPOKES; k++) {
    const angle = (k / SPOKES) * 2 * Math.PI;
    const pointOnSpoke = (radius: number): Point => [
      side * (width / 2 + 0.105),
      y + radius * Math.cos(angle),
      z + radius * Math.sin(angle),
    ];
    trim.push(createRod(pointOnSpoke(0.07), pointOnSpoke(0.55 * tyreRadius), 0.018));
  }
}

const createBox = (size: Point, at: Point): BufferGeometry => new BoxGeometry(...size).translate(...at);

function createRod(from: Point, to: Point, radius: number): BufferGeometry {
  const a = new Vector3(...from);
  const along = new Vector3(...to).sub(a);
  const length = along.length();
  // Three's cylinder stands along the y axis, centred on the origin, so it must be turned before
  // it is moved. `from` and `to` must differ, because a length of zero gives no direction.
  const turn = new Quaternion().setFromUnitVectors(new Vector3(0, 1, 0), along.clone().divideScalar(length));
  // This changes `a` in place, which is possible only because `along` has already been computed
  // from it.
  const middle = a.addScaledVector(along, 0.5);
  return new CylinderGeometry(radius, radius, length, 6).applyQuaternion(turn).translate(...middle.toArray());
}

/** Creates a quad that is visible from the side where a, b, c, d run counter-clockwise. */
function createQuad(a: Point, b: Point, c: Point, d: Point): BufferGeometry {
  const geometry = new BufferGeometry();
  // Six separate corners without an index, split along the diagonal from a to c, give each
  // triangle its own flat normal.
  geometry.setAttribute('position', new Float32BufferAttribute([a, b, c, a, c, d].flat(), 3));
  geometry.computeVertexNormals();
  return geometry;
}
