import {
  BufferAttribute,
  BufferGeometry,
  Color,
  DoubleSide,
  Group,
  InstancedMesh,
  LOD,
  Matrix4,
  Mesh,
  MeshBasicMaterial,
  MeshStandardMaterial,
  Object3D,
  Quaternion,
  Vector3,
} from 'three';
import {
  boundsOf,
  boundsOverlap,
  type PlanBounds,
  type PlanPoint,
  type Polyline,
  pointInPolygon,
} from '../../../core/plan';
import type { SlicedBuild } from '../geometry/sliced-build';
import { compactIndex } from '../geometry/surface-geometry';
import type { RoadSegment } from '../roads/surfaces';
import type { CityLightingState } from './city-lighting';
import { bothKerbs, type LampSurroundings, placeLampsInSlices } from './lamp-places';
import { ARM_REACH_M, createLampParts, LAMP_HEIGHT_M, type LampParts } from './road-lamp-parts';
import { createSoftLights, type SoftLightSource, type SoftLights } from './soft-lights';

type Point = [x: number, y: number, z: number];

/** A street lamp, scene metres. */
export type RoadLampSite = {
  /** The foot of the pole. */
  position: Point;
  /** The middle of the road, which the lamp lights. */
  center: Point;
  /** Along the road, of length 1. */
  direction: [dx: number, dz: number];
  /** Of the road. */
  width: number;
  height: number;
  /** Metres that the road rises on each metre. */
  slope: number;
  sourceRoad: RoadSegment['id'];
  /** With a second arm on the other side of the pole. */
  doubleArm?: boolean;
};

export type RoadLampTile = {
  fixtures: Group;
  stems: InstancedMesh;
  heads: InstancedMesh;
  panes: InstancedMesh;
  pools: Mesh<BufferGeometry, MeshBasicMaterial>;
  sources: SoftLightSource[];
  fixtureSwitch: LOD;
  poolSwitch: LOD;
  lampCount: number;
};

export type RoadLampNetwork = {
  root: Group;
  lamps: readonly RoadLampSite[];
  lighting(state: Pick<CityLightingState, 'street'>): void;
  tiles: RoadLampTile[];
  /** Of the first tile; absent where there are no lamps. */
  stems?: InstancedMesh;
  heads?: InstancedMesh;
  panes?: InstancedMesh;
  glow: SoftLights;
};

export type RoadLampOptions = {
  tileSize?: number;
  /** Metres from a tile's edge up to which its poles are drawn. */
  fixtureRange?: number;
  /** The same for the light on the pavement. */
  poolRange?: number;
};
export type RoadLampProgress = { phase: 'roads'; message: string };

const roadLampStyle = {
  color: 0xffe2b3,
  lensEmission: 0.9,
  poolOpacity: 0.36,
  glow: { size: 3.2, minPixels: 0, maxPixels: 10, brightness: 1.2, fades: true },
} as const;

const LIT_ROADS = new Set([
  'motorway',
  'trunk',
  'primary',
  'secondary',
  'tertiary',
  'residential',
  'unclassified',
  'living_street',
]);
const NARROWEST_LIT_M = 4;
const WIDE = { fromM: 12, spacingM: 42, heightM: 9, reachM: ARM_REACH_M, headScale: 1 };
const NARROW = { spacingM: 34, heightM: 7, reachM: 1.5, headScale: 0.85 };
const FIRST_LAMP = 0.45; // of the spacing
const MIN_SEGMENT_M = 0.001;
const CROSSING_GRID_M = 14;
const KERB_M = 0.65;

const HEAD_HEIGHT = 8.85 / LAMP_HEIGHT_M;
const LENS = { beyondArmM: 0.07, belowArmM: 0.145 };
const POOL = { sides: 16, alongM: 11, acrossM: 5.2, kerbM: 0.15, middleY: 0.04, rimY: 0.075 };
const TILES_PER_STEP = 4;
const DARK_STREET = 0.005;

const sizeOf = (width: number) => (width >= WIDE.fromM ? WIDE : NARROW);

export const lampHeight = (roadWidth: number): number => sizeOf(roadWidth).heightM;

/** Of all the lamps whose middles lie in one cell, only the first is placed. */
export const lampCell = (x: number, z: number): string =>
  `${Math.round(x / CROSSING_GRID_M)},${Math.round(z / CROSSING_GRID_M)}`;

