/*
 * Builds the model of a car park podium: a base, two decks, and a structure of columns, walls,
 * beams, parapets and ribs that leaves room for vehicles. The decks follow the outline in scene
 * coordinates, while the structure fills the outline's bounding rectangle in Terminal 3's
 * coordinates. Bounds, clearance tests and materials are computed first and travel through the
 * build steps as one object. Columns in the way are left out whole, whereas long bars are sampled
 * along their length and built in the clear sections that remain.
 */
import { Group, type Material, Mesh, type Object3D } from 'three';
import {
  boundsOf,
  distanceToSegment,
  type PlanBounds,
  type PlanPoint,
  type PolygonSet,
  type Polyline,
  shareAtNearestPoint,
} from '../../../core/plan';
import { extrudeOutline } from '../../../scene/blocks/geometry/extrude-outline';
import type { RoadSegment } from '../../../scene/blocks/roads/surfaces';
import type { AirportSceneData } from '../../../scene/contracts/scene-data';
import type { BuildOperations, TaoyuanSite } from '../build-operations';
import { paletteMaterial } from '../palette';
import { roadElevations, roadWidth } from '../roads/lines';
import { placeInTerminalFrame, sceneToTerminal } from './terminal-frames';

/** The planned car park below the airport's headquarters, with a road on its roof. */
export type ParkingPodium = {
  /**
   * The outline is in scene coordinates and must be converted with `sceneToTerminal` before it is
   * compared with the constants below.
   */
  points: Polyline;
  /** Height of the road on the roof. */
  height: number;
  /** The lower deck with its openings, if it doesn't fill the whole outline. */
  floorSurfaces?: { lower?: PolygonSet };
  /**
   * The id is matched against `circulation` of the roads to find those that lead over the roof.
   */
  circulation?: { id: string };
  clearanceCorridors?: ClearanceCorridor[];
};
/** A corridor that must stay free of structure, such as a road with its headroom. */
type ClearanceCorridor = { a: PlanPoint; b: PlanPoint; low: number; high: number; radius: number };

export type ParkingPodiumOptions = Pick<
  TaoyuanSite,
  'data' | 'groups' | 'planned' | 'features' | 'selectables' | 'polygon' | 'box' | 'batchBox'
>;

const PARKING_PODIUM_ID = 'MFB';
const DECK_TOPS = [4.2, 8.4];
const DECK_M = 0.5;
/**
 * Upper limit for the distance between two tests along a bar. Cuts begin and end at these samples,
 * so a larger value makes them coarser.
 */
const SAMPLE_EVERY_M = 1.5;
const MIN_PIECE_M = 0.01;
/**
 * `lowY` and `highY` are the centres of the panels. The lower ones reach from 0.175 to 3.825 and
 * so end inside the lower deck, which begins at 3.7.
 */
const WALL = { height: 3.65, thickness: 0.25, inset: 3, lowY: 2, highY: 6.2 };
const ROAD_CLEARANCE_M = 0.8;
const VEHICLE_ROOM_M = { below: 0.5, above: 5 }; // what a clearance corridor keeps free below and above its road
const SAME_LEVEL_M = 0.08;
// In Terminal 3's coordinates: the strip through the middle of the podium, and the two lanes that enter it from the
// road.
const MIDDLE = { x: 320, halfWidth: 7 };
/**
 * The lanes cover x from 250 to 262 and from 392 to 404. `ENTRY_GAPS_X` is 1 m wider on each side,
 * so change them together.
 */
const ENTRY_LANES = { x: [256, 398], halfWidth: 6, fromZ: 94 };
/** The area inside the podium where both entry lanes meet. */
const ENTRY_AREA: PlanBounds = [250, 404, 94, 106];
/** Gaps of the lower wall for the entries. */
const ENTRY_GAPS_X = [
  [249, 263],
  [391, 405],
] as const;
const MIDDLE_GAP_X = [[MIDDLE.x - MIDDLE.halfWidth, MIDDLE.x + MIDDLE.halfWidth]] as const;
/**
 * Columns are tested against corridors at this one height. With the vehicle room added, a corridor
 * blocks them if its `low` is below 4.5 and its `high` above -1.
 */
