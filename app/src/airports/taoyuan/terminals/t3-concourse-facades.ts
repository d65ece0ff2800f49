/*
 * Clads the road side of a Terminal 3 concourse with boxes. The wall's two ends are first put in
 * the order that turns the façade group's local z towards the road. Then the part taken up by the
 * link bridges is cut out, and each remaining stretch gets bands along its full length, a rhythm
 * of bays on top of them and, if it has enough bays, a stair. The helpers work purely in the
 * group's coordinates, so they rely on the group's position and rotation being right. Boxes go
 * into the caller's batch, while the stair's rail is a line added to the group directly.
 */
import { BufferGeometry, Group, Line, LineBasicMaterial, type Material, type Object3D, Vector3 } from 'three';
import { distance, type PlanPoint } from '../../../core/plan';
import { hideBeyond } from '../../../scene/contracts/drawing';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import type { AddBox, BuildOperations } from '../build-operations';
import { namedMaterial } from '../palette';
import { sceneToTerminal } from './terminal-frames';

// All positions on a façade are in its own coordinates, metres: x along the wall, y up, z outward to the road.

const CONCOURSES = {
  north: { prefix: '北廊廳', name: '北廊廳 · 航站北路立面' },
  south: { prefix: '南廊廳', name: '南廊廳 · 臨路立面' },
};
const SOUTH_ID = 'T3S';
const LINK_HALF_WIDTH = 16; // the link bridges take up this width on each side of the terminal's axis
const DEFAULT_BAY = 15;
const UPPER_PANEL_FOOT_Y = 16.6;
/** A band along the whole façade. `y` and `z` are its centre. */
type Band = { height: number; depth: number; y: number; z: number };
const BANDS = {
  lowerPanels: { height: 3.85, depth: 0.29, y: 2.15, z: 0.23 },
  louvreBacking: { height: 9.2, depth: 0.34, y: 8.7, z: 0.26 },
  windows: { height: 3.35, depth: 0.3, y: 14.96, z: 0.24 },
  ledge: { height: 0.16, depth: 1.12, y: 13.37, z: 0.82 },
  railings: [13.87, 14.35].map((y): Band => ({ height: 0.065, depth: 0.065, y, z: 1.32 })),
};
/**
 * The slats' centres run from y = 4.5 to 4.5 + 11 × 0.75 = 12.75, which keeps them in front of the
 * louvre backing (4.1 to 13.3).
 */
const SLATS = { count: 12, first: 4.5, every: 0.75 };
const OPENING = { sill: 8.6, head: 11.7 };
/**
 * `foot` is the centre of the lowest tread. The 35 steps between 36 treads make the stair 35 ×
 * 0.54 = 18.9 m long and put the last tread at 4.38 + 35 × 0.25 = 13.13. The landing's height is a
 * fixed 13.24, so a change to `treads`, `rise` or `foot` must be matched there.
 */
const STAIR = {
  minBays: 7,
  afterBay: 5,
  treads: 36,
  run: 0.54,
  rise: 0.25,
  foot: 4.38,
  railAbove: 1.1,
  railSeenM: 1500,
};

type FacadeMaterials = ReturnType<typeof createFacadeMaterials>;
type FacadeTools = { facade: Group; mats: FacadeMaterials; box: AddBox; height: number };
/**
 * `start` is counted from the façade group's origin, so it serves directly as a local x.
 */
type WallSection = { start: number; length: number };

/** Builds the façade of a Terminal 3 concourse. `start` and `end` are the ends of the wall that faces the road. */
export function buildT3ConcourseRoadFacade(
  group: Object3D,
  start: PlanPoint,
  end: PlanPoint,
  feature: SceneFeature,
  batchBox: BuildOperations['batchBox'],
): void {
  // Every id other than this one gets the north concourse's names and orientation.
  const isSouth = feature.id === SOUTH_ID;
  const { prefix, name } = isSouth ? CONCOURSES.south : CONCOURSES.north;
  // The façade must run from `from` to `to` with the road on its right. The road lies towards −z of the south
  // concourse, and towards +z of the north one.
  const runsTowardsMinusX = start[0] > end[0];
  const isRoadOnRight = runsTowardsMinusX === isSouth;
  const [from, to] = isRoadOnRight ? [start, end] : [end, start];
  const facade = new Group();
  facade.name = name;
  facade.position.set(from[0], 0, from[1]);
  // A positive turn about y swings +x towards −z, hence the minus sign. Local x then runs from
  // `from` to `to`, and local z points to the right of that direction.
  facade.rotation.y = -Math.atan2(to[1] - from[1], to[0] - from[0]);
  group.add(facade);

  const mats = createFacadeMaterials(prefix);
  // The batch expects the material before the position, and `AddBox` expects it last.
  const box: AddBox = (width, height, depth, x, y, z, material) =>
    batchBox(facade, width, height, depth, material, x, y, z);
  const tools: FacadeTools = { facade, mats, box, height: feature.height ?? 0 };
  for (const stretch of findWallsBesideLinkBridges(from, to)) {
    buildBands(tools, stretch);
    buildBays(tools, stretch);
  }
}

