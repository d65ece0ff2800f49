/*
 * Turns the mapped footprint of the mall into blocks with walls and roofs, and adds a sunken
 * court, terraces and a street front at fixed coordinates. buildMiramarMall clips the footprint by
 * x and z, and addBlock gives each part its heights through setVertexHeights. The shapes collect
 * in one MergedShapes object, which the helpers for terraces and street front also fill. Its
 * finish() therefore comes last and hands back the meshes to be named.
 */
import {
  type BufferGeometry,
  CircleGeometry,
  type Material,
  MathUtils,
  MeshStandardMaterial,
  type Object3D,
  TorusGeometry,
} from 'three';
import { clipRing, type PlanPoint, type Polyline, range, rangeInclusive } from '../../../core/plan';
import { extrudeOutline } from '../../../scene/blocks/geometry/extrude-outline';
import { createMergedShapes, type MergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { buildPolygonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { wallEdges } from '../edges';

export type MallMaterials = Record<'cream' | 'roof' | 'green' | 'glass' | 'steel', Material>;

const PODIUM_M = 8;
const CINEMA = { topM: 39, fromZ: -1490 };
/** A lane separates the block below the Ferris wheel from the block with the green roof. */
const BLOCKS_X = { westTo: 486, eastFrom: 489 };
const OPENING = { x: 526, z: -1504, radiusX: 22, radiusZ: 30 };
const ROOF_COVER_M = 0.15;

/**
 * Rises from 14 at z = -1559 to 29 at z = -1454 and stays level beyond both. Across x a sine arch
 * adds up to 1.5: at x = 536 and z = -1506.5 the height is 14 + 7.5 + 1.5 = 23.
 */
const slopingRoof: GroundHeight = (x, z) =>
  14 + 15 * MathUtils.clamp((z + 1559) / 105, 0, 1) + 1.5 * Math.sin(((x - BLOCKS_X.eastFrom) / 94) * Math.PI);

export function buildMiramarMall(
  group: Object3D,
  { points = [], roof_height: deckY }: { points?: Polyline; roof_height: number },
  materials: MallMaterials,
): void {
  const { cream, roof, green } = materials;
  const shapes = createMergedShapes(group);
  function addBlock(
    outline: Polyline,
    base: number,
    top: GroundHeight,
    roofMaterial: Material,
    holes: Polyline[] = [],
  ): void {
    // Clipping can leave nothing of the footprint on one side, and `points` is empty by default.
    // Such a block is skipped.
    if (outline.length < 3) return;
    // The walls are first made one unit high, so that y tells top vertices from bottom ones when
    // the real heights are set.
    const walls = extrudeOutline(outline, 1, 0, holes);
    const cover = buildPolygonGeometry([[outline, ...holes]], 0);
    shapes.add(
      setVertexHeights(walls, (x, y, z) => {
        const isAtTop = y > 0;
        return isAtTop ? top(x, z) : base;
      }),
      cream,
    );
    shapes.add(
      setVertexHeights(cover, (x, _, z) => top(x, z) + ROOF_COVER_M),
      roofMaterial,
    );
  }

  const west = clipRing(points, ([x]) => BLOCKS_X.westTo - x);
  const east = clipRing(points, ([x]) => x - BLOCKS_X.eastFrom);
  // The podium covers the whole footprint, including the lane. The higher blocks start from its
  // top.
  addBlock(points, 0, () => PODIUM_M, roof);
  addBlock(west, PODIUM_M, () => deckY, roof);
  addBlock(
    clipRing(west, ([, z]) => z - CINEMA.fromZ),
    deckY,
    () => CINEMA.topM,
    roof,
  );
  addBlock(east, PODIUM_M, slopingRoof, green, [openingRing(0)]);
  const floor = new MeshStandardMaterial({ color: 0x6c746e, roughness: 1 });
  // At 8.2 the floor of the court lies just above the podium's roof cover, which is at 8 + 0.15.
  // The inset keeps its edge off the walls of the opening.
  shapes.add(buildPolygonGeometry([[openingRing(0.2)]], 8.2), floor);
  addTerraces(shapes, materials);
  addStreetFront(shapes, materials);

  for (const mesh of shapes.finish()) {
    mesh.name = 'Miramar mall architecture';
    mesh.userData.miramarArchitecture = true;
  }
  group.userData.mallArchitecture = {
    mappedFootprint: true,
    slopingRoof: true,
    recessedTerraces: 3,
    cinemaHeight: CINEMA.topM,
    signage: false,
  };
}

/**
 * Changes the geometry in place. `heightOf` receives the old y, and normals are recomputed because
 * the new heights tilt the faces.
 */
function setVertexHeights(
  geometry: BufferGeometry,
  heightOf: (x: number, y: number, z: number) => number,
): BufferGeometry {
  const { position } = geometry.attributes;
  for (let i = 0; i < position.count; i++)
    position.setY(i, heightOf(position.getX(i), position.getY(i), position.getZ(i)));
  geometry.computeVertexNormals();
  return geometry;
}

const openingRing = (inset: number): PlanPoint[] =>
  range(0, 2 * Math.PI, Math.PI / 24).map((angle) => [
    OPENING.x + (OPENING.radiusX - inset) * Math.cos(angle),
    OPENING.z + (OPENING.radiusZ - inset) * Math.sin(angle),
  ]);

function addTerraces({ slab, box }: MergedShapes, { roof, glass }: MallMaterials): void {
  for (let k = 0; k < 3; k++) {
    const [middleZ, y] = [-1524 + 14 * k, 10 + 5 * k];
    // Half an ellipse: it bulges east to x = 531, and its straight side lies at x = 506.
    const outline = rangeInclusive(0, Math.PI, Math.PI / 16).map(
      (angle): PlanPoint => [506 + 25 * Math.sin(angle), middleZ + 5.8 * Math.cos(angle)],
    );
    slab(outline, y - 0.4, y, roof);
    // Leaves out the closing edge, so the glass balustrade follows the curve but not the straight
    // side.
    for (const { length, yaw, at } of wallEdges(outline).slice(0, -1)) {
      const [x, z] = at(length / 2, 0);
      box(length + 0.03, 1.5, 0.1, x, y + 0.9, z, glass, yaw);
    }
  }
}

/** Adds the shop windows, the louvres and the cinema's oval window. */
function addStreetFront({ add, box }: MergedShapes, { cream, roof, glass, steel }: MallMaterials): void {
  for (const { x, z, length } of [
    { x: 449, z: -1461.2, length: 58 },
    { x: 537, z: -1454, length: 72 },
  ]) {
    box(length, 3, 0.2, x, 4.5, z, glass);
    box(length, 2, 0.2, x, 10, z, glass);
  }
  for (const floorY of [7.5, 13.5, 20, 26.1, 32.5]) box(61, 0.18, 0.25, 449, floorY, -1461.05, roof);
  // Unit shapes are stretched into ovals. Window, frame and bars each lie 0.15 further south than
  // the one before, so they don't share a plane.
  const ovalWindow = new CircleGeometry(1, 48).scale(8.2, 11.8, 1).translate(474, 25.5, -1460.85);
  const windowFrame = new TorusGeometry(1, 0.055, 6, 48).scale(8.8, 12.4, 1).translate(474, 25.5, -1460.7);
  add(ovalWindow, glass);
  add(windowFrame, cream);
  for (const windowBarY of [17, 21, 25, 29, 33]) box(13, 0.12, 0.3, 474, windowBarY, -1460.55, steel);
}
