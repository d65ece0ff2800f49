/*
 * Chooses where street lamps stand and turns them into three.js objects. A road's line becomes a
 * list of lamp sites, which can then be moved to free positions and are finally grouped by ground
 * tile into instanced meshes, with a single glow for the whole network. Tiles share their
 * materials, so one brightness call dims them together, while a distance switch per tile hides
 * poles and pavement light separately. Roads of one network have to be placed with the same set of
 * taken cells, one after the other, as earlier roads win at crossings.
 */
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
import { ARM_LENGTH_M, createLampParts, LAMP_HEIGHT_M, type LampParts } from './road-lamp-parts';
import { createSoftLights, type SoftLightSource, type SoftLights } from './soft-lights';

type Point = [x: number, y: number, z: number];

/** A street lamp. All positions and lengths are in scene metres. */
export type RoadLampSite = {
  /** Position of the pole's foot. */
  position: Point;
  /** The point on the road's centre line that the lamp lights. */
  center: Point;
  /** Unit vector along the road. */
  direction: [dx: number, dz: number];
  /** Width of the road. */
  width: number;
  /**
   * Stretches only the stem and raises the head. The arm's reach and the head's size follow from
   * `width`, so changing one does not adapt the other.
   */
  height: number;
  /** Slope of the road, metres per metre. */
  slope: number;
  sourceRoad: RoadSegment['id'];
  /** Whether the lamp has a second arm on the other side of the pole. */
  doubleArm?: boolean;
};

/**
 * The lamps of one grid square with the same number of arms. A square that has both kinds of lamp
 * yields two tiles.
 */
export type RoadLampTile = {
  fixtures: Group;
  stems: InstancedMesh;
  heads: InstancedMesh;
  panes: InstancedMesh;
  pools: Mesh<BufferGeometry, MeshBasicMaterial>;
  /**
   * One light point per head, in the coordinates of the network's root. Those of the different
   * tiles are joined into the one `glow`.
   */
  sources: SoftLightSource[];
  fixtureSwitch: LOD;
  poolSwitch: LOD;
  lampCount: number;
};

export type RoadLampNetwork = {
  root: Group;
  /**
   * The array that was passed in, not a copy. Later networks read the centres from it to keep
   * their distance, so it should stay as it was built.
   */
  lamps: readonly RoadLampSite[];
  /** Sets the brightness of the lamps. `street` is 0 (off) to 1. */
  lighting(state: Pick<CityLightingState, 'street'>): void;
  tiles: RoadLampTile[];
  /** `stems`, `heads` and `panes` are the meshes of the first tile. Undefined if there are no lamps. */
  stems?: InstancedMesh;
  heads?: InstancedMesh;
  panes?: InstancedMesh;
  glow: SoftLights;
};

export type RoadLampOptions = {
  tileSize?: number;
  /** Distance from a tile's edge at which its lamps are no longer drawn, metres. */
  fixtureRange?: number;
  /** Distance from a tile's edge at which its light on the pavement is no longer drawn, metres. */
  poolRange?: number;
};
export type RoadLampProgress = { phase: 'roads'; message: string };

const roadLampStyle = {
  color: 0xffe2b3,
  lensEmission: 0.9,
  poolOpacity: 0.36,
  glow: { size: 3.2, minPixels: 0, maxPixels: 10, brightness: 1.2, fades: true },
} as const;

/**
 * Kinds must match exactly, so slip roads such as `motorway_link` stay dark.
 */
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
const MIN_LIT_WIDTH_M = 4;
const WIDE_ROAD = { minWidthM: 12, spacingM: 42, heightM: 9, reachM: ARM_LENGTH_M, headScale: 1 };
const NARROW_ROAD = { spacingM: 34, heightM: 7, reachM: 1.5, headScale: 0.85 };
const FIRST_LAMP_SHARE = 0.45; // distance from the road's start to its first lamp, as a share of the spacing
const MIN_SEGMENT_M = 0.001;
/**
 * Cells are a coarse test of distance. Two lamps in one cell are less than 14 m apart on each
 * axis, but close lamps on either side of a cell's edge both stay: x = 6.9 falls in cell 0 and x =
 * 7.1 in cell 1.
 */
const LAMP_CELL_M = 14;
const KERB_OFFSET_M = 0.65;

