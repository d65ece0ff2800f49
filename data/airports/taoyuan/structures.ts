import { type TerminalFrameName, terminalToScene } from '../../../app/src/airports/taoyuan/terminals/terminal-frames';
import {
  boundsRing,
  centroid,
  evenlySpaced,
  type PlanBounds,
  type PlanPoint,
  type PolygonSet,
  type Polyline,
  pointInPolygon,
  signedArea,
} from '../../../app/src/core/plan';
import type { SceneFeature } from '../../../app/src/scene/contracts/scene-data';
import { intersect, roundPoint, subtract } from '../../lib/plan';
import type { MappedBuilding } from '../mapped-buildings';

type LocalRing = readonly (readonly [number, number])[];

const ESTIMATE = '依公開平面與照片推估的量體，未經測量';

/** Converts a ring from a terminal's own frame into scene metres. */
export function localToScene(frame: TerminalFrameName, ring: LocalRing): Polyline {
  return ring.map(([x, z]) => roundPoint(terminalToScene(frame, x, z)));
}

export const rectangle = (...bounds: PlanBounds): LocalRing => boundsRing(bounds);

// The measured outline of concourse A: projecting waiting rooms, round ends and the straight inner edge.
// biome-ignore format: a list of corners reads best as it is
const CONCOURSE_A: PlanPoint[] = [
  [1047.5, -267.32], [1014.51, -265.34], [1012.72, -271.43], [1009, -277.65], [1002.93, -286.12], [993.76, -291.48],
  [985.76, -292.85], [983.06, -293.31], [973.5, -291.96], [965.4, -286.39], [961.05, -279.57], [924.02, -277.3],
  [916.18, -276.82], [916.2, -273.35], [916.22, -265.5], [870.99, -262.26], [869.58, -275.37], [838.47, -273.38],
  [831.99, -272.97], [832.06, -267.28], [832.15, -260.79], [785.73, -258.04], [784.95, -269.92], [752.54, -267.46],
  [747.42, -267.07], [747.72, -261.05], [748.01, -254.96], [701.35, -252.39], [700.99, -264.32], [670.23, -261.28],
  [663.59, -260.62], [663.66, -255.82], [663.75, -250], [616.96, -246.74], [615.8, -258.13], [587, -255.99],
  [579.14, -255.41], [579.22, -250.16], [579.47, -235.71], [499, -230.62], [495.55, -241], [488.98, -249.84],
  [484.99, -252.44], [481.16, -254.95], [468.81, -257.65], [459.42, -256.55], [453.24, -253.48], [444.92, -246.57],
  [439.38, -237.87], [434.46, -226.76], [435.03, -218.32], [1047.99, -260.07],
];
const CONCOURSE_A_CENTER: PlanPoint = [740.72, -261.92];

// Distance from the terminal's axis where the glazed links of Terminal 1 end and the concourses begin.
const LINK_END_Z = 177.4;

// The links fork towards the concourse, and `notch` is the gap between the arms. The western arm of link A contains the
// people mover's stop. Link B has a separate station beside it.
const LINKS = {
  'T1-LINK-A': {
    name: '第一航廈 A 廊廳連通道',
    points: [
      [-1.5, -104.5],
      [15.9, -104.5],
      [15.9, -135.4],
      [54, -LINK_END_Z],
      [-101.8, -LINK_END_Z],
      [-101.7, -154.3],
      [-20.1, -155.1],
      [-0.6, -135.4],
    ],
    notch: [
      [-14, -LINK_END_Z],
      [30, -LINK_END_Z],
      [7.6, -152],
    ],
  },
  'T1-LINK-B': {
    name: '第一航廈 B 廊廳連通道',
    points: [
      [-1.4, 104.3],
      [14.3, 104.3],
      [15, 136.5],
      [54, LINK_END_Z],
      [-52.4, LINK_END_Z],
      [-10.7, 135.7],
      [-2.6, 136.2],
    ],
    notch: [
      [-16, LINK_END_Z],
      [28, LINK_END_Z],
      [6, 152],
    ],
  },
} satisfies Record<string, { name: string; points: LocalRing; notch: LocalRing }>;

