/*
 * Lays the ground of the city and of the region beyond it. The distant terrain is computed first,
 * because the near terrain takes its border heights from it and the two then meet without a step.
 * After that the plain grass is removed, the horizon is built if there is one, and the flat city
 * surfaces and hills follow. The returned height field is that of the near terrain.
 */
import { type Group, type Material, Mesh, MeshStandardMaterial, type Object3D } from 'three';
import type { PolygonSet, Polyline } from '../../../core/plan';
import { splitIntoTiles } from '../../../scene/blocks/geometry/mesh-tiles';
import { addGroup, addSurface } from '../../../scene/blocks/geometry/scene-objects';
import {
  addScenePositionVaryings,
  addShaderPatch,
  cloneWithShaderPatch,
} from '../../../scene/blocks/geometry/shader-patch';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { buildPolygonGeometry } from '../../../scene/blocks/geometry/surface-geometry';
import type { SceneModel } from '../../../scene/contracts/scene-model';
import { createPlainMaterial } from '../materials';
import type { ElevationGrid, KaohsiungCityData, KaohsiungHorizonData } from './records';
import { createKaohsiungCityTerrainInSlices, type TerrainHeightField } from './terrain';

/**
 * The three layers lie 15 mm apart, just below zero. Where they overlap, water covers land and
 * green covers water; at equal heights they would flicker.
 */
const LEVEL_M = { land: -0.04, water: -0.025, green: -0.01 };
const WATER = { color: 0x467b88, roughness: 0.45, metalness: 0.05 };
const GREEN = 0x627d50;

/** Builds hills, land, sea and parks as far as the horizon. They replace the plain grass around the airport. */
export function* buildCoastInSlices(
  { groups, materials, groundLook }: SceneModel,
  airportRing: Polyline,
  city: KaohsiungCityData,
  elevation: ElevationGrid,
  horizon: KaohsiungHorizonData | undefined,
): SlicedBuild<{ root: Group; terrain: TerrainHeightField }> {
  // The distant grid needs the water of both data sets. Joining them in a new list leaves the
  // city's own list as it was.
  const allWater = { waterSurface: [...city.waterSurface, ...(horizon?.waterSurface ?? [])] };
  // The area of the near grid is left out, so that the two terrains are not drawn on top of each
  // other.
  const distantTerrain =
    horizon?.elevation &&
    (yield* createKaohsiungCityTerrainInSlices(allWater, horizon.elevation, airportRing, {
      excludeBounds: elevation.bounds,
    }));
  // Without a distant terrain `edgeHeight` is undefined, and there is nothing to blend into.
  const terrain = yield* createKaohsiungCityTerrainInSlices(city, elevation, airportRing, {
    edgeHeight: distantTerrain?.height,
  });
  const grass = materials.grass as MeshStandardMaterial;
  // Loops over a copy, because removing a child shortens the real list and the loop would skip the
  // next one.
  for (const child of [...groups.terrain.children]) {
    // Only the geometry is disposed of. The grass material stays in use for the land and hills
    // below.
    if (child instanceof Mesh && child.material === grass) child.removeFromParent().geometry.dispose();
  }
  const [water, green] = [new MeshStandardMaterial(WATER), createPlainMaterial(GREEN, 1)];
  // Detail is added before the horizon copies the water material, so that the copy is taken from
  // the finished one.
  groundLook?.addGroundDetail(water, 'water');
  groundLook?.addGroundDetail(green, 'park');
  if (horizon) yield* buildHorizonInSlices(groups.terrain, horizon, distantTerrain, { grass, water });
  const root = addGroup(groups.terrain, 'Kaohsiung mapped city land, harbour and coast', { cityContext: true });
  addFlatSurface(root, 'Mapped Kaohsiung land', city.landSurface, LEVEL_M.land, grass);
  addFlatSurface(root, 'Preserved airport datum', [[airportRing]], LEVEL_M.land, grass);
  yield;
  splitIntoTiles(addFlatSurface(root, 'Mapped sea, harbour and river water', city.waterSurface, LEVEL_M.water, water));
  yield;
  splitIntoTiles(addFlatSurface(root, 'Mapped city parks and green space', city.greenSurface, LEVEL_M.green, green));
  splitIntoTiles(yield* terrain.add(root, grass));
  return { root, terrain };
}

/** Builds the land, the sea and the hills beyond the city. */
function* buildHorizonInSlices(
  parent: Object3D,
  { landSurface, waterSurface }: KaohsiungHorizonData,
  terrain: TerrainHeightField | undefined,
  { grass, water }: Record<'grass' | 'water', MeshStandardMaterial>,
): SlicedBuild<void> {
  const group = addGroup(parent, 'Continuous Kaohsiung coastal horizon', { contextOnly: true, cityContext: true });
  // The fade is put on copies, since the city's own land, hills and water share the originals and
  // must stay opaque.
  const fadingGrass = createHorizonFadeMaterial(grass);
  const land = addFlatSurface(group, 'Distant mapped coastal land', landSurface, LEVEL_M.land, fadingGrass);
  const fadingWater = createHorizonFadeMaterial(water);
  const sea = addFlatSurface(group, 'Distant mapped coastal sea', waterSurface, LEVEL_M.water, fadingWater);
  // otherwise these transparent surfaces would be drawn over the lamps in front of them
  land.renderOrder = sea.renderOrder = -1;
  // Horizon data may come without elevation. The flat land and sea are then the whole horizon.
  if (!terrain) return;
  const hills = yield* terrain.add(group, grass);
  hills.name = 'Continuous distant Kaohsiung hills · 600m DEM';
  splitIntoTiles(hills);
}

const addFlatSurface = (group: Object3D, name: string, polygons: PolygonSet, level: number, material: Material): Mesh =>
  addSurface(group, name, buildPolygonGeometry(polygons, level), material);

/** Returns a copy of the material that fades into the sky before the map ends. */
function createHorizonFadeMaterial<Kind extends Material>(material: Kind): Kind {
  // Fading needs `transparent`. With `depthWrite` off, the faded surfaces do not hide what is
  // drawn after them.
  const faded = Object.assign(cloneWithShaderPatch(material), { transparent: true, depthWrite: false });
  addShaderPatch(faded, 'khh-continuous-coastal-horizon-v1', (shader) => {
    addScenePositionVaryings(shader);
    // The original include is kept in front of the added code, otherwise the fog itself would be
    // lost. Opacity is full up to 60 km from the scene's origin, half at 77.5 km and zero from 95
    // km. The distance is horizontal and does not depend on the camera. In a scene without fog
    // nothing fades.
    shader.fragmentShader = shader.fragmentShader.replace(
      '#include <fog_fragment>',
      /* glsl */ `#include <fog_fragment>
      #ifdef USE_FOG
        gl_FragColor.a *= 1.0 - smoothstep(60000.0, 95000.0, length(vScenePlace.xz));
      #endif`,
    );
  });
  return faded;
}
