import {
  BoxGeometry,
  BufferAttribute,
  BufferGeometry,
  CanvasTexture,
  CylinderGeometry,
  Group,
  MathUtils,
  Mesh,
  MeshStandardMaterial,
  SRGBColorSpace,
} from 'three';
import { createPaint } from './materials';

// A train of the Airport MRT, in a design of our own with the line's violet. Sizes in metres. +x is ahead, and the
// rails are at y = 0.

const CAR = { length: 20.5, width: 2.98, height: 3.5, floor: 0.62, gap: 0.7 };
/**
 * Shape of a driver's cab. `tipHeightShare` and `tipWidthShare` are the size of its tip as shares of the car's height
 * and width. Above `slopeFromHeightShare`, the front leans back. `slopeM` is how far it would lean back over the car's
 * full height.
 */
const NOSE = {
  length: 3.4,
  bluntness: 2.6,
  tipHeightShare: 0.62,
  tipWidthShare: 0.72,
  slopeM: 1.5,
  slopeFromHeightShare: 0.32,
};
const COLOURS = {
  shell: '#eef1f4',
  roof: '#c9d0d8',
  stripe: '#6d3f98',
  band: '#9b6fc0',
  glass: '#1b2733',
  seam: '#b5bec8',
  headlamp: '#fff7df',
};
const PIXELS_PER_M = 100;
const WINDOWS = { from: 1.42, to: 2.5 };

/**
 * Builds a train that faces +x, with a driver's cab at both ends. The first car is at the origin, and the others are
 * behind it.
 */
export function buildTrain(carCount: number): Group {
  const train = new Group();
  for (let i = 0; i < carCount; i++) {
    const car = buildCar(cabEndOf(i, carCount));
    car.position.x = -i * (CAR.length + CAR.gap);
    train.add(car);
    if (i === 0) continue;
    const bellows = new Mesh(
      new BoxGeometry(CAR.gap + 0.4, CAR.height * 0.82, CAR.width * 0.82),
      createPaint(0x20252b),
    );
    bellows.position.set(car.position.x + (CAR.length + CAR.gap) / 2, CAR.floor + CAR.height * 0.46, 0);
    train.add(bellows);
  }
  return train;
}

/** The end of a car that has a driver's cab: 1 ahead, −1 behind, 0 for cars without one. */
type CabEnd = -1 | 0 | 1;

function cabEndOf(carIndex: number, carCount: number): CabEnd {
  if (carIndex === 0) return 1;
  return carIndex === carCount - 1 ? -1 : 0;
}

function buildCar(cabEnd: CabEnd): Group {
  const car = new Group();
  const shell = new MeshStandardMaterial({ map: paintSide(cabEnd), roughness: 0.32, metalness: 0.25 });
  const body = new Mesh(createCarBody(cabEnd), shell);
  body.castShadow = true;
  car.add(body);
  const dark = createPaint(0x23282e);
  const skirt = new Mesh(new BoxGeometry(CAR.length - 7.5, 0.42, CAR.width * 0.86), dark);
  skirt.position.y = 0.5;
  car.add(skirt);
  for (const bogie of [-1, 1]) {
    const frame = new Mesh(new BoxGeometry(3.1, 0.34, CAR.width * 0.78), dark);
    frame.position.set(bogie * 6.9, 0.52, 0);
    car.add(frame);
    for (const axle of [-1, 1]) {
      const wheel = new Mesh(
        new CylinderGeometry(0.42, 0.42, 1.9, 24).rotateX(Math.PI / 2),
        createPaint(0x4a4f55, { metalness: 0.6 }),
      );
      wheel.position.set(bogie * 6.9 + axle * 1.05, 0.42, 0);
      car.add(wheel);
    }
  }
  const cooler = new Mesh(new BoxGeometry(4.2, 0.24, 1.7), createPaint(0xb9c1ca));
  cooler.position.set(0, CAR.floor + CAR.height + 0.08, 0);
  car.add(cooler);
  return car;
}