const COLUMN_MIDDLE_Y = 4;
/** Low strips on the decks. Each runs along x. */
const DECK_RIB = { firstZ: 12, spacingZ: 24, endGapZ: 10, endGapX: 6, height: 0.08, thickness: 0.16 };

/**
 * The cast only gives the data a type. Nothing is checked at run time, so the scene data must
 * match `ParkingPodium`.
 */
export function parkingPodiumOf(data: Pick<AirportSceneData, 'parkingPodium'>): ParkingPodium | undefined {
  return data.parkingPodium as ParkingPodium | undefined;
}

export function buildParkingPodium(options: ParkingPodiumOptions): Group | undefined {
  const { data, groups, planned, selectables, polygon } = options;
  const podium = parkingPodiumOf(data);
  // Leaves before anything is registered, so without a podium the scene's groups and lists stay
  // unchanged.
  if (!podium) return undefined;
  const group = new Group();
  group.name = 'Future multi-storey parking podium beneath airport HQ';
  Object.assign(group.userData, { featureId: PARKING_PODIUM_ID, circulation: podium.circulation ?? null });
  groups.buildings.add(group);
  planned.push(group);
  selectables.push(group);

  const deck = paletteMaterial(0xb6bbc0, { roughness: 0.92 });
  const frame = paletteMaterial(0xd0d2d1, { roughness: 0.85 });
  const wall = paletteMaterial(0x626c73, { roughness: 0.92 });
  group.add(polygon(podium.points, wall, 0, 0.035));
  const [lowerTop, upperTop] = DECK_TOPS;
  // In each polygon the first ring is the outline and the others are holes. Without a lower floor
  // surface, the whole outline becomes one polygon without holes.
  for (const [outline, ...holes] of podium.floorSurfaces?.lower ?? [[podium.points]]) {
    group.add(new Mesh(extrudeOutline(outline, DECK_M, lowerTop - DECK_M, holes), deck));
  }
  group.add(polygon(podium.points, deck, DECK_M, upperTop - DECK_M));

  // The decks above take scene coordinates, but everything inside this group is positioned in
  // Terminal 3's coordinates.
  const structure = placeInTerminalFrame(new Group(), 'T3');
  group.add(structure);
  buildStructure({ ...options, structure, frame, wall, ...planClearance(podium, data.roads), ...boundsInT3(podium) });
  // Must come after the parts are added, because it reaches only meshes that are already in the
  // group.
  group.traverse((object) => {
    if (!(object instanceof Mesh)) return;
    object.userData.featureId = PARKING_PODIUM_ID;
    object.castShadow = true;
    object.receiveShadow = false;
  });
  return group;
}

type Bounds = { x0: number; x1: number; z0: number; z1: number };

/**
 * Converts the corners before taking the bounds, so that the rectangle is aligned with the
 * terminal's axes and not with those of the scene.
 */
function boundsInT3({ points }: ParkingPodium): Bounds {
  const local = points.map(([x, z]) => sceneToTerminal('T3', x, z));
  const [x0, x1, z0, z1] = boundsOf(local);
  return { x0, x1, z0, z1 };
}

/** Tests for positions where no column, wall or beam may stand. They are in Terminal 3's coordinates. */
type Clearance = {
  hasRoofRoad: boolean;
  isInVehicleCorridor(x: number, y: number, z: number): boolean;
  isVehicleArea(x: number, z: number): boolean;
  isInMiddleGap(x: number): boolean;
  isOnRoofRoad(x: number, z: number): boolean;
  roofHeight: number;
};

/**
 * Converts corridors and roof roads to Terminal 3's coordinates once, so that the returned tests
 * can be called for many positions without converting again.
 */
