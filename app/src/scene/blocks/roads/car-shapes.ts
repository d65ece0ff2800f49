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
import { mergeAndDispose } from '../geometry/join-geometries';

/** What a car is made of. Stored geometry replaces the parts by their place in this order. */
export const CAR_PARTS = ['paint', 'glass', 'trim', 'metal', 'head', 'tail', 'plate', 'rubber'] as const;
export type CarPart = (typeof CAR_PARTS)[number];
export type CarType = keyof typeof CAR_SIZES;

// Metres; x across, y up, z along with the front towards -z. Proportions of common cars, by eye.
const CAR_SIZES = {
  sedan: {
    width: 1.8,
    length: 4.48,
    underside: 0.45,
    bodyHeight: 0.58,
    roof: 1.46,
    screenFoot: -1.13,
    roofFront: -0.52,
    roofRear: 0.72,
    rearFoot: 1.5,
    tyre: 0.31,
    tailLamp: 0.13,
    roofRails: false,
  },
  suv: {
    width: 1.88,
    length: 4.56,
    underside: 0.52,
    bodyHeight: 0.67,
    roof: 1.78,
    screenFoot: -1.19,
    roofFront: -0.64,
    roofRear: 1.44,
    rearFoot: 1.89,
    tyre: 0.36,
    tailLamp: 0.22,
    roofRails: true,
  },
};
const GROUND_Y = 0.18; // the lowest point of the tyres
const AXLES_Z = [-1.4, 1.42];
const GLASS_ABOVE_SHEET_M = 0.025;
const SPOKES = 5;
const SIDES = [-1, 1] as const;

type Point = readonly [x: number, y: number, z: number];
type Pieces = Record<CarPart, BufferGeometry[]>;

const modelled = new Map<CarType, BufferGeometry[]>();

/** One geometry for each part, the same on every call; the caller owns them. */
export function buildCarParts(type: CarType): BufferGeometry[] {
  let parts = modelled.get(type);
  if (!parts) modelled.set(type, (parts = modelCar(type))); // every car park asks
  return parts.map((part) => part.clone());
}

function modelCar(type: CarType): BufferGeometry[] {
  const pieces = Object.fromEntries(CAR_PARTS.map((part) => [part, []])) as unknown as Pieces;
  addBody(pieces, type);
  addWindows(pieces, type);
  for (const side of SIDES) addSide(pieces, type, side);
  addEnds(pieces, type);
  for (const side of SIDES) for (const z of AXLES_Z) addWheel(pieces, type, side, z);
  return CAR_PARTS.map((part) => mergeAndDispose(pieces[part].map(plainGeometry)));
}

/** The belt line and the half-widths of the cabin there and at the roof. */
function cabinOf(type: CarType) {
  const size = CAR_SIZES[type];
  const beltHalf = size.width / 2 - 0.08;
  return { ...size, belt: size.underside + size.bodyHeight, beltHalf, roofHalf: beltHalf - 0.14 };
}

function addBody({ paint }: Pieces, type: CarType): void {
  const { width, length, underside, belt, roof, screenFoot, roofFront, roofRear, rearFoot, beltHalf, roofHalf } =
    cabinOf(type);
  const body = new ExtrudeGeometry(roundedSection(width / 2, underside, belt, 0.12, 0.1), {
    depth: length - 0.24,
    bevelSegments: 2,
    bevelSize: 0.06,
    bevelThickness: 0.12,
    curveSegments: 3,
  });
  paint.push(body.translate(0, 0, 0.12 - length / 2));

  const ring = (z: number, top: number, half: number): Point[] => [
    [-half, belt, z],
    [half, belt, z],
    [half, top, z],
    [-half, top, z],
  ];
  const rings = [
    ring(screenFoot, belt + 0.02, beltHalf),
    ring(roofFront, roof, roofHalf),
    ring(roofRear, roof, roofHalf),
    ring(rearFoot, belt + 0.02, beltHalf),
  ];
  for (let i = 1; i < rings.length; i++) {
    const [front, rear] = [rings[i - 1], rings[i]];
    for (let k = 0; k < 4; k++) paint.push(quad(front[k], front[(k + 1) % 4], rear[(k + 1) % 4], rear[k]));
  }
}

