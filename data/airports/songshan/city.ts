import type { ContextBuilding } from '../../../app/src/scene/blocks/buildings/classes';
import type { PlanPoint, SceneFeature } from '../../../app/src/scene/contracts/scene-data';
import { projectorOf } from '../../frames';
import { mapId } from '../../lib/map-ids';
import { insideRing, openRing, ringCentre, round2, roundPoint, simplifyRing } from '../../lib/plan';
import { createGroundHeights } from '../../lib/terrain';
import { sampleGrid } from '../../surroundings/elevation';
import { readLand } from '../../surroundings/land-use';
import type { MappedBuilding } from '../mapped-buildings';

const project = projectorOf('RCSS');

const TERRAIN = { bounds: [-9000, 9000, -9000, 9000] as [number, number, number, number], stepM: 120 };
const AIRPORT_PLACE: PlanPoint = [0, 0];

/** Heights above the sea of the Taipei basin and the hills round it. */
export function taipeiTerrain() {
  const heightAt = createGroundHeights('RCSS');
  return sampleGrid(TERRAIN.bounds, TERRAIN.stepM, heightAt, {
    airport_elevation: round2(heightAt(AIRPORT_PLACE)),
    source: '內政部 20 公尺網格數值地形模型',
  });
}

const SMALLEST_PARK_M2 = 1500;
const PARK_TOLERANCE_M = 2;
/** The square before the city hall, which has a model of its own. */
const CIVIC_SQUARE = { id: '309157011', place: project([121.5628, 25.0374]) };

export function taipeiParks(): { id: string; points: PlanPoint[] }[] {
  const parks = readLand('RCSS')
    .filter(({ detail, area }) => detail === 'park' && area > SMALLEST_PARK_M2)
    .flatMap(({ rings: [outline] }) => {
      const points = simplifyRing(openRing(outline), PARK_TOLERANCE_M)?.map(roundPoint);
      if (!points) return [];
      return [{ id: insideRing(CIVIC_SQUARE.place, points) ? CIVIC_SQUARE.id : mapId(outline), points }];
    });
  if (!parks.some(({ id }) => id === CIVIC_SQUARE.id)) throw new Error('The map has lost the civic square of Taipei');
  return parks;
}

type Part = { points: PlanPoint[]; base: number; top: number };
type Landmark = SceneFeature & { source_ids: string[]; tower_points?: PlanPoint[] };

// The steps above the eight tiers of Taipei 101, as shares of its outline; the last is the pinnacle.
const CROWN_101: readonly (readonly [base: number, top: number, share: number])[] = [
  [386, 390.6, 0.86],
  [390.6, 439, 0.6],
  [439, 448, 0.36],
  [448, 492, 0.16],
  [492, 508, 0.06],
];
const PODIUM_101_M = 25;
const SHINKONG = { id: '204711206', height: 244.2, shaft: 237.7 };

// The twin towers beside the main station are being built: their sites, with the heights that are planned.
const TWINS = [
  { name: '台北雙星C1', at: [121.5143, 25.0487], size: [86, 62], height: 280 },
  { name: '台北雙星D1', at: [121.5122, 25.0488], size: [92, 62], height: 369 },
] as const;

/** The high buildings of the city that are drawn one by one. */
export function taipeiLandmarks(buildings: readonly MappedBuilding[]): SceneFeature[] {
  const find = (name: string) => {
    const found = buildings.filter((building) => building.name === name).sort((one, other) => other.area - one.area)[0];
    if (!found) throw new Error(`The map has lost ${name}`);
    return found;
  };
  const landmark = (kind: string, name: string, building: MappedBuilding, more: object): Landmark => ({
    id: building.id,
    kind,
    name,
    center: building.center,
    points: building.points,
    source_ids: [building.id],
    ...more,
  });
  const tower = find('台北101');
  const parts: Part[] = [
    { points: find('台北101購物中心').points, base: 0, top: PODIUM_101_M },
    ...CROWN_101.map(([base, top, share]) => ({ points: shrink(tower.points, share), base, top })),
  ];
  const shinkong = find('新光人壽保險摩天大樓');
  return [
    landmark('bamboo_tower', '台北101', tower, { height: 508, tower_points: tower.points, parts }),
    landmark('stepped_tower', '新光人壽保險摩天大樓', shinkong, {
      id: SHINKONG.id,
      source_ids: [SHINKONG.id],
      height: SHINKONG.height,
      parts: [{ points: shinkong.points, base: 0, top: SHINKONG.shaft, holes: [] }],
    }),
    landmark('station', '臺北車站', find('臺北車站'), {}),
    ...TWINS.map(({ name, at, size: [width, depth], height }): Landmark => {
      const center = roundPoint(project(at));
      const corner = (x: number, z: number) => roundPoint([center[0] + (x * width) / 2, center[1] + (z * depth) / 2]);
      const points = [corner(-1, -1), corner(1, -1), corner(1, 1), corner(-1, 1)];
      return {
        id: name,
        kind: 'planned_tower',
        name,
        center,
        points,
        height,
        source_ids: [],
        accuracy: '工地範圍為估計',
      };
    }),
  ];
}

function shrink(ring: readonly PlanPoint[], share: number): PlanPoint[] {
  const [x, z] = ringCentre(ring);
  return ring.map((point) => roundPoint([x + (point[0] - x) * share, z + (point[1] - z) * share]));
}

/** The Grand Hotel on its hill, which the page finds among the context buildings. */
const GRAND_HOTEL = { id: '25202548', place: project([121.5263, 25.0786]), within: 160, height: 87 };

export function grandHotel(buildings: readonly MappedBuilding[]): ContextBuilding {
  const [x, z] = GRAND_HOTEL.place;
  const near = buildings.filter(({ center }) => Math.hypot(center[0] - x, center[1] - z) < GRAND_HOTEL.within);
  const main = near.find(({ name }) => name === '主樓');
  if (!main) throw new Error('The map has lost the Grand Hotel');
  const { points, center } = main;
  return { id: GRAND_HOTEL.id, name: '圓山大飯店', points, center, height: GRAND_HOTEL.height } as ContextBuilding;
}
