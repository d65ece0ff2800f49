// All positions are in the car's frame, in metres: +x towards the cab, y up from the rail, z across.
import { BoxGeometry, CylinderGeometry, Group, type Material, Mesh, PlaneGeometry } from 'three';
import { createMergedShapes, type MergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../trains/car-parts';
import { BOGIE_INSET_M } from '../trains/car-poses';
import { buildCarEndPolygon, buildCarEndStrip, buildCarShell, roofProfileHeight } from '../trains/car-shell';
import { type CarMaterials, carMaterials, serviceBrandMaterial } from './car-materials';
import type { AirportMrtType } from './report';
import { airportMrtTrainSpecs } from './train-specs';

type CarBuild = { shapes: MergedShapes; paint: CarMaterials; halfLength: number; hasCab: boolean; isLuggage: boolean };
/** Adds a panel to a car's side. Panels with a higher `layer` cover those with a lower one. */
type AddPanel = (x: number, y: number, width: number, height: number, material: Material, layer: number) => void;

const SIDE_Z = 1.456;
const LAYER_OFFSET_M = 0.012;
const STRIPE_Y = 1.32;
/** Windows (W) and doors (D) along a car's side. */
const SIDE_PATTERN = [...'WDWWDWWD'];
const WINDOW_M = 1.44;
const DOOR_M = 1.55;
const LAMP_Z = 0.88;
/** Outline of a windscreen: distance outwards from LAMP_Z, and height above the rail. */
const WINDSCREEN = [
  [-0.37, 1.91],
  [-0.37, 3.27],
  [-0.28, 3.34],
  [0.22, 3.25],
  [0.35, 3.12],
  [0.35, 1.97],
];

const section = (x: number, width: number, roof: number) => ({ x, width, roof, shoulder: Math.min(3.23, roof - 0.24) });
const noseSection = (half: number) => section(half, 1.4, 3.58);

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
  car.name = isLuggage ? '行李車廂' : hasCab ? '駕駛客車' : '旅客車廂';
  car.userData = { length, luggage: isLuggage };

  const build = {
    shapes: createMergedShapes(car),
    paint: carMaterials(type),
    halfLength: length / 2,
    hasCab,
    isLuggage,
  };
  addBody(build);
  for (const side of BOTH_SIDES) addSide(build, side);
  if (hasCab) addCab(build);
  for (const mesh of build.shapes.finish()) {
    if (mesh.name === 'interiorLamp') mesh.visible = false;
    if (mesh.name !== 'lamp' && mesh.name !== 'tail') continue;
    mesh.userData['endLight'] = true;
    mesh.visible = mesh.name === 'tail' ? isLast : !isLast;
  }
  for (const end of BOTH_SIDES) car.add(buildBogie(build.paint, end * (build.halfLength - BOGIE_INSET_M)));
  addLettering(car, type, isLuggage ? -1.5 : 0);
  if (isLast) car.rotation.y = Math.PI;
  return car;
}

function addBody({ shapes, paint, halfLength, hasCab }: CarBuild): void {
  const front = hasCab
    ? [section(halfLength - 2.1, 1.45, 3.65), section(halfLength - 0.75, 1.44, 3.63), noseSection(halfLength)]
    : [section(halfLength, 1.45, 3.65)];
  const shell = buildCarShell([section(-halfLength, 1.45, 3.65), ...front]);
  shapes.add(shell.body, paint.steel);
  shapes.add(shell.roof, paint.roof);
  shapes.box(2 * halfLength - 1.1, 0.42, 2.2, 0, 0.48, 0, paint.dark);
  shapes.box(4.3, 0.34, 1.75, -1, 0.58, 0, paint.dark);
  shapes.box(0.42, 0.5, 1.8, -halfLength - 0.04, 2, 0, paint.dark); // gangway to the next car
  for (const end of BOTH_SIDES) {
    shapes.box(2.5, 0.22, 1.65, end * 2.7, 3.75, 0, paint.roof);
    for (const side of BOTH_SIDES) shapes.box(2.2, 0.05, 0.1, end * 2.7, 3.88, side * 0.65, paint.seam);
  }
}

