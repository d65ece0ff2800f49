/*
 * Builds the ground of the mapped surroundings in two separate parts. The horizon part uses faded
 * copies of the grass and water materials. The near part uses the grass material itself and yields
 * between steps, so that the caller can pause. Flat polygons for land and water come first, then
 * the hills, and then landcover draped over the same terrain heights. Each material passes through
 * the injected ground detail function, except the flat grass areas, which use the grass as they
 * receive it.
 */
import { type Group, type Material, MeshStandardMaterial } from 'three';
import type { GroundLook } from '../../../scene/blocks/geometry/ground-look';
import type { GroundKind } from '../../../scene/blocks/geometry/ground-shader';
import { splitIntoTiles } from '../../../scene/blocks/geometry/mesh-tiles';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import { addScenePositionVaryings, addShaderPatch } from '../../../scene/blocks/geometry/shader-patch';
import { buildPolygonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import type { SceneProgress } from '../../../scene/contracts/load-status';
import { drapePolygonsOnTerrain } from './draped-polygons';
import type { TaoyuanSurroundingsData } from './surroundings';
import type { TaoyuanTerrainPair } from './terrain';

/**
 * Land lies 2.5 cm below the water, so water wins wherever the two polygons overlap.
 */
const LAND_Y = -0.05;
const WATER_Y = -0.025;
/**
 * A kind that is missing here falls back on OTHER_LANDCOVER and, for the shader, on 'park'.
 */
const LANDCOVER_COLORS: Record<string, number> = { forest: 0x637b50, farmland: 0x93916b };
const OTHER_LANDCOVER = 0x7d8d61;

/** Adds the scene's ground shader to a material. If the scene has none, the material is returned unchanged. */
export type AddGroundDetail = GroundLook['addGroundDetail'];

const LANDCOVER_KINDS: Record<string, GroundKind> = { forest: 'woods', farmland: 'fields' };

/** Adds land and sea from the edge of the detailed map to the horizon, where they fade into the haze. */
export function addHorizon(
  group: Group,
  { horizon }: TaoyuanSurroundingsData,
  grass: Material,
  addGroundDetail: AddGroundDetail,
): void {
  const land = horizonFadeMaterial(grass, 'open', addGroundDetail);
  const water = horizonFadeMaterial(createWaterMaterial(), 'water', addGroundDetail);
  addSurface(group, 'Distant mapped Taoyuan coastal land', buildPolygonGeometry(horizon.landSurface, LAND_Y), land);
  addSurface(group, 'Distant mapped Taiwan Strait', buildPolygonGeometry(horizon.waterSurface, WATER_Y), water);
}

/** Adds the mapped land around the airport with its hills, water, woods and fields. */
export function* addLandInSlices(
  group: Group,
  data: TaoyuanSurroundingsData,
  grass: Material,
  { terrain, addGroundDetail }: Pick<TaoyuanTerrainPair, 'terrain'> & { addGroundDetail: AddGroundDetail },
): Generator<SceneProgress, void, void> {
  const progress: SceneProgress = { phase: 'terrain', message: '建立土地與水面…' };
  // One water material serves the coast, the rivers and the ponds among the landcover below.
  const water = addGroundDetail(createWaterMaterial(), 'water');
  addSurface(group, 'Mapped Taoyuan surrounding land', buildPolygonGeometry(data.landSurface, LAND_Y), grass);
  addSurface(
    group,
    'Preserved airport ground and road excavations',
    buildPolygonGeometry(data.coreSurface, LAND_Y),
    grass,
  );
  addSurface(
    group,
    'Mapped Taoyuan coast, ponds and river water',
    buildPolygonGeometry(data.waterSurface, WATER_Y),
    water,
  );
  yield progress;
  const hills = terrain.add(group, grass, 'Taoyuan surrounding terrain · 100m DEM');
  addGroundDetail(hills.material as Material, 'hills');
  splitIntoTiles(hills);
  yield progress;

  for (const { kind, polygons } of data.landcover) {
    const color = LANDCOVER_COLORS[kind] ?? OTHER_LANDCOVER;
    const material =
      kind === 'water' // ponds in the hills
        ? water
        : addGroundDetail(new MeshStandardMaterial({ color, roughness: 1 }), LANDCOVER_KINDS[kind] ?? 'park');
    // The cover takes its heights from the terrain that shaped the hills, so it follows their
    // slopes instead of cutting through them.
    const cover = drapePolygonsOnTerrain(polygons, terrain.height);
    splitIntoTiles(addSurface(group, `Mapped ${kind}`, cover, material));
    yield progress;
  }
}

const createWaterMaterial = () => new MeshStandardMaterial({ color: 0x467b88, roughness: 0.45, metalness: 0.05 });

/** Returns a copy of a material that fades out far from the airport, so that the land has no visible edge. */
function horizonFadeMaterial(original: Material, kind: GroundKind, addGroundDetail: AddGroundDetail): Material {
  // The clone keeps the fade away from the original, which the land near the airport still uses.
  const material = addGroundDetail(original.clone(), kind);
  // Without this flag, three.js would ignore the reduced alpha and draw the ground solid.
  material.transparent = true;
  // Ground that has faded out must not write depth, or it would still hide what is drawn after it
  // behind it.
  material.depthWrite = false;
  addShaderPatch(material, 'tpe-mapped-coastal-horizon-v1', (shader) => {
    addScenePositionVaryings(shader);
    // The alpha must change before this chunk, which writes the final colour. Ground is solid up
    // to 60 km from the scene's origin, half faded at 77.5 km and gone from 95 km on.
    shader.fragmentShader = shader.fragmentShader.replace(
      '#include <opaque_fragment>',
      'diffuseColor.a *= 1.0 - smoothstep(60000.0, 95000.0, length(vScenePlace.xz));\n#include <opaque_fragment>',
    );
  });
  return material;
}
