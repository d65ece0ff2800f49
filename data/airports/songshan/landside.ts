import type { PlanBox as Box, Forecourt, HalfEllipse } from '../../../app/src/airports/songshan/scene-data';
import {
  centroid,
  type PlanPoint,
  type PolygonSet,
  type Polyline,
  pointInPolygonSet,
  resample,
  signedArea,
} from '../../../app/src/core/plan';
import { DEFAULT_ROAD_WIDTH_M, type RoadSegment } from '../../../app/src/scene/blocks/roads/surfaces';
import type { ParkingArea, SceneFeature } from '../../../app/src/scene/contracts/scene-data';
import { bufferLines, intersectPolygons, subtractPolygons, unionPolygons } from '../../lib/offset';
import { roundPoint } from '../../lib/plan';
import type { MappedBuilding } from '../mapped-buildings';
import { splitAtHoles } from '../pavements';
import { METRO_EXIT_3 } from './metro-exit';

const ESTIMATE = '位置依開放地圖；尺寸與高度為估計';

/**
 * The ground in front of the terminals. Its parts are placed by hand between the mapped roads. `plaza` and
 * `civic_garden` are half ellipses, and `center` is the middle of their straight side.
 */
export const SONGSHAN_FORECOURT: Required<Forecourt> = {
  parking: [
    { id: 'P1', bounds: [-157, 774, -89, 804], rows_axis: 'x' },
    { id: 'P2', bounds: [-4, 738, 48, 800], rows_axis: 'z' },
  ],
  plaza: { center: [-35, 770], radii: [26, 34] }, // between the metro exit and a car park
  walkway: { bounds: [-86, 771, -39, 810] },
  bus_lanes: [{ z: 707.7 }, { z: 720.5 }],
  bus_extent: [-158, 44],
  civic_garden: { center: [-51.6, 828], radii: [40, 20] },
  // biome-ignore format: an outline, by eye
  paved: [[-292, 680], [74, 674], [74, 812], [-168, 815], [-170, 738], [-228, 738], [-228, 702], [-292, 702]],
  domestic_drive: {
    width: 6,
    points: [
      [-290, 696],
      [-240, 695],
      [-226, 690],
      [-182, 689],
      [-170, 690],
      [-154, 698],
    ],
  },
};

const centreOf = ([minX, minZ, maxX, maxZ]: Box): PlanPoint => [(minX + maxX) / 2, (minZ + maxZ) / 2];
const cornersOf = ([minX, minZ, maxX, maxZ]: Box): Polyline => [
  [minX, minZ],
  [maxX, minZ],
  [maxX, maxZ],
  [minX, maxZ],
];

const METRO_EXIT: Box = [-146, 739, -62, 762];
const GARDEN_DRIVE_M = 10;
const STREET_BESIDE_GARDEN_M = 4;
/** Distances from a bus lane's centre line to its edges, and how much is cut off at its ends, where streets pass. */
const BUS_LANE_M = { toNorth: 3.75, toSouth: 6.2, cutOff: { west: 10, east: 3 } };

/** Returns all areas that the scene lays out in front of the terminals. No mapped object may be there. */
export function forecourtSurfaces(): PolygonSet {
  const { parking, plaza, walkway, domestic_drive } = SONGSHAN_FORECOURT;
  const boxes: Box[] = [
    ...parking.map(({ bounds }) => bounds),
    walkway.bounds,
    ...listBusLaneBoxes(),
    boundsOfHalfEllipse(plaza, 'north'),
    findGardenAndDriveBox(),
    METRO_EXIT,
  ];
  // The last segment is where the drive joins the street.
  const drive = { points: domestic_drive.points.slice(0, -1) as PlanPoint[], width: domestic_drive.width };
  return unionPolygons(
    boxes.map((box) => [cornersOf(box)]),
    bufferLines([drive]),
  );
}