function roundedSection(half: number, bottom: number, top: number, lowerCorner: number, upperCorner: number): Shape {
  return new Shape()
    .moveTo(lowerCorner - half, bottom)
    .lineTo(half - lowerCorner, bottom)
    .quadraticCurveTo(half, bottom, half, bottom + lowerCorner)
    .lineTo(half, top - upperCorner)
    .quadraticCurveTo(half, top, half - upperCorner, top)
    .lineTo(upperCorner - half, top)
    .quadraticCurveTo(-half, top, -half, top - upperCorner)
    .lineTo(-half, bottom + lowerCorner)
    .quadraticCurveTo(-half, bottom, lowerCorner - half, bottom);
}

function addWindows({ glass }: Pieces, type: CarType): void {
  const { belt, roof, screenFoot, roofFront, roofRear, rearFoot, beltHalf, roofHalf } = cabinOf(type);
  const [low, high] = [beltHalf - 0.1, roofHalf - 0.07];
  /** Corners at a height on the slanted sheet between two edges, just above it. */
  const edge = (y: number, half: number, footZ: number, topZ: number): [left: Point, right: Point] => {
    const share = (y - belt - 0.02) / (roof - belt - 0.02);
    const z = footZ + (topZ - footZ) * share + Math.sign(footZ) * GLASS_ABOVE_SHEET_M;
    return [
      [-half, y, z],
      [half, y, z],
    ];
  };
  const [screenLeft, screenRight] = edge(belt + 0.07, low, screenFoot, roofFront);
  const [screenTopLeft, screenTopRight] = edge(roof - 0.07, high, screenFoot, roofFront);
  const [rearLeft, rearRight] = edge(belt + 0.07, low, rearFoot, roofRear);
  const [rearTopLeft, rearTopRight] = edge(roof - 0.08, high, rearFoot, roofRear);
  glass.push(
    quad(screenTopLeft, screenTopRight, screenRight, screenLeft),
    quad(rearTopRight, rearTopLeft, rearLeft, rearRight),
  );
}

function addSide({ paint, glass, trim, metal }: Pieces, type: CarType, side: 1 | -1): void {
  const { width, length, underside, belt, roof, screenFoot, roofFront, roofRear, rearFoot, beltHalf, roofHalf } =
    cabinOf(type);
  /** On the slanted side of the cabin. */
  const onSide = (y: number, z: number): Point => {
    const inward = ((y - belt) / (roof - belt)) * (beltHalf - roofHalf);
    return [side * (beltHalf - inward + 0.012), y, z];
  };
  const pane = (lowFront: number, lowRear: number, highFront: number, highRear: number) => {
    const [low, high] = [belt + 0.07, roof - 0.08];
    const corners = [onSide(low, lowFront), onSide(low, lowRear), onSide(high, highRear), onSide(high, highFront)];
    if (side > 0) corners.reverse();
    return quad(corners[0], corners[1], corners[2], corners[3]);
  };
  glass.push(
    pane(screenFoot + 0.12, 0.1, roofFront + 0.08, 0.1),
    pane(0.22, rearFoot - 0.12, 0.22, roofRear - 0.08),
    box([0.018, 0.07, 0.17], [side * (beltHalf + 0.23), belt + 0.1, screenFoot + 0.22]),
  );
  for (const z of [0.16, rearFoot - 0.04]) {
    const x = side * (beltHalf + 0.035);
    trim.push(rod([x, underside + 0.08, z], [x, belt - 0.01, z], 0.009));
  }
  for (const z of [-0.12, rearFoot - 0.34]) {
    metal.push(box([0.045, 0.035, 0.16], [side * (beltHalf + 0.06), belt - 0.1, z]));
  }
  paint.push(box([0.16, 0.11, 0.25], [side * (beltHalf + 0.14), belt + 0.1, screenFoot + 0.2]));
  trim.push(box([0.045, 0.065, length - 0.65], [side * (width / 2 + 0.02), underside + 0.1, 0]));
  if (CAR_SIZES[type].roofRails) {
    metal.push(rod([side * 0.64, roof + 0.06, -0.45], [side * 0.64, roof + 0.06, 1.35], 0.035));
  }
}