const POINTS_AROUND = 40;

/** Creates a rounded box. The end with a driver's cab slopes back towards the roof. */
function createCarBody(cabEnd: CabEnd): BufferGeometry {
  const positions: number[] = [];
  const uvs: number[] = [];
  const crossSections = planCrossSections(cabEnd);
  for (const { x, shareTowardsTip } of crossSections) {
    for (let k = 0; k <= POINTS_AROUND; k++) {
      const { y, z } = pointOnCrossSection(shareTowardsTip, (k / POINTS_AROUND) * 2 * Math.PI);
      const heightShare = (y - CAR.floor) / CAR.height;
      const slopeBack = cabEnd * shareTowardsTip * NOSE.slopeM * Math.max(0, heightShare - NOSE.slopeFromHeightShare);
      positions.push(x - slopeBack, y, z);
      uvs.push((x + CAR.length / 2) / CAR.length, heightShare);
    }
  }
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(new Float32Array(positions), 3));
  geometry.setAttribute('uv', new BufferAttribute(new Float32Array(uvs), 2));
  geometry.setIndex(createBodyTriangles(crossSections.length));
  geometry.computeVertexNormals();
  return geometry;
}

/**
 * Returns a point on a rounded rectangle around the car's axis. It is smaller in the nose than in the rest of the body.
 */
function pointOnCrossSection(shareTowardsTip: number, angle: number): { y: number; z: number } {
  const sizeShare = Math.sqrt(1 - shareTowardsTip ** NOSE.bluntness); // 1 in the body, 0 at the tip
  const height = CAR.height * MathUtils.lerp(NOSE.tipHeightShare, 1, sizeShare);
  const halfWidth = (CAR.width / 2) * MathUtils.lerp(NOSE.tipWidthShare, 1, sizeShare);
  const cornerExponent = 0.36; // below 1, which turns a circle into a rounded square
  const toRoundedSquare = (value: number) => Math.sign(value) * Math.abs(value) ** cornerExponent;
  return {
    y: CAR.floor + height / 2 + (toRoundedSquare(Math.cos(angle)) * height) / 2,
    z: toRoundedSquare(Math.sin(angle)) * halfWidth,
  };
}

/**
 * Returns the body's cross-sections from back to front. `shareTowardsTip` rises from 0 where the nose begins to 1 at
 * its tip, and is 0 in the rest of the body.
 */
function planCrossSections(cabEnd: CabEnd): { x: number; shareTowardsTip: number }[] {
  return [-1, 1].flatMap((end) => {
    const endX = end * (CAR.length / 2);
    const hasCab = cabEnd === end;
    if (!hasCab) {
      // Twice, because the flat end needs points of its own. Otherwise its edge would be shaded as if it were round.
      const flatEnd = { x: endX, shareTowardsTip: 0 };
      return [flatEnd, flatEnd];
    }
    const steps = 18;
    const fromTip = Array.from({ length: steps + 1 }, (_, i) => {
      const share = (i / steps) ** 1.8; // closer together near the tip, where the nose is rounder
      return { x: endX - end * NOSE.length * share, shareTowardsTip: 1 - share };
    });
    const isTipAtBack = end < 0;
    return isTipAtBack ? fromTip : fromTip.reverse();
  });
}

/**
 * Returns the indices of the points of the body's triangles, three for each. The triangles connect neighbouring
 * cross-sections, and close both ends.
 */
function createBodyTriangles(sectionCount: number): number[] {
  const pointIndices: number[] = [];
  const pointsPerSection = POINTS_AROUND + 1;
  for (let section = 0; section < sectionCount - 1; section++) {
    for (let k = 0; k < POINTS_AROUND; k++) {
      const point = section * pointsPerSection + k;
      const pointAhead = point + pointsPerSection;
      pointIndices.push(point, point + 1, pointAhead, point + 1, pointAhead + 1, pointAhead);
    }
  }
  const lastSection = (sectionCount - 1) * pointsPerSection;
  for (let k = 1; k < POINTS_AROUND - 1; k++) {
    pointIndices.push(0, k + 1, k, lastSection, lastSection + k, lastSection + k + 1);
  }
  return pointIndices;
}

