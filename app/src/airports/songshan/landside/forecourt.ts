/*
 * Draws the ground in front of the terminals, with its trees, shelters, parked vehicles and
 * painted words. Each section adds its flat areas, strips and boxes to one shared set of merged
 * shapes, which is finished after the last section, while words, cars and coaches go to the root
 * on their own. The generator yields between sections, so the caller can spread the work.
 * Overlapping surfaces are kept apart by small steps in height. At night only the lamp heads of
 * the car parks change.
 */
import {
  type Group,
  IcosahedronGeometry,
  type Material,
  Mesh,
  MeshBasicMaterial,
  type MeshStandardMaterial,
  type Object3D,
  PlaneGeometry,
} from 'three';
import { evenlySpaced, type PlanPoint, type Polyline, range } from '../../../core/plan';
import { createMergedShapes, type MergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { paintTexture } from '../../../scene/blocks/geometry/painted-texture';
import { addGroup, BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { buildPolygonGeometry, buildRibbonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { addParkedCars, type ParkedCarSpot } from '../../../scene/blocks/roads/parked-cars';
import { createParkedCoaches } from '../../../transit/buses/parked-coaches';
import { roundPolylineCorners } from '../city/round-corners';
import { createMaterials } from '../palette';
import type { CarPark, Forecourt, HalfEllipse, PlanBox } from '../scene-data';

const MATERIALS = {
  paving: { color: 0xc8bca6 },
  kerb: { color: 0xdad6c9 },
  road: { color: 0x454d52 },
  white: { color: 0xe5e5d8 },
  grass: { color: 0x557645 },
  tree: { color: 0x3e6345 },
  glass: { color: 0x456b72 },
};
/**
 * Heights in metres, from the bottom layer to the top. Surfaces that overlap need different
 * heights, because two in the same plane would flicker. Some sections use values in between, such
 * as 0.19 for the car park entries.
 */
const LAYER_Y = { pavement: 0.04, kerb: 0.12, paving: 0.14, lot: 0.16, drive: 0.24, line: 0.28, words: 0.34 };
/**
 * Distances across the rows: a pair has rows at 3 m and 14 m, each 5 m deep, which leaves an aisle
 * from 8 m to 14 m. The next pair starts at 3 + 16 = 19 m, back to back with the row that ends
 * there.
 */
const BAYS = { firstRowM: 3, pairM: 16, secondRowM: 11, depthM: 5, firstM: 4, widthM: 2.6 };
const ZEBRA_CROSSING_X = -84;
const STREET_Z = 821; // the street from which the car parks are entered

type ForecourtMaterials = Record<keyof typeof MATERIALS, MeshStandardMaterial>;
export type SongshanForecourt = { root: Group; materials: ForecourtMaterials; night(on: boolean): void };

/** Materials and drawing functions for the parts of the forecourt. */
type ForecourtTools = ForecourtMaterials & {
  root: Group;
  shapes: MergedShapes;
  /**
   * An unlit material. The mesh of the lamp heads is found again by this very instance, so a copy
   * of the material would not be switched by night().
   */
  lampHead: Material;
  addArea(outline: Polyline, y: number, material: Material): void;
  addStrip(line: Polyline, width: number, y: number, material: Material): void;
};

/** Builds the car parks, plaza, bus lanes, garden and access roads in front of the terminals. */
export function* buildSongshanForecourtInSlices(roads: Object3D, forecourt: Forecourt): SlicedBuild<SongshanForecourt> {
  const root = addGroup(roads, 'Songshan parking, plaza and terminal drives');
  const materials = createMaterials(MATERIALS, { roughness: 0.9 });
  const shapes = createMergedShapes(root);
  const ground: ForecourtTools = {
    ...materials,
    root,
    shapes,
    lampHead: new MeshBasicMaterial({ color: 0xffdfac }),
    addArea: (outline, y, material) => shapes.add(buildPolygonGeometry([[outline]], y), material),
    addStrip: (line, width, y, material) => shapes.add(buildRibbonGeometry(line, width, y), material),
  };

  if (forecourt.paved) ground.addArea(forecourt.paved, LAYER_Y.pavement, materials.paving);
  // addCarPark draws each car park as a side effect and returns its car positions, so the cars of
  // all car parks are added in one call.
  addParkedCars(
    root,
    forecourt.parking.flatMap((carPark) => addCarPark(ground, carPark)),
  );
  yield;
  addPlaza(ground, forecourt);
  yield;
  addBusLanes(ground, forecourt);
  yield;
  if (forecourt.civic_garden) addGarden(ground, forecourt.civic_garden);
  addDomesticDriveway(ground, forecourt.domestic_drive);
  yield;

  // Must follow the last section that adds shapes. Lamp heads come from the car parks alone, so
  // without any car park nothing is found here and night() does nothing.
  const heads = shapes.finish().find(({ material }) => material === ground.lampHead);
  if (heads) {
    heads.userData.runtimeLighting = true;
    heads.castShadow = false;
    heads.visible = false;
  }
  return {
    root,
    materials,
    night(on) {
      if (heads) heads.visible = on;
    },
  };
}

// biome-ignore format: the corners in one row
const rectangle = ([x0, z0, x1, z1]: PlanBox, grow = 0): PlanPoint[] =>
  [[x0 - grow, z0 - grow], [x1 + grow, z0 - grow], [x1 + grow, z1 + grow], [x0 - grow, z1 + grow]];

/** Returns the northern or southern half of an ellipse. `growBy` is added to its radii along x and z, in metres. */
function halfEllipse(
  { center: [x, z], radii: [radiusX, radiusZ] }: HalfEllipse,
  { half, growBy: [growX, growZ] = [0, 0] }: { half: 'north' | 'south'; growBy?: PlanPoint },
): PlanPoint[] {
  // Larger z is south. The sine is positive from 0 to π, which gives the southern half, and
  // negative from π to 2π, which gives the northern one. The points form an open arc; a filled
  // area closes it along the straight side.
  const startAngle = half === 'south' ? 0 : Math.PI;
  return evenlySpaced(startAngle, startAngle + Math.PI, 96).map((angle) => [
    x + (radiusX + growX) * Math.cos(angle),
    z + (radiusZ + growZ) * Math.sin(angle),
  ]);
}

function addTree({ shapes, tree: foliage, kerb: trunk }: ForecourtTools, [x, z]: PlanPoint): void {
  // The crown is 2.1 × 1.25 = 2.625 m high on either side of its centre, so it starts at about 0.8
  // m and hides the top of the 2 m trunk.
  const crown = new IcosahedronGeometry(2.1, 1).scale(1, 1.25, 1).translate(x, 3.4, z);
  crown.computeVertexNormals(); // gives the crown flat facets
  shapes.add(crown, foliage);
  shapes.box(0.3, 2, 0.3, x, 1, z, trunk);
}

type PaintedWords = { at: PlanPoint; width: number; depth: number };

function paintWords({ root }: ForecourtTools, text: string, { at: [x, z], width, depth }: PaintedWords): void {
  const map = paintTexture(768, 96, (pen) => {
    pen.fillStyle = '#ecebdc';
    pen.font = '600 64px Inter, "Noto Sans TC", sans-serif';
    // Text wider than 730 pixels is squeezed to fit. The texture is 8:1 and is stretched over the
    // plane, so a plane of 28 × 2.8 m, which is 10:1, shows the letters 1.25 times as wide.
    pen.fillText(text, 384, 48, 730);
  });
  if (!map) return;
  // The turn lays the plane flat, face up, with the top of the letters towards smaller z.
  const plane = new PlaneGeometry(width, depth).rotateX(-Math.PI / 2).translate(x, LAYER_Y.words, z);
  const words = new Mesh(plane, new MeshBasicMaterial({ map, transparent: true, depthWrite: false }));
  words.name = text;
  root.add(words);
}

function addDriveway({ addStrip, road, white }: ForecourtTools, line: Polyline, width: number): void {
  addStrip(line, width, LAYER_Y.drive, road);
  addStrip(line, 0.18, LAYER_Y.line, white);
}

/** Leaves some bays without a car, always the same ones. */
const isEmptyBay = (along: number, across: number): boolean => (Math.round(10 * along) + Math.round(across)) % 4 === 0;

/** Builds a car park and returns the positions of its cars. */
function addCarPark(ground: ForecourtTools, carPark: CarPark): ParkedCarSpot[] {
  const { id, bounds, entry } = carPark;
  const { shapes, addArea, addStrip, road } = ground;
  addArea(rectangle(bounds, 1), LAYER_Y.kerb, ground.kerb);
  addArea(rectangle(bounds), LAYER_Y.lot, road);
  const cars = addBays(ground, carPark);

  const [, , , southZ] = bounds;
  // Any id other than P1 gets x = 30. The painted id uses this x even if the car park has an entry
  // line of its own.
  const entryX = id === 'P1' ? -118 : 30;
  const straightEntry: Polyline = [
    [entryX, southZ],
    [entryX, STREET_Z],
  ];
  addStrip(entry ?? straightEntry, 5, 0.19, road);
  // A negative growth shrinks the rectangle, so the four lamps stand 2 m inside the corners.
  for (const [x, z] of rectangle(bounds, -2)) {
    shapes.box(0.16, 5.5, 0.16, x, 2.75, z, road);
    shapes.box(1, 0.12, 0.5, x, 5.5, z, ground.lampHead);
  }
  paintWords(ground, id, { at: [entryX, southZ - 3], width: 7, depth: 3 });
  return cars;
}

/** Paints the lines between the parking bays, which lie in pairs of rows. Returns the positions of the cars. */
function addBays({ addStrip, white }: ForecourtTools, { bounds, rows_axis }: CarPark): ParkedCarSpot[] {
  const [x0, z0, x1, z1] = bounds;
  const alongZ = rows_axis === 'z';
  const [length, depth] = alongZ ? [z1 - z0, x1 - x0] : [x1 - x0, z1 - z0];
  // Turns distances along and across the rows into plan coordinates. With rows along z and a
  // corner at [0, 0], along = 4 and across = 3 give [3, 4]; with rows along x they give [4, 3].
  const toPlan = (along: number, across: number): PlanPoint =>
    alongZ ? [x0 + across, z0 + along] : [x0 + along, z0 + across];
  // For a depth of 40 m the pairs give rows at 3, 14, 19, 30, 35 and 46. The filter keeps the
  // first four, since a row must end more than 2 m before the far edge.
  const rows = range(BAYS.firstRowM, depth, BAYS.pairM)
    .flatMap((pair) => [pair, pair + BAYS.secondRowM])
    .filter((across) => across + BAYS.depthM < depth - 2);
  const cars: ParkedCarSpot[] = [];
  for (const across of rows) {
    for (const along of range(BAYS.firstM, length - 5.5, BAYS.widthM)) {
      addStrip([toPlan(along, across), toPlan(along, across + BAYS.depthM)], 0.12, 0.2, white);
      // The line is painted before this test, so empty bays are marked too. In the row at 14 m,
      // along = 4 gives 40 + 14 = 54 and a car, while 6.6 gives 66 + 14 = 80, a multiple of 4, and
      // none.
      if (isEmptyBay(along, across)) continue;
      const [x, z] = toPlan(along + BAYS.widthM / 2, across + BAYS.depthM / 2);
      cars.push({ x, z, angle: alongZ ? Math.PI / 2 : 0 });
    }
  }
  return cars;
}

function addPlaza(ground: ForecourtTools, { plaza, walkway }: Forecourt): void {
  const { addArea, addStrip, paving, kerb } = ground;
  const outline = halfEllipse(plaza, { half: 'north' });
  addArea(outline, LAYER_Y.paving, paving);
  addStrip(outline, 0.7, 0.2, kerb);
  for (const inset of [5, 11, 17]) {
    const innerLine = halfEllipse(plaza, { half: 'north', growBy: [-inset, -0.65 * inset] });
    addStrip(innerLine, 0.16, 0.18, kerb);
  }
  // Trees stand at every ninth point of the arc, starting with the fourth, so that the first keeps
  // off the end of the straight side.
  for (const k of range(3, outline.length, 9)) addTree(ground, outline[k]);

  addArea(rectangle(walkway.bounds), LAYER_Y.paving, paving);
  for (const x of [-83, -42]) for (const z of [776, 786, 796, 806]) addTree(ground, [x, z]);
}

function addBusLanes(ground: ForecourtTools, { bus_lanes: lanes, bus_extent: extent }: Forecourt): void {
  const { root, shapes, addStrip, road, kerb } = ground;
  // Shared by shelters and coaches, so each coach stands at its own shelter. Lanes 0, 1 and 2 give
  // -123, -65 and -7; the step of 58 m keeps the 34 m platforms of neighbouring lanes from
  // overlapping in x.
  const stopX = (lane: number) => -123 + 58 * lane;
  const laneLineAt = (z: number) => extent.map((x): PlanPoint => [x, z]);
  lanes.forEach(({ z }, lane) => {
    // The platform starts at z + 4.05, which is 0.3 m beyond the edge of the lane, and the wider
    // roof reaches 0.3 m over the lane.
    const [x, shelterZ] = [stopX(lane), z + 4.8];
    addStrip(laneLineAt(z), 7.5, LAYER_Y.drive, road);
    paintWords(ground, '公車專用 BUS', { at: [-62, z], width: 28, depth: 2.8 });
    shapes.box(34, 0.22, 1.5, x, 0.33, shelterZ, kerb);
    shapes.box(23, 0.2, 2.7, x, 3.5, shelterZ, kerb);
    for (const side of BOTH_SIDES) {
      addStrip(laneLineAt(z + side * 3.7), 0.2, LAYER_Y.line, ground.white);
      shapes.box(0.16, 3, 0.16, x + side * 9, 1.9, shelterZ, road);
    }
  });
  createParkedCoaches(
    root,
    // turned so that their doors face the shelters
    lanes.map(({ z }, lane) => ({ x: stopX(lane), y: LAYER_Y.drive, z, yaw: Math.PI / 2 })),
  );
}

function addGarden(ground: ForecourtTools, garden: HalfEllipse): void {
  const { addArea } = ground;
  const [x, z] = garden.center;
  addArea(halfEllipse(garden, { half: 'south' }), 0.13, ground.grass);
  addArea(halfEllipse(garden, { half: 'south', growBy: [-10, -6] }), 0.18, ground.paving);
  // This line lies outside the lawn. With half the road's 6 m width taken off, 4 m stay free at
  // the ends along x and 2 m at the far side along z.
  addDriveway(ground, halfEllipse(garden, { half: 'south', growBy: [7, 5] }), 6);
  addRoundBasin(ground, x, z + 13);
  for (const side of BOTH_SIDES) {
    for (let k = 0; k < 4; k++) addTree(ground, [x + side * (garden.radii[0] - 6 - 3 * k), z + 3 + 3 * k]);
  }
}

function addRoundBasin({ shapes, kerb, glass }: ForecourtTools, x: number, z: number): void {
  const [footY, height, sides] = [0.3, 0.6, 32];
  shapes.column(x, footY, z, height, 2.5, 2.8, sides, kerb);
  // The water lies on the rim at 0.9 m and is narrower than the basin, so a ring of the kerb
  // material stays visible.
  const water = { thickness: 0.04, radius: 2.2 };
  shapes.column(x, footY + height, z, water.thickness, water.radius, water.radius, sides, glass);
}

function addDomesticDriveway(ground: ForecourtTools, { points, width }: Forecourt['domestic_drive']): void {
  addDriveway(ground, roundPolylineCorners(points, width), width);
  paintWords(ground, 'T2', { at: [-247, 695], width: 9, depth: 2.3 });
  addZebraCrossing(ground, ZEBRA_CROSSING_X);
}

function addZebraCrossing({ shapes, white }: ForecourtTools, x: number): void {
  for (const z of range(690, 726, 2.5)) shapes.box(6, 0.025, 1.2, x, 0.3, z, white);
}