/**
 * The lamps of one road. `taken` is shared by all roads of a network, so that crossings are not crowded: the road that
 * is placed first keeps its lamp.
 */
export function placeRoadLamps(
  { bridge, width = 0, kind = '', id }: RoadSegment,
  points: Polyline,
  heights: readonly number[],
  [minX, maxX, minZ, maxZ]: PlanBounds,
  taken: Set<string>,
  { exclude = [] }: { exclude?: readonly Polyline[] } = {},
): RoadLampSite[] {
  if (bridge || width < NARROWEST_LIT_M || !LIT_ROADS.has(kind)) return [];
  const { spacingM, heightM } = sizeOf(width);
  const offset = width / 2 + KERB_M;
  const lamps: RoadLampSite[] = [];
  const own = boundsOf(points);
  const dark = exclude.filter((area) => boundsOverlap(boundsOf(area), own));
  let ahead = FIRST_LAMP * spacingM;
  for (let i = 1; i < points.length; i++) {
    const [fromX, fromZ] = points[i - 1];
    const [toX, toZ] = points[i];
    const length = Math.hypot(toX - fromX, toZ - fromZ);
    if (length < MIN_SEGMENT_M) continue;
    const [dx, dz] = [(toX - fromX) / length, (toZ - fromZ) / length];
    const slope = (heights[i] - heights[i - 1]) / length;
    for (; ahead <= length; ahead += spacingM) {
      const x = fromX + dx * ahead;
      const y = heights[i - 1] + slope * ahead;
      const z = fromZ + dz * ahead;
      if (x < minX || x >= maxX || z < minZ || z >= maxZ) continue;
      if (dark.some((area) => pointInPolygon(area, x, z))) continue;
      const place = lampCell(x, z);
      if (taken.has(place)) continue;
      taken.add(place);
      const side = lamps.length % 2 === 0 ? -1 : 1;
      lamps.push({
        position: [x - side * offset * dz, y, z + side * offset * dx],
        center: [x, y, z],
        direction: [dx, dz],
        width,
        height: heightM,
        slope,
        sourceRoad: id,
      });
    }
    ahead -= length;
  }
  return lamps;
}

/** Moves each lamp to where it can stand, and leaves out what finds no place. */
export function* placeRoadLampsInSlices(
  lamps: readonly RoadLampSite[],
  surroundings: LampSurroundings,
): SlicedBuild<RoadLampSite[]> {
  const stands = yield* placeLampsInSlices(
    lamps.map(({ position, center, height, sourceRoad }) => {
      const middle: PlanPoint = [center[0], center[2]];
      return { feet: bothKerbs([position[0], position[2]], middle), middle, y: center[1], height, road: sourceRoad };
    }),
    surroundings,
  );
  return lamps.flatMap((lamp, i) => {
    const stand = stands[i];
    if (!stand) return [];
    const { foot, y, slope } = stand;
    return { ...lamp, position: [foot[0], y, foot[1]], center: [lamp.center[0], y, lamp.center[2]], slope };
  });
}