function createFacadeMaterials(prefix: string) {
  const createMaterial = (part: string, color: number, roughness = 0.76, metalness?: number) =>
    namedMaterial(`${prefix} · ${part}`, color, roughness, metalness);
  return {
    panel: createMaterial('灰金屬板', 0x838985),
    backing: createMaterial('格柵底板與窗洞', 0x454a46),
    louvre: createMaterial('水平遮陽格柵', 0x99988a, 0.67),
    window: createMaterial('帶窗', 0x476675, 0.32, 0.16),
    orange: createMaterial('橘紅面板', 0xbc573f),
  };
}

/** Returns the parts of the wall on both sides of the link bridges. */
function findWallsBesideLinkBridges(from: PlanPoint, to: PlanPoint): WallSection[] {
  const wallLength = distance(from, to);
  const [fromX] = sceneToTerminal('T3', ...from);
  const [toX] = sceneToTerminal('T3', ...to);
  // The link bridges from Terminal 3 meet at this wall, on the terminal's axis (x = 0 in its coordinates).
  const distanceToAxis = (-fromX * wallLength) / (toX - fromX);
  // An oblique wall needs more than 16 m of its own length to cover 16 m across the axis, hence
  // the scaling. A 400 m wall from x = −300 to 100 meets the axis at 300 m, which leaves 0 to 284
  // and 316 to 400. The wall may run towards −x, so the divisor is made positive here. Its ends
  // must differ in x.
  const halfLink = (LINK_HALF_WIDTH * wallLength) / Math.abs(toX - fromX);
  const sections = [
    { start: 0, end: Math.min(distanceToAxis - halfLink, wallLength) },
    { start: Math.max(distanceToAxis + halfLink, 0), end: wallLength },
  ];
  // If the axis lies far beyond one end of the wall, one section covers the whole wall, and the
  // other has its end before its start and is dropped.
  return sections.filter(({ start, end }) => end > start).map(({ start, end }) => ({ start, length: end - start }));
}

function buildBands({ box, mats, height }: FacadeTools, { start, length }: WallSection): void {
  const x = start + length / 2;
  const addBand = ({ height: bandHeight, depth, y, z }: Band, material: Material) =>
    box(length, bandHeight, depth, x, y, z, material);
  // The upper panels fill whatever is left above the windows: at a height of 21.5 they are 4.9 m
  // high, centred at 19.05.
  const upperPanels: Band = {
    height: height - UPPER_PANEL_FOOT_Y,
    depth: 0.3,
    y: (height + UPPER_PANEL_FOOT_Y) / 2,
    z: 0.24,
  };
  const roofEdge: Band = { height: 0.32, depth: 0.98, y: height - 0.08, z: 0.3 };
  addBand(BANDS.lowerPanels, mats.panel);
  addBand(BANDS.louvreBacking, mats.backing);
  addBand(BANDS.windows, mats.window);
  addBand(upperPanels, mats.panel);
  addBand(roofEdge, mats.louvre);
  addBand(BANDS.ledge, mats.louvre);
  for (const railing of BANDS.railings) addBand(railing, mats.louvre);
}

function buildBays(tools: FacadeTools, { start, length }: WallSection): void {
  const { box, mats, height } = tools;
  // Bays are stretched or squeezed to fill the section exactly: 284 m gives 19 bays of 14.95 m,
  // and 84 m gives 6 of 14 m. At least one bay is kept, so that a short section does not divide by
  // zero.
  const count = Math.max(1, Math.round(length / DEFAULT_BAY));
  const width = length / count;
  const addWindowPost = (x: number) => box(0.09, 3.35, 0.15, x, 14.96, 0.42, mats.panel);
  const addRailingPost = (x: number) => box(0.065, 0.96, 0.065, x, 13.88, 1.32, mats.louvre);
  const addUpperPanelJoint = (x: number) =>
    box(0.12, height - UPPER_PANEL_FOOT_Y, 0.18, x, (height + UPPER_PANEL_FOOT_Y) / 2, 0.42, mats.backing);
  for (let bay = 0; bay < count; bay++) {
    const left = start + bay * width;
    const middle = left + width / 2;
    const opening = openingWidthShare(bay) * width;
    buildLouvres(tools, middle, width, opening);
    if (opening > 0) buildOpeningFrame(tools, middle, opening);
    // Posts stand at the bay's left edge and its inner quarters. The right edge is the next bay's
    // left one, where a post here would be a duplicate.
    for (let i = 0; i < 4; i++) {
      const x = left + (i * width) / 4;
      addWindowPost(x);
      addRailingPost(x);
    }
    addUpperPanelJoint(left);
    const panel = orangePanel(bay);
    // The panel stands on y = 15.7. The narrow kind ends at 22.8 and so rises above a wall of 21.5
    // m.
    if (panel) box(width * panel.share, panel.height, 1.2, middle, 15.7 + panel.height / 2, 0.77, mats.orange);
  }
  // The stair's top is at the left edge of bay 5, and it descends towards the section's start. A
  // section of six bays gets none.
  if (count >= STAIR.minBays) buildStair(tools, start + STAIR.afterBay * width);
}

