import { BoxGeometry, type BufferGeometry, CylinderGeometry, Group, type Object3D, TorusGeometry } from 'three';
import { createMergedShapes, type Point } from '../../scene/blocks/geometry/merged-shapes';
import { placeGeometry } from '../../scene/blocks/geometry/turned-shape';
import { addServiceBeacons } from './beacons';
import { SERVICE_MATERIALS, type ServiceMaterial } from './materials';

// Shapes of the ground vehicles. Coordinates are in metres: x forward, y up, z to the right.

type PieceBuilder = {
  add(material: ServiceMaterial, shape: BufferGeometry, at: Point, turn?: Point): void;
  box(material: ServiceMaterial, size: Point, at: Point, turn?: Point): void;
};

const QUARTER_TURN = Math.PI / 2;
const ACROSS: Point = [QUARTER_TURN, 0, 0];
const SIDES = [-1, 1]; // left and right
const ENDS = [-1, 1]; // rear and front
const SPOKES = 5;
/** Positions of the carts behind the tractor, while the train is straight. */
const CARTS_X = [-4, -7.3, -10.6];

/** Adds the pieces that `draw` builds to `parent`. Pieces of the same material become one mesh. */
export function addPieces(parent: Object3D, draw: (builder: PieceBuilder) => void): void {
  const shapes = createMergedShapes(parent);
  const add: PieceBuilder['add'] = (material, shape, at, turn) =>
    shapes.add(placeGeometry(shape, at, turn), SERVICE_MATERIALS[material]);
  draw({ add, box: (material, size, at, turn) => add(material, new BoxGeometry(...size), at, turn) });
  shapes.finish();
}

function addWheel({ add, box }: PieceBuilder, x: number, z: number, radius = 0.45): void {
  add('rubber', new CylinderGeometry(radius, radius, 0.28, 16), [x, radius, z], ACROSS);
  for (const side of SIDES) {
    const face = z + side * 0.155;
    add('metal', new TorusGeometry(0.62 * radius, 0.06 * radius, 5, 16), [x, radius, face]);
    add('metal', new CylinderGeometry(0.16 * radius, 0.16 * radius, 0.025, 10), [x, radius, face], ACROSS);
    for (let spoke = 0; spoke < SPOKES; spoke++) {
      const angle = (spoke * 2 * Math.PI) / SPOKES;
      const at: Point = [x + 0.36 * radius * Math.sin(angle), radius + 0.36 * radius * Math.cos(angle), face];
      box('metal', [0.08 * radius, 0.48 * radius, 0.022], at, [0, 0, -angle]);
    }
  }
}

function addChassis(builder: PieceBuilder, length: number, width: number): void {
  builder.box('yellow', [length, 0.55, width], [0, 0.8, 0]);
  for (const end of ENDS) for (const side of SIDES) addWheel(builder, end * 0.32 * length, (side * width) / 2);
}

export function buildTug(tug: Group): void {
  addPieces(tug, (builder) => {
    const { add, box } = builder;
    addChassis(builder, 4.4, 2.4);
    box('yellow', [2.2, 0.6, 2.2], [-0.7, 1.3, 0]); // body
    box('white', [1.35, 1.2, 2], [1, 1.55, 0]); // cab
    box('slate', [1.4, 0.65, 2.05], [1, 1.7, 0]); // glazing
    box('yellow', [1.6, 0.15, 2.3], [1, 2.25, 0]); // roof
    for (const side of SIDES) {
      box('rubber', [0.34, 0.08, 0.34], [1, 2.34, side * 0.72]);
      add('orange', new CylinderGeometry(0.12, 0.14, 0.18, 8), [1, 2.44, side * 0.72]);
    }
  });
  addServiceBeacons(tug);
}

export function buildFuelTruck(truck: Group): void {
  addPieces(truck, (builder) => {
    const { add, box } = builder;
    addChassis(builder, 8.5, 2.6);
    add('metal', new CylinderGeometry(1.15, 1.15, 5.2, 16), [-1, 2, 0], [0, 0, QUARTER_TURN]); // tank
    box('white', [1.9, 1.9, 2.5], [3, 1.8, 0]); // cab
    box('slate', [1.95, 0.75, 2.55], [3, 2.15, 0]); // glazing
    box('yellow', [0.8, 0.08, 1.9], [-1, 3.2, 0]); // walkway
  });
}

export function buildBaggageTrain(tractor: Group): void {
  tractor.userData.baggageTrain = true;
  addPieces(tractor, (builder) => {
    const { box } = builder;
    addChassis(builder, 2.6, 1.5);
    box('yellow', [1.1, 0.65, 1.4], [-0.5, 1.3, 0]); // body
    box('white', [0.5, 1.25, 1.4], [0.8, 1.65, 0]); // cab
    box('metal', [0.5, 0.1, 0.1], [-1.55, 0.55, 0]); // hitch
  });
  const shape = new Group();
  addPieces(shape, drawCart);
  for (const [index, x] of CARTS_X.entries()) {
    const cart = shape.clone();
    cart.name = `行李車節 ${index + 1}`;
    cart.userData = { baggageCart: index, runtimeArticulation: true };
    cart.position.x = x;
    tractor.add(cart);
  }
}

function drawCart(builder: PieceBuilder): void {
  const { add, box } = builder;
  box('metal', [2.7, 0.18, 1.9], [0, 0.65, 0]); // platform
  box('white', [1.9, 1.1, 1.55], [0, 1.3, 0]); // load
  box('slate', [1.95, 0.12, 1.6], [0, 1.85, 0]); // cover
  for (const end of ENDS) for (const side of SIDES) addWheel(builder, end * 0.9, side * 0.9, 0.3);
  box('metal', [0.85, 0.1, 0.1], [1.775, 0.55, 0]); // drawbar
  add('metal', new TorusGeometry(0.1, 0.025, 5, 12), [2.2, 0.55, 0], ACROSS); // towing eye
}
