import { BoxGeometry, type BufferGeometry, type Group } from 'three';
import { TessellateModifier } from 'three/addons/modifiers/TessellateModifier.js';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import type { Polyline } from '../../../core/plan';
import type { GroundHeight } from '../../contracts/scene-model';
import { buildPolygonGeometry } from '../geometry/surface-geometry';
import type { ContextFeature } from './context-landmarks';
import {
  bare,
  between,
  boxCentre,
  type LandmarkMaterials,
  type LandmarkParts,
  meshOf,
  prism,
  scaleRing,
  sidesOf,
} from './landmark-parts';

const STOREY_M = 3.8;
const PODIUM_M = 6;
const TOWERS = {
  'station-hotel': { scale: 0.93, finEveryM: 3.2, finM: 0.48, fin: 'stone' },
  'station-office': { scale: 0.96, finEveryM: 5.4, finM: 0.29, fin: 'silver' },
} as const;

/** A glass tower on a podium, with floor slabs and upright fins. */
export function buildStationTower(parts: LandmarkParts, feature: ContextFeature, ground: number): void {
  const { points, levels = 1 } = feature;
  const { scale, finEveryM, finM, fin } = TOWERS[feature.kind as keyof typeof TOWERS];
  const tower = scaleRing(points, scale);
  const height = levels * STOREY_M;
  const foot = ground + PODIUM_M;
  parts.add('glass', prism(points, PODIUM_M, ground));
  parts.add('glass', prism(tower, height, foot));
  const slab = scaleRing(tower, 1.013);
  for (let level = 0; level <= levels; level += 1) {
    parts.add('silver', prism(slab, level === levels ? 0.85 : 0.36, foot + STOREY_M * level - 0.22));
  }
  for (const { from, to, length } of sidesOf(tower)) {
    const fins = Math.ceil(length / finEveryM);
    for (let i = 0; i < fins; i += 1) {
      const [x, z] = between(from, to, i / fins);
      parts.box(fin, [finM, height, 0.38], [x, foot + height / 2, z]);
    }
  }
}

const EXHIBITIONS = {
  gallery: { bandM: 2.3, bandAt: 0.61, ridge: 0.7, roof: 'green' },
  museum: { bandM: 3.2, bandAt: 0.24, ridge: 0.44, roof: 'redTile' },
} as const;

/** A pale hall with a band of windows under a hipped roof. */
export function buildExhibitionHall(parts: LandmarkParts, feature: ContextFeature, ground: number): void {
  const { points, height = 10 } = feature;
  const { bandM, bandAt, ridge, roof } = EXHIBITIONS[feature.kind as keyof typeof EXHIBITIONS];
  parts.add('exhibitWall', prism(points, height - 0.16, ground));
  parts.add('glass', prism(scaleRing(points, 1.012), bandM, ground + bandAt * height));

  const [eaves, top] = [scaleRing(points, 1.03), scaleRing(points, ridge)];
  const [low, high] = [ground + height, ground + height + 3.4];
  eaves.forEach(([x, z], corner) => {
    const next = (corner + 1) % eaves.length;
    const [[endX, endZ], [topX, topZ], [topEndX, topEndZ]] = [eaves[next]!, top[corner]!, top[next]!];
    parts.quad(roof, [x, low, z], [endX, low, endZ], [topEndX, high, topEndZ], [topX, high, topZ]);
  });
  parts.surface(roof, top, high);
}

const PLATFORM_M = 6.4;
const WALL_M = 0.23;
const COLUMN = { everyM: 9, sizeM: 0.68, nearPortalM: 0.55 };
/** Sheets are cut so fine that they follow the arch. */
const ROOF_STEP_M = 5;
const GLASS_STRIPS = { first: 6, last: 8 };