function addSide({ shapes, paint, halfLength, hasCab, isLuggage }: CarBuild, side: number): void {
  const panel: AddPanel = (x, y, width, height, material, layer) => {
    const z = side * (SIDE_Z + layer * LAYER_OFFSET_M);
    const onSide = (along: number, up: number) => [x + side * along, y + up, z] as const;
    shapes.mappedQuad(onSide, -width / 2, width / 2, -height / 2, height / 2, material);
  };
  const rear = -halfLength + 0.3;
  const front = halfLength - (hasCab ? 2.2 : 0.3); // end of the passenger compartment
  const middleX = (rear + front) / 2;
  panel(middleX, STRIPE_Y, front - rear, 0.32, paint.stripe, 0);
  panel(middleX, 3.17, front - rear, 0.11, paint.stripe, 0);
  panel(middleX, 3.1, front - rear - 0.4, 0.04, paint.interiorLamp, 1);
  if (isLuggage) {
    for (const x of [-4.2, 3.8]) addLuggageDoor(panel, paint, x);
    panel(front - 0.25, 2.1, 0.65, 1.7, paint.seam, 1);
    panel(front - 0.25, 2.5, 0.45, 0.78, paint.cabinGlass, 2);
    return;
  }

  const widths = SIDE_PATTERN.map((kind): number => (kind === 'D' ? DOOR_M : WINDOW_M));
  let x = -halfLength + 0.5;
  const freeLength = front - 0.5 - x - widths.reduce((sum, width) => sum + width);
  const gap = freeLength / (widths.length - 1);
  widths.forEach((width, i) => {
    if (SIDE_PATTERN[i] === 'D') addDoor(panel, paint, x + width / 2);
    else panel(x + width / 2, 2.48, width, 1.08, paint.cabinGlass, 1);
    x += width + gap;
  });
  if (!hasCab) return;
  panel(front + 0.3, 2.02, 0.75, 1.98, paint.seam, 1);
  panel(front + 0.3, 2.48, 0.52, 0.88, paint.glass, 2);
}

function addDoor(panel: AddPanel, paint: CarMaterials, x: number): void {
  panel(x, 2.02, DOOR_M, 2.1, paint.seam, 1);
  panel(x, 2.02, 1.45, 2, paint.steel, 2);
  panel(x, STRIPE_Y, 1.45, 0.32, paint.stripe, 3);
  for (const leaf of BOTH_SIDES) panel(x + leaf * 0.38, 2.47, 0.54, 0.94, paint.cabinGlass, 3);
  panel(x, 2.02, 0.035, 2, paint.dark, 4);
}

function addLuggageDoor(panel: AddPanel, paint: CarMaterials, x: number): void {
  panel(x, 2.02, 2.7, 2.05, paint.seam, 1);
  panel(x, 2.02, 2.55, 1.96, paint.steel, 2);
  panel(x, STRIPE_Y, 2.55, 0.3, paint.stripe, 3);
  panel(x, 2.02, 0.035, 1.96, paint.dark, 4);
}

function addCab({ shapes, paint, halfLength }: CarBuild): void {
  const nose = noseSection(halfLength);
  const frontXAt = (y: number) => halfLength + 0.07 - 0.07 * Math.max(0, y - 2.8); // leans back above 2.8 m
  const roofYAt = (z: number) => roofProfileHeight(z, nose.width, nose.shoulder, nose.roof) - 0.025;
  function strip(y0: number, y1: number, z: number, halfWidth: number, material: Material, standOff = 0.025): void {
    const xAt = (y: number) => frontXAt(y) + standOff;
    shapes.add(buildCarEndStrip({ y0, y1, z0: z - halfWidth, z1: z + halfWidth, xAt, topAt: roofYAt }), material);
  }
  const lampDisc = (z: number) =>
    new CylinderGeometry(0.105, 0.105, 0.055, 12).rotateZ(Math.PI / 2).translate(halfLength + 0.155, 1.4, z);

  strip(1.78, 3.57, 0, 1.385, paint.stripe);
  for (const side of BOTH_SIDES) {
    const z = side * LAMP_Z;
    const windscreen = WINDSCREEN.map(([out, y]) => [z + side * out, y] as const);
    shapes.add(
      buildCarEndPolygon(windscreen, (y) => frontXAt(y) + 0.06),
      paint.glass,
    );
    strip(1.13, 1.69, z, 0.34, paint.dark, 0.055);
    strip(1.03, 1.1, z, 0.36, paint.stripe, 0.04);
    shapes.add(lampDisc(z - side * 0.16), paint.lamp);
    shapes.add(lampDisc(z + side * 0.16), paint.tail);
    shapes.add(
      new BoxGeometry(0.055, 0.68, 0.035).rotateX(side * 0.25).translate(halfLength + 0.16, 2.25, z),
      paint.dark,
    );
  }
  // The end door in the middle, and the destination display above it
  strip(1, 3.06, 0, 0.49, paint.dark, 0.065);
  strip(1.04, 3.02, 0, 0.455, paint.stripe, 0.09);
  strip(1.04, 1.88, 0, 0.455, paint.steel, 0.12);
  strip(2.02, 2.88, 0, 0.245, paint.seam, 0.12);
  strip(2.06, 2.84, 0, 0.2, paint.glass, 0.14);
  strip(3.12, 3.43, 0, 0.4, paint.seam, 0.065);
  strip(3.16, 3.39, 0, 0.35, paint.dark, 0.095);
  shapes.box(0.08, 0.24, 2.5, halfLength + 0.08, 0.86, 0, paint.dark); // anticlimber
  shapes.box(0.55, 0.18, 0.38, halfLength - 0.1, 0.4, 0, paint.dark); // coupler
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

function addLettering(car: Group, type: AirportMrtType, x: number): void {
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
