import { BufferGeometry, Color, Float32BufferAttribute, type Group, type Object3D, ShapeUtils, Vector2 } from 'three';
import { boundsCentre, type PlanPoint, type Polyline, scaleAbout, signedArea } from '../../../core/plan';
import { addGroup, addSurface } from '../../../scene/blocks/geometry/scene-objects';
import type { CityLightingState } from '../../../scene/blocks/lights/city-lighting';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import type { SkylineTower } from './records';
import { createSkylineFacadeMaterial, facadePatternIndex, WINDOWLESS } from './skyline-material';
import { kaohsiungTowers } from './towers-table';

export type KaohsiungSkyline = {
  root: Group;
  /** The footprints that are drawn as towers: ids of buildings, and outlines that have no id. */
  used: Set<unknown>;
  lighting(state: Pick<CityLightingState, 'windows'>): void;
};
export type TowerBuffers = { positions: number[]; colors: number[]; facade: number[] };

const CELL_M = 1400;
const WINDOW_COLUMN_M = 3.4;
const MIN_WALL_M = 0.04;
const DEFAULTS = { podiumM: 9, maxPodiumShare: 0.55, setback: 0.94 };
const CROWN = { parapetM: 1.1, maxHeightM: 18, tieredShare: 0.115, share: 0.07, lowerTierShare: 0.63 };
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
      if (!ring || ring.length < 3 || used.has(part)) continue;
      used.add(part);
      const key = ring[0].map((metres) => Math.floor(metres / CELL_M)).join();
      const buffers = cells.get(key) ?? { positions: [], colors: [], facade: [] };
      cells.set(key, buffers);
      appendTowerGeometry(buffers, ring, tower, Math.max(...ring.map(([x, z]) => terrainHeight(x, z))));
    }
  }

  const root = addGroup(parent, '高雄百米建築', { cityContext: true });
  const windowLevel = { value: 0 };
  const material = createSkylineFacadeMaterial(windowLevel);
  for (const [key, { positions, colors, facade }] of cells) {
    const geometry = new BufferGeometry()
      .setAttribute('position', new Float32BufferAttribute(positions, 3))
      .setAttribute('color', new Float32BufferAttribute(colors, 3))
      .setAttribute('facade', new Float32BufferAttribute(facade, 4));
    geometry.computeVertexNormals();
    geometry.computeBoundingSphere();
    addSurface(root, `高雄天際線 ${key}`, geometry, material);
  }
  return {
    root,
    used,
    lighting({ windows }) {
      windowLevel.value = Math.max(...windows);
    },
  };
}

/** Appends a podium with the outline of the footprint, a narrower shaft, and the crown. */
function appendTowerGeometry(buffers: TowerBuffers, footprint: Polyline, tower: SkylineTower, base: number): void {
  const { height, crown, setback = DEFAULTS.setback, offset: [dx, dz] = [0, 0] } = tower;
  const ring = signedArea(footprint) < 0 ? [...footprint].reverse() : footprint;
  const centre = boundsCentre(ring);
  const { addWalls, addRoof } = createTowerBuilder(buffers, tower, base, centre);
  function addBlock(outline: Polyline, from: number, to: number): void {
    addWalls(outline, from, outline, to, facadePatternIndex[tower.pattern]);
    addRoof(outline, to);
  }
  const podium = Math.min(DEFAULTS.maxPodiumShare * height, tower.podium ?? DEFAULTS.podiumM);
  const shaft = scaleAbout(ring, centre, setback).map(([x, z]): PlanPoint => [x + dx, z + dz]);
  const scaleFootprint = (scale: number) => scaleAbout(ring, centre, scale * setback);
  const share = crown === 'tiered' ? CROWN.tieredShare : CROWN.share;
  const eaves = height - (crown === 'flat' ? CROWN.parapetM : Math.min(CROWN.maxHeightM, share * height));

  addBlock(ring, 0, podium);
  addWalls(shaft, podium, shaft, eaves, facadePatternIndex[tower.pattern]);
  if (crown !== 'hip') addRoof(shaft, eaves);
  if (crown === 'tiered') {
    const step = eaves + CROWN.lowerTierShare * (height - eaves);
    addBlock(scaleFootprint(CROWN_SCALE.lowerTier), eaves, step);
    addBlock(scaleFootprint(CROWN_SCALE.upperTier), step, height);
  } else if (crown === 'cap') {
    addBlock(scaleFootprint(CROWN_SCALE.cap), eaves, height);
  } else {
    const top = crown === 'hip' ? scaleFootprint(CROWN_SCALE.hip) : shaft;
    addWalls(shaft, eaves, top, height, WINDOWLESS, crown === 'hip' ? SHADE.hip : SHADE.wall);
    addRoof(top, height);
  }
}

function createTowerBuilder(
  { positions, colors, facade }: TowerBuffers,
  tower: SkylineTower,
  base: number,
  centre: PlanPoint,
) {
  const { r, g, b } = new Color(tower.finish);
  const seed = (Math.abs(centre[0] + centre[1]) % 131) * 0.71;
  function addVertex([x, z]: PlanPoint, height: number, along: number, pattern: number, shade: number): void {
    positions.push(x, base + height, z);
    colors.push(r * shade, g * shade, b * shade);
    facade.push(along / WINDOW_COLUMN_M, (height * tower.floors) / tower.height, pattern, seed);
  }
  function addWalls(
    lowerOutline: Polyline,
    lowerY: number,
    upperOutline: Polyline,
    upperY: number,
    pattern: number,
    shade = SHADE.wall,
  ): void {
    lowerOutline.forEach(([x, z], i) => {
      const next = (i + 1) % lowerOutline.length;
      const length = Math.hypot(lowerOutline[next][0] - x, lowerOutline[next][1] - z);
      if (length < MIN_WALL_M) return;
      const quad = [
        [lowerOutline[i], lowerY, 0],
        [upperOutline[i], upperY, 0],
        [upperOutline[next], upperY, length],
        [lowerOutline[next], lowerY, length],
      ] as const;
      for (const [point, height, along] of [0, 1, 2, 0, 2, 3].map((k) => quad[k]))
        addVertex(point, height, along, pattern, shade);
    });
  }
  function addRoof(ring: Polyline, height: number): void {
    for (const triangle of ShapeUtils.triangulateShape(
      ring.map(([x, z]) => new Vector2(x, z)),
      [],
    )) {
      for (const i of triangle.reverse()) addVertex(ring[i], height, 0, WINDOWLESS, SHADE.roof);
    }
  }
  return { addWalls, addRoof };
}