/**
 * Height of the arm's end as a share of the lamp's height. The 8.85 is the end of the curve in
 * `createLampArm`, so both must change together, or heads come off their arms. A 7 m lamp has its
 * head at 6.88 m.
 */
const HEAD_HEIGHT = 8.85 / LAMP_HEIGHT_M;
/**
 * Puts the light point just below the pane, which lies 0.142 m under the head's origin and is
 * shifted outwards by 0.07 m. Both values are for an unscaled head.
 */
const LENS = { beyondArmM: 0.07, belowArmM: 0.145 };
/**
 * `middleY` has to match `lightAboveCenterM` in the conversion of older map data, which lowers
 * `center` by that amount in advance.
 */
const POOL = { sides: 16, alongM: 11, acrossM: 5.2, kerbM: 0.15, middleY: 0.04, rimY: 0.075 };
const TILES_PER_STEP = 4;
const MIN_VISIBLE_LEVEL = 0.005;

const getLampSize = (width: number) => (width >= WIDE_ROAD.minWidthM ? WIDE_ROAD : NARROW_ROAD);

export const lampHeight = (roadWidth: number): number => getLampSize(roadWidth).heightM;

/** Key of the grid cell at a point. Only one lamp is placed in each cell. */
export const lampCellKey = (x: number, z: number): string =>
  `${Math.round(x / LAMP_CELL_M)},${Math.round(z / LAMP_CELL_M)}`;

/**
 * Returns the lamps of one road. All roads of a network share `taken`, the cells that have a lamp, so that crossings
 * are not crowded.
 */