function planClearance(podium: ParkingPodium, roads: readonly RoadSegment[]): Clearance {
  const toLocal = ([x, z]: PlanPoint) => sceneToTerminal('T3', x, z);
  const corridors = (podium.clearanceCorridors ?? []).map((corridor) => ({
    ...corridor,
    a: toLocal(corridor.a),
    b: toLocal(corridor.b),
  }));
  const { circulation: roofRoute } = podium;
  // If no road has the route's id, `hasRoofRoad` is still true and the middle stays closed, but
  // `isOnRoofRoad` finds nothing.
  const roofRoads = roofRoute ? roads.filter((road) => road.circulation === roofRoute.id) : [];
  const roofSpans = roofRoads.flatMap((road) => {
    const points = road.points.map(toLocal);
    const heights = roadElevations(road);
    const reach = roadWidth(road) / 2 + ROAD_CLEARANCE_M;
    // `slice(1)` shifts the index: `b` is point i + 1, so `a` and the first height use i. An 8 m
    // wide road gets a reach of 4 + 0.8 = 4.8 m to either side.
    return points.slice(1).map((b, i) => ({ a: points[i], b, ya: heights[i], yb: heights[i + 1], reach }));
  });

  const hasMiddleGap = !roofRoute; // the podium is one piece if there is a road on its roof

  // The height matters as well as the plan position. A corridor from 4 to 6 blocks heights between
  // 3.5 and 11, so a bar below 3.5 may pass under it.
  const isInVehicleCorridor = (x: number, y: number, z: number) =>
    corridors.some(
      ({ a, b, low, high, radius }) =>
        y > low - VEHICLE_ROOM_M.below && y < high + VEHICLE_ROOM_M.above && distanceToSegment(a, b, x, z) < radius,
    );
  const isInEntryArea = (x: number, z: number) => {
    const [minX, maxX, minZ, maxZ] = ENTRY_AREA;
    return x > minX && x < maxX && z > minZ && z < maxZ;
  };
  const isInEntryLane = (x: number, z: number) =>
    z > ENTRY_LANES.fromZ && ENTRY_LANES.x.some((laneX) => Math.abs(x - laneX) < ENTRY_LANES.halfWidth);
  return {
    hasRoofRoad: roofRoute !== undefined,
    roofHeight: podium.height,
    isInVehicleCorridor,
    isVehicleArea: (x, z) => isInVehicleCorridor(x, COLUMN_MIDDLE_Y, z) || isInEntryArea(x, z) || isInEntryLane(x, z),
    isInMiddleGap: (x) => hasMiddleGap && Math.abs(x - MIDDLE.x) < MIDDLE.halfWidth,
    // Ignores the parts of a road that are still climbing. If a span rises from 6.5 to a roof at
    // 8.5 over 20 m, only about its last 0.8 m is within the tolerance.
    isOnRoofRoad: (x, z) =>
      roofSpans.some(({ a, b, ya, yb, reach }) => {
        const height = ya + (yb - ya) * shareAtNearestPoint(a, b, x, z);
        return Math.abs(height - podium.height) < SAME_LEVEL_M && distanceToSegment(a, b, x, z) < reach;
      }),
  };
}

type StructureTools = Bounds &
  Clearance &
  Pick<BuildOperations, 'box' | 'batchBox'> & { structure: Object3D; frame: Material; wall: Material };
/** A beam or wall along x or z. It is centred at the height `y`, and lies at `crossPosition` on the other axis. */
type Bar = {
  axis: 'x' | 'z';
  from: number;
  to: number;
  crossPosition: number;
  y: number;
  height: number;
  thickness: number;
};

function buildStructure(tools: StructureTools): void {
  buildColumns(tools);
  buildWallPanels(tools);
  buildEdgeBeams(tools);
  buildParapets(tools);
  buildDeckRibs(tools);
}