// A roof on posts over the pavement on the P2 side of Terminal 1.
const WALKWAY_CANOPY = {
  id: 'OSM-1461638614',
  kind: 'building',
  name: '第一航廈人行道頂棚',
  height: 4.2,
  structure: 'driveway-canopy',
  // The canopy's outline, between the wall of the coach station and the road. There is a post at each point.
  ring: [
    ...evenlySpaced(-62, 62, 10).map((z) => [-92.2, z] as const),
    ...evenlySpaced(62, -62, 10).map((z) => [-90.2, z] as const),
  ],
};

type Terrace = { id: string; name: string; points: LocalRing; terrace_level?: 'lower'; platformBase?: number };

// Height of the roofs of Terminal 2's concourses, on which the lower observation decks stand.
const T2_CONCOURSE_ROOF_M = 18.3;

const TERRACES: readonly Terrace[] = [
  { id: 'OSM-1222881669', name: '第二航廈北側觀景台', points: rectangle(-11, 19, -170.4, -162.6) },
  {
    id: 'T2-NORTH-OBSERVATION-LOWER',
    name: '第二航廈北側觀景台下層',
    points: rectangle(-24, 24, -186, -170.6),
    terrace_level: 'lower',
    platformBase: T2_CONCOURSE_ROOF_M,
  },
  { id: 'OSM-1222882830', name: '第二航廈南側觀景台', points: rectangle(-14, 16, 161.1, 170.4) },
  {
    id: 'OSM-1222882827',
    name: '第二航廈南側觀景台下層',
    points: rectangle(-14, 16, 170.6, 186),
    platformBase: T2_CONCOURSE_ROOF_M,
  },
  {
    id: 'OSM-1222882831',
    name: '第二航廈南側觀景台西翼',
    points: rectangle(-30, -14.2, 174.6, 186),
    platformBase: T2_CONCOURSE_ROOF_M,
  },
  {
    id: 'OSM-1222882832',
    name: '第二航廈南側觀景台東翼',
    points: rectangle(16.2, 32, 174.6, 186),
    platformBase: T2_CONCOURSE_ROOF_M,
  },
];

// Terminal 3 after its completion: the hall, two concourses parallel to it, and the links between them.
const T3_HALF_CONCOURSE_M = 330;
const T3_CONCOURSE_HEIGHT_M = 23; // up to the concourses' roofs, which lie above the orange panels of their facades
const TERMINAL_3 = [
  { id: 'T3', kind: 'terminal', name: '第三航廈', height: 43.2, points: rectangle(-229.5, 229.5, -127.5, 127.5) },
  {
    id: 'T3N',
    kind: 'concourse',
    name: '第三航廈北廊廳',
    height: T3_CONCOURSE_HEIGHT_M,
    points: rectangle(-T3_HALF_CONCOURSE_M, T3_HALF_CONCOURSE_M, -223, -191),
  },
  {
    id: 'T3S',
    kind: 'concourse',
    name: '第三航廈南廊廳',
    height: T3_CONCOURSE_HEIGHT_M,
    points: rectangle(-T3_HALF_CONCOURSE_M, T3_HALF_CONCOURSE_M, 185, 217),
  },
  {
    id: 'T3-LINK-N',
    kind: 'connector',
    name: '第三航廈北側連橋',
    height: 20.9,
    points: [
      [-52, -127.5],
      [52, -127.5],
      [5, -191],
      [-5, -191],
    ],
  },
  {
    id: 'T3-LINK-S',
    kind: 'connector',
    name: '第三航廈南側連橋',
    height: 20.9,
    points: [
      [-52, 127.5],
      [52, 127.5],
      [5, 185],
      [-5, 185],
    ],
  },
  {
    id: 'MFB',
    kind: 'building',
    name: '桃園機場公司總部',
    height: 38,
    base_height: 8.4, // on top of the parking decks
    points: rectangle(252, 312, -52, -20),
  },
] as const;

/**
 * Returns all buildings whose outlines are not simply those of the map: concourses, their links and decks, and Terminal
 * 3.
 */
