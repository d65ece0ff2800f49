/*
 * Builds the same row of buildings twice and switches one row to its simplified form with a camera
 * far away. Both rows are then rendered once, outside the final picture, and one pixel of each
 * wall and roof is compared between them. The stage is returned only if all colours match closely
 * enough, otherwise an error stops it. The order matters: the camera needs its matrices before the
 * switch, and the switch must be complete before the comparison.
 */
import {
  Color,
  DirectionalLight,
  Group,
  HemisphereLight,
  PerspectiveCamera,
  Scene,
  Vector3,
  WebGLRenderer,
} from 'three';
import { boundsOf, boundsRing } from '../../app/src/core/plan';
import type { ContextBuilding } from '../../app/src/scene/blocks/buildings/classes';
import { buildContextBuildings } from '../../app/src/scene/blocks/buildings/context-buildings';
import { createDistantBlockLod } from '../../app/src/scene/blocks/buildings/distant-blocks';
import type { RenderProfile } from '../../app/src/scene/contracts/render-profile';
import type { StageScene } from '../model-picture/page';

// Ordinary city buildings, one of each type: in detail (front row) and in the simplified form for large distances (back
// row). Fails if the colour of a wall or a roof differs between the two.

const TYPES = ['apartments', 'house', 'office', 'school', 'warehouse', 'industrial', 'temple', 'storage_tank'];
const SPACING_M = 60;
const DETAILED_ROW_Z = 120;
const SIMPLIFIED_ROW_Z = 0;
const MIDDLE_Z = (DETAILED_ROW_Z + SIMPLIFIED_ROW_Z) / 2;
// The camera is so far away that windows are too small to see.
const CAMERA_POSITION = { x: ((TYPES.length - 1) * SPACING_M) / 2, y: 2600, z: 4200 };
/**
 * Also gives the camera its aspect ratio and converts projected points to pixels, so the three
 * uses must agree.
 */
const IMAGE_SIZE = { width: 1024, height: 512 };
const HEIGHT_M = 30;
const HALF_WIDTH_M = 15;
// Maximum difference of red, green or blue (0 to 255) between the two forms. Metal roofs have slight reflections.
const MAX_COLOUR_CHANGE = 9;

/**
 * The rows differ only in z, so a difference in colour comes from the form. The office, at index
 * 2, has its centre at x 120 and reaches from 105 to 135.
 */
const buildingRow = (z: number): ContextBuilding[] =>
  TYPES.map((building, index) => ({
    id: building,
    building,
    height: HEIGHT_M,
    center: [index * SPACING_M, z],
    points: boundsRing(boundsOf([[index * SPACING_M, z]], HALF_WIDTH_M)),
  }));

export default function buildingColoursStage(): StageScene {
  const detailedRow = new Group();
  const simplifiedRow = new Group();
  // The bounds are wide enough to contain both rows, so that neither is treated differently
  // because of its place.
  const options = { sparseLighting: true, facadePilot: { bounds: [-1e4, 1e4, -1e4, 1e4] as const } };
  buildContextBuildings(detailedRow, buildingRow(DETAILED_ROW_Z), options);
  buildContextBuildings(simplifiedRow, buildingRow(SIMPLIFIED_ROW_Z), options);

  // From about 4880 m, 8 degrees cover some 680 m of height, or 1.3 m for each pixel. A wall of 30
  // m is thus over 20 pixels wide, and a sample at its middle stays clear of the edges.
  const camera = new PerspectiveCamera(8, IMAGE_SIZE.width / IMAGE_SIZE.height, 10, 10_000);
  camera.position.set(CAMERA_POSITION.x, CAMERA_POSITION.y, CAMERA_POSITION.z);
  camera.lookAt(CAMERA_POSITION.x, HEIGHT_M / 2, MIDDLE_Z);
  // The camera is in no scene and nothing has been rendered yet, so its matrices would still be
  // those of the origin.
  camera.updateMatrixWorld();
  const usualProfile = {} as RenderProfile;
  // Only the simplified row is the root, so the other row keeps its details although it is just as
  // far away.
  const { stats, update } = createDistantBlockLod({ root: simplifiedRow, camera, profile: () => usualProfile });
  update(0);
  const areAllSimplified = stats.active === stats.registered;
  // Without this check, a building that kept its details would be compared with its own detailed
  // form and pass.
  if (!areAllSimplified) throw new Error('Some buildings did not switch to their simplified form');

  const object = new Group().add(detailedRow, simplifiedRow);
  compareRows(object, camera);
  return {
    object,
    views: [{ name: 'rows', position: [CAMERA_POSITION.x + 90, 170, 460], target: [CAMERA_POSITION.x, 0, MIDDLE_Z] }],
  };
}

function compareRows(object: Group, camera: PerspectiveCamera): void {
  // Without antialiasing a pixel is not mixed with its neighbours at an edge. The preserved buffer
  // keeps the image readable after `render`.
  const renderer = new WebGLRenderer({ antialias: false, preserveDrawingBuffer: true, logarithmicDepthBuffer: true });
  renderer.setSize(IMAGE_SIZE.width, IMAGE_SIZE.height);
  const scene = new Scene();
  scene.background = new Color(0x000000);
  const sun = new DirectionalLight(0xffffff, 2);
  sun.position.set(0.2, 0.8, 0.6);
  scene.add(object, sun, new HemisphereLight(0xffffff, 0x888888, 1));
  renderer.render(scene, camera);

  const gl = renderer.getContext();
  // Projection gives -1 to 1, which becomes 0 to 1024 across and 0 to 512 up. `readPixels` counts
  // rows from the bottom, so y is not flipped.
  const colourAt = (x: number, y: number, z: number) => {
    const screenPoint = new Vector3(x, y, z).project(camera);
    const pixel = new Uint8Array(4);
    const screenColumn = Math.round(((screenPoint.x + 1) / 2) * IMAGE_SIZE.width);
    const screenRow = Math.round(((screenPoint.y + 1) / 2) * IMAGE_SIZE.height);
    gl.readPixels(screenColumn, screenRow, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, pixel);
    return [...pixel.subarray(0, 3)];
  };
  const changedParts = TYPES.flatMap((type, index) =>
    (['wall', 'roof'] as const).flatMap((part) => {
      // The roof is read at its centre and the wall at half height on the side towards the camera.
      // For the detailed office these are (120, 30, 120) and (120, 15, 135).
      const colourInRow = (rowZ: number) =>
        part === 'roof'
          ? colourAt(index * SPACING_M, HEIGHT_M, rowZ)
          : colourAt(index * SPACING_M, HEIGHT_M / 2, rowZ + HALF_WIDTH_M);
      const detailed = colourInRow(DETAILED_ROW_Z);
      const simplified = colourInRow(SIMPLIFIED_ROW_Z);
      console.log(`${type} ${part}: ${detailed} near, ${simplified} far`);
      // The largest difference of a single channel counts: 120,118,110 against 126,117,100 gives
      // 10, which is above the limit.
      const colourChange = Math.max(...detailed.map((value, channel) => Math.abs(value - simplified[channel])));
      const isMissing = Math.max(...detailed) === 0; // only the black background is there
      // If both forms were missing, both would be black with a difference of 0, so this case is
      // tested separately.
      return colourChange > MAX_COLOUR_CHANGE || isMissing ? [`${type} ${part}`] : [];
    }),
  );
  // Comes before the error, so that the renderer is released after a failed comparison too.
  renderer.dispose();
  if (changedParts.length > 0) throw new Error(`The simplified form has another colour: ${changedParts.join(', ')}`);
}