/** Paints the side of a car with its doors and windows, seen with the front to the right. */
function paintSide(cabEnd: CabEnd): CanvasTexture {
  const canvas = document.createElement('canvas');
  canvas.width = CAR.length * PIXELS_PER_M;
  canvas.height = CAR.height * PIXELS_PER_M;
  const context = canvas.getContext('2d')!;
  context.scale(PIXELS_PER_M, PIXELS_PER_M);
  const { length, height } = CAR;
  const paint = (colour: string, { fromX, toX, bottom, top, radius = 0 }: PaintedArea) => {
    context.fillStyle = colour;
    context.beginPath();
    context.roundRect(fromX, height - top, toX - fromX, top - bottom, radius);
    context.fill();
  };

  paint(COLOURS.shell, { fromX: 0, toX: length, bottom: 0, top: height });
  paint(COLOURS.roof, { fromX: 0, toX: length, bottom: 3.02, top: height });
  paint(COLOURS.stripe, { fromX: 0, toX: length, bottom: 0.34, top: 0.8 });
  paint(COLOURS.band, { fromX: 0, toX: length, bottom: 0.86, top: 0.93 });

  const cabinFromX = cabEnd < 0 ? NOSE.length + 0.6 : 0.7;
  const cabinToX = length - (cabEnd > 0 ? NOSE.length + 0.6 : 0.7);
  paint(COLOURS.glass, { fromX: cabinFromX, toX: cabinToX, bottom: WINDOWS.from, top: WINDOWS.to, radius: 0.16 });
  for (const share of [0.16, 0.5, 0.84]) {
    const doorX = cabinFromX + share * (cabinToX - cabinFromX);
    paint(COLOURS.seam, { fromX: doorX - 0.78, toX: doorX + 0.78, bottom: 0.1, top: 2.72, radius: 0.1 });
    paint(COLOURS.shell, { fromX: doorX - 0.74, toX: doorX + 0.74, bottom: 0.12, top: 2.68, radius: 0.08 });
    paint(COLOURS.stripe, { fromX: doorX - 0.74, toX: doorX + 0.74, bottom: 0.34, top: 0.8 });
    paint(COLOURS.seam, { fromX: doorX - 0.015, toX: doorX + 0.015, bottom: 0.12, top: 2.68 });
    for (const paneX of [doorX - 0.62, doorX + 0.1])
      paint(COLOURS.glass, { fromX: paneX, toX: paneX + 0.52, bottom: 1.3, top: 2.46, radius: 0.12 });
  }

  if (cabEnd !== 0) {
    const fromNose = (metres: number) => (cabEnd > 0 ? length - metres : metres);
    const windscreen = new Path2D();
    windscreen.moveTo(fromNose(0), height - 1.18);
    windscreen.lineTo(fromNose(0), height - 3.3);
    windscreen.lineTo(fromNose(1.9), height - 3.02);
    windscreen.quadraticCurveTo(fromNose(2.6), height - 2.3, fromNose(1.5), height - 1.3);
    windscreen.closePath();
    context.fillStyle = COLOURS.glass;
    context.fill(windscreen);
    const headlampX = fromNose(0.42);
    paint(COLOURS.headlamp, { fromX: headlampX - 0.2, toX: headlampX + 0.2, bottom: 0.92, top: 1.08, radius: 0.08 });
  }

  const texture = new CanvasTexture(canvas);
  texture.colorSpace = SRGBColorSpace;
  texture.anisotropy = 16;
  return texture;
}

/** A rectangle on the side of a car, in metres from its rear end and from the bottom of its body. */
type PaintedArea = { fromX: number; toX: number; bottom: number; top: number; radius?: number };
