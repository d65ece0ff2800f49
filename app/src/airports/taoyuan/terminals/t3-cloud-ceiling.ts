import {
  type BufferGeometry,
  CircleGeometry,
  CylinderGeometry,
  Group,
  InstancedMesh,
  LOD,
  type Material,
  Matrix4,
  type Object3D,
  RingGeometry,
} from 'three';
import { addShaderPatch } from '../../../scene/blocks/geometry/shader-patch';
import { paletteMaterial } from '../palette';
import { createInteriorLightMaterial } from './interior-floors';
import type { HeightFunction } from './warped-sheets';

// Reflector discs hang on tubes in a grid of 4 m. In each direction, every sixth one has a ring-shaped lamp.
const GRID = { columns: 111, rows: 60, spacing: 4, lampEvery: 6, lampAt: 3 };
const LAMP_SPACING = GRID.spacing * GRID.lampEvery;
const FIRST_LAMP = [columnX(GRID.lampAt), rowZ(GRID.lampAt)] as const;
const LOWEST_DISC = 23.2;
const LAMP_DROP = 0.8;
const DISC = { top: 1.06, bottom: 0.97, height: 0.18, sides: 10 };
const VISIBLE_M = 700;
const HYSTERESIS = 0.1;
const BETWEEN_LAMPS = 0.12; // share of the light that is left halfway between the lamps

function columnX(column: number): number {
  return (column - (GRID.columns - 1) / 2) * GRID.spacing;
}

function rowZ(row: number): number {
  return (row - (GRID.rows - 1) / 2) * GRID.spacing;
}

/** Adds thousands of discs below the roof of Terminal 3, and the lamps that illuminate them. */
export function buildT3CloudCeiling(hall: Object3D, roofHeight: HeightFunction, featureId: string): void {
  const tubes: Matrix4[] = [];
  const discs: Matrix4[] = [];
  const lamps: Matrix4[] = [];
  for (let column = 0; column < GRID.columns; column++) {
    for (let row = 0; row < GRID.rows; row++) {
      const [x, z] = [columnX(column), rowZ(row)];
      const isLamp = column % GRID.lampEvery === GRID.lampAt && row % GRID.lampEvery === GRID.lampAt;
      const top = roofHeight(x, z) - 0.35;
      const length = 5 + 3.1 * Math.cos(x / 19) * Math.cos(z / 17);
      const disc = Math.max(LOWEST_DISC, top - length) - (isLamp ? LAMP_DROP : 0);
      tubes.push(new Matrix4().makeScale(1, top - disc, 1).setPosition(x, (top + disc) / 2, z));
      discs.push(new Matrix4().setPosition(x, disc, z));
      if (isLamp) lamps.push(new Matrix4().setPosition(x, disc - 0.12, z));
    }
  }

  const discMaterial = createInteriorLightMaterial(0xfff3db, 0.4);
  discMaterial.color.setHex(0xc3c7bd);
  applyCloudBounceShader(discMaterial, true, 75);
  const tubeMaterial = paletteMaterial(0xbac2bd, { metalness: 0.23, roughness: 0.48 });

  const { top, bottom, height, sides } = DISC;
  const plate = new CircleGeometry(bottom, sides, Math.PI / 2).rotateX(Math.PI / 2).translate(0, -height / 2, 0);
  // open, because the discs are never seen from above
  const rim = new CylinderGeometry(top, bottom, height, sides, 1, true);
  const byDistance = hideFromAfar(VISIBLE_M, [
    createFixtures('T3 cloud suspension tubes', new CylinderGeometry(0.09, 0.09, 1, 5, 1, true), tubeMaterial, tubes),
    createFixtures('T3 cloud disc rims', rim, discMaterial, discs),
    createFixtures('T3 cloud reflector discs', plate, discMaterial, discs),
  ]);
  const halo = new RingGeometry(0.76, 1.14, 24).rotateX(Math.PI / 2);
  const haloMaterial = createInteriorLightMaterial(0xfff2da, 2.2);
  hall.add(byDistance, createFixtures('T3 cloud ceiling halo lamps', halo, haloMaterial, lamps));

  function createFixtures(name: string, shape: BufferGeometry, material: Material, matrices: Matrix4[]): InstancedMesh {
    const mesh = new InstancedMesh(shape, material, matrices.length);
    matrices.forEach((matrix, i) => {
      mesh.setMatrixAt(i, matrix);
    });
    mesh.name = name;
    Object.assign(mesh.userData, { featureId, t3CeilingFixture: true });
    return mesh;
  }
}

function hideFromAfar(distance: number, objects: readonly Object3D[]): LOD {
  const close = new Group();
  close.add(...objects);
  return new LOD().addLevel(close, 0).addLevel(new Group(), distance, HYSTERESIS);
}

/**
 * Draws the light that the lamps of Terminal 3's ceiling throw on a surface: a spot below each lamp, which fades
 * outward. `isInstanced` must be true for the material of an instanced mesh.
 */
export function applyCloudBounceShader(material: Material, isInstanced: boolean, spotRadiusSquared: number): void {
  const surfaceXZ = isInstanced ? 'instanceMatrix[3].xz' : 'position.xz';
  const [spacing, halfSpacing] = [LAMP_SPACING.toFixed(1), (LAMP_SPACING / 2).toFixed(1)];
  // mod() divides the plan into square cells. The shift puts a lamp into the middle of each.
  const [shiftX, shiftZ] = FIRST_LAMP.map((lampAt) => (LAMP_SPACING / 2 - lampAt).toFixed(1));
  addShaderPatch(material, `t3-cloud-bounce-${isInstanced}-${spotRadiusSquared}`, (shader) => {
    shader.vertexShader = `varying vec2 t3CloudXZ;\n${shader.vertexShader}`.replace(
      '#include <project_vertex>',
      `t3CloudXZ = ${surfaceXZ};\n#include <project_vertex>`,
    );
    shader.fragmentShader = `varying vec2 t3CloudXZ;\n${shader.fragmentShader}`.replace(
      '#include <emissivemap_fragment>',
      `#include <emissivemap_fragment>
      vec2 positionInCell = mod(t3CloudXZ + vec2(${shiftX}, ${shiftZ}), ${spacing});
      vec2 fromLamp = positionInCell - ${halfSpacing};
      float lampLight = exp(-dot(fromLamp, fromLamp) / ${spotRadiusSquared.toFixed(1)});
      totalEmissiveRadiance *= mix(${BETWEEN_LAMPS}, 1.0, lampLight);`,
    );
  });
}
