import { BackSide, DoubleSide, Group, type Material, type Object3D } from 'three';
import { midpoint, type PlanPoint, type Polyline, segmentsOf } from '../../../core/plan';
import { createMergedShapes, type MergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { paletteMaterial, tagForNight } from '../palette';
import { addInteriorFloors } from './interior-floors';
import { createWallBuilder, type OutlineEdge, outlineEdges } from './outline-walls';
import { buildPeopleMoverStation } from './t1-apm-station';
import { placeInTerminalFrame, sceneToTerminal } from './terminal-frames';

// Metres, in Terminal 1's coordinates.
const ROOF = { y: 16.3, thickness: 0.7 };
const FLOORS = { first: 6, second: 10.5, ceiling: 16.1 };
const TRACK = { z: 161.5, halfWidth: 4.95, beforeX: -27 };
const MULLION = { width: 0.2, height: 7.25, depth: 0.32, y: 12.125, every: 3.4 };
const EAVES = { height: 0.4, depth: 0.65, y: 16.1 };

/** Index of the corner of T1-LINK-B (to concourse B) where the wall at the people mover's station begins. */
const STATION_WALL_CORNER = 4;

type LinkMaterials = ReturnType<typeof createLinkMaterials>;

/** Horizontal bands of the walls, from the floor up. */
const BANDS: readonly { from: number; to: number; material: 'solid' | 'glass'; isMissingAtTrack?: boolean }[] = [
  { from: 6, to: 8.5, material: 'solid' },
  { from: 8.5, to: 11, material: 'glass' },
  { from: 11, to: 11.5, material: 'glass', isMissingAtTrack: true },
  { from: 11.5, to: 12.05, material: 'solid', isMissingAtTrack: true },
  { from: 12.05, to: 15.4, material: 'glass', isMissingAtTrack: true },
  { from: 15.4, to: 15.75, material: 'glass' },
  { from: 15.75, to: 16.3, material: 'solid' },
];

/** Builds a glazed link between Terminal 1 and one of its concourses. The people mover runs through it. */
export function buildT1Link(group: Object3D, feature: SceneFeature): void {
  const link = placeInTerminalFrame(new Group(), 'T1');
  link.name = `${feature.name ?? feature.id} · Y 字屋頂、雙層窗帶與實體腰牆`;
  group.add(link);
  const materials = createLinkMaterials();
  const toLocal = ([x, z]: PlanPoint) => sceneToTerminal('T1', x, z);
  const outline = (feature.points ?? []).map(toLocal);
  const shapes = createMergedShapes(link);

  const [stationWallStart, stationWallEnd] = outline.slice(STATION_WALL_CORNER);
  if (feature.id === 'T1-LINK-B' && stationWallEnd) {
    buildPeopleMoverStation(shapes, stationWallStart, stationWallEnd, materials.solid);
  }
  buildRoof(shapes, outline, feature.roof_inset?.map(toLocal), materials);
  addInteriorFloors(link, outline, FLOORS.first, FLOORS.ceiling, [FLOORS.second]);
  // A separate underside closes the gap between the floors and the walls, which would be visible from the roads below.
  shapes.mappedPolygon(outline, (x, z) => [x, FLOORS.first - 0.03, z], materials.solid);
  buildWalls(shapes, outline, feature.id === 'T1-LINK-A' ? -TRACK.z : TRACK.z, materials);
  for (const mesh of shapes.finish()) {
    mesh.userData.featureId = feature.id;
    if (mesh.material === materials.glass) mesh.castShadow = false;
  }
}

/** Builds the walls with their mullions and eaves, and with openings for the people mover's track at `trackZ`. */
function buildWalls(shapes: MergedShapes, outline: Polyline, trackZ: number, materials: LinkMaterials): void {
  const isOnTrack = ([x, z]: PlanPoint) => x < TRACK.beforeX && Math.abs(z - trackZ) < TRACK.halfWidth;
  const addWall = createWallBuilder(shapes, outline);
  for (const edge of outlineEdges(outline)) {
    for (const [a, b] of splitAtTrack(edge, trackZ)) {
      const bands = isOnTrack(midpoint(a, b)) ? BANDS.filter(({ isMissingAtTrack }) => !isMissingAtTrack) : BANDS;
      for (const { from, to, material } of bands) addWall(a, b, from, to, materials[material]);
    }
    buildMullions(shapes, edge, isOnTrack, materials.mullion);
    const [x, z] = edge.toWorld(edge.length / 2);
    shapes.box(edge.length, EAVES.height, EAVES.depth, x, EAVES.y, z, materials.solid, edge.yaw);
  }
}

function createLinkMaterials() {
  const glass = paletteMaterial(0x52768e, { roughness: 0.3, side: DoubleSide });
  glass.name = 'T1 link window bands';
  const bothSides = { side: DoubleSide, shadowSide: BackSide };
  return {
    roof: paletteMaterial(0xc2c8cd, { roughness: 0.85, ...bothSides }),
    solid: paletteMaterial(0xc9cdce, { roughness: 0.88, ...bothSides }),
    mullion: paletteMaterial(0xb7bec0, { roughness: 0.6, metalness: 0.15 }),
    inset: paletteMaterial(0x52575d, { roughness: 0.95, ...bothSides }),
    glass: tagForNight(glass, { nightGlow: 0.3 }),
  };
}

/** Adds the roof. Its light part has the shape of a Y, and a dark triangular inset fills the gap between the arms. */
function buildRoof(
  shapes: MergedShapes,
  outline: Polyline,
  inset: Polyline | undefined,
  materials: LinkMaterials,
): void {
  const top = ROOF.y + ROOF.thickness;
  const hasInset = inset !== undefined && inset.length >= 3;
  shapes.slab(hasInset ? cutOutInset(outline, inset) : outline, ROOF.y, top, materials.roof);
  if (hasInset) shapes.slab(inset, ROOF.y, top, materials.inset);
}

/** Cuts the inset out of the edge that faces the concourse. This edge begins at the outline's fourth corner. */
function cutOutInset(outline: Polyline, [insetEnd, insetStart, tip]: Polyline): Polyline {
  return [...outline.slice(0, 4), insetStart, tip, insetEnd, ...outline.slice(4)];
}

/** Divides an edge where it enters and leaves the people mover's track. */
function splitAtTrack(edge: OutlineEdge, trackZ: number): (readonly [PlanPoint, PlanPoint])[] {
  const { from, to, length } = edge;
  const shares = [trackZ - TRACK.halfWidth, trackZ + TRACK.halfWidth]
    .map((z) => (from[1] === to[1] ? 0 : (z - from[1]) / (to[1] - from[1])))
    .filter((share) => share > 0 && share < 1)
    .sort((one, other) => one - other);
  const points = [from, ...shares.map((share) => edge.toWorld(share * length)), to];
  return segmentsOf(points);
}

function buildMullions(
  shapes: MergedShapes,
  edge: OutlineEdge,
  isOnTrack: (point: PlanPoint) => boolean,
  material: Material,
): void {
  for (let at = 0; at < edge.length; at += MULLION.every) {
    const point = edge.toWorld(at);
    if (isOnTrack(point)) continue;
    shapes.box(MULLION.width, MULLION.height, MULLION.depth, point[0], MULLION.y, point[1], material, edge.yaw);
  }
}