function buildColumns(tools: StructureTools): void {
  const { structure, frame, batchBox, x0, x1, z0, z1, isVehicleArea, isInMiddleGap } = tools;
  const addEdgeColumn = (x: number, z: number) => batchBox(structure, 0.9, 8, 0.9, frame, x, 4, z);
  // The inner grid starts 5 m from the edge. With a width of 100 m, columns stand at 5, 17 and so
  // on up to 89, as the next one at 101 would be past the limit of 96.
  for (let x = x0 + 5; x <= x1 - 4; x += 12) {
    for (let z = z0 + 5; z <= z1 - 4; z += 12) {
      if (!isVehicleArea(x, z) && !isInMiddleGap(x)) batchBox(structure, 0.8, 8.1, 0.8, frame, x, 4.05, z);
    }
  }
  // The edge rows start 3 m from the corners and 1 m from their own edge, so the rows of two
  // adjoining sides never put two columns in the same place.
  for (const x of [x0 + 1, x1 - 1]) {
    for (let z = z0 + 3; z < z1 - 2; z += 10) if (!isVehicleArea(x, z)) addEdgeColumn(x, z);
  }
  for (const z of [z0 + 1, z1 - 1]) {
    for (let x = x0 + 3; x < x1 - 2; x += 10) if (!isVehicleArea(x, z) && !isInMiddleGap(x)) addEdgeColumn(x, z);
  }
}

/** Adds walls slightly inside the edges, with gaps at the entries. */
function buildWallPanels(tools: StructureTools): void {
  const { wall, x0, x1, z0, z1, hasRoofRoad } = tools;
  const { height, thickness } = WALL;
  const addWallPanel = (axis: Bar['axis'], crossPosition: number, y: number, from: number, to: number) =>
    addBarClearOfVehicles(tools, { axis, from, to, crossPosition, y, height, thickness }, wall);
  // Puts the walls 4 m inside the bounds, which is 3 m behind the rows of edge columns.
  const inset = 1 + WALL.inset;
  for (const x of [x0 + inset, x1 - inset]) {
    for (const y of [WALL.lowY, WALL.highY]) addWallPanel('z', x, y, z0 + 3, z1 - 3);
  }
  const [from, to] = [x0 + 3, x1 - 3];
  const [closedSideZ, entrySideZ] = [z0 + inset, z1 - inset];
  for (const z of [closedSideZ, entrySideZ]) {
    // The upper walls are interrupted in the middle only if no road crosses the roof. The entry
    // gaps apply only to the lower wall on the side with the larger z.
    const upperSections = splitAtGaps(from, to, hasRoofRoad ? [] : MIDDLE_GAP_X);
    for (const [start, end] of upperSections) addWallPanel('x', z, WALL.highY, start, end);
    const lowerSections = splitAtGaps(from, to, z === entrySideZ ? ENTRY_GAPS_X : []);
    for (const [start, end] of lowerSections) addWallPanel('x', z, WALL.lowY, start, end);
  }
}

function buildEdgeBeams(tools: StructureTools): void {
  const { frame, x0, x1, z0, z1, hasRoofRoad } = tools;
  for (const level of DECK_TOPS) {
    // The beam reaches from 0.75 m below the deck's top to 0.15 m above it, so it covers the edge
    // of the 0.5 m slab.
    const beam = { y: level - 0.3, height: 0.9, thickness: 0.65 };
    for (const crossPosition of [x0, x1])
      addBarClearOfVehicles(tools, { axis: 'z', from: z0, to: z1, crossPosition, ...beam }, frame);
    const isLowerDeck = level === DECK_TOPS[0];
    const hasMiddleGap = isLowerDeck && !hasRoofRoad;
    for (const [from, to] of splitAtGaps(x0, x1, hasMiddleGap ? MIDDLE_GAP_X : [])) {
      for (const crossPosition of [z0, z1])
        addBarClearOfVehicles(tools, { axis: 'x', from, to, crossPosition, ...beam }, frame);
    }
  }
}