/** Builds the lamps tile by tile; the network joins its parent with the last step. */
export function* buildRoadLampSteps(
  parent: Object3D,
  lamps: readonly RoadLampSite[],
  { tileSize = 1000, fixtureRange = 900, poolRange = 2200 }: RoadLampOptions = {},
): Generator<RoadLampProgress, RoadLampNetwork, void> {
  const materials = createMaterials();
  const root = new Group();
  const lights = namedGroup('Road light points and local pavement pools');
  const fixtures = namedGroup('Near road fixture tiles');
  root.name = 'Mapped-road Taiwanese LED lighting';
  root.add(lights, fixtures);
  root.userData = {
    contextRoadLights: true,
    lampCount: lamps.length,
    fixtureStyle: 'Taiwan single curved arm, tapered galvanised round pole, flat LED housing with underside panel',
    accuracy: 'Road-derived illustrative positions/heights, not surveyed lamps',
    tileSize,
    fixtureRange,
    poolRange,
  };

  const groups = groupByTile(lamps, tileSize);
  const parts = new Map<boolean, LampParts>();
  const tiles: RoadLampTile[] = [];
  const reach = tileSize / Math.SQRT2;
  for (const { column, row, doubleArm, lamps: members } of groups) {
    const shapes = parts.get(doubleArm) ?? createLampParts(doubleArm);
    parts.set(doubleArm, shapes);
    const built = buildTile(members, shapes, materials);
    const height = members.reduce((sum, { center }) => sum + center[1], 0) / members.length;
    const middle = new Vector3((column + 0.5) * tileSize, height, (row + 0.5) * tileSize);
    const fixtureSwitch = distanceSwitch(built.fixtures, middle, fixtureRange + reach);
    const poolSwitch = distanceSwitch(built.pools, middle, poolRange + reach);
    fixtures.add(fixtureSwitch);
    lights.add(poolSwitch);
    tiles.push({ ...built, fixtureSwitch, poolSwitch, lampCount: members.length });
    if (tiles.length % TILES_PER_STEP === 0) {
      yield { phase: 'roads', message: `建立周邊路燈 ${tiles.length}／${groups.length} 區` };
    }
  }

  const glow = createSoftLights(
    tiles.flatMap(({ sources }) => sources),
    roadLampStyle.glow,
  );
  glow.name = 'Shared distant road light network';
  lights.add(glow);
  Object.assign(root.userData, { tileCount: tiles.length, allocatedDrawBatches: 4 * tiles.length + 1 });

  function lighting({ street }: Pick<CityLightingState, 'street'>): void {
    lights.visible = street > DARK_STREET;
    materials.pane.emissiveIntensity = street * roadLampStyle.lensEmission;
    materials.pool.opacity = street;
    glow.material.uniforms['brightness']!.value = street * roadLampStyle.glow.brightness;
  }
  lighting({ street: 0 });
  parent.add(root);
  const [first] = tiles;
  return {
    root,
    lamps,
    lighting,
    tiles,
    glow,
    ...(first && { stems: first.stems, heads: first.heads, panes: first.panes }),
  };
}

type LampMaterials = ReturnType<typeof createMaterials>;

function createMaterials() {
  return {
    pole: new MeshStandardMaterial({ color: 0xa2aaad, vertexColors: true, roughness: 0.62, metalness: 0.28 }),
    housing: new MeshStandardMaterial({ color: 0xb9c1c3, vertexColors: true, roughness: 0.58, metalness: 0.18 }),
    pane: new MeshStandardMaterial({
      color: 0xe6e7df,
      emissive: roadLampStyle.color,
      emissiveIntensity: 0,
      roughness: 0.65,
    }),
    pool: new MeshBasicMaterial({
      vertexColors: true,
      transparent: true,
      depthWrite: false,
      side: DoubleSide,
      polygonOffset: true,
      polygonOffsetFactor: -1,
    }),
  };
}

type TileGroup = { column: number; row: number; doubleArm: boolean; lamps: RoadLampSite[] };

function groupByTile(lamps: readonly RoadLampSite[], tileSize: number): TileGroup[] {
  const groups = new Map<string, TileGroup>();
  for (const lamp of lamps) {
    const [column, row] = [Math.floor(lamp.center[0] / tileSize), Math.floor(lamp.center[2] / tileSize)];
    const doubleArm = lamp.doubleArm === true;
    const key = `${column},${row},${doubleArm}`;
    const group = groups.get(key) ?? { column, row, doubleArm, lamps: [] };
    groups.set(key, group);
    group.lamps.push(lamp);
  }
  return [...groups.values()];
}