/** A station hall under an arched roof, open at platform level where tracks pass through. */
export function buildStationHall(
  parts: LandmarkParts,
  group: Group,
  materials: LandmarkMaterials,
  feature: ContextFeature,
  heightAt: GroundHeight,
): void {
  const { points, crossAxis = 0, portals = [], strips = [] } = feature;
  const isHighSpeed = feature.kind === 'hsr-hall';
  const height = isHighSpeed ? 30.15 : 24;
  const [middleX, middleZ] = boxCentre(points);
  const ground = heightAt(middleX, middleZ);
  const platform = ground + PLATFORM_M;

  const across = (x: number, z: number) => (x - middleX) * Math.cos(crossAxis) + (z - middleZ) * Math.sin(crossAxis);
  const reaches = points.map(([x, z]) => across(x, z));
  const first = Math.min(...reaches);
  const span = Math.max(...reaches) - first || 1;
  const shareAcross = (x: number, z: number) => (across(x, z) - first) / span;
  const roofAt: GroundHeight = (x, z) => {
    const share = shareAcross(x, z);
    return ground + height - 6 + 5 * Math.sin(Math.PI * share) + 1.8 * (share - 0.5) * (isHighSpeed ? 1 : -1);
  };
  const footAt = (...places: Polyline) => Math.min(ground, ...places.map(([x, z]) => heightAt(x, z))) - 0.15;

  parts.add('glass', prism(points, height - 13.4, platform));
  const panels: BufferGeometry[] = [];
  sidesOf(points).forEach(({ from, to, length }, side) => {
    const openings = portals
      .filter(([edge]) => edge === side)
      .map(([, start, end]) => ({ start, end }))
      .sort((a, b) => a.start - b.start);
    const turn = Math.atan2(from[1] - to[1], to[0] - from[0]);
    for (const { start, end } of gapsBetween(openings)) {
      const width = (end - start) * length;
      if (width < 0.05) continue;
      const foot = footAt(between(from, to, start), between(from, to, end));
      const [x, z] = between(from, to, (start + end) / 2);
      const panel = new BoxGeometry(width, platform - foot, WALL_M).rotateY(turn);
      panels.push(bare(panel.translate(x, (platform + foot) / 2, z)));
    }

    const columns = Math.ceil(length / COLUMN.everyM);
    const margin = COLUMN.nearPortalM / length;
    for (let i = 0; i < columns; i += 1) {
      const share = i / columns;
      const [x, z] = between(from, to, share);
      const isOpen = openings.some(({ start, end }) => share > start - margin && share < end + margin);
      const foot = isOpen ? platform : footAt([x, z]);
      const top = Math.max(ground + height - 7, roofAt(x, z));
      parts.box('silver', [COLUMN.sizeM, top - foot, COLUMN.sizeM], [x, (top + foot) / 2, z]);
    }
  });
  if (panels.length > 0) group.add(meshOf(mergeGeometries(panels), materials.glass, 'Platform-level facade'));

  strips.forEach((strip, index) => {
    parts.add('silver', sheetOver(strip, roofAt));
    if (isHighSpeed || index < GLASS_STRIPS.first || index > GLASS_STRIPS.last) return;
    const waves: GroundHeight = (x, z) => roofAt(x, z) + 1.5 + Math.cos((shareAcross(x, z) - 0.5) * 6 * Math.PI);
    parts.add('glass', sheetOver(strip, waves));
  });
}

type Stretch = { start: number; end: number };

/** What the openings leave of a wall, as shares of its length. */
function gapsBetween(openings: readonly Stretch[]): Stretch[] {
  const gaps: Stretch[] = [];
  let reached = 0;
  for (const { start, end } of openings) {
    gaps.push({ start: reached, end: start });
    reached = Math.max(reached, end);
  }
  return [...gaps, { start: reached, end: 1 }];
}

function sheetOver(ring: Polyline, heightAt: GroundHeight): BufferGeometry {
  const flat = bare(buildPolygonGeometry([[ring]], 0));
  const sheet = new TessellateModifier(ROOF_STEP_M, 12).modify(flat);
  const position = sheet.getAttribute('position');
  for (let vertex = 0; vertex < position.count; vertex += 1) {
    position.setY(vertex, heightAt(position.getX(vertex), position.getZ(vertex)));
  }
  sheet.computeVertexNormals();
  return sheet;
}
