/*
 * Turns records of tall buildings into meshes that stand on mapped footprints. The entry function
 * resolves a tower's parts to rings, and podium, shaft and crown are stacked on each accepted ring
 * as loose triangles, collected per map square. Besides position and colour, a vertex carries
 * window column, floor, pattern and seed, from which the facade shader draws the windows, so they
 * need no geometry of their own. Meshes are created once, after the last tower has been appended;
 * from then on, lighting only changes a number that the shared material reads.
 */
import { BufferGeometry, Color, Float32BufferAttribute, type Group, type Object3D, ShapeUtils, Vector2 } from 'three';
import { boundsCentre, distance, type PlanPoint, type Polyline, scaleAbout, signedArea } from '../../../core/plan';
import { addGroup, addSurface } from '../../../scene/blocks/geometry/scene-objects';
import type { CityLightingState } from '../../../scene/blocks/lights/city-lighting';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import type { SkylineTower } from './records';
import { createSkylineFacadeMaterial, facadePatternIndex, WINDOWLESS } from './skyline-material';
import { kaohsiungTowers } from './towers-table';

export type KaohsiungSkyline = {
  root: Group;
  /** The buildings that are drawn as towers: their ids, or their outlines if they have no id. */
  used: Set<unknown>;
  lighting(state: Pick<CityLightingState, 'windows'>): void;
};
/**
 * Flat lists without an index: a vertex takes three positions, three colours and four facade
 * values. The lists must grow together, because a vertex is found by its place in them.
 */
export type TowerBuffers = { positions: number[]; colors: number[]; facade: number[] };

const CELL_M = 1400;
const WINDOW_COLUMN_M = 3.4;
const MIN_WALL_M = 0.04;
const DEFAULTS = { podiumM: 9, maxPodiumShare: 0.55, setbackScale: 0.94 };
const CROWN = { parapetM: 1.1, maxHeightM: 18, tieredHeightShare: 0.115, heightShare: 0.07, lowerTierShare: 0.63 };
/** Sizes as shares of the shaft's. */
const CROWN_SCALE = { lowerTier: 0.83, upperTier: 0.62, hip: 0.46, cap: 0.84 };
const SHADE = { wall: 1, roof: 0.84, hip: 0.93 };

/**
 * Builds the tall buildings on their footprints. Those in the same square of the map share a mesh, and all share one
 * material.
 */
export function buildKaohsiungSkyline(
  parent: Object3D,
  footprints: readonly { id: string | number; points: Polyline }[],
  terrainHeight: GroundHeight,
  towers: readonly SkylineTower[] = kaohsiungTowers,
): KaohsiungSkyline {
  const outlines = new Map(footprints.map(({ id, points }) => [id, points]));
  const used = new Set<unknown>();
  const cells = new Map<string, TowerBuffers>();
  for (const tower of towers) {
    for (const part of tower.parts) {
      const ring = typeof part === 'string' ? outlines.get(part) : part;
      // Skips an id without a footprint, a ring with fewer than three points, and a part that has
      // already been drawn, so the first tower to name a part gets it. Outlines are compared by
      // identity: two equal arrays count as two parts.
      if (!ring || ring.length < 3 || used.has(part)) continue;
      used.add(part);
      // The first corner alone decides the square, so a building on a border is never split. A
      // corner at x = 1500, z = -200 gives the key "1,-1".
      const key = ring[0].map((metres) => Math.floor(metres / CELL_M)).join();
      const buffers = cells.get(key) ?? { positions: [], colors: [], facade: [] };
      cells.set(key, buffers);
      appendTowerGeometry(buffers, ring, tower, Math.max(...ring.map(([x, z]) => terrainHeight(x, z))));
    }
  }

  const root = addGroup(parent, '高雄百米建築', { cityContext: true });
  // The material's uniform is this very object. Change its `value`, but don't replace the object,
  // or the shader keeps reading the old one.
  const windowLight = { value: 0 };
  const material = createSkylineFacadeMaterial(windowLight);
  for (const [key, { positions, colors, facade }] of cells) {
    const geometry = new BufferGeometry()
      .setAttribute('position', new Float32BufferAttribute(positions, 3))
      .setAttribute('color', new Float32BufferAttribute(colors, 3))
      .setAttribute('facade', new Float32BufferAttribute(facade, 4));
    // Triangles share no vertices, so each gets its own flat normal and the edges of the buildings
    // stay sharp.
    geometry.computeVertexNormals();
    geometry.computeBoundingSphere();
    addSurface(root, `高雄天際線 ${key}`, geometry, material);
  }
  return {
    root,
    used,
    lighting({ windows }) {
      // One uniform serves all towers, so the brightest of the window values counts for the whole
      // skyline.
      windowLight.value = Math.max(...windows);
    },
  };
}

