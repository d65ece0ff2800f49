import {
  BoxGeometry,
  BufferAttribute,
  BufferGeometry,
  CanvasTexture,
  CylinderGeometry,
  Group,
  Mesh,
  MeshStandardMaterial,
  SRGBColorSpace,
} from 'three';
import { createPaint } from './materials';

// A train of the Airport MRT, in a design of our own with the line's violet. Sizes in metres. +x is ahead, and the
// rails are at y = 0.

const CAR = { length: 20.5, width: 2.98, height: 3.5, floor: 0.62, gap: 0.7 };
const NOSE_M = 3.4;
const COLOURS = {
  shell: '#eef1f4',
  roof: '#c9d0d8',
  stripe: '#6d3f98',
  band: '#9b6fc0',
  glass: '#1b2733',
  seam: '#b5bec8',
};
const PIXELS_PER_M = 100;
const WINDOWS = { from: 1.42, to: 2.5 };

/** Builds a train with the first car ahead. Both ends have a driver's cab. */
export function buildTrain(cars: number, lit: boolean): Group {
  const train = new Group();
  for (let i = 0; i < cars; i++) {
    const cab = i === 0 ? 1 : i === cars - 1 ? -1 : 0;
    const car = buildCar(cab, lit);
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

function buildCar(cab: -1 | 0 | 1, lit: boolean): Group {
  const car = new Group();
  const { map, emissiveMap } = paintSide(cab);
  const shell = new MeshStandardMaterial({ map, roughness: 0.32, metalness: 0.25 });
  if (lit) Object.assign(shell, { emissiveMap, emissiveIntensity: 0.9 }).emissive.set(0xffe2b0);
  const body = new Mesh(createCarBody(cab), shell);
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
function createCarBody(cab: -1 | 0 | 1): BufferGeometry {
  const halfLength = CAR.length / 2;
  const rows: { x: number; depth: number }[] = [];
  for (const end of [-1, 1]) {
    const steps = cab === end ? 18 : 1;
    const row = Array.from({ length: steps + 1 }, (_, i) => ({
      x: end * (halfLength - (cab === end ? NOSE_M * (i / steps) ** 1.8 : 0)),
      depth: cab === end ? 1 - (i / steps) ** 1.8 : 0,
    }));
    rows.push(...(end < 0 ? row : row.reverse()));
  }
  const positions: number[] = [];
  const uvs: number[] = [];
  for (const { x, depth } of rows) {
    const taper = Math.sqrt(1 - depth ** 2.6);
    for (let k = 0; k <= POINTS_AROUND; k++) {
      const angle = (k / POINTS_AROUND) * 2 * Math.PI;
      const roundedSquare = (value: number) => Math.sign(value) * Math.abs(value) ** 0.36;
      const up = roundedSquare(Math.cos(angle));
      const z = roundedSquare(Math.sin(angle)) * (CAR.width / 2) * (0.72 + 0.28 * taper);
      const height = CAR.height * (0.62 + 0.38 * taper);
      const y = CAR.floor + height / 2 + (up * height) / 2;
      const slope = cab * depth * 1.5 * Math.max(0, (y - CAR.floor) / CAR.height - 0.32);
      positions.push(x - slope, y, z);
      uvs.push((x + halfLength) / CAR.length, (y - CAR.floor) / CAR.height);
    }
  }
  const index: number[] = [];
  const row = POINTS_AROUND + 1;
  for (let i = 0; i < rows.length - 1; i++) {
    for (let k = 0; k < POINTS_AROUND; k++) {
      const a = i * row + k;
      index.push(a, a + 1, a + row, a + 1, a + row + 1, a + row);
    }
  }
  for (let k = 1; k < POINTS_AROUND - 1; k++) {
    const last = (rows.length - 1) * row;
    index.push(0, k + 1, k, last, last + k, last + k + 1);
  }
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(new Float32Array(positions), 3));
  geometry.setAttribute('uv', new BufferAttribute(new Float32Array(uvs), 2));
  geometry.setIndex(index);
  geometry.computeVertexNormals();
  return geometry;
}

function paintSide(cab: -1 | 0 | 1): { map: CanvasTexture; emissiveMap: CanvasTexture } {
  const [map, light] = [0, 1].map(() => {
    const canvas = document.createElement('canvas');
    canvas.width = CAR.length * PIXELS_PER_M;
    canvas.height = CAR.height * PIXELS_PER_M;
    const context = canvas.getContext('2d')!;
    context.scale(PIXELS_PER_M, PIXELS_PER_M);
    return context;
  }) as [CanvasRenderingContext2D, CanvasRenderingContext2D];
  const fill = (colour: string, x: number, low: number, width: number, high: number, radius = 0, on = map) => {
    on.fillStyle = colour;
    on.beginPath();
    on.roundRect(x, CAR.height - high, width, high - low, radius);
    on.fill();
  };
  const { length, height } = CAR;
  fill(COLOURS.shell, 0, 0, length, height);
  fill(COLOURS.roof, 0, 3.02, length, height);
  fill(COLOURS.stripe, 0, 0.34, length, 0.8);
  fill(COLOURS.band, 0, 0.86, length, 0.93);
  fill('#000', 0, 0, length, height, 0, light);
  const [from, to] = [cab < 0 ? NOSE_M + 0.6 : 0.7, length - (cab > 0 ? NOSE_M + 0.6 : 0.7)];
  fill(COLOURS.glass, from, WINDOWS.from, to - from, WINDOWS.to, 0.16);
  const doors = [0.16, 0.5, 0.84].map((share) => from + share * (to - from));
  for (const door of doors) {
    fill(COLOURS.seam, door - 0.78, 0.1, 1.56, 2.72, 0.1);
    fill(COLOURS.shell, door - 0.74, 0.12, 1.48, 2.68, 0.08);
    fill(COLOURS.stripe, door - 0.74, 0.34, 1.48, 0.8);
    fill(COLOURS.seam, door - 0.015, 0.12, 0.03, 2.68);
    for (const side of [-0.62, 0.1]) {
      fill(COLOURS.glass, door + side, 1.3, 0.52, 2.46, 0.12);
      fill('#caa', door + side + 0.04, 1.34, 0.44, 2.42, 0.1, light);
    }
  }
  const edges = [from, ...doors.flatMap((door) => [door - 0.8, door + 0.8]), to];
  for (let i = 0; i < edges.length; i += 2) {
    const span = edges[i + 1]! - edges[i]!;
    const panes = Math.max(1, Math.round(span / 1.7));
    for (let pane = 0; pane < panes; pane++) {
      fill(
        '#fff',
        edges[i]! + (pane * span) / panes + 0.08,
        WINDOWS.from + 0.08,
        span / panes - 0.16,
        WINDOWS.to - 0.08,
        0.1,
        light,
      );
    }
  }
  if (cab !== 0) {
    const fromCabEnd = (back: number) => (cab > 0 ? length - back : back);
    const screen = new Path2D();
    screen.moveTo(fromCabEnd(0), height - 1.18);
    screen.lineTo(fromCabEnd(0), height - 3.3);
    screen.lineTo(fromCabEnd(1.9), height - 3.02);
    screen.quadraticCurveTo(fromCabEnd(2.6), height - 2.3, fromCabEnd(1.5), height - 1.3);
    screen.closePath();
    map.fillStyle = COLOURS.glass;
    map.fill(screen);
    fill('#fff7df', fromCabEnd(0.42) - 0.2, 0.92, 0.4, 1.08, 0.08);
    fill('#fff', fromCabEnd(0.42) - 0.2, 0.92, 0.4, 1.08, 0.08, light);
  }
  const texture = ({ canvas }: CanvasRenderingContext2D) => {
    const canvasTexture = new CanvasTexture(canvas);
    canvasTexture.colorSpace = SRGBColorSpace;
    canvasTexture.anisotropy = 16;
    return canvasTexture;
  };
  return { map: texture(map), emissiveMap: texture(light) };
}