function boundsOfHalfEllipse({ center: [x, z], radii: [radiusX, radiusZ] }: HalfEllipse, side: 'north' | 'south'): Box {
  return side === 'north' ? [x - radiusX, z - radiusZ, x + radiusX, z] : [x - radiusX, z, x + radiusX, z + radiusZ];
}

function listBusLaneBoxes(): Box[] {
  const { bus_lanes, bus_extent } = SONGSHAN_FORECOURT;
  const { toNorth, toSouth, cutOff } = BUS_LANE_M;
  const [westX, eastX] = bus_extent;
  return bus_lanes.map(({ z }) => [westX + cutOff.west, z - toNorth, eastX - cutOff.east, z + toSouth]);
}

/** Returns the box around the garden and its drive, without the street along its straight northern side. */
function findGardenAndDriveBox(): Box {
  const { center, radii } = SONGSHAN_FORECOURT.civic_garden;
  const withDrive: HalfEllipse = { center, radii: [radii[0] + GARDEN_DRIVE_M, radii[1] + GARDEN_DRIVE_M] };
  const [minX, minZ, maxX, maxZ] = boundsOfHalfEllipse(withDrive, 'south');
  return [minX, minZ + STREET_BESIDE_GARDEN_M, maxX, maxZ];
}

export const songshanParking: readonly ParkingArea[] = SONGSHAN_FORECOURT.parking.map(({ id, bounds }) => ({
  id,
  name: `第${id === 'P1' ? '一' : '二'}停車場`,
  points: cornersOf(bounds),
  type: 'surface',
}));

// Terminal 1 is split at this z: its concourse is north of it, and its halls are south of it.
const HALL_FROM_Z = 631;
/** The observation deck is split at this z: its fingers are north of it. */
const FINGERS_TO_Z = 587.6;
const HEIGHTS_M = { hall: 12.2, concourse: 9, fingers: 8, deck: 11.9 };

const MIN_PART_M2 = 5;

type Part = NonNullable<SceneFeature['parts']>[number] & { name: string };

/** Splits an outline at a z coordinate into its northern and southern parts. */
function splitAtZ(z: number, outline: Polyline, names: readonly [keyof typeof HEIGHTS_M, keyof typeof HEIGHTS_M]) {
  const far = 2000;
  const sides: Box[] = [
    [-far, -far, far, z],
    [-far, z, far, far],
  ];
  return sides.flatMap((side, index): Part[] =>
    intersectPolygons([[outline]], [[cornersOf(side)]])
      .filter(([ring]) => Math.abs(signedArea(ring)) > MIN_PART_M2)
      .map(([points]) => ({ name: names[index], points, base_height: 0, height: HEIGHTS_M[names[index]] })),
  );
}

const PASSAGE = { besideRoadM: 0.8, clearM: 4.5, stepM: 5 };

/**
 * Cuts passages into the terminals where an apron road leads through their ground floor. Returns the areas of the
 * passages, and all features, with the passages cut out of the terminals' parts.
 */
export function cutRoadPassages(features: readonly SceneFeature[], roads: readonly RoadSegment[]) {
  const buildingsWithParts = features.filter(({ parts }) => parts);
  const outlines: PolygonSet = buildingsWithParts.map(({ points = [] }) => [points]);
  const passingRoads = roads.filter(
    ({ highway, bridge, points }) =>
      highway === 'service' &&
      !bridge &&
      resample(points, PASSAGE.stepM).some((point) => pointInPolygonSet(outlines, ...point)),
  );
  const corridor = bufferLines(
    passingRoads.map(({ points, width = DEFAULT_ROAD_WIDTH_M }) => ({
      points,
      width: width + 2 * PASSAGE.besideRoadM,
    })),
  );
  /** Splits a part of a building into what is beside the passage, and what is above it. */
  function cutPassageThrough(part: Part): Part[] {
    const { base_height: baseY = 0, height = 0, points } = part;
    const besidePassage = splitAtHoles(subtractPolygons([[points]], corridor));
    const abovePassage = splitAtHoles(intersectPolygons([[points]], corridor));
    const pieces = [
      ...besidePassage.map((ring) => ({ ...part, points: ring })),
      ...abovePassage.map((ring) => ({
        ...part,
        points: ring,
        base_height: baseY + PASSAGE.clearM,
        height: height - PASSAGE.clearM,
      })),
    ];
    return pieces.filter((piece) => Math.abs(signedArea(piece.points)) > MIN_PART_M2);
  }
  return {
    passages: intersectPolygons(outlines, corridor).map(([outline]) => outline),
    features: features.map((feature) =>
      feature.parts ? { ...feature, parts: (feature.parts as Part[]).flatMap(cutPassageThrough) } : feature,
    ),
  };
}