/**
 * The shares repeat every six bays: 0, 0.28, 0.28, 0, 0.47, 0. Zero means a bay without an
 * opening.
 */
function openingWidthShare(bay: number): number {
  if (bay % 6 === 4) return 0.47;
  return bay % 6 === 1 || bay % 6 === 2 ? 0.28 : 0;
}

/**
 * This pattern repeats every eight bays, so together with the openings the façade repeats only
 * after 24.
 */
function orangePanel(bay: number): { share: number; height: number } | undefined {
  if (bay % 8 === 5) return { share: 0.91, height: 4.25 };
  return bay % 8 === 2 || bay % 8 === 6 ? { share: 0.4, height: 7.1 } : undefined;
}

function buildLouvres({ box, mats }: FacadeTools, middleX: number, width: number, openingWidth: number): void {
  for (let i = 0; i < SLATS.count; i++) {
    const y = SLATS.first + SLATS.every * i;
    // With the present numbers, the four slats at 9, 9.75, 10.5 and 11.25 are interrupted.
    const isAtOpening = openingWidth > 0 && y >= OPENING.sill && y <= OPENING.head;
    if (!isAtOpening) {
      box(width, 0.21, 0.55, middleX, y, 0.64, mats.louvre);
      continue;
    }
    const pieceWidth = (width - openingWidth) / 2;
    for (const side of [-1, 1]) {
      // Each piece is centred between the opening's edge and the bay's. In a bay of 15 m with an
      // opening of 4.2 m, the pieces are 5.4 m wide and centred 4.8 m from the middle.
      const pieceX = middleX + (side * (openingWidth + pieceWidth)) / 2;
      box(pieceWidth, 0.21, 0.55, pieceX, y, 0.64, mats.louvre);
    }
  }
}

function buildOpeningFrame({ box, mats }: FacadeTools, middle: number, opening: number): void {
  for (const side of [-1, 1]) box(0.22, 3.12, 0.62, middle + (side * opening) / 2, 10.16, 0.62, mats.panel);
  // The uprights are centred on the opening's edges. The extra 0.22 is half an upright on each
  // side, which makes the corners flush.
  for (const y of [8.62, 11.7]) box(opening + 0.22, 0.21, 0.62, middle, y, 0.62, mats.panel);
}

/** Adds an outdoor stair along the wall. Its last tread is at `topX`, with a landing beyond it. */
function buildStair({ facade, box, mats }: FacadeTools, topX: number): void {
  const lastTread = STAIR.treads - 1;
  const treadX = (tread: number) => topX - (lastTread - tread) * STAIR.run;
  const treadY = (tread: number) => STAIR.foot + STAIR.rise * tread;
  const railZ = 2.17;
  const addTread = (tread: number) => box(0.555, 0.25, 1.13, treadX(tread), treadY(tread), 1.66, mats.panel);
  const addRailPost = (tread: number) => box(0.07, 0.99, 0.07, treadX(tread), treadY(tread) + 0.59, railZ, mats.panel);
  const addLanding = () => box(2.65, 0.19, 1.52, topX + 1.3, 13.24, 1.39, mats.panel);
  for (let tread = 0; tread < STAIR.treads; tread++) {
    addTread(tread);
    if (tread % 4 === 0) addRailPost(tread);
  }
  // The treads rise evenly, so two points are enough for the rail. It runs just above the posts,
  // which end 1.085 m above the tread centres.
  const railEnds = [0, lastTread].map((tread) => new Vector3(treadX(tread), treadY(tread) + STAIR.railAbove, railZ));
  const rail = new Line(new BufferGeometry().setFromPoints(railEnds), new LineBasicMaterial({ color: 0x898b85 }));
  facade.add(hideBeyond(STAIR.railSeenM, rail));
  addLanding();
}