export function placeRoadLamps(
  { bridge, width = 0, kind = '', id }: RoadSegment,
  points: Polyline,
  heights: readonly number[],
  [minX, maxX, minZ, maxZ]: PlanBounds,
  taken: Set<string>,
  { exclude = [] }: { exclude?: readonly Polyline[] } = {},
): RoadLampSite[] {
  if (bridge || width < MIN_LIT_WIDTH_M || !LIT_ROADS.has(kind)) return [];
  const { spacingM, heightM } = getLampSize(width);
  // Distance of the poles from the centre line: 5.65 m for a road of width 10.
  const offset = width / 2 + KERB_OFFSET_M;
  const lamps: RoadLampSite[] = [];
  const roadBounds = boundsOf(points);
  // Compares bounding boxes once per road, so that the costly polygon test below runs only for
  // areas that can touch it.
  const nearbyExcluded = exclude.filter((area) => boundsOverlap(boundsOf(area), roadBounds));
  // Measured from the start of the current segment, not of the road.
  let nextLampM = FIRST_LAMP_SHARE * spacingM;
  for (let i = 1; i < points.length; i++) {
    const [fromX, fromZ] = points[i - 1];
    const [toX, toZ] = points[i];
    const length = Math.hypot(toX - fromX, toZ - fromZ);
    // Repeated points would cause a division by zero below. Skipping them leaves `nextLampM` as it
    // is, which shifts later lamps by less than a millimetre per segment.
    if (length < MIN_SEGMENT_M) continue;
    const [dx, dz] = [(toX - fromX) / length, (toZ - fromZ) / length];
    const slope = (heights[i] - heights[i - 1]) / length;
    // The step also runs after a `continue`, so a rejected position leaves a gap and the lamps
    // behind it keep their places.
    for (; nextLampM <= length; nextLampM += spacingM) {
      const x = fromX + dx * nextLampM;
      const y = heights[i - 1] + slope * nextLampM;
      const z = fromZ + dz * nextLampM;
      // The maximum is excluded, so a lamp on the border of two adjoining areas belongs to just
      // one of them.
      if (x < minX || x >= maxX || z < minZ || z >= maxZ) continue;
      if (nearbyExcluded.some((area) => pointInPolygon(area, x, z))) continue;
      const cellKey = lampCellKey(x, z);
      if (taken.has(cellKey)) continue;
      // Claimed only after the bounds and area checks, so that a rejected position does not block
      // another road's lamp.
      taken.add(cellKey);
      // Counts placed lamps, not positions, so the sides still alternate across a gap.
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
    // Carries the rest of the spacing into the next segment, which keeps distances even around
    // bends. With the next lamp due at 49.3 m and a segment of 47 m, 2.3 m remain.
    nextLampM -= length;
  }
  return lamps;
}

/** Moves each lamp to a free position, and leaves out lamps for which there is none. */
export function* placeRoadLampsInSlices(
  lamps: readonly RoadLampSite[],
  surroundings: LampSurroundings,
): SlicedBuild<RoadLampSite[]> {
  const placedLamps = yield* placeLampsInSlices(
    lamps.map(({ position, center, height, sourceRoad }) => {
      const roadCenter: PlanPoint = [center[0], center[2]];
      return {
        candidates: bothKerbs([position[0], position[2]], roadCenter),
        roadCenter,
        y: center[1],
        height,
        roadId: sourceRoad,
      };
    }),
    surroundings,
  );
  // Results are matched to lamps by index. Height and slope come from the new position, but the
  // centre keeps its x and z, so the arm still points at the same spot on the road.
  return lamps.flatMap((lamp, i) => {
    const placed = placedLamps[i];
    if (!placed) return [];
    const { foot, y, slope } = placed;
    return { ...lamp, position: [foot[0], y, foot[1]], center: [lamp.center[0], y, lamp.center[2]], slope };
  });
}

/** Builds the lamps tile by tile. The network is added to its parent at the end. */
export function* buildRoadLampSteps(
  parent: Object3D,
  lamps: readonly RoadLampSite[],
  { tileSize = 1000, fixtureRange = 900, poolRange = 2200 }: RoadLampOptions = {},
): Generator<RoadLampProgress, RoadLampNetwork, void> {
  const materials = createLampMaterials();
  const root = new Group();
  const lights = createNamedGroup('Road light points and local pavement pools');
  const fixtures = createNamedGroup('Near road fixture tiles');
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
  // Geometries are made once per number of arms and shared between tiles, so disposing of one
  // tile's geometry affects the others as well.
  const parts = new Map<boolean, LampParts>();
  const tiles: RoadLampTile[] = [];
  // Half the diagonal of a tile. The switches measure from the tile's middle, so adding this makes
  // the ranges count from its farthest corner: 900 m becomes 1607 m.
  const reach = tileSize / Math.SQRT2;
  for (const { column, row, doubleArm, lamps: members } of groups) {
    const shapes = parts.get(doubleArm) ?? createLampParts(doubleArm);
    parts.set(doubleArm, shapes);
    const built = buildTile(members, shapes, materials);
    // Mean ground height of the tile. The division is sound because a group is only created
    // together with its first lamp.
    const height = members.reduce((sum, { center }) => sum + center[1], 0) / members.length;
    const middle = new Vector3((column + 0.5) * tileSize, height, (row + 0.5) * tileSize);
    const fixtureSwitch = createDistanceSwitch(built.fixtures, middle, fixtureRange + reach);
    const poolSwitch = createDistanceSwitch(built.pools, middle, poolRange + reach);
    fixtures.add(fixtureSwitch);
    lights.add(poolSwitch);
    tiles.push({ ...built, fixtureSwitch, poolSwitch, lampCount: members.length });
    // Pauses after every fourth tile. A network with fewer tiles is built in a single step.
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
  // Stems, heads, panes and pools make four batches per tile, and the shared glow adds one.
  Object.assign(root.userData, { tileCount: tiles.length, allocatedDrawBatches: 4 * tiles.length + 1 });

  function setBrightness({ street: level }: Pick<CityLightingState, 'street'>): void {
    lights.visible = level > MIN_VISIBLE_LEVEL;
    materials.pane.emissiveIntensity = level * roadLampStyle.lensEmission;
    // Multiplies the opacity stored in the vertices, so a pool's middle reaches 0.36 at full
    // level.
    materials.lightPool.opacity = level;
    glow.material.uniforms['brightness']!.value = level * roadLampStyle.glow.brightness;
  }
  setBrightness({ street: 0 });
  parent.add(root);
  // Undefined without lamps, in which case the spread below adds none of the optional meshes.
  const [first] = tiles;
  return {
    root,
    lamps,
    lighting: setBrightness,
    tiles,
    glow,
    ...(first && { stems: first.stems, heads: first.heads, panes: first.panes }),
  };
}

type LampMaterials = ReturnType<typeof createLampMaterials>;

/**
 * Vertex colours tint the base colours of pole and housing. Pools write no depth, so overlapping
 * ones do not cut each other off, and the polygon offset draws them in front of the pavement that
 * they nearly touch.
 */
function createLampMaterials() {
  return {
    pole: new MeshStandardMaterial({ color: 0xa2aaad, vertexColors: true, roughness: 0.62, metalness: 0.28 }),
    housing: new MeshStandardMaterial({ color: 0xb9c1c3, vertexColors: true, roughness: 0.58, metalness: 0.18 }),
    pane: new MeshStandardMaterial({
      color: 0xe6e7df,
      emissive: roadLampStyle.color,
      emissiveIntensity: 0,
      roughness: 0.65,
    }),
    lightPool: new MeshBasicMaterial({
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
    // Sorts by the lit point on the road, not by the pole. `Math.floor` keeps squares equal in
    // size below zero: x = -1 is in column -1, not 0.
    const [column, row] = [Math.floor(lamp.center[0] / tileSize), Math.floor(lamp.center[2] / tileSize)];
    const doubleArm = lamp.doubleArm === true;
    const key = `${column},${row},${doubleArm}`;
    const group = groups.get(key) ?? { column, row, doubleArm, lamps: [] };
    groups.set(key, group);
    group.lamps.push(lamp);
  }
  return [...groups.values()];
}

/** Builds the instanced meshes of a tile's lamps, and one mesh for the light on the pavement. */
function buildTile(lamps: readonly RoadLampSite[], parts: LampParts, materials: LampMaterials) {
  // Looks at the first lamp only, so the group must not mix one and two arms.
  const arms = lamps[0].doubleArm ? ([1, -1] as const) : ([1] as const);
  const createInstances = (shape: BufferGeometry, material: MeshStandardMaterial, count: number, name: string) => {
    const mesh = new InstancedMesh(shape, material, count);
    mesh.name = name;
    mesh.receiveShadow = true;
    return mesh;
  };
  const { stem, housing, pane } = parts;
  const headCount = lamps.length * arms.length;
  const stems = createInstances(
    stem,
    materials.pole,
    lamps.length,
    'Taiwan tapered round poles with curved tubular arms and access hatches',
  );
  const heads = createInstances(housing, materials.housing, headCount, 'Flat rounded LED housings with cooling fins');
  const panes = createInstances(pane, materials.pane, headCount, 'Downward LED light panels');

  const sources: SoftLightSource[] = [];
  const lightPools = createLightPoolBuilder(headCount);
  // These objects are reused for the lamps in turn. That works because `setMatrixAt` copies the
  // numbers into the mesh's buffer.
  const matrix = new Matrix4();
  const position = new Vector3();
  const rotation = new Quaternion();
  const scale = new Vector3();
  const up = new Vector3(0, 1, 0);
  lamps.forEach((lamp, i) => {
    const { position: foot, center: roadCenter, height, width } = lamp;
    const { reachM, headScale } = getLampSize(width);
    // A pole exactly on the centre point would give 0 / 0, and NaN would spread into the matrices.
    const distance = Math.hypot(roadCenter[0] - foot[0], roadCenter[2] - foot[2]) || 1;
    const [ux, uz] = [(roadCenter[0] - foot[0]) / distance, (roadCenter[2] - foot[2]) / distance];
    const yaw = -Math.atan2(uz, ux); // points the arm, which lies along +x, at the road
    const headY = foot[1] + height * HEAD_HEIGHT;
    // Width and depth shrink with the reach, height on its own: a 7 m lamp is scaled by 0.58
    // sideways and by 0.78 upwards. `scale` is overwritten for the heads below, so it must be set
    // anew for each lamp.
    scale.set(reachM / ARM_LENGTH_M, height / LAMP_HEIGHT_M, reachM / ARM_LENGTH_M);
    stems.setMatrixAt(i, matrix.compose(position.set(...foot), rotation.setFromAxisAngle(up, yaw), scale));

    arms.forEach((side, arm) => {
      const out = side * reachM;
      position.set(foot[0] + out * ux, headY, foot[2] + out * uz);
      rotation.setFromAxisAngle(up, side === 1 ? yaw : yaw + Math.PI);
      matrix.compose(position, rotation, scale.setScalar(headScale));
      // Heads of one lamp lie next to each other: with two arms, lamp 3 has the instances 6 and 7.
      heads.setMatrixAt(i * arms.length + arm, matrix);
      panes.setMatrixAt(i * arms.length + arm, matrix);

      const lens = side * (reachM + LENS.beyondArmM * headScale);
      sources.push({
        position: [foot[0] + lens * ux, headY - LENS.belowArmM * headScale, foot[2] + lens * uz],
        color: roadLampStyle.color,
      });
      const [centerX, centerY, centerZ] = roadCenter;
      // The second arm lights the road centre mirrored at the pole. With the pole at z = 8 and the
      // centre at z = 0, its pool lies at z = 16.
      const poolCenter = side === 1 ? roadCenter : ([2 * foot[0] - centerX, centerY, 2 * foot[2] - centerZ] as const);
      lightPools.addLightPool(lamp, poolCenter);
    });
  });

  const fixtures = new Group();
  fixtures.add(stems, heads, panes);
  const poolMesh = new Mesh(lightPools.finish(), materials.lightPool);
  poolMesh.name = 'Road-aligned pavement light pools';
  return { fixtures, stems, heads, panes, pools: poolMesh, sources };
}

/** Collects `count` pools of light as triangle fans. They fade towards their edges and follow the slope of the road. */
function createLightPoolBuilder(count: number) {
  // One middle vertex and 17 on the rim, as the first rim point is repeated to close the fan. The
  // buffers have a fixed size, so no more than `count` pools may be added.
  const corners = POOL.sides + 2;
  const positions = new Float32Array(count * corners * 3);
  const colors = new Float32Array(count * corners * 4);
  const index = new Uint32Array(count * POOL.sides * 3);
  const { r, g, b } = new Color(roadLampStyle.color);
  let vertex = 0;
  let indexCount = 0;

  function addVertex(x: number, y: number, z: number, opacity: number): void {
    positions[vertex * 3] = x;
    positions[vertex * 3 + 1] = y;
    positions[vertex * 3 + 2] = z;
    colors[vertex * 4] = r;
    colors[vertex * 4 + 1] = g;
    colors[vertex * 4 + 2] = b;
    colors[vertex * 4 + 3] = opacity;
    vertex++;
  }

  function addLightPool(
    { direction: [dx, dz], width, slope }: RoadLampSite,
    [x, y, z]: readonly [number, number, number],
  ): void {
    const middle = vertex;
    addVertex(x, y + POOL.middleY, z, roadLampStyle.poolOpacity);
    // Keeps the pool inside the kerbs on narrow roads and caps it on wide ones: 4.85 m for a width
    // of 10, 5.2 m for a width of 14.
    const halfWidth = Math.min(width / 2 - POOL.kerbM, POOL.acrossM);
    for (let i = 0; i <= POOL.sides; i++) {
      const angle = (2 * Math.PI * i) / POOL.sides;
      const along = POOL.alongM * Math.sin(angle);
      const across = halfWidth * Math.cos(angle);
      // Rim height follows the slope: 11 m along a road that rises by 0.05 it is 0.55 m higher.
      // Opacity 0 here makes the light fade out from the middle.
      addVertex(x + along * dx - across * dz, y + along * slope + POOL.rimY, z + along * dz + across * dx, 0);
      // A triangle needs two rim points, so the first one only adds its vertex. From then on,
      // `middle + i` is the previous rim point and `middle + i + 1` the one just added.
      if (i === 0) continue;
      index[indexCount++] = middle;
      index[indexCount++] = middle + i;
      index[indexCount++] = middle + i + 1;
    }
  }

  function finish(): BufferGeometry {
    const geometry = new BufferGeometry();
    geometry.setAttribute('position', new BufferAttribute(positions, 3));
    // Four components per vertex, since the fourth carries the opacity that forms the fade.
    geometry.setAttribute('color', new BufferAttribute(colors, 4));
    geometry.setIndex(compactIndex(index, vertex));
    return geometry;
  }

  return { addLightPool, finish };
}

/**
 * Shows the content only while the camera is within `range` of `middle`. The `LOD` of three.js measures the distance
 * from its own position. So it is placed at `middle`, and the content is moved back by the same offset.
 */
function createDistanceSwitch(content: Object3D, middle: Vector3, range: number): LOD {
  const byDistance = new LOD();
  byDistance.position.copy(middle);
  content.position.copy(middle).negate();
  byDistance.addLevel(content, 0);
  // An empty object as second level: beyond `range` it is shown in place of the content. With a
  // single level, the `LOD` would never hide anything.
  byDistance.addLevel(new Object3D(), range);
  return byDistance;
}

function createNamedGroup(name: string): Group {
  const group = new Group();
  group.name = name;
  return group;
}
