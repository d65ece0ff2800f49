import { BackSide, DoubleSide, Group, type Material, type Object3D } from 'three';
import { midpoint, type PlanPoint, type Polyline, segmentsOf } from '../../../core/plan';
import { createMergedShapes, type MergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { paletteMaterial, tagForNight } from '../palette';
import { addInteriorFloors } from './interior-floors';
import { createWallBuilder, type OutlineEdge, outlineEdges } from './outline-walls';
import { buildApmStationB6 } from './t1-apm-station';
import { placeInTerminalFrame, sceneToTerminal } from './terminal-frames';

// Metres, in Terminal 1's coordinates.
const ROOF = { y: 16.3, thickness: 0.7 };
const FLOORS = { first: 6, second: 10.5, ceiling: 16.1 };
const TRACK = { z: 161.5, halfWidth: 4.95, beforeX: -27 };
const MULLION = { width: 0.2, height: 7.25, depth: 0.32, y: 12.125, every: 3.4 };
const EAVES = { height: 0.4, depth: 0.65, y: 16.1 };

type LinkMaterials = ReturnType<typeof createLinkMaterials>;

/** Horizontal bands of the walls, from the floor up. Those marked `open` are left out where the people mover passes. */
const BANDS: readonly { from: number; to: number; material: 'solid' | 'glass'; open?: boolean }[] = [
  { from: 6, to: 8.5, material: 'solid' },
  { from: 8.5, to: 11, material: 'glass' },
  { from: 11, to: 11.5, material: 'glass', open: true },
  { from: 11.5, to: 12.05, material: 'solid', open: true },
  { from: 12.05, to: 15.4, material: 'glass', open: true },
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

  if (feature.id === 'T1-LINK-B' && outline.length > 5)
    buildApmStationB6(shapes, outline[4], outline[5], materials.solid);
  buildRoof(shapes, outline, feature.roof_inset?.map(toLocal), materials);
  addInteriorFloors(link, outline, FLOORS.first, FLOORS.ceiling, [FLOORS.second]);
  const trackZ = feature.id === 'T1-LINK-A' ? -TRACK.z : TRACK.z;
  const isOpen = ([x, z]: PlanPoint) => x < TRACK.beforeX && Math.abs(z - trackZ) < TRACK.halfWidth;
  // A separate underside closes the gap between the floors and the walls, which would be visible from the roads below.
  shapes.mappedPolygon(outline, (x, z) => [x, FLOORS.first - 0.03, z], materials.solid);
  const addWall = createWallBuilder(shapes, outline);
  for (const edge of outlineEdges(outline)) {
    for (const [a, b] of splitAtTrack(edge, trackZ)) {
      const hasOpening = isOpen(midpoint(a, b));
      for (const { from, to, material, open } of BANDS) {
        if (!open || !hasOpening) addWall(a, b, from, to, materials[material]);
      }
    }
    buildMullions(shapes, edge, isOpen, materials.mullion);
    const [x, z] = edge.toWorld(edge.length / 2);
    shapes.box(edge.length, EAVES.height, EAVES.depth, x, EAVES.y, z, materials.solid, edge.yaw);
  }
  for (const mesh of shapes.finish()) {
    mesh.userData.featureId = feature.id;
    if (mesh.material === materials.glass) mesh.castShadow = false;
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
    notch: paletteMaterial(0x52575d, { roughness: 0.95, ...bothSides }),
    glass: tagForNight(glass, { nightGlow: 0.3 }),
  };
}

/** Adds the roof, which forks towards the concourse. A darker piece fills the fork. */
function buildRoof(
  shapes: MergedShapes,
  outline: Polyline,
  fork: Polyline | undefined,
  { roof, notch: forkMaterial }: LinkMaterials,
): void {
  const top = ROOF.y + ROOF.thickness;
  const hasFork = fork !== undefined && fork.length >= 3;
  shapes.slab(hasFork ? cutFork(outline, fork) : outline, ROOF.y, top, roof);
  if (hasFork) shapes.slab(fork, ROOF.y, top, forkMaterial);
}

/**
 * Cuts a triangle out of an outline. It opens in the edge towards the concourse, which begins at the outline's fourth
 * corner.
 */
function cutFork(outline: Polyline, [openingEnd, openingStart, tip]: Polyline): Polyline {
  const [beforeFork, afterFork] = [outline.slice(0, 4), outline.slice(4)];
  return [...beforeFork, openingStart, tip, openingEnd, ...afterFork];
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
  isOpen: (point: PlanPoint) => boolean,
  material: Material,
): void {
  for (let at = 0; at < edge.length; at += MULLION.every) {
    const point = edge.toWorld(at);
    if (isOpen(point)) continue;
    shapes.box(MULLION.width, MULLION.height, MULLION.depth, point[0], MULLION.y, point[1], material, edge.yaw);
  }
}
