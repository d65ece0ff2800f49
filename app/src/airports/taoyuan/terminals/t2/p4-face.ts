/*
 * Builds the terminal's front towards car park 4 and the departures deck before it. The façade is
 * a grid of three storeys by nine bays: each cell becomes an entrance or a band of windows, and
 * spandrels close the gaps between storeys. The deck is laid out from `roadCentreX`, so its slabs,
 * railing and paint all follow the same slightly skewed road. The two builders share no state but
 * the constants below, whose heights and edges have to agree with each other.
 */
import { segmentsOf } from '../../../../core/plan';
import type { FaceOutline, Point } from '../../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../../scene/blocks/geometry/scene-objects';
import type { T2Tools } from './tools';

// Terminal 2's façade towards car park 4: the kerb at ground level, the departures deck above it, and three storeys of
// windows.

const FACE_X = -70;
/**
 * The borders of the bays. A bay is an entrance if it is exactly `ENTRANCE_BAY_M` wide, as from
 * −55 to −47, so moving a border can turn doors into windows.
 */
const BAYS_Z = [-83, -55, -47, -19, -11, 11, 19, 47, 55, 83];
const ENTRANCE_BAY_M = 8;
const STOREYS = [
  { footY: 0.16, topY: 3.55, portalMaterial: 'steel', hasLetters: false },
  { footY: 8.55, topY: 12.2, portalMaterial: 'wood', hasLetters: true },
  { footY: 16.4, topY: 20.5, portalMaterial: null }, // no entrances
] as const;
/**
 * Each spandrel runs from the top of one storey to the foot of the next, and the last one up to
 * the wall's top at 25.3. Change them together with `STOREYS`.
 */
const SPANDRELS = [
  [3.55, 8.55],
  [12.2, 16.4],
  [20.5, 25.3],
] as const;

const DECK_TOP = 8.55;
const DECK_THICKNESS_M = 0.35;
const DECK_EDGE_X = -69.5; // towards the terminal
const OUTER_WALKWAY_M = 1.65;
/**
 * The deck's paint is 0.04 below `DECK_TOP`. It shows because it lies on the roadway, between the
 * two deck slabs and not on them.
 */
const ROAD_PAINT_Y = { deck: 8.51, ground: 0.105 };
const GROUND_ROAD_X = -84.19;
const LANE_M = 3.625;
const HALF_ROAD_M = 2 * LANE_M;
/** Returns the x of the departures road's centre line, which isn't quite parallel to the terminal. */
const roadCentreX = (z: number): number => -84.255 - 0.00903 * z;

/** The platform between the departures road and the doors. */
export const entrancePlatform = {
  xRange: [roadCentreX(83) + HALF_ROAD_M, DECK_EDGE_X],
  zRange: [-83, 83],
  top: DECK_TOP,
};

/**
 * Letters above the doors of the departures level, by the z of the post that carries them. Each is a list of strokes, 1
 * m high.
 */
const ENTRANCE_LETTERS: Record<number, readonly FaceOutline[]> = {
  // A
  47: [
    [
      [-0.4, 0],
      [0, 1],
      [0.4, 0],
    ],
    [
      [-0.252, 0.37],
      [0.252, 0.37],
    ],
  ],
  // B
  11: [
    [
      [-0.3, 0],
      [-0.3, 1],
      [0.08, 1],
      [0.26, 0.9],
      [0.26, 0.64],
      [0.08, 0.54],
      [-0.3, 0.54],
    ],
    [
      [0.08, 0.54],
      [0.34, 0.42],
      [0.34, 0.12],
      [0.08, 0],
      [-0.3, 0],
    ],
  ],
};