// The office whose front is in the way of the domestic terminal's driveway, and the area that the driveway needs.
const OFFICE_AT_DRIVEWAY = '民用航空局第二辦公室';
const DRIVEWAY_AREA: Box = [-400, 600, -100, 701];

/** Adds the fields that the app needs to model some buildings, and shortens the office at the driveway. */
export function addSongshanDetails(feature: SceneFeature): SceneFeature {
  const { id, kind, name, points = [] } = feature;
  if (id === 'T1') return { ...feature, parts: splitAtZ(HALL_FROM_Z, points, ['concourse', 'hall']) };
  if (kind === 'observation') return { ...feature, parts: splitAtZ(FINGERS_TO_Z, points, ['fingers', 'deck']) };
  // The model of the garage needs these fields, which `SceneFeature` lacks (see `GarageFeature`).
  if (id === 'P3') return { ...feature, mapped_points: points, rotation_y: 0 } as SceneFeature;
  return name === OFFICE_AT_DRIVEWAY ? shortenAtDriveway(feature) : feature;
}

function shortenAtDriveway(office: SceneFeature): SceneFeature {
  const [[outline]] = subtractPolygons([[office.points!]], [[cornersOf(DRIVEWAY_AREA)]]);
  return { ...office, points: outline, center: roundPoint(centroid(outline)) };
}

// The Ferris wheel on the roof of the Miramar mall is 100 m high, with a diameter of 70 m. The height of the roof is
// estimated.
const MIRAMAR = {
  id: 'MIRAMAR',
  kind: 'landmark',
  name: '美麗華摩天輪',
  center: [452, -1518] as PlanPoint,
  height: 100,
  roof_height: 24,
  hub_height: 64.5,
  wheel_radius: 35,
  wheel_yaw: 0.02,
  cabins: 48,
  focus_height: 50,
  focus_distance: 300,
  city_landmark: true,
  accuracy: ESTIMATE,
};

/**
 * Returns the features in front of the terminals that the map does not have as buildings. Also returns the Ferris
 * wheel, although it is in the city.
 */
export function listSongshanFeatures({ buildings }: { buildings: readonly MappedBuilding[] }): SceneFeature[] {
  const mall = buildings.find(({ name }) => name === '美麗華百樂園');
  if (!mall) throw new Error('The map has lost the Miramar mall');
  const createFeature = (id: string, kind: string, name: string, center: PlanPoint, more = {}): SceneFeature => ({
    id,
    kind,
    name,
    center,
    accuracy: ESTIMATE,
    ...more,
  });
  return [
    { ...MIRAMAR, points: mall.points } as SceneFeature,
    createFeature(METRO_EXIT_3.feature, 'metro_exit', '捷運松山機場站 3 號出口', METRO_EXIT_3.center, { height: 5 }),
    createFeature('CLOCK', 'landmark', '松山機場地標鐘', [-116, 880], { height: 19, island_radius: 8.4 }),
    createFeature('PLAZA', 'plaza', '航站前廣場', SONGSHAN_FORECOURT.plaza.center as PlanPoint),
    ...songshanParking.map(({ id, name, points }, index) =>
      createFeature(id, 'parking', name, centreOf(SONGSHAN_FORECOURT.parking[index].bounds), {
        points,
        type: 'surface',
      }),
    ),
  ];
}
