import {
  BoxGeometry,
  BufferGeometry,
  DoubleSide,
  ExtrudeGeometry,
  Float32BufferAttribute,
  type Group,
  Mesh,
  MeshStandardMaterial,
  Shape,
  Vector2,
} from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import type { PlanPoint, Polyline } from '../../../core/plan';
import { addShaderPatch } from '../geometry/shader-patch';
import { buildPolygonGeometry, buildRibbonGeometry } from '../geometry/surface-geometry';

const COLOURS = {
  glass: 0x567785,
  silver: 0xb5c0bf,
  stone: 0xc5bfb3,
  green: 0x67835c,
  scoreboard: 0x243338,
  clay: 0xb7805e,
  water: 0x507c89,
  asphalt: 0x676d72,
  solar: 0x46697e,
  track: 0x4384a8,
  exhibitWall: 0xe1ded5,
  redTile: 0x875349,
};
export type LandmarkMaterial = keyof typeof COLOURS;
export type LandmarkMaterials = Record<LandmarkMaterial, MeshStandardMaterial>;
export type Point3 = readonly [x: number, y: number, z: number];

export function createLandmarkMaterials(): LandmarkMaterials {
  const entries = Object.entries(COLOURS).map(([name, color]) => [
    name,
    new MeshStandardMaterial({ color, roughness: 0.78, side: DoubleSide }),
  ]);
  const materials = Object.fromEntries(entries) as LandmarkMaterials;
  addShaderPatch(materials.solar, 'solar-panel-seams', (shader) => {
    shader.vertexShader = shader.vertexShader
      .replace('#include <common>', '#include <common>\nvarying vec2 vSolarPlace;')
      .replace('#include <begin_vertex>', '#include <begin_vertex>\nvSolarPlace = position.xz;');
    shader.fragmentShader = shader.fragmentShader
      .replace('#include <common>', '#include <common>\nvarying vec2 vSolarPlace;')
      .replace('#include <color_fragment>', `#include <color_fragment>\n${SOLAR_SEAMS}`);
  });
  return materials;
}

// Panels of 3.0 × 4.2 m
const SOLAR_SEAMS = /* glsl */ `
vec2 solarPanel = abs(fract(vSolarPlace / vec2(3.0, 4.2)) - 0.5);
vec2 solarBlur = clamp(fwidth(vSolarPlace), 0.02, 2.0);
vec2 solarEdge = smoothstep(0.44 - 0.05 * solarBlur, vec2(0.49), solarPanel);
float solarSeam = max(solarEdge.x, solarEdge.y) * (1.0 - smoothstep(0.8, 2.0, max(solarBlur.x, solarBlur.y)));
diffuseColor.rgb = mix(diffuseColor.rgb, 1.48 * diffuseColor.rgb, 0.36 * solarSeam);`;

/** Collects shapes and draws all of one material as one mesh. */
export function createLandmarkParts(materials: LandmarkMaterials) {
  const shapes = new Map<LandmarkMaterial, BufferGeometry[]>();
  const quads = new Map<LandmarkMaterial, number[]>();

  function add(material: LandmarkMaterial, geometry: BufferGeometry): void {
    const list = shapes.get(material) ?? [];
    shapes.set(material, list);
    list.push(bare(geometry));
  }

  return {
    add,

    /** A sheet between four corners, given one after the other around it. */
    quad(material: LandmarkMaterial, a: Point3, b: Point3, c: Point3, d: Point3): void {
      const corners = quads.get(material) ?? [];
      quads.set(material, corners);
      corners.push(...a, ...b, ...c, ...a, ...c, ...d);
    },

    box(material: LandmarkMaterial, [width, height, depth]: Point3, [x, y, z]: Point3, turn = 0): void {
      add(material, new BoxGeometry(width, height, depth).rotateY(turn).translate(x, y, z));
    },

    /** Flat ground. */
    surface(material: LandmarkMaterial, ring: Polyline, height: number, holes: readonly Polyline[] = []): void {
      add(material, buildPolygonGeometry([[ring, ...holes]], height));
    },

    finish(group: Group): void {
      for (const [material, corners] of quads) {
        const sheets = new BufferGeometry().setAttribute('position', new Float32BufferAttribute(corners, 3));
        sheets.computeVertexNormals();
        add(material, sheets);
      }
      for (const [material, list] of shapes) group.add(meshOf(mergeGeometries(list), materials[material]));
      shapes.clear();
      quads.clear();
    },
  };
}
export type LandmarkParts = ReturnType<typeof createLandmarkParts>;

