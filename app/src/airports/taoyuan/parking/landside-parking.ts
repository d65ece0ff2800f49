/*
 * Builds green areas, water and car parks as a generator that yields between steps, so that a
 * caller can spread the work. Land cover comes first, then one group per car park, which is
 * registered as a selectable feature. Within a car park, paving and planted strips come before
 * coach bays, cars and stall lines, because the strips yield the obstacle test that the later
 * steps use to reject places. Materials and road tests are made once and shared by the car parks.
 * Prepared polygons in the surface layout take precedence over raw outlines.
 */
import { Group, type Material, Mesh } from 'three';
import { boundsOf, edgesOf, type PlanPoint, planLine, pointInPolygon, pointInPolygonSet } from '../../../core/plan';
import type { GroundLook } from '../../../scene/blocks/geometry/ground-look';
import type { GroundKind } from '../../../scene/blocks/geometry/ground-shader';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { buildPolygonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import { addParkedCars } from '../../../scene/blocks/roads/parked-cars';
import type { RoadSpan } from '../../../scene/blocks/roads/road-index';
import type { AirportSceneData, ParkingArea } from '../../../scene/contracts/scene-data';
import type { TaoyuanSite } from '../build-operations';
import { paletteMaterial } from '../palette';
import { createNearRoadTest, type NearRoadTest } from '../roads/proximity';
import { sceneToTerminal } from '../terminals/terminal-frames';
import { createParkingObstacleTest, plantParkingStrips } from './annex';
import { addCoachBays, CAR_PARK_3_ID, inCoachParking } from './coach-parking';
import { chooseCarSpots, drawStallLines, parkingAngle, planStalls } from './stalls';

export type LandsideOptions = Pick<
  TaoyuanSite,
  'data' | 'groups' | 'features' | 'selectables' | 'polygon' | 'box' | 'batchBox'
> & {
  /** Whether the terminal's own model contains the building in car park 4. */
  terminalOwnsP4: boolean;
  /** Adds the scene's ground shader to a material. */
  addGroundDetail?: GroundLook['addGroundDetail'];
};

/**
 * Below zero, so that the paving at 0.055 covers land cover where the two overlap.
 */
const LAND_COVER_Y = -0.04;
const LAND_COVER: Record<string, { color: number; roughness: number; kind: GroundKind }> = {
  grass: { color: 0x748254, roughness: 0.9, kind: 'park' },
  park: { color: 0x667a4b, roughness: 0.9, kind: 'park' },
  forest: { color: 0x536d3c, roughness: 0.9, kind: 'woods' },
  construction: { color: 0xb0a28a, roughness: 0.9, kind: 'park' },
  water: { color: 0x648c9c, roughness: 0.35, kind: 'pond' },
};
const PAVING_Y = 0.055;
/**
 * Lines lie 1 cm above the surface below them, so that the two don't flicker. On the ground that
 * is 0.055 + 0.01, and on the top deck 8.4 + 0.35 + 0.01 from the values in DECKS.
 */
const STALL_LINE_Y = { ground: 0.065, topDeck: 8.76 };
/**
 * Counts from the edge of a road: stall centres keep 6 m from the centre line of a road 8 m wide.
 */
const ROAD_CLEARANCE_M = 2;
const DECKS = { y: [4.2, 8.4], thickness: 0.35 };
const COLUMNS = { width: 0.6, height: 8.4, first: 3, pitch: 8, beforeEnd: 2 };
const PARAPET = { height: 0.8, thickness: 0.5, y: 9 };

/**
 * What the steps for one car park need. The group belongs to this car park, while the materials
 * and road tests are shared with the others.
 */
type CarPark = LandsideOptions & {
  parking: ParkingArea;
  group: Group;
  materials: { paving: Material; deck: Material; lines: Material };
  /**
   * Used for cars, which also have to leave the aisles free.
   */
  nearAnyRoad: NearRoadTest;
  /**
   * Used for coach bays, which may lie across the car park's own aisles and drives.
   */
  nearThroughRoad: NearRoadTest;
};

/** Builds the land between the terminals except for its roads: green areas, water and car parks. */
export function* buildLandsideInSlices(options: LandsideOptions): SlicedBuild<void> {
  const { data, groups, features, selectables } = options;
  yield* addLandCover(options);
  // Without car parks there are no points to take bounds from, and nothing is left to build.
  if (data.parking.length === 0) return;
  const area = boundsOf(data.parking.flatMap(({ points }) => points));
  const shared = {
    materials: {
      paving: paletteMaterial(0x747a7e, { roughness: 0.9 }),
      deck: paletteMaterial(0xc8ccd0, { roughness: 0.9 }),
      lines: paletteMaterial(0xe8e5d9, { roughness: 0.9 }),
    },
    nearAnyRoad: createNearRoadTest(data.roads, area, isAtGround),
    nearThroughRoad: createNearRoadTest(data.roads, area, (span) => isAtGround(span) && !isCarParkRoad(span)),
  };
  for (const parking of data.parking) {
    yield;
    const group = new Group();
    group.name = parking.name;
    groups.roads.add(group);
    features.set(parking.id, group);
    selectables.push(group);
    yield* buildCarPark({ ...options, ...shared, parking, group });
    // Runs after the car park is complete, since it marks only the objects that are in the group
    // by then. Planting strips are handed groups.roads instead of this group.
    group.traverse((object) => {
      object.userData.featureId = parking.id;
    });
  }
}

function* addLandCover({
  data,
  groups: { terrain },
  polygon,
  addGroundDetail = (material) => material,
}: LandsideOptions): SlicedBuild<void> {
  const materials = new Map(
    Object.entries(LAND_COVER).map(([type, { kind, ...look }]) => [
      type,
      addGroundDetail(paletteMaterial(look.color, look), kind),
    ]),
  );
  // A type that isn't in the table looks like grass.
  const materialOf = (type: string) => materials.get(type) ?? materials.get('grass')!;
  if (!data.surfaceLayout) {
    for (const { type, points } of data.landcover) {
      const mesh = polygon(points, materialOf(type), 0, LAND_COVER_Y);
      mesh.name = `Mapped ${type}`;
      terrain.add(mesh);
    }
    return;
  }
  for (const { type, polygons } of data.surfaceLayout.landcover) {
    // A type can be left without area in the prepared surfaces; skipping it avoids an empty mesh.
    if (polygons.length === 0) continue;
    addSurface(terrain, `Disjoint mapped ${type}`, buildPolygonGeometry(polygons, LAND_COVER_Y), materialOf(type));
    yield;
  }
}

/** Whether a road takes up space on the ground, where cars would park. Roads well above or below the ground don't. */
const isAtGround = ({ road, ya, yb }: RoadSpan): boolean =>
  !road.buried && Math.max(ya, yb) >= -0.1 && (Math.min(ya, yb) <= 2 || road.clearParking === true);

const isCarParkRoad = ({ road }: RoadSpan): boolean => road.parkingSurface === true || road.service === 'parking_aisle';

/**
 * Fills the group of one car park. The obstacle test must exist before any bay or stall is
 * planned, and the coach bays decide whether cars follow at all.
 */
function* buildCarPark(park: CarPark): SlicedBuild<void> {
  const { data, parking, group, groups, materials, nearAnyRoad, nearThroughRoad } = park;
  group.add(createPaving(park));
  const { annex } = parking;
  // This call does two things: it plants the strips around the annex and passes its result on, so
  // that bays and stalls keep clear of the strips too. Car parks without an annex have no
  // obstacles.
  const isObstacle = annex
    ? createParkingObstacleTest(annex, plantParkingStrips(groups.roads, parking, park))
    : () => false;
  const isInsideParking = (x: number, z: number) => pointInPolygon(parking.points, x, z) && !isObstacle(x, z);

  const coachBays = addCoachBays(group, parking, {
    insideParking: isInsideParking,
    closeToRoad: (x, z) => nearThroughRoad(x, z, ROAD_CLEARANCE_M),
  });
  // Applies only if bays were really added; otherwise car park 3 gets ordinary stalls like the
  // others.
  if (parking.id === CAR_PARK_3_ID && coachBays) return; // this car park is reserved for coaches
  yield;

  const isGarage = parking.type === 'multi-storey';
  if (isGarage) buildGarage(park);
  const angle = parkingAngle(parking.points);
  const stallLineY = isGarage ? STALL_LINE_Y.topDeck : STALL_LINE_Y.ground;
  const isFree = (point: PlanPoint) =>
    isInsideParking(...point) && !isInT1CoachRamp(data, ...point) && !inCoachParking(parking, point);
  // The corners and the centre of a stall must all be free, so a stall that sticks out over the
  // outline is dropped. The distance to roads is measured from the centre alone.
  const stalls = planStalls(parking, angle, ({ x, z, corners }) => {
    if (![...corners, [x, z] as const].every(isFree)) return false;
    // the cars of a garage stand on its roof, above all roads
    return isGarage || !nearAnyRoad(x, z, ROAD_CLEARANCE_M);
  });
  yield;
  // Cars and lines use the same stalls and height, so cars stand between the painted strips. Cars
  // take a selection of the stalls, lines take them all.
  addParkedCars(group, chooseCarSpots(stalls, angle, stallLineY));
  yield;
  if (stalls.length > 0) group.add(drawStallLines(stalls, materials.lines, stallLineY));
}

function createPaving({ data, parking, materials, polygon }: CarPark): Mesh {
  const outline = parking.paving_points ?? parking.points;
  if (!data.surfaceLayout) return polygon(outline, materials.paving, 0, PAVING_Y);
  // Falls back to the outline as a single polygon with one ring if the layout has no entry for
  // this car park.
  const surface = data.surfaceLayout.parking?.[parking.id] ?? [[outline]];
  const mesh = new Mesh(buildPolygonGeometry(surface, PAVING_Y), materials.paving);
  mesh.receiveShadow = true;
  return mesh;
}

/** Whether a position lies in the opening of the ramp that leads down to the coaches below Terminal 1. */
function isInT1CoachRamp({ surfaceLayout }: AirportSceneData, sceneX: number, sceneZ: number): boolean {
  const opening = surfaceLayout?.t1_bus_opening;
  if (!opening) return false;
  // Exact polygons are in scene coordinates and win over the bounds, which are a rectangle in the
  // frame of Terminal 1 and need the position converted first.
  if (opening.polygons) return pointInPolygonSet(opening.polygons, sceneX, sceneZ);
  if (!opening.local_bounds) return false;
  const [minX, maxX, minZ, maxZ] = opening.local_bounds;
  const [x, z] = sceneToTerminal('T1', sceneX, sceneZ);
  // A position exactly on the edge counts as outside the opening.
  return x > minX && x < maxX && z > minZ && z < maxZ;
}

/** Adds the decks of a multi-storey car park, and the columns and parapets along its edges. */
function buildGarage({ parking: { points, id }, group, materials, polygon, box, batchBox }: CarPark): void {
  const { deck } = materials;
  for (const y of DECKS.y) group.add(polygon(points, deck, DECKS.thickness, y));
  for (const [from, to] of edgesOf(points)) {
    const { length, yaw, toWorld } = planLine(from, to);
    const { width, height, first, pitch, beforeEnd } = COLUMNS;
    // An edge of 30 m gets columns at 3, 11, 19 and 27 m, as the next would pass the limit of 28
    // m. Edges of 5 m or less get none.
    for (let at = first; at < length - beforeEnd; at += pitch) {
      const [x, z] = toWorld(at);
      // The box is placed by its centre, so half the height puts its foot on the ground.
      batchBox(group, width, height, width, deck, x, height / 2, z, yaw);
    }
    // One parapet spans the whole edge and is therefore centred on its middle.
    const [x, z] = toWorld(length / 2);
    box(group, length, PARAPET.height, PARAPET.thickness, deck, x, PARAPET.y, z, yaw, id);
  }
}
