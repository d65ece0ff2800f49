import { BoxGeometry, type BufferGeometry, DoubleSide, Mesh, type MeshStandardMaterial, type Object3D } from 'three';
import type { Polyline } from '../../../core/plan';
import { extrudeOutline } from '../../../scene/blocks/geometry/extrude-outline';
import { mergeAndDispose } from '../../../scene/blocks/geometry/join-geometries';
import { buildPolygonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import type { DistanceFlags } from '../../../scene/contracts/drawing';
import { paletteMaterial, tagForNight } from '../palette';
import { insetOutline, outlineEdges } from './outline-walls';

const INSET_M = 2;
const SLAB_M = 0.32;
const LAMP = { height: 0.12, depth: 0.32, inwardM: 1.8, endGapM: 0.8, belowM: 0.15, visibleM: 2500 };

/**
 * Creates the material of a lit surface inside a building. It glows at night. Unlike the glass in front of it, it never
 * becomes transparent.
 */
export function createInteriorLightMaterial(nightColor = 0xffe3b6, nightGlow = 0.55): MeshStandardMaterial {
  const material = paletteMaterial(0xe1d9c9, { roughness: 0.85, side: DoubleSide });
  return tagForNight(material, { interiorLight: true, nightGlow, nightColor });
}

export type InteriorFloorOptions = {
  ceiling?: boolean;
  floorGlow?: number;
  ceilingGlow?: number;
  lampGlow?: number;
};

/**
 * Adds the interior that is visible through the glazing: floors at the given heights, a ceiling below the roof, and
 * strip lights along the walls. Returns the mesh of all floors, whose vertices are in the order of the floors.
 */
export function addInteriorFloors(
  group: Object3D,
  outline: Polyline,
  floorHeight: number,
  ceilingHeight: number,
  extraFloors: readonly number[] = [],
  { ceiling = true, floorGlow = 0.3, ceilingGlow = 0.23, lampGlow = 0.9 }: InteriorFloorOptions = {},
): Mesh<BufferGeometry, MeshStandardMaterial> {
  const inset = insetOutline(outline, INSET_M);
  const floorMaterial = createInteriorLightMaterial(0xffe5bb, floorGlow);
  floorMaterial.color.setHex(0xc4c1b9);
  const ceilingMaterial = createInteriorLightMaterial(0xffdeb0, ceilingGlow);
  const lampMaterial = createInteriorLightMaterial(0xffefda, lampGlow);

  const slabs = [floorHeight, ...extraFloors].map((level) => extrudeOutline(inset, SLAB_M, level));
  const floors = new Mesh(mergeAndDispose(slabs), floorMaterial);
  group.add(floors);
  if (ceiling) group.add(new Mesh(buildPolygonGeometry([[inset]], ceilingHeight - 0.8), ceilingMaterial));

  const lampLevels = ceiling ? [...extraFloors, ceilingHeight - 0.7] : extraFloors;
  const lamps = outlineEdges(insetOutline(outline, INSET_M + LAMP.inwardM)).flatMap((edge) => {
    if (edge.length < 1) return [];
    const [x, z] = edge.toWorld(edge.length / 2);
    const createBar = () => new BoxGeometry(edge.length - LAMP.endGapM, LAMP.height, LAMP.depth).rotateY(edge.yaw);
    return lampLevels.map((level) => createBar().translate(x, level - LAMP.belowM, z));
  });
  if (lamps.length === 0) return floors;
  const bars = new Mesh(mergeAndDispose(lamps), lampMaterial);
  Object.assign(bars.userData, { maxCameraDistance: LAMP.visibleM } satisfies DistanceFlags);
  group.add(bars);
  return floors;
}