/** The strokes of the road marking "慢" (slow), in a grid of 10 × 10 with y down. */
const SLOW_CHARACTER: readonly FaceOutline[] = [
  [
    [1.4, 2.7],
    [0.7, 5.1],
  ],
  [
    [2.1, 0.4],
    [2.1, 9.6],
  ],
  [
    [2.8, 2.5],
    [3.4, 4],
  ],
  [
    [4.8, 0.7],
    [8.7, 0.7],
    [8.7, 3.7],
    [4.8, 3.7],
    [4.8, 0.7],
  ],
  [
    [4.8, 2.2],
    [8.7, 2.2],
  ],
  [
    [3.8, 4.4],
    [9.6, 4.4],
    [9.6, 6.2],
    [3.8, 6.2],
    [3.8, 4.4],
  ],
  [
    [5.7, 4.4],
    [5.7, 6.2],
  ],
  [
    [7.6, 4.4],
    [7.6, 6.2],
  ],
  [
    [4.1, 7.1],
    [9, 7.1],
    [7.5, 8.4],
    [5.9, 9.1],
    [3.7, 9.7],
  ],
  [
    [5, 7.4],
    [6.9, 8.7],
    [9.7, 9.6],
  ],
];
/**
 * The stroke width is in grid units and is stretched with the grid. Strokes along the road become
 * 0.46 × 0.17 = 0.08 m wide, those across it 0.46 × 0.32 = 0.15 m. The whole character measures
 * 1.7 × 3.2 m.
 */
const SLOW_CHARACTER_GRID = { strokeWidth: 0.46, metresX: 0.17, metresZ: 0.32 };
const LANES_WITH_SLOW_WARNING = 3;

export function buildFacadeTowardsCarPark4(tools: T2Tools): void {
  addWallsAndFloors(tools);
  for (const storey of STOREYS) {
    // `slice(1)` shifts the indices by one, so `BAYS_Z[i]` is the border before `endZ`.
    BAYS_Z.slice(1).forEach((endZ, i) => {
      const startZ = BAYS_Z[i];
      // The null check has to stay in this constant: through it TypeScript narrows `storey` to the
      // type that `addEntrance` accepts.
      const isEntranceBay = storey.portalMaterial !== null && endZ - startZ === ENTRANCE_BAY_M;
      if (isEntranceBay) addEntrance(tools, startZ, endZ, storey);
      else addWindowBand(tools, startZ, endZ, storey);
    });
  }
  const { box, mats } = tools;
  for (const [from, to] of SPANDRELS) {
    box(0.28, to - from, 166, FACE_X, (from + to) / 2, 0, mats.podium);
    box(0.36, 0.18, 166, FACE_X, from + 0.09, 0, mats.base);
  }
  for (const z of [-69, -34, 0, 34, 69]) addVentilationGrille(tools, z);
}

/** Adds the walls behind and beside the windows, the pavement at their foot and the floor of the departures level. */
function addWallsAndFloors({ box, mats }: T2Tools): void {
  const [height, middleY] = [25.3, 12.65];
  // 169.9 and not 170, so that the ends stop at ±84.95, inside the end walls, and don't coincide
  // with their outer faces at ±85.
  box(0.4, height, 169.9, -62.55, middleY, 0, mats.backWall);
  for (const endSign of BOTH_SIDES) {
    box(8, height, 0.4, -66, middleY, endSign * 84.8, mats.podium);
    // Fills the front between the last bay's border at ±83 and the building's end at ±85.
    box(0.28, height, 2, FACE_X, middleY, endSign * 84, mats.podium);
  }
  const [pavementY, departuresFloorY] = [0.08, 8.37];
  // Reaches from x = −62 to −76.94, which is the edge of the ground-level road: −84.19 + 7.25.
  box(14.94, 0.16, 170, -69.47, pavementY, 0, mats.base);
  // Its top is at 8.55 and its outer edge at x = −69.5, so that it continues the deck without a
  // step or a gap.
  box(7.5, 0.36, 166, -65.75, departuresFloorY, 0, mats.base);
}

function addVentilationGrille({ box, mats }: T2Tools, z: number): void {
  const width = 5.8;
  // The spandrel's outer face is at `FACE_X` − 0.14. The backing starts there, and the slats stand
  // out 0.04 beyond it.
  box(0.1, 0.78, width, FACE_X - 0.19, 15.7, z, mats.backWall);
  for (let slat = 0; slat < 4; slat++) box(0.06, 0.05, width, FACE_X - 0.25, 15.4 + 0.19 * slat, z, mats.steel);
}

/**
 * The top storey has no `hasLetters`, so `Extract` drops it. What remains has a `portalMaterial`
 * that is never null and can index `mats`.
 */
type StoreyWithEntrances = Extract<(typeof STOREYS)[number], { hasLetters: boolean }>;