function buildParapets(tools: StructureTools): void {
  const { frame, x0, x1, z0, z1, hasRoofRoad } = tools;
  // Reaches from 8.375 to 9.325, so its foot is sunk slightly into the upper deck, whose top is at
  // 8.4.
  const parapet = { y: 8.85, height: 0.95, thickness: 0.4 };
  const parapets: Bar[] = [
    ...[x0, x1].map((crossPosition) => ({ axis: 'z' as const, from: z0, to: z1, crossPosition, ...parapet })),
    ...[z0, z1].map((crossPosition) => ({ axis: 'x' as const, from: x0, to: x1, crossPosition, ...parapet })),
  ];
  for (const bar of parapets) {
    // With a road on the roof, the parapets are cut where it crosses the edge. Otherwise each is
    // one box, and corridors aren't tested.
    if (hasRoofRoad) addBarClearOfVehicles(tools, bar, frame);
    else addBarSection(tools, bar, bar.from, bar.to, frame);
  }
}

function buildDeckRibs(tools: StructureTools): void {
  const { frame, x0, x1, z0, z1 } = tools;
  // A rib is 0.08 m high, so this centre leaves 0.01 m between its underside and the deck, and
  // their faces don't coincide.
  for (const y of DECK_TOPS.map((top) => top + 0.05)) {
    for (let z = z0 + DECK_RIB.firstZ; z < z1 - DECK_RIB.endGapZ; z += DECK_RIB.spacingZ) {
      const { endGapX, height, thickness } = DECK_RIB;
      const rib: Bar = { axis: 'x', from: x0 + endGapX, to: x1 - endGapX, crossPosition: z, y, height, thickness };
      addBarClearOfVehicles(tools, rib, frame);
    }
  }
}

/** Returns the sections between `from` and `to` that remain beside the gaps, which are in ascending order. */
function splitAtGaps(
  from: number,
  to: number,
  gaps: readonly (readonly [start: number, end: number])[],
): [number, number][] {
  // From 240 to 410, the entry gaps give 240 to 249, 263 to 391 and 405 to 410. Gaps aren't
  // clipped to the range, so they should lie within it.
  const sections: [number, number][] = [];
  let sectionStart = from;
  for (const [gapStart, gapEnd] of gaps) {
    sections.push([sectionStart, gapStart]);
    sectionStart = gapEnd;
  }
  return [...sections, [sectionStart, to]];
}

/** Builds the parts of a beam or wall that are clear of corridors and of the road on the roof. */
function addBarClearOfVehicles(tools: StructureTools, bar: Bar, material: Material): void {
  const { axis, from, to, crossPosition, y, height } = bar;
  // Drops empty or reversed sections, which `splitAtGaps` can return, and keeps `samples` above
  // zero for the division below.
  if (to <= from) return;
  const [bottom, top] = [y - height / 2, y + height / 2];
  const isClearOfVehicles = (position: number) => {
    const [x, z] = axis === 'x' ? [position, crossPosition] : [crossPosition, position];
    if (tools.isInVehicleCorridor(x, bottom, z)) return false;
    // A bar that ends at least 0.1 m below the roof's road may run beneath it, so only higher bars
    // are cut there.
    return top <= tools.roofHeight - 0.1 || !tools.isOnRoofRoad(x, z);
  };
  const samples = Math.ceil((to - from) / SAMPLE_EVERY_M);
  let start: number | undefined;
  // The extra step at `i === samples` tests nothing; it closes a section that is still open at the
  // bar's end. Each sample decides for the stretch up to the next one: a 6 m bar that is blocked
  // only at 3 is built from 0 to 3 and from 4.5 to 6.
  for (let i = 0; i <= samples; i++) {
    const at = from + ((to - from) * i) / samples;
    if (i < samples && isClearOfVehicles(at)) {
      start ??= at;
    } else if (start !== undefined) {
      if (at - start > MIN_PIECE_M) addBarSection(tools, bar, start, at, material);
      start = undefined;
    }
  }
}

function addBarSection(
  { box, structure }: StructureTools,
  bar: Bar,
  from: number,
  to: number,
  material: Material,
): void {
  const { axis, crossPosition, y, height, thickness } = bar;
  const middle = (from + to) / 2;
  // The length goes into the box's x or z size depending on the axis, and the thickness takes the
  // other one.
  if (axis === 'x') box(structure, to - from, height, thickness, material, middle, y, crossPosition);
  else box(structure, thickness, height, to - from, material, crossPosition, y, middle);
}