/** Appends a podium with the outline of the footprint, a narrower shaft, and the crown. */
function appendTowerGeometry(buffers: TowerBuffers, footprint: Polyline, tower: SkylineTower, base: number): void {
  const { height, crown, setback: setbackScale = DEFAULTS.setbackScale, offset: [shiftX, shiftZ] = [0, 0] } = tower;
  const windowPattern = facadePatternIndex[tower.pattern];
  // Gives all outlines the same winding, so that the wall triangles are wound alike however the
  // footprint was drawn. `toReversed` copies, which leaves the caller's footprint as it was.
  const outline = signedArea(footprint) < 0 ? footprint.toReversed() : footprint;
  const centre = boundsCentre(outline);
  const { addWalls, addRoof } = createTowerBuilder(buffers, tower, base, centre);
  function addBlock(ring: Polyline, from: number, to: number): void {
    addWalls(ring, from, ring, to, windowPattern);
    addRoof(ring, to);
  }
  // The podium may take at most 55% of the height. A 100 m tower without a podium value gets 9 m;
  // one that asks for 60 m gets 55 m.
  const podiumTop = Math.min(DEFAULTS.maxPodiumShare * height, tower.podium ?? DEFAULTS.podiumM);
  const shaft = scaleAbout(outline, centre, setbackScale).map(([x, z]): PlanPoint => [x + shiftX, z + shiftZ]);
  const crownHeight = crownHeightOf(tower);
  // The recorded height includes the crown, so the crown's height is taken off the shaft. A tiered
  // tower of 200 m has a shaft top at 182 m.
  const shaftTop = height - crownHeight;
  addBlock(outline, 0, podiumTop);
  addWalls(shaft, podiumTop, shaft, shaftTop, windowPattern);
  // The sloping faces of a hip start at the shaft's edge and close it. The other crowns need this
  // roof, for instance to cover the ledge around a narrower tier.
  if (crown !== 'hip') addRoof(shaft, shaftTop);

  const crownOutline = (shareOfShaft: number) => scaleAbout(outline, centre, shareOfShaft * setbackScale);
  if (crown === 'tiered') {
    const lowerTierTop = shaftTop + CROWN.lowerTierShare * crownHeight;
    addBlock(crownOutline(CROWN_SCALE.lowerTier), shaftTop, lowerTierTop);
    addBlock(crownOutline(CROWN_SCALE.upperTier), lowerTierTop, height);
  } else if (crown === 'cap') {
    addBlock(crownOutline(CROWN_SCALE.cap), shaftTop, height);
  } else if (crown === 'hip') {
    const topOutline = crownOutline(CROWN_SCALE.hip);
    // Walls join corners with the same index, which works here because both rings are scaled from
    // the same outline.
    addWalls(shaft, shaftTop, topOutline, height, WINDOWLESS, SHADE.hip);
    addRoof(topOutline, height);
  } else {
    addWalls(shaft, shaftTop, shaft, height, WINDOWLESS); // the parapet
    addRoof(shaft, height);
  }
}

/**
 * A flat crown is a fixed 1.1 m; the others take a share of the height, up to 18 m. At 200 m, a
 * tiered crown would get 23 m and is cut to 18 m, while a cap or hip gets 14 m.
 */
function crownHeightOf({ crown, height }: SkylineTower): number {
  if (crown === 'flat') return CROWN.parapetM;
  const share = crown === 'tiered' ? CROWN.tieredHeightShare : CROWN.heightShare;
  return Math.min(CROWN.maxHeightM, share * height);
}

function createTowerBuilder(
  { positions, colors, facade }: TowerBuffers,
  tower: SkylineTower,
  base: number,
  centre: PlanPoint,
) {
  const { r, g, b } = new Color(tower.finish);
  // A different value for each tower, so that different windows are lit.
  const seed = (Math.abs(centre[0] + centre[1]) % 131) * 0.71;
  function addVertex([x, z]: PlanPoint, height: number, along: number, windowPattern: number, shade: number): void {
    // The whole numbers mark the borders between windows. With 20 floors in 100 m, a vertex at 55
    // m lies at floor 11, and one 17 m along its wall at column 5. Heights count from the tower's
    // foot, so the floors run on from podium to shaft.
    const [windowColumn, floor] = [along / WINDOW_COLUMN_M, (height * tower.floors) / tower.height];
    positions.push(x, base + height, z);
    colors.push(r * shade, g * shade, b * shade);
    facade.push(windowColumn, floor, windowPattern, seed);
  }
  /** Adds a wall for each edge. With two different outlines, the walls lean. */
  function addWalls(
    lowerOutline: Polyline,
    lowerY: number,
    upperOutline: Polyline,
    upperY: number,
    windowPattern: number,
    shade = SHADE.wall,
  ): void {
    lowerOutline.forEach((corner, i) => {
      const next = (i + 1) % lowerOutline.length;
      const length = distance(corner, lowerOutline[next]);
      // Also drops the edge of zero length that arises if a ring repeats its first point at the
      // end.
      if (length < MIN_WALL_M) return;
      const lowerFrom = [corner, lowerY, 0] as const;
      const upperFrom = [upperOutline[i], upperY, 0] as const;
      const upperTo = [upperOutline[next], upperY, length] as const;
      const lowerTo = [lowerOutline[next], lowerY, length] as const;
      // Two triangles that share the diagonal from `lowerFrom` to `upperTo`. The distance along
      // the wall starts at 0 for each edge, so the window columns begin anew at every corner.
      const triangles = [lowerFrom, upperFrom, upperTo, lowerFrom, upperTo, lowerTo];
      for (const [point, height, along] of triangles) addVertex(point, height, along, windowPattern, shade);
    });
  }
  function addRoof(ring: Polyline, height: number): void {
    const shape = ring.map(([x, z]) => new Vector2(x, z));
    for (const triangle of ShapeUtils.triangulateShape(shape, [])) {
      // Reversed, because a triangle that runs anticlockwise in x and z faces down when y points
      // up.
      for (const i of triangle.reverse()) addVertex(ring[i], height, 0, WINDOWLESS, SHADE.roof);
    }
  }
  return { addWalls, addRoof };
}