export function meshOf(geometry: BufferGeometry, material: MeshStandardMaterial, name = ''): Mesh {
  const mesh = new Mesh(geometry, material);
  mesh.name = name;
  mesh.receiveShadow = true;
  return mesh;
}

/** The ring raised straight up from height `base` by `depth`, with floor and roof. */
export function prism(ring: Polyline, depth: number, base: number): BufferGeometry {
  const shape = new Shape(ring.map(([x, z]) => new Vector2(x, -z)));
  return new ExtrudeGeometry(shape, { depth, bevelEnabled: false }).rotateX(-Math.PI / 2).translate(0, base, 0);
}

/** The middle of the box around the points. */
export function boxCentre(points: Polyline): [x: number, z: number] {
  const [xs, zs] = [points.map(([x]) => x), points.map(([, z]) => z)];
  return [(Math.min(...xs) + Math.max(...xs)) / 2, (Math.min(...zs) + Math.max(...zs)) / 2];
}

/** Grows or shrinks the ring about the middle of its box. */
export function scaleRing(ring: Polyline, factor: number): PlanPoint[] {
  const [middleX, middleZ] = boxCentre(ring);
  return ring.map(([x, z]) => [middleX + (x - middleX) * factor, middleZ + (z - middleZ) * factor]);
}

/** Each side of a ring, the closing one included. */
export const sidesOf = (ring: Polyline): { from: PlanPoint; to: PlanPoint; length: number }[] =>
  ring.map((from, index) => {
    const to = ring[(index + 1) % ring.length]!;
    return { from, to, length: Math.hypot(to[0] - from[0], to[1] - from[1]) };
  });

export const between = (from: PlanPoint, to: PlanPoint, share: number): PlanPoint => [
  from[0] + (to[0] - from[0]) * share,
  from[1] + (to[1] - from[1]) * share,
];

/** Cuts every segment into equal pieces of at most `stepM`. */
export function resampleLine(line: Polyline, stepM: number): PlanPoint[] {
  const samples: PlanPoint[] = line.slice(0, 1);
  for (let i = 1; i < line.length; i += 1) {
    const [from, to] = [line[i - 1]!, line[i]!];
    const pieces = Math.max(1, Math.ceil(Math.hypot(to[0] - from[0], to[1] - from[1]) / stepM));
    for (let piece = 1; piece <= pieces; piece += 1) samples.push(between(from, to, piece / pieces));
  }
  return samples;
}

export type DashStyle = { width: number; dash: number; gap: number; raise: number };

/** A dashed line; each segment starts with half a gap. */
export function dashedLine(
  line: Polyline,
  heightAt: (x: number, z: number) => number,
  { width, dash, gap, raise }: DashStyle,
): BufferGeometry[] {
  const dashes: BufferGeometry[] = [];
  for (let i = 1; i < line.length; i += 1) {
    const [from, to] = [line[i - 1]!, line[i]!];
    const length = Math.hypot(to[0] - from[0], to[1] - from[1]);
    for (let start = gap / 2; start + dash < length; start += dash + gap) {
      const ends = [between(from, to, start / length), between(from, to, (start + dash) / length)];
      const heights = ends.map(([x, z]) => heightAt(x, z) + raise);
      dashes.push(buildRibbonGeometry(ends, width, heights));
    }
  }
  return dashes;
}

/** Shapes of different making merge only when they carry the same attributes, without an index. */
export function bare(geometry: BufferGeometry): BufferGeometry {
  const plain = geometry.index ? geometry.toNonIndexed() : geometry;
  for (const name of Object.keys(plain.attributes)) {
    if (name !== 'position' && name !== 'normal') plain.deleteAttribute(name);
  }
  plain.clearGroups();
  return plain;
}