/** The instances of a tile's lamps, and the pools of light below them as one mesh. */
function buildTile(lamps: readonly RoadLampSite[], parts: LampParts, materials: LampMaterials) {
  const arms = lamps[0].doubleArm ? ([1, -1] as const) : ([1] as const);
  const instances = (shape: BufferGeometry, material: MeshStandardMaterial, count: number, name: string) => {
    const mesh = new InstancedMesh(shape, material, count);
    mesh.name = name;
    mesh.receiveShadow = true;
    return mesh;
  };
  const { stem, housing, pane } = parts;
  const headCount = lamps.length * arms.length;
  const stems = instances(
    stem,
    materials.pole,
    lamps.length,
    'Taiwan tapered round poles with curved tubular arms and access hatches',
  );
  const heads = instances(housing, materials.housing, headCount, 'Flat rounded LED housings with cooling fins');
  const panes = instances(pane, materials.pane, headCount, 'Downward LED light panels');

  const sources: SoftLightSource[] = [];
  const pools = createPools(headCount);
  const matrix = new Matrix4();
  const position = new Vector3();
  const turn = new Quaternion();
  const scale = new Vector3();
  const up = new Vector3(0, 1, 0);
  lamps.forEach((lamp, i) => {
    const { position: foot, center, height, width } = lamp;
    const { reachM, headScale } = sizeOf(width);
    const away = Math.hypot(center[0] - foot[0], center[2] - foot[2]) || 1;
    const [ux, uz] = [(center[0] - foot[0]) / away, (center[2] - foot[2]) / away];
    const yaw = -Math.atan2(uz, ux); // the arm, built along +x, points at the road
    const headY = foot[1] + height * HEAD_HEIGHT;
    scale.set(reachM / ARM_REACH_M, height / LAMP_HEIGHT_M, reachM / ARM_REACH_M);
    stems.setMatrixAt(i, matrix.compose(position.set(...foot), turn.setFromAxisAngle(up, yaw), scale));

    arms.forEach((side, arm) => {
      const out = side * reachM;
      position.set(foot[0] + out * ux, headY, foot[2] + out * uz);
      turn.setFromAxisAngle(up, side === 1 ? yaw : yaw + Math.PI);
      matrix.compose(position, turn, scale.setScalar(headScale));
      heads.setMatrixAt(i * arms.length + arm, matrix);
      panes.setMatrixAt(i * arms.length + arm, matrix);

      const lens = side * (reachM + LENS.beyondArmM * headScale);
      sources.push({
        position: [foot[0] + lens * ux, headY - LENS.belowArmM * headScale, foot[2] + lens * uz],
        color: roadLampStyle.color,
      });
      const mirrored = side === 1 ? center : ([2 * foot[0] - center[0], center[1], 2 * foot[2] - center[2]] as const);
      pools.add(lamp, mirrored);
    });
  });

  const fixtures = new Group();
  fixtures.add(stems, heads, panes);
  const poolMesh = new Mesh(pools.finish(), materials.pool);
  poolMesh.name = 'Road-aligned pavement light pools';
  return { fixtures, stems, heads, panes, pools: poolMesh, sources };
}

/** So many fans of light, which fade towards their rims and lie along the slope of the road. */
function createPools(count: number) {
  const corners = POOL.sides + 2;
  const positions = new Float32Array(count * corners * 3);
  const colors = new Float32Array(count * corners * 4);
  const index = new Uint32Array(count * POOL.sides * 3);
  const { r, g, b } = new Color(roadLampStyle.color);
  let corner = 0;
  let used = 0;

  function addCorner(x: number, y: number, z: number, opacity: number): void {
    positions[corner * 3] = x;
    positions[corner * 3 + 1] = y;
    positions[corner * 3 + 2] = z;
    colors[corner * 4] = r;
    colors[corner * 4 + 1] = g;
    colors[corner * 4 + 2] = b;
    colors[corner * 4 + 3] = opacity;
    corner++;
  }

  function add(
    { direction: [dx, dz], width, slope }: RoadLampSite,
    [x, y, z]: readonly [number, number, number],
  ): void {
    const middle = corner;
    addCorner(x, y + POOL.middleY, z, roadLampStyle.poolOpacity);
    const halfWidth = Math.min(width / 2 - POOL.kerbM, POOL.acrossM);
    for (let i = 0; i <= POOL.sides; i++) {
      const angle = (2 * Math.PI * i) / POOL.sides;
      const along = POOL.alongM * Math.sin(angle);
      const across = halfWidth * Math.cos(angle);
      addCorner(x + along * dx - across * dz, y + along * slope + POOL.rimY, z + along * dz + across * dx, 0);
      if (i === 0) continue;
      index[used++] = middle;
      index[used++] = middle + i;
      index[used++] = middle + i + 1;
    }
  }

  function finish(): BufferGeometry {
    const geometry = new BufferGeometry();
    geometry.setAttribute('position', new BufferAttribute(positions, 3));
    geometry.setAttribute('color', new BufferAttribute(colors, 4));
    geometry.setIndex(compactIndex(index, corner));
    return geometry;
  }

  return { add, finish };
}

/** Shows the content, which keeps its place, while the camera is nearer to the middle than `range`. */
function distanceSwitch(content: Object3D, middle: Vector3, range: number): LOD {
  const byDistance = new LOD();
  byDistance.position.copy(middle);
  content.position.copy(middle).negate();
  byDistance.addLevel(content, 0);
  byDistance.addLevel(new Object3D(), range);
  return byDistance;
}

function namedGroup(name: string): Group {
  const group = new Group();
  group.name = name;
  return group;
}
