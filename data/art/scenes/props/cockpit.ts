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
} from 'three';
import { createBox, createPaint } from './materials';

// The cockpit is seen from between the two pilots' seats. The eye is at the origin and looks towards +x. All sizes are
// estimates in metres.
const PANE_AT = 1.05;
const SCREENS = [-0.72, -0.37, 0, 0.37, 0.72];

export function buildCockpit(): Object3D {
  const deck = new Group();
  const dark = createPaint(0x1b1f24, { roughness: 0.9 });
  const trim = createPaint(0x3b4148, { roughness: 0.8 });

  // the wall around the window panes
  const wall = new Shape(
    [
      [-4, -2.2],
      [4, -2.2],
      [4, 3],
      [-4, 3],
    ].map(([x = 0, y = 0]) => ({ x, y })) as never,
  );
  for (const side of [-1, 1]) {
    wall.holes.push(
      createPane(
        [
          [0.03, -0.13],
          [0.8, -0.15],
          [0.72, 0.4],
          [0.04, 0.46],
        ],
        side,
      ),
    );
    wall.holes.push(
      createPane(
        [
          [0.9, -0.15],
          [1.75, -0.18],
          [1.62, 0.3],
          [0.82, 0.39],
        ],
        side,
      ),
    );
    wall.holes.push(
      createPane(
        [
          [1.85, -0.18],
          [2.9, -0.2],
          [2.7, 0.2],
          [1.72, 0.29],
        ],
        side,
      ),
    );
  }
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
  for (const [i, z] of SCREENS.entries()) {
    const screen = new Mesh(new PlaneGeometry(0.31, 0.27), createDisplay(i));
    screen.position.set(0.81, -0.375, z);
    screen.rotation.set(0, -Math.PI / 2, 0);
    screen.rotateX(-0.2);
    deck.add(screen);
  }
  return deck;
}

function createPane(corners: readonly (readonly [number, number])[], side: number): Shape {
  const shape = new Shape();
  corners.forEach(([x, y], i) => {
    if (i) shape.lineTo(side * x, y);
    else shape.moveTo(side * x, y);
  });
  shape.closePath();
  return shape;
}

/** Creates one of the cockpit's displays. */
function createDisplay(kind: number): MeshStandardMaterial {
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = 256;
  const context = canvas.getContext('2d')!;
  context.fillStyle = '#05080b';
  context.fillRect(0, 0, 256, 256);
  const line = (colour: string, width: number, draw: () => void) => {
    context.strokeStyle = colour;
    context.lineWidth = width;
    context.beginPath();
    draw();
    context.stroke();
  };
  if (kind === 0 || kind === 4) {
    context.fillStyle = '#2f8fe0';
    context.fillRect(52, 30, 152, 96);
    context.fillStyle = '#8a5a2b';
    context.fillRect(52, 126, 152, 90);
    line('#fff', 2, () => {
      for (const [i, y] of [60, 78, 96, 154, 172, 190].entries())
        context.rect(128 - (i % 2 ? 14 : 24), y, i % 2 ? 28 : 48, 0);
    });
    line('#ffd400', 7, () => {
      context.moveTo(80, 126);
      context.lineTo(112, 126);
      context.moveTo(144, 126);
      context.lineTo(176, 126);
    });
    context.fillStyle = '#39434d';
    context.fillRect(12, 30, 30, 186);
    context.fillRect(214, 30, 30, 186);
  } else if (kind === 2) {
    for (const [x, y] of [
      [70, 70],
      [186, 70],
      [70, 170],
      [186, 170],
    ] as const) {
      line('#e8eef2', 5, () => context.arc(x, y, 36, 2.4, 6.6));
      line('#36d96b', 6, () => {
        context.moveTo(x, y);
        context.lineTo(x - 22, y - 18);
      });
    }
  } else {
    for (const radius of [55, 100, 145]) line('#cfd8df', 2, () => context.arc(128, 215, radius, Math.PI, 2 * Math.PI));
    line('#e45ad6', 5, () => {
      context.moveTo(128, 215);
      context.lineTo(128, 120);
      context.lineTo(176, 50);
    });
    line('#36d96b', 4, () => {
      context.moveTo(128, 215);
      context.lineTo(96, 90);
    });
    context.fillStyle = '#ffd400';
    context.fillRect(122, 205, 12, 22);
  }
  const map = new CanvasTexture(canvas);
  map.colorSpace = SRGBColorSpace;
  return new MeshStandardMaterial({ color: 0x000000, emissive: 0xffffff, emissiveMap: map, emissiveIntensity: 0.9 });
}
