/*
 * Merges the polygons of a golf course into one mesh with vertex colours, draped on the terrain by
 * way of `heightAt`. The builder is a generator: it pauses before each piece, so its caller
 * decides how the work is spread out, and it adds the mesh to `group` after the last piece. One
 * map from kind and position to vertex number runs through the whole loop and keeps the position,
 * colour and index arrays in step.
 */
import { BufferGeometry, Color, Float32BufferAttribute, Mesh, MeshStandardMaterial, type Object3D } from 'three';
import type { PlanPoint, Polyline } from '../../../core/plan';
import { buildPolygonGeometry, compactIndex } from '../../../scene/blocks/geometry/surface-geometry';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import type { TaichungFrame } from '../frame';

export type GolfKind = keyof typeof COLORS;

/**
 * The golf course in scene metres. Every ring repeats its first point, and no piece crosses a line of the terrain's 100
 * m grid.
 */
export type GolfCourseOutline = TaichungFrame & {
  airport: string;
  source: { url: string; license: string; accessed: string; snapshot_sha256: string };
  source_way_ids: Record<GolfKind, number[]>;
  boundary: Polyline;
  center: PlanPoint;
  area_m2: number;
  pieces: { kind: GolfKind; rings: readonly Polyline[] }[];
  status: string;
  note: string;
};

export const GOLF_ID = 'RCMQ-GOLF';

/**
 * The keys of this table are also the allowed kinds, because `GolfKind` is derived from them.
 */
const COLORS = { water: 0x527e87, bunker: 0xd9cc9e, green: 0x96b86e, fairway: 0x789f58, rough: 0x527348 };
const MAX_PIECES = 5000;
const LIFT_M = 0.055;

/**
 * Builds the whole course as one mesh. Pieces of the same kind share their corners, and the colour changes sharply
 * between kinds.
 */
export function* buildTaichungGolfCourseInSlices(group: Object3D, layout: GolfCourseOutline, heightAt: GroundHeight) {
  // A generator's body starts with the first `next()`, so this error appears then and not at the
  // call. Exactly 5000 pieces still pass.
  if (layout.airport !== 'RCMQ' || layout.pieces.length > MAX_PIECES) throw new Error('Invalid golf layout');
  const [positions, colors, index]: number[][] = [[], [], []];
  const vertexIndices = new Map<string, number>();
  const color = new Color();
  for (const { kind, rings } of layout.pieces) {
    yield;
    const flat = buildPolygonGeometry([rings], 0);
    const flatPositions = flat.getAttribute('position');
    color.setHex(COLORS[kind]);
    for (const vertex of flat.index!.array) {
      const [x, z] = [flatPositions.getX(vertex), flatPositions.getZ(vertex)];
      // The kind is part of the key, so a green and a fairway that meet at (10, 20) get two
      // vertices there, with separate colours and normals.
      const key = `${kind},${x},${z}`;
      if (!vertexIndices.has(key)) {
        // `size` is read before the entry is added, so the first vertex gets number 0, matching
        // its place in `positions`.
        vertexIndices.set(key, vertexIndices.size);
        positions.push(x, heightAt(x, z) + LIFT_M, z);
        colors.push(color.r, color.g, color.b);
      }
      index.push(vertexIndices.get(key)!);
    }
  }

  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new Float32BufferAttribute(positions, 3));
  geometry.setAttribute('color', new Float32BufferAttribute(colors, 3));
  geometry.setIndex(compactIndex(index, vertexIndices.size));
  geometry.computeVertexNormals();
  const mesh = new Mesh(geometry, new MeshStandardMaterial({ vertexColors: true, roughness: 1 }));
  mesh.name = 'CCK mapped golf course · fairways greens bunkers';
  mesh.receiveShadow = true;
  mesh.userData.featureId = GOLF_ID;
  group.add(mesh);
  return { mesh, layout };
}
