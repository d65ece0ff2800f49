/*
 * Drapes the riverside paths over the terrain, sets lamps along one side of them and returns a
 * function that dims those lamps. The paths are first stitched into long lines, and the lamp
 * places are gathered while their ribbons are built. That one list then supplies the poles and
 * heads, the soft lights and the pools of light on the ground, so these always match. After that,
 * only the returned function changes anything: it drives lights, heads and pools from one street
 * light level.
 */
import { BufferGeometry, Float32BufferAttribute, Mesh, MeshBasicMaterial, type Object3D } from 'three';
import { offsetPoint, type PolygonSet, pointInPolygonSet, pointsAlongPolyline } from '../../../core/plan';
import { mergeAndDispose } from '../../../scene/blocks/geometry/join-geometries';
import { createMergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { addSurface } from '../../../scene/blocks/geometry/scene-objects';
import { createSoftLights } from '../../../scene/blocks/lights/soft-lights';
import { createMaterials } from '../palette';
import type { WaterfrontPath } from '../scene-data';
import type { TerrainHeight } from './basin-terrain';
import { drapeRibbonOnTerrain } from './draping';
import { stitchRoadNetwork } from './road-network';

type Lamp = readonly [x: number, z: number, ground: number];

const WARM = 0xffd39c;
const MATERIALS = {
  path: { color: 0x858578, roughness: 0.95 },
  pole: { color: 0x6b7474, roughness: 0.85 },
  head: { color: 0xe0d4b9, emissive: WARM },
};
const PATH_LIFT_M = 0.07;
/**
 * `apartM` must stay below `everyM`, or lamps that follow each other on a straight path would
 * crowd each other out.
 */
const LAMPS = { firstM: 20, everyM: 48, besideM: 0.6, apartM: 35, lightY: 5.7 };
const GLOW = { size: 1.2, minPixels: 1.3, maxPixels: 4, brightness: 0.7, fades: true };
const POOL = { radiusM: 8, liftM: 0.16, sides: 12, color: [1, 0.72, 0.36], alpha: 0.14 };
const MIN_STREET_LIGHT = 0.005;

/** Builds the riverside footpaths and their lamps. Returns a function that sets the lamps' brightness. */
export function buildRiversidePaths(
  root: Object3D,
  mappedPaths: readonly WaterfrontPath[],
  water: PolygonSet,
  heightAt: TerrainHeight,
): (state: { street: number }) => void {
  const materials = createMaterials(MATERIALS);
  // The network builder drops roads in tunnels, so each path is passed on as being outside one.
  // Its caps are not used here.
  const { paths } = stitchRoadNetwork(mappedPaths.map((path) => ({ ...path, tunnel: false })));
  const lamps: Lamp[] = [];
  // The callback also fills `lamps`, so the list is complete only once all paths are mapped.
  const ribbons = paths.map(({ points, width }) => {
    const draped = drapeRibbonOnTerrain(points, width, PATH_LIFT_M, heightAt);
    // Measured from the middle of the path: a path 4 m wide has its lamps 2.6 m out.
    const offset = width / 2 + LAMPS.besideM;
    for (const { point, direction } of pointsAlongPolyline(draped.points, LAMPS.firstM, LAMPS.everyM)) {
      const [x, z] = offsetPoint(point, direction, 0, offset);
      // Compares with the lamps of all earlier paths too, so paths that meet or run side by side
      // do not get double lamps. The path handled first keeps its lamp.
      const isCrowded = lamps.some((lamp) => Math.hypot(lamp[0] - x, lamp[1] - z) < LAMPS.apartM);
      if (!isCrowded && !pointInPolygonSet(water, x, z)) lamps.push([x, z, heightAt(x, z)]);
    }
    return draped.geometry;
  });
  if (ribbons.length > 0) addSurface(root, 'Dadaocheng riverside paths', mergeAndDispose(ribbons), materials.path);

  const shapes = createMergedShapes(root);
  for (const [x, z, y] of lamps) {
    shapes.column(x, y, z, 5.8, 0.12, 0.18, 5, materials.pole);
    shapes.box(1, 0.18, 0.6, x, y + 5.75, z, materials.head);
  }
  for (const mesh of shapes.finish()) mesh.castShadow = false;

  const lights = createSoftLights(
    lamps.map(([x, z, y]) => ({ position: [x, y + LAMPS.lightY, z], color: WARM })),
    GLOW,
  );
  lights.name = 'Dadaocheng warm path lamps';
  const pools = buildLightPools(lamps);
  for (const object of [lights, pools]) {
    object.userData.runtimeLighting = true;
    root.add(object);
  }

  // Lights and heads are scaled by 0.7, while the pools take the level directly because their
  // faintness is already in the vertex alpha. At a level of 0.5 the lights get 0.35 and the pools
  // an opacity of 0.5.
  function setLighting({ street: streetLightLevel }: { street: number }): void {
    const brightness = streetLightLevel * GLOW.brightness;
    lights.visible = streetLightLevel > MIN_STREET_LIGHT;
    lights.material.uniforms.brightness.value = brightness;
    materials.head.emissiveIntensity = brightness;
    pools.visible = streetLightLevel > MIN_STREET_LIGHT;
    pools.material.opacity = streetLightLevel;
  }
  setLighting({ street: 0 });
  return setLighting;
}

/**
 * Makes one mesh with a flat disc per lamp. The alpha falls from 0.14 in the middle to 0 at the
 * rim, which gives a soft edge without a texture.
 */
function buildLightPools(lamps: readonly Lamp[]): Mesh<BufferGeometry, MeshBasicMaterial> {
  const positions: number[] = [];
  const colors: number[] = [];
  const index: number[] = [];
  for (const [x, z, ground] of lamps) {
    // Has to be read before the vertices are added. Each lamp adds 14, so the middles have the
    // indices 0, 14, 28 and so on.
    const [middle, y] = [positions.length / 3, ground + POOL.liftM];
    positions.push(x, y, z);
    colors.push(...POOL.color, POOL.alpha);
    // The last rim vertex repeats the place of the first, which closes the disc without wrapping
    // the index.
    for (let k = 0; k <= POOL.sides; k++) {
      const angle = (k / POOL.sides) * Math.PI * 2;
      positions.push(x + Math.cos(angle) * POOL.radiusM, y, z + Math.sin(angle) * POOL.radiusM);
      colors.push(...POOL.color, 0);
      // This order makes the triangles face up. The reverse would hide them from above, as the
      // material draws front faces only.
      if (k > 0) index.push(middle, middle + k + 1, middle + k);
    }
  }
  const geometry = new BufferGeometry().setIndex(index);
  geometry.setAttribute('position', new Float32BufferAttribute(positions, 3));
  // The fourth component is what makes three.js read an alpha per vertex.
  geometry.setAttribute('color', new Float32BufferAttribute(colors, 4));
  const pools = new Mesh(geometry, new MeshBasicMaterial({ vertexColors: true, transparent: true, depthWrite: false }));
  pools.name = 'Dadaocheng soft path illumination';
  return pools;
}