export function taoyuanStructures(mapped: readonly MappedBuilding[]): SceneFeature[] {
  const findOutlineAt = (point: PlanPoint) => {
    const building = mapped.find(({ points }) => pointInPolygon(points, ...point));
    if (!building) throw new Error(`No mapped building stands at ${point.join(', ')}`);
    return building.points;
  };
  const createConcourse = (id: string, terminal: string, points: Polyline, center = roundPoint(centroid(points))) => ({
    id,
    kind: 'concourse',
    name: `${terminal} ${id} 廊廳`,
    center,
    points,
    height: terminal === '第一航廈' ? 17 : 18,
    accuracy: '外形依開放地圖輪廓；高度為估計',
  });
  return [
    createConcourse('A', '第一航廈', CONCOURSE_A, CONCOURSE_A_CENTER),
    createConcourse('B', '第一航廈', keepSouthOf(LINK_END_Z, findOutlineAt([900, 115]), 'T1')),
    createConcourse('C', '第二航廈', findOutlineAt([0, 175])),
    createConcourse('D', '第二航廈', trimConcourseD(findOutlineAt([44, -201]))),
    ...Object.entries(LINKS).map(([id, { name, points, notch }]) => ({
      id,
      kind: 'connector',
      name,
      ...withCentre(localToScene('T1', points)),
      height: 17,
      roof_inset: localToScene('T1', notch),
      accuracy: ESTIMATE,
    })),
    createCanopy(),
    ...TERRACES.map(({ points, ...terrace }) => ({
      ...terrace,
      kind: 'connector',
      ...withCentre(localToScene('T2', points)),
      height: terrace.terrace_level === 'lower' || terrace.id === 'OSM-1222882827' ? 21.7 : 24,
      accuracy: ESTIMATE,
    })),
    ...TERMINAL_3.map(({ points, ...feature }) => ({
      ...feature,
      ...withCentre(localToScene('T3', points)),
      status: 'planned',
      accuracy: '依公開規劃資料推估的完工樣貌',
    })),
  ];
}

function createCanopy(): SceneFeature {
  const { ring, ...feature } = WALKWAY_CANOPY;
  return { ...feature, ...withCentre(localToScene('T1', ring)), accuracy: ESTIMATE };
}

function withCentre(points: Polyline): Pick<SceneFeature, 'points' | 'center'> {
  return { points, center: roundPoint(centroid(points)) };
}

/** Returns the part of an outline that is south of `minZ` in a terminal's frame. */
function keepSouthOf(minZ: number, outline: Polyline, frame: TerminalFrameName): Polyline {
  const area = localToScene(frame, rectangle(-600, 600, minZ, minZ + 400)); // larger than any building
  return findLargest(intersect([[outline]], [[area]]));
}

// Where concourse D ends towards Terminal 2. Above the people mover's stop, it reaches closer to the terminal.
const CONCOURSE_D_END_Z = -174.6;
const ABOVE_PEOPLE_MOVER_STOP = { minX: -30.6, maxX: 67.3, endZ: -158.3 };

/** Removes the part of concourse D's mapped outline that lies inside the building that now adjoins it. */
function trimConcourseD(outline: Polyline): Polyline {
  const { minX, maxX, endZ } = ABOVE_PEOPLE_MOVER_STOP;
  const beyondOutline = { minX: -600, maxX: 600, maxZ: -100 };
  const removedAreas = [
    rectangle(beyondOutline.minX, minX, CONCOURSE_D_END_Z, beyondOutline.maxZ),
    rectangle(minX, maxX, endZ, beyondOutline.maxZ),
    rectangle(maxX, beyondOutline.maxX, CONCOURSE_D_END_Z, beyondOutline.maxZ),
  ];
  return findLargest(subtract([[outline]], ...removedAreas.map((area) => [[localToScene('T2', area)]])));
}

function findLargest(pieces: PolygonSet): Polyline {
  return pieces
    .map(([outline]) => outline)
    .reduce((max, ring) => (Math.abs(signedArea(ring)) > Math.abs(signedArea(max)) ? ring : max));
}
