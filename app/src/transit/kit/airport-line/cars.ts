// All positions are in the car's frame, in metres: +x towards the cab, y up from the rail, z across.
import { BoxGeometry, CylinderGeometry, Group, type Material, Mesh, PlaneGeometry } from 'three';
import { createMergedShapes, type MergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../trains/car-parts';
import { BOGIE_INSET_M } from '../trains/car-poses';
import { buildCarEndPolygon, buildCarEndStrip, buildCarShell, roofProfileHeight } from '../trains/car-shell';
import { type CarMaterials, carMaterials, serviceBrandMaterial } from './car-materials';
import type { AirportMrtType } from './report';
import { airportMrtTrainSpecs } from './train-specs';

type CarBuilder = {
  shapes: MergedShapes;
  paint: CarMaterials;
  halfLength: number;
  hasCab: boolean;
  isLuggage: boolean;
};
/** The front of a car with a cab. */
type CabFront = CarBuilder & {
  /** Returns the x of the front at the height `y`. The front leans back, so its upper part has a smaller x. */
  frontXAt(y: number): number;
  /** Adds a rectangle, `outM` metres in front of the car. Its middle is at `z`, by default 0. */
  addPanel(panel: { fromY: number; toY: number; width: number; z?: number; outM: number }, material: Material): void;
};
/** Adds a panel to a car's side. Panels with a higher `layer` cover those with a lower one. */
type AddPanel = (
  middle: [x: number, y: number],
  size: [width: number, height: number],
  material: Material,
  layer: number,
) => void;

const SIDE_Z = 1.456;
const LAYER_OFFSET_M = 0.012;
const STRIPE_Y = 1.32;
/** Windows (W) and doors (D) along a car's side. */
const SIDE_PATTERN = [...'WDWWDWWD'];
const WINDOW_M = 1.44;
const DOOR_M = 1.55;
/** Distance from the middle of the front to the middle of each windscreen. The lamps are directly below. */
const WINDSCREEN_Z = 0.88;
const LAMP = { radius: 0.105, depth: 0.055, y: 1.4 };
/** Outline of a windscreen: distance outwards from `WINDSCREEN_Z`, and height above the rail. */
const WINDSCREEN = [
  [-0.37, 1.91],
  [-0.37, 3.27],
  [-0.28, 3.34],
  [0.22, 3.25],
  [0.35, 3.12],
  [0.35, 1.97],
];

/** The front leans back above `uprightToY`. */
const FRONT = { overhangM: 0.07, uprightToY: 2.8, leanPerMetre: 0.07, belowRoofM: 0.025 };

const MAX_SHOULDER_Y = 3.23;
const MIN_ROOF_RISE_M = 0.24;
/** Describes the outline of a car at `x`. `width` is measured from the middle of the car to its side. */
const crossSection = (x: number, halfWidth: number, roof: number) => ({
  x,
  width: halfWidth,
  roof,
  shoulder: Math.min(MAX_SHOULDER_Y, roof - MIN_ROOF_RISE_M),
});
const frontCrossSection = (halfLength: number) => crossSection(halfLength, 1.4, 3.58);

const carCache = new Map<string, Group>();

/** Returns the model of a car. All trains share it, so clone it before use. */
export function buildAirportMrtCar(type: AirportMrtType, index: number): Group {
  const key = `${type}/${index}`;
  if (!carCache.has(key)) carCache.set(key, buildCar(type, index));
  return carCache.get(key)!;
}

function buildCar(type: AirportMrtType, index: number): Group {
  const { cars, luggageCar } = airportMrtTrainSpecs[type];
  const length = cars[index];
  const isLast = index === cars.length - 1;
  const hasCab = index === 0 || isLast;
  const isLuggage = index === luggageCar;
  const car = new Group();
  const passengerCarName = hasCab ? '駕駛客車' : '旅客車廂';
  car.name = isLuggage ? '行李車廂' : passengerCarName;
  car.userData = { length, luggage: isLuggage };

  const builder = {
    shapes: createMergedShapes(car),
    paint: carMaterials(type),
    halfLength: length / 2,
    hasCab,
    isLuggage,
  };
  addShell(builder);
  addUnderframe(builder);
  addGangway(builder);
  for (const x of [-2.7, 2.7]) addAirConditioner(builder, x);
  for (const side of BOTH_SIDES) addSide(builder, side);
  if (hasCab) addCab(builder);
  for (const mesh of builder.shapes.finish()) {
    if (mesh.name === 'interiorLamp') mesh.visible = false;
    if (mesh.name !== 'lamp' && mesh.name !== 'tail') continue;
    mesh.userData['endLight'] = true;
    mesh.visible = mesh.name === 'tail' ? isLast : !isLast;
  }
  for (const end of BOTH_SIDES) car.add(buildBogie(builder.paint, end * (builder.halfLength - BOGIE_INSET_M)));
  addServiceBrand(car, type, isLuggage ? -1.5 : 0);
  if (isLast) car.rotation.y = Math.PI;
  return car;
}

function addShell({ shapes, paint, halfLength, hasCab }: CarBuilder): void {
  const front = hasCab
    ? [
        crossSection(halfLength - 2.1, 1.45, 3.65),
        crossSection(halfLength - 0.75, 1.44, 3.63),
        frontCrossSection(halfLength),
      ]
    : [crossSection(halfLength, 1.45, 3.65)];
  const shell = buildCarShell([crossSection(-halfLength, 1.45, 3.65), ...front]);
  shapes.add(shell.body, paint.steel);
  shapes.add(shell.roof, paint.roof);
}

function addUnderframe({ shapes, paint, halfLength }: CarBuilder): void {
  shapes.box(2 * halfLength - 1.1, 0.42, 2.2, 0, 0.48, 0, paint.dark);
  shapes.box(4.3, 0.34, 1.75, -1, 0.58, 0, paint.dark); // equipment
}

function addGangway({ shapes, paint, halfLength }: CarBuilder): void {
  shapes.box(0.42, 0.5, 1.8, -halfLength - 0.04, 2, 0, paint.dark);
}

function addAirConditioner({ shapes, paint }: CarBuilder, x: number): void {
  shapes.box(2.5, 0.22, 1.65, x, 3.75, 0, paint.roof);
  for (const side of BOTH_SIDES) shapes.box(2.2, 0.05, 0.1, x, 3.88, side * 0.65, paint.seam); // grilles
}

function addSide({ shapes, paint, halfLength, hasCab, isLuggage }: CarBuilder, side: number): void {
  const panel: AddPanel = ([x, y], [width, height], material, layer) => {
    const z = side * (SIDE_Z + layer * LAYER_OFFSET_M);
    const pointOnSide = (along: number, up: number) => [x + side * along, y + up, z] as const;
    shapes.mappedQuad(pointOnSide, -width / 2, width / 2, -height / 2, height / 2, material);
  };
  const rear = -halfLength + 0.3;
  const front = halfLength - (hasCab ? 2.2 : 0.3); // end of the passenger compartment
  const middleX = (rear + front) / 2;
  panel([middleX, STRIPE_Y], [front - rear, 0.32], paint.stripe, 0);
  panel([middleX, 3.17], [front - rear, 0.11], paint.stripe, 0);
  panel([middleX, 3.1], [front - rear - 0.4, 0.04], paint.interiorLamp, 1);
  if (isLuggage) {
    for (const x of [-4.2, 3.8]) addLuggageDoor(panel, paint, x);
    panel([front - 0.25, 2.1], [0.65, 1.7], paint.seam, 1);
    panel([front - 0.25, 2.5], [0.45, 0.78], paint.cabinGlass, 2);
    return;
  }

  const widths = SIDE_PATTERN.map((kind): number => (kind === 'D' ? DOOR_M : WINDOW_M));
  let x = -halfLength + 0.5;
  const freeLength = front - 0.5 - x - widths.reduce((sum, width) => sum + width);
  const gap = freeLength / (widths.length - 1);
  widths.forEach((width, i) => {
    if (SIDE_PATTERN[i] === 'D') addDoor(panel, paint, x + width / 2);
    else panel([x + width / 2, 2.48], [width, 1.08], paint.cabinGlass, 1);
    x += width + gap;
  });
  if (!hasCab) return;
  panel([front + 0.3, 2.02], [0.75, 1.98], paint.seam, 1);
  panel([front + 0.3, 2.48], [0.52, 0.88], paint.glass, 2);
}

function addDoor(panel: AddPanel, paint: CarMaterials, x: number): void {
  panel([x, 2.02], [DOOR_M, 2.1], paint.seam, 1);
  panel([x, 2.02], [1.45, 2], paint.steel, 2);
  panel([x, STRIPE_Y], [1.45, 0.32], paint.stripe, 3);
  for (const leaf of BOTH_SIDES) panel([x + leaf * 0.38, 2.47], [0.54, 0.94], paint.cabinGlass, 3);
  panel([x, 2.02], [0.035, 2], paint.dark, 4);
}

function addLuggageDoor(panel: AddPanel, paint: CarMaterials, x: number): void {
  panel([x, 2.02], [2.7, 2.05], paint.seam, 1);
  panel([x, 2.02], [2.55, 1.96], paint.steel, 2);
  panel([x, STRIPE_Y], [2.55, 0.3], paint.stripe, 3);
  panel([x, 2.02], [0.035, 1.96], paint.dark, 4);
}

function addCab(builder: CarBuilder): void {
  const front = createCabFront(builder);
  front.addPanel({ fromY: 1.78, toY: 3.57, width: 2.77, outM: 0.025 }, builder.paint.stripe); // around the windscreens
  for (const side of BOTH_SIDES) {
    addWindscreen(front, side);
    addLamps(front, side);
    addWiper(front, side);
  }
  addEndDoor(front);
  addDestinationDisplay(front);
  addCoupler(front);
}

function createCabFront(builder: CarBuilder): CabFront {
  const { shapes, halfLength } = builder;
  const { width: halfWidth, shoulder, roof } = frontCrossSection(halfLength);
  const frontXAt = (y: number) => halfLength + FRONT.overhangM - FRONT.leanPerMetre * Math.max(0, y - FRONT.uprightToY);
  const maxPanelY = (z: number) => roofProfileHeight(z, halfWidth, shoulder, roof) - FRONT.belowRoofM;
  return {
    ...builder,
    frontXAt,
    addPanel({ fromY, toY, width, z = 0, outM }, material) {
      const z0 = z - width / 2;
      const z1 = z + width / 2;
      const xAt = (y: number) => frontXAt(y) + outM;
      shapes.add(buildCarEndStrip({ y0: fromY, y1: toY, z0, z1, xAt, topAt: maxPanelY }), material);
    },
  };
}

function addWindscreen({ shapes, paint, frontXAt }: CabFront, side: number): void {
  const outline = WINDSCREEN.map(([outwards, y]) => [side * WINDSCREEN_Z + side * outwards, y] as const);
  const glass = buildCarEndPolygon(outline, (y) => frontXAt(y) + 0.06);
  shapes.add(glass, paint.glass);
}

/** Adds a headlight and a tail light on a dark panel. */
function addLamps({ shapes, paint, halfLength, addPanel }: CabFront, side: number): void {
  const z = side * WINDSCREEN_Z;
  const buildLamp = (lampZ: number) =>
    new CylinderGeometry(LAMP.radius, LAMP.radius, LAMP.depth, 12)
      .rotateZ(Math.PI / 2)
      .translate(halfLength + 0.155, LAMP.y, lampZ);
  addPanel({ fromY: 1.13, toY: 1.69, width: 0.68, z, outM: 0.055 }, paint.dark);
  addPanel({ fromY: 1.03, toY: 1.1, width: 0.72, z, outM: 0.04 }, paint.stripe);
  shapes.add(buildLamp(z - side * 0.16), paint.lamp);
  shapes.add(buildLamp(z + side * 0.16), paint.tail);
}

function addWiper({ shapes, paint, halfLength }: CabFront, side: number): void {
  const wiper = new BoxGeometry(0.055, 0.68, 0.035).rotateX(side * 0.25);
  shapes.add(wiper.translate(halfLength + 0.16, 2.25, side * WINDSCREEN_Z), paint.dark);
}

/** Adds the emergency door in the middle of the front. */
function addEndDoor({ paint, addPanel }: CabFront): void {
  addPanel({ fromY: 1, toY: 3.06, width: 0.98, outM: 0.065 }, paint.dark); // frame
  addPanel({ fromY: 1.04, toY: 3.02, width: 0.91, outM: 0.09 }, paint.stripe);
  addPanel({ fromY: 1.04, toY: 1.88, width: 0.91, outM: 0.12 }, paint.steel);
  addPanel({ fromY: 2.02, toY: 2.88, width: 0.49, outM: 0.12 }, paint.seam); // window frame
  addPanel({ fromY: 2.06, toY: 2.84, width: 0.4, outM: 0.14 }, paint.glass);
}

function addDestinationDisplay({ paint, addPanel }: CabFront): void {
  addPanel({ fromY: 3.12, toY: 3.43, width: 0.8, outM: 0.065 }, paint.seam);
  addPanel({ fromY: 3.16, toY: 3.39, width: 0.7, outM: 0.095 }, paint.dark);
}

function addCoupler({ shapes, paint, halfLength }: CabFront): void {
  // The bar above the coupler. In a collision, it keeps the cars from climbing onto each other.
  shapes.box(0.08, 0.24, 2.5, halfLength + 0.08, 0.86, 0, paint.dark);
  shapes.box(0.55, 0.18, 0.38, halfLength - 0.1, 0.4, 0, paint.dark);
}

function buildBogie(paint: CarMaterials, x: number): Group {
  const bogie = new Group();
  bogie.name = '轉向架';
  bogie.position.x = x;
  bogie.userData['bogie'] = x;
  const shapes = createMergedShapes(bogie);
  shapes.box(2.65, 0.42, 1.9, 0, 0.5, 0, paint.dark);
  for (const end of BOTH_SIDES) {
    for (const side of BOTH_SIDES) {
      shapes.strut([end * 0.92, 0.37, side - 0.09], [end * 0.92, 0.37, side + 0.09], 0.35, paint.seam, 14);
    }
  }
  shapes.finish();
  return bogie;
}

function addServiceBrand(car: Group, type: AirportMrtType, x: number): void {
  const material = serviceBrandMaterial(type);
  if (!material) return;
  const shape = new PlaneGeometry(2.6, 0.32);
  for (const side of BOTH_SIDES) {
    const plate = new Mesh(shape, material);
    plate.name = 'brand';
    plate.position.set(x, STRIPE_Y, side * 1.52);
    plate.rotation.y = side > 0 ? 0 : Math.PI;
    car.add(plate);
  }
}