function addEnds({ trim, metal, head, tail, plate }: Pieces, type: CarType): void {
  const { width, length, underside, belt, tailLamp } = cabinOf(type);
  const [front, rear] = [-length / 2, length / 2];
  trim.push(
    box([width - 0.3, 0.2, 0.05], [0, underside + 0.24, front - 0.065]),
    box([width - 0.15, 0.1, 0.06], [0, underside + 0.06, rear + 0.04]),
  );
  for (const side of SIDES) {
    head.push(box([0.4, 0.12, 0.055], [side * (width / 2 - 0.29), belt - 0.16, front - 0.07]));
    tail.push(box([0.33, tailLamp, 0.055], [side * (width / 2 - 0.24), belt - 0.16, rear + 0.07]));
  }
  for (const z of [front - 0.1, rear + 0.1]) plate.push(box([0.36, 0.1, 0.018], [0, underside + 0.19, z]));
  for (const above of [0.2, 0.27]) metal.push(box([0.65, 0.018, 0.02], [0, underside + above, front - 0.1]));
}

function addWheel({ rubber, metal, trim }: Pieces, type: CarType, side: 1 | -1, z: number): void {
  const { width, tyre } = CAR_SIZES[type];
  const y = GROUND_Y + tyre;
  const disc = (radius: number, thickness: number, segments: number, fromBody: number) =>
    new CylinderGeometry(radius, radius, thickness, segments)
      .rotateZ(Math.PI / 2)
      .translate(side * (width / 2 + fromBody), y, z);
  rubber.push(disc(tyre, 0.23, 12, -0.04));
  metal.push(disc(0.64 * tyre, 0.025, 10, 0.085));
  trim.push(disc(0.07, 0.035, 8, 0.1));
  for (let k = 0; k < SPOKES; k++) {
    const angle = (k / SPOKES) * 2 * Math.PI;
    const at = (radius: number): Point => [
      side * (width / 2 + 0.105),
      y + radius * Math.cos(angle),
      z + radius * Math.sin(angle),
    ];
    trim.push(rod(at(0.07), at(0.55 * tyre), 0.018));
  }
}

const box = (size: Point, at: Point): BufferGeometry => new BoxGeometry(...size).translate(...at);

function rod(from: Point, to: Point, radius: number): BufferGeometry {
  const a = new Vector3(...from);
  const along = new Vector3(...to).sub(a);
  const length = along.length();
  const turn = new Quaternion().setFromUnitVectors(new Vector3(0, 1, 0), along.clone().divideScalar(length));
  const middle = a.addScaledVector(along, 0.5);
  return new CylinderGeometry(radius, radius, length, 6).applyQuaternion(turn).translate(...middle.toArray());
}

/** Seen from the side from which a, b, c, d turn counter-clockwise. */
function quad(a: Point, b: Point, c: Point, d: Point): BufferGeometry {
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new Float32BufferAttribute([a, b, c, a, c, d].flat(), 3));
  geometry.computeVertexNormals();
  return geometry;
}

/** Positions and normals of unshared corners, which is all that stored geometry has. */
function plainGeometry(geometry: BufferGeometry): BufferGeometry {
  geometry.deleteAttribute('uv');
  if (!geometry.index) return geometry;
  const plain = geometry.toNonIndexed();
  geometry.dispose();
  return plain;
}
