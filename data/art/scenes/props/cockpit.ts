import {
  CanvasTexture,
  ExtrudeGeometry,
  Group,
  Mesh,
  MeshStandardMaterial,
  type Object3D,
  PlaneGeometry,
  Shape,
  SRGBColorSpace,
  Vector2,
} from 'three';
import { createBox, createPaint } from './materials';

// The cockpit is seen from between the two pilots' seats. The eye is at the origin and looks towards +x. All sizes are
// estimates in metres.
const PANE_AT = 1.05;
// Corners of the window panes on the right side, [to the right, up].
// biome-ignore format: a pane to a line
const PANES = [
  [[0.03, -0.13], [0.8, -0.15], [0.72, 0.4], [0.04, 0.46]],
  [[0.9, -0.15], [1.75, -0.18], [1.62, 0.3], [0.82, 0.39]],
  [[1.85, -0.18], [2.9, -0.2], [2.7, 0.2], [1.72, 0.29]],
] as const;
const DISPLAYS = [
  { z: -0.72, draw: drawAttitude },
  { z: -0.37, draw: drawNavigationDisplay },
  { z: 0, draw: drawEngineGauges },
  { z: 0.37, draw: drawNavigationDisplay },
  { z: 0.72, draw: drawAttitude },
];

export function buildCockpit(): Object3D {
  const deck = new Group();
  const dark = createPaint(0x1b1f24, { roughness: 0.9 });
  const trim = createPaint(0x3b4148, { roughness: 0.8 });

  // the wall around the window panes
  const wall = createShape([
    [-4, -2.2],
    [4, -2.2],
    [4, 3],
    [-4, 3],
  ]);
  for (const side of [-1, 1] as const) wall.holes.push(...PANES.map((corners) => createShape(corners, side)));
  const frame = new Mesh(
    new ExtrudeGeometry(wall, {
      depth: 0.07,
      bevelEnabled: true,
      bevelSize: 0.012,
      bevelThickness: 0.02,
      curveSegments: 8,
    }),
    dark,
  );
  frame.rotation.y = -Math.PI / 2;
  frame.position.x = PANE_AT;
  deck.add(frame);

  deck.add(createBox(trim, [0.3, 0.04, 2.5], [0.86, -0.225, 0]), createBox(dark, [0.2, 0.7, 2.5], [0.93, -0.93, 0]));
  deck.add(createBox(trim, [0.05, 0.05, 0.9], [0.72, -0.225, 0]));
  for (const { z, draw } of DISPLAYS) {
    const display = new Mesh(new PlaneGeometry(0.31, 0.27), createDisplayMaterial(draw));
    display.position.set(0.81, -0.375, z);
    display.rotation.set(0, -Math.PI / 2, 0);
    display.rotateX(-0.2);
    deck.add(display);
  }
  return deck;
}

/** Creates a shape with these corners. With `side` −1 it is mirrored to the left. */
const createShape = (corners: readonly (readonly [x: number, y: number])[], side: 1 | -1 = 1): Shape =>
  new Shape(corners.map(([x, y]) => new Vector2(side * x, y)));

/** Creates the luminous surface of a display. `draw` draws its content in a square of 256 pixels. */
function createDisplayMaterial(draw: (context: CanvasRenderingContext2D) => void): MeshStandardMaterial {
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = 256;
  const context = canvas.getContext('2d')!;
  context.fillStyle = '#05080b';
  context.fillRect(0, 0, 256, 256);
  draw(context);
  const map = new CanvasTexture(canvas);
  map.colorSpace = SRGBColorSpace;
  return new MeshStandardMaterial({ color: 0x000000, emissive: 0xffffff, emissiveMap: map, emissiveIntensity: 0.9 });
}

type Pixel = readonly [x: number, y: number];

function drawLine(context: CanvasRenderingContext2D, colour: string, width: number, points: readonly Pixel[]): void {
  context.strokeStyle = colour;
  context.lineWidth = width;
  context.beginPath();
  for (const [x, y] of points) context.lineTo(x, y);
  context.stroke();
}

function drawArc(context: CanvasRenderingContext2D, colour: string, width: number, arc: Arc): void {
  context.strokeStyle = colour;
  context.lineWidth = width;
  context.beginPath();
  context.arc(...arc.centre, arc.radius, arc.from, arc.to);
  context.stroke();
}
/** Angles are in radians, clockwise from the right. */
type Arc = { centre: Pixel; radius: number; from: number; to: number };

/** Draws the attitude indicator: sky, ground, pitch scale, the aircraft's symbol, and a grey strip on each side. */
function drawAttitude(context: CanvasRenderingContext2D): void {
  context.fillStyle = '#2f8fe0';
  context.fillRect(52, 30, 152, 96);
  context.fillStyle = '#8a5a2b';
  context.fillRect(52, 126, 152, 90);
  for (const [i, y] of [60, 78, 96, 154, 172, 190].entries()) {
    const halfWidth = i % 2 ? 14 : 24;
    drawLine(context, '#fff', 2, [
      [128 - halfWidth, y],
      [128 + halfWidth, y],
    ]);
  }
  for (const wingX of [80, 144]) {
    drawLine(context, '#ffd400', 7, [
      [wingX, 126],
      [wingX + 32, 126],
    ]);
  }
  context.fillStyle = '#39434d';
  context.fillRect(12, 30, 30, 186);
  context.fillRect(214, 30, 30, 186);
}

/** Four round gauges. */
function drawEngineGauges(context: CanvasRenderingContext2D): void {
  for (const x of [70, 186]) {
    for (const y of [70, 170]) {
      drawArc(context, '#e8eef2', 5, { centre: [x, y], radius: 36, from: 2.4, to: 6.6 });
      drawLine(context, '#36d96b', 6, [
        [x, y],
        [x - 22, y - 18],
      ]);
    }
  }
}

/** The aircraft at the bottom, its route ahead, and circles of equal distance. */
function drawNavigationDisplay(context: CanvasRenderingContext2D): void {
  const aircraft: Pixel = [128, 215];
  for (const radius of [55, 100, 145]) {
    drawArc(context, '#cfd8df', 2, { centre: aircraft, radius, from: Math.PI, to: 2 * Math.PI });
  }
  drawLine(context, '#e45ad6', 5, [aircraft, [128, 120], [176, 50]]);
  drawLine(context, '#36d96b', 4, [aircraft, [96, 90]]);
  context.fillStyle = '#ffd400';
  context.fillRect(122, 205, 12, 22);
}
