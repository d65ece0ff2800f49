/*
 * Assembles a low terminal block with a decorated front out of plain boxes, extruded polygons and
 * one hand-made mesh. The exported function creates the materials and passes them to the helpers,
 * which add their parts to the same group. The outline shapes only the walls and roof. The front
 * is placed by fixed coordinates around `FRONT_Z`, so an outline that moves would leave it behind.
 * Larger z is farther out from the front, and small z offsets decide which layer covers which.
 */
import {
  BufferGeometry,
  Color,
  DoubleSide,
  Float32BufferAttribute,
  type Material,
  Mesh,
  type MeshStandardMaterial,
  type Object3D,
} from 'three';
import { type Polyline, range } from '../../../core/plan';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import { box, type SongshanBuildTools } from '../build-tools';
import { createMaterials } from '../palette';
import { addFacadeSign } from './facade-signs';

const WALL_HEIGHT_M = 9.2;
const MIDDLE_X = -234;
const YAW = 0.018;
const FRONT_Z = 684;
/**
 * `mosaic` needs `vertexColors`, because the shade of a tile exists only in the geometry's `color`
 * attribute.
 */
const MATERIALS = {
  panel: { color: 0x325bae, roughness: 0.78, emissive: 0x173571 },
  tie: { color: 0xa8b1b8, roughness: 0.9 },
  mosaic: { vertexColors: true, roughness: 0.8, side: DoubleSide, emissive: 0x20375b },
};
/**
 * A step exceeds its tile by the width of the joint: 1.15 - 0.95 leaves 0.2 m across, and 0.38 -
 * 0.24 leaves 0.14 m upwards. The blue panel shows through these joints. Its front face is at 684
 * - 0.3 + 0.225 = 683.925, so `z` must stay above that.
 */
const MOSAIC = {
  z: 684.08,
  x: { from: -290, to: -178, step: 1.15, tile: 0.95 },
  y: { from: 4.8, to: 11.3, step: 0.38, tile: 0.24 },
  colours: [0x234492, 0x325fb8, 0x607dca, 0xb4c6ed, 0xedeedc],
  seed: 139,
};
const SIGN = { width: 45, tint: 0xf0bd35, nightTint: 0xffcf62, tracking: false };

/** Builds Terminal 2, with a blue mosaic above a canopy on struts. */
export function buildDomesticTerminal(group: Object3D, outline: Polyline, { polygon, mats }: SongshanBuildTools) {
  const { white } = mats;
  const { panel, tie: canopyTie, mosaic } = createMaterials(MATERIALS);
  group.add(
    polygon(outline, white, WALL_HEIGHT_M),
    polygon(outline, mats.roof, 0.5, WALL_HEIGHT_M),
    buildMosaic(mosaic),
  );
  addBluePanel(group, panel, white);
  addEntranceGlazing(group, mats.glass, white);
  addCanopy(group, white, canopyTie);
  addBrickStrip(group, mats.brick);
  addRaisedRoof(group, white);
  addFacadeSign(group, { ...SIGN, text: '第二航廈（國內線）', center: [-208, 9.25, FRONT_Z + 0.5], height: 2 });
  // The two lines of text meet without overlapping: 9.25 - 2 / 2 and 7.5 + 1.5 / 2 are both 8.25.
  addFacadeSign(group, { ...SIGN, text: 'T2 Domestic Terminal', center: [-208, 7.5, FRONT_Z + 0.5], height: 1.5 });
}

/** Adds the upright strip of brick in the middle of the mosaic. */
function addBrickStrip(group: Object3D, brick: Material): void {
  // Spans z 684.3 to 684.5, in front of the mosaic at 684.08, and so hides the tiles behind it.
  box(group, 2.5, 7, 0.2, brick, -233, 8.05, FRONT_Z + 0.4);
}

/** Adds the raised part of the roof on the apron side. */
function addRaisedRoof(group: Object3D, material: Material): void {
  // The underside is at 10.2 - 0.7 = 9.5, which sinks it 0.2 m into the roof slab that ends at 9.7
  // and leaves no gap.
  box(group, 90, 1.4, 42, material, -233, 10.2, 643, YAW);
}