function addEntrance({ box, rail, mats }: T2Tools, startZ: number, endZ: number, storey: StoreyWithEntrances): void {
  const { footY, topY } = storey;
  const height = topY - footY;
  const portalMaterial = mats[storey.portalMaterial];
  const portalX = -69.5;
  for (const z of [startZ, endZ]) box(1.8, height, 0.32, portalX, (footY + topY) / 2, z, portalMaterial);
  box(1.8, 0.32, endZ - startZ, portalX, topY - 0.16, (startZ + endZ) / 2, portalMaterial);
  const doorHeight = height - 0.3;
  // Each door covers 0.15 to 2.25 m from its end of the bay, which leaves 3.5 m open in the middle
  // of 8 m.
  for (const z of [startZ + 1.2, endZ - 1.2]) {
    box(0.1, doorHeight, 2.1, -65.6, footY + doorHeight / 2, z, mats.windowBand);
    box(0.14, doorHeight, 0.08, -65.6, footY + doorHeight / 2, z, mats.steel);
  }
  if (!storey.hasLetters) return;
  // Only the bays starting at 11 and 47 have a letter. The others get an empty list.
  const letterStrokes = ENTRANCE_LETTERS[startZ] ?? [];
  for (const stroke of letterStrokes) {
    // The post's face is at `startZ` + 0.16, so the strokes run 0.02 in front of it. They read
    // correctly for someone looking towards −z, who has +x on the right.
    const pointsOnPost = stroke.map(([u, v]): Point => [portalX + u, 9.65 + v, startZ + 0.18]);
    rail(pointsOnPost, 0.038, mats.roof);
  }
}

function addWindowBand(
  { box, mats }: T2Tools,
  startZ: number,
  endZ: number,
  { footY, topY }: (typeof STOREYS)[number],
): void {
  const [width, height] = [endZ - startZ, topY - footY];
  const [middleY, middleZ] = [(footY + topY) / 2, (startZ + endZ) / 2];
  box(0.08, height, width, FACE_X, middleY, middleZ, mats.windowBand);
  box(0.12, 0.1, width, FACE_X, topY - 0.72, middleZ, mats.steel);
  // Rounding up keeps panes at most 3.4 m wide: a 28 m bay gets 9 panes of 3.11 m.
  const paneCount = Math.ceil(width / 3.4);
  for (let pane = 0; pane < paneCount; pane++) {
    // There is a bar at the start of each pane but none at the bay's far border, where the next
    // bay or the end wall begins.
    box(0.12, height, 0.1, FACE_X, middleY, startZ + (width * pane) / paneCount, mats.steel);
  }
}

/** Adds the departures deck with its canopy columns, railing and road markings. */
export function buildDepartureDeck(tools: T2Tools): void {
  const { slab, box, column, mappedPolygon, mats } = tools;
  // Four corners are enough because the road's edges are straight. Pass the edge with the smaller
  // x first, as all calls here do, to keep the same winding.
  const createStripAlongRoad = (fromX: (z: number) => number, toX: (z: number) => number): FaceOutline => [
    [fromX(-83), -83],
    [toX(-83), -83],
    [toX(83), 83],
    [fromX(83), 83],
  ];
  const terminalSideX = (z: number) => roadCentreX(z) + HALF_ROAD_M;
  const outerSideX = (z: number) => roadCentreX(z) - HALF_ROAD_M;
  const addDeck = (outline: FaceOutline) => slab(outline, DECK_TOP - DECK_THICKNESS_M, DECK_TOP, mats.base);
  addDeck(createStripAlongRoad(terminalSideX, () => DECK_EDGE_X));
  addDeck(createStripAlongRoad((z) => outerSideX(z) - OUTER_WALKWAY_M, outerSideX));
  addOuterRailing(tools, (z) => outerSideX(z) - 1.45);

  const goldLine = createStripAlongRoad(
    (z) => terminalSideX(z) - 0.15,
    (z) => terminalSideX(z) - 0.01,
  );
  mappedPolygon(goldLine, (x, z) => [x, ROAD_PAINT_Y.deck, z], mats.gold);
  const soffit = createStripAlongRoad(
    (z) => terminalSideX(z) + 0.16,
    () => -70.1,
  );
  // 0.01 below the slab's underside at 8.2, so that the two don't flicker.
  mappedPolygon(soffit, (x, z) => [x, 8.19, z], mats.wood);
  paintRoad(tools);

  for (const z of [-78, -59, -40, -25, 0, 25, 40, 59, 78]) {
    column(-71, 0.16, z, 8, 0.48, 0.48, 12, mats.podium);
    column(-71, DECK_TOP, z, 7.5, 0.62, 0.62, 12, mats.podium);
  }
  for (const y of [8.2, 16.1]) box(150, 0.45, 166, 0, y, 0, mats.base);
}

function addOuterRailing({ box, rail, strut, mats }: T2Tools, railX: (z: number) => number): void {
  for (const y of [8.78, 9.58]) strut([railX(-83), y, -83], [railX(83), y, 83], 0.06, mats.redRail);
  const archM = 2.075;
  // Each post carries two arches, so 40 posts give 80 × 2.075 = 166 m, the deck's full length. The
  // last post is at z = 78.85 and its second arch ends at 83.
  for (let post = 0; post < 40; post++) {
    const z = -83 + 2 * archM * post;
    box(0.28, 1.12, 0.3, railX(z), 9.11, z, mats.base);
    for (const middle of [z + archM / 2, z + (3 * archM) / 2]) {
      const arch = Array.from({ length: 7 }, (_, k): Point => {
        const angle = (Math.PI * k) / 6;
        const archZ = middle - (Math.cos(angle) * archM) / 2;
        return [railX(archZ), 8.8 + 0.68 * Math.sin(angle), archZ];
      });
      rail(arch, 0.035, mats.redRail);
    }
  }
}

/** Paints arrows on all lanes of both roads, and the character for "slow" on three lanes of the upper one. */
function paintRoad(tools: T2Tools): void {
  const { addRoadArrow } = tools;
  const towardsMinusZ = -1;
  // Lane 0 is the farthest from the terminal, 5.44 m beyond the centre line; lane 3 is the
  // nearest.
  const laneX = (roadX: number, lane: number) => roadX - HALF_ROAD_M + LANE_M * (lane + 0.5);
  for (let lane = 0; lane < 4; lane++) {
    for (const z of [-36, 57]) {
      addRoadArrow(laneX(roadCentreX(z), lane), ROAD_PAINT_Y.deck, z, towardsMinusZ);
      addRoadArrow(laneX(GROUND_ROAD_X, lane), ROAD_PAINT_Y.ground, z, towardsMinusZ);
    }
    if (lane >= LANES_WITH_SLOW_WARNING) continue;
    // Traffic runs towards −z, so it passes the arrow 9 m before the character.
    for (const z of [-45, 48]) paintSlowWarning(tools, laneX(roadCentreX(z), lane), z);
  }
}

/** Paints the character for "slow" on the departures road. */
function paintSlowWarning({ quad, mats }: T2Tools, centreX: number, centreZ: number): void {
  // The grid's y grows towards +z, so the top of the character is farthest from drivers heading
  // towards −z and they see it upright.
  const pointInCharacter = (gridX: number, gridY: number): Point => [
    centreX + (gridX - 5) * SLOW_CHARACTER_GRID.metresX,
    ROAD_PAINT_Y.deck,
    centreZ + (gridY - 5) * SLOW_CHARACTER_GRID.metresZ,
  ];
  for (const [from, to] of SLOW_CHARACTER.flatMap((stroke) => segmentsOf(stroke))) {
    const [a, b, c, d] = strokeOutline(from, to, SLOW_CHARACTER_GRID.strokeWidth);
    quad(pointInCharacter(...a), pointInCharacter(...b), pointInCharacter(...c), pointInCharacter(...d), mats.roof);
  }
}

/** Returns the outline of a stroke. Its ends are square and extended, so that two strokes meet in a full corner. */
function strokeOutline([ax, ay]: FaceOutline[number], [bx, by]: FaceOutline[number], width: number): FaceOutline {
  // The two ends must differ, or this divides by zero. Example: from (2.1, 0.4) to (2.1, 9.6) with
  // width 0.46, the outline spans x 1.87 to 2.33 and y 0.17 to 9.83.
  const length = Math.hypot(bx - ax, by - ay);
  const [dx, dy] = [((bx - ax) / length) * (width / 2), ((by - ay) / length) * (width / 2)];
  return [
    [ax - dx - dy, ay - dy + dx],
    [bx + dx - dy, by + dy + dx],
    [bx + dx + dy, by + dy - dx],
    [ax - dx + dy, ay - dy - dx],
  ];
}