/** Adds the panel behind the mosaic, with its frame. */
function addBluePanel(group: Object3D, panel: Material, frame: Material): void {
  box(group, 114, 7.2, 0.45, panel, MIDDLE_X, 8.1, FRONT_Z - 0.3);
  box(group, 115, 0.45, 0.8, frame, MIDDLE_X, 11.7, FRONT_Z);
  for (const x of [-291, -177]) box(group, 0.65, 7.4, 0.85, frame, x, 8.1, FRONT_Z);
}

function addEntranceGlazing(group: Object3D, glass: Material, frame: Material): void {
  box(group, 112, 3.8, 0.25, glass, MIDDLE_X, 2.25, FRONT_Z + 0.2);
  // Starts at the same x as the canopy posts with half their spacing, so every second bar lines up
  // with a post.
  for (const x of range(-288, -179, 4.5)) box(group, 0.18, 3.9, 0.38, frame, x, 2.3, FRONT_Z + 0.5);
}

/** Adds the canopy above the entrances, with its posts, slanted struts and crossed ties. */
function addCanopy(group: Object3D, white: Material, tieMaterial: Material): void {
  const [postZ, edgeZ] = [FRONT_Z + 7.8, FRONT_Z + 8.7];
  box(group, 114, 0.65, 8.6, white, MIDDLE_X, 4.4, FRONT_Z + 4.2, YAW);
  box(group, 114, 1.2, 0.22, white, MIDDLE_X, 4.5, edgeZ);
  for (const x of range(-288, -179, 9)) {
    box(group, 0.38, 4.2, 0.38, white, x, 2.1, postZ, YAW);
    const strut = box(group, 0.24, 4.6, 0.24, white, x + 1.7, 2.2, postZ);
    // Turns the strut about its own centre, with the top towards +x: it runs from about x + 0.9 at
    // the ground to x + 2.5 at a height of 4.35, inside the canopy slab.
    strut.rotation.z = -0.36;
    for (const side of BOTH_SIDES) {
      // Each tie is as long as one 9 m bay. The extra 0.15 puts it 1 cm in front of the edge
      // board, whose face is at `edgeZ` + 0.11.
      const crossedTie = box(group, 9.1, 0.045, 0.06, tieMaterial, x + 4.5, 4.5, edgeZ + 0.15);
      crossedTie.rotation.z = side * 0.12;
    }
  }
}

/**
 * Puts all tiles into one mesh, two triangles per tile, instead of adding an object for each.
 */
function buildMosaic(material: MeshStandardMaterial): Mesh {
  const { x: across, y: up, z } = MOSAIC;
  const shades = MOSAIC.colours.map((colour) => new Color(colour));
  const positions: number[] = [];
  const colors: number[] = [];
  let randomNumber = MOSAIC.seed; // 32 bits
  for (const left of range(across.from, across.to, across.step)) {
    for (const bottom of range(up.from, up.to, up.step)) {
      // a random generator with a fixed seed, so that the mosaic always looks the same
      randomNumber = (Math.imul(randomNumber, 1664525) + 1013904223) >>> 0;
      // The number is below 2 ** 32, so the index stays below `shades.length`. The first one after
      // the seed is 1245273198, and 5 * 1245273198 / 2 ** 32 = 1.45 selects shade 1.
      const randomShade = shades[Math.floor((shades.length * randomNumber) / 2 ** 32)];
      // Cuts off the last tiles at the edge of the mosaic: the last column starts at -178.45 and
      // ends at -178 instead of -177.5.
      const [right, top] = [Math.min(across.to, left + across.tile), Math.min(up.to, bottom + up.tile)];
      // Both triangles run anticlockwise as seen from the front, so that the computed normals
      // point towards +z.
      const lowerTriangle = [left, bottom, z, right, bottom, z, right, top, z];
      const upperTriangle = [left, bottom, z, right, top, z, left, top, z];
      positions.push(...lowerTriangle, ...upperTriangle);
      for (let corner = 0; corner < 6; corner++) colors.push(randomShade.r, randomShade.g, randomShade.b);
    }
  }
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new Float32BufferAttribute(positions, 3));
  geometry.setAttribute('color', new Float32BufferAttribute(colors, 3));
  geometry.computeVertexNormals();
  const mesh = new Mesh(geometry, material);
  mesh.userData.domesticMosaic = true;
  return mesh;
}
