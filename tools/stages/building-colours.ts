import { Color, DirectionalLight, Group, HemisphereLight, PerspectiveCamera, Scene, WebGLRenderer } from 'three';
import type { PlanPoint } from '../../app/src/core/plan';
import type { ContextBuilding } from '../../app/src/scene/blocks/buildings/classes';
import { buildContextBuildings } from '../../app/src/scene/blocks/buildings/context-buildings';
import { createDistantBlockLod } from '../../app/src/scene/blocks/buildings/distant-blocks';
import type { RenderProfile } from '../../app/src/scene/contracts/render-profile';
import type { StageScene } from '../model-picture/page';

// Context buildings of each type, in detail (front row) and in the simplified form for large distances (back row).
// Fails if the colour of a wall or a roof differs between the two.

const TYPES = ['apartments', 'house', 'office', 'school', 'warehouse', 'industrial', 'temple', 'storage_tank'];
const SPACING_M = 60;
const ROWS_APART_M = 120;
// so far away that windows are too small to see
const EYE = { x: ((TYPES.length - 1) * SPACING_M) / 2, y: 2600, z: 4200 };
const PICTURE = { width: 1024, height: 512 };
const ALLOWED = 9; // maximum difference of a colour value from 0 to 255; metal roofs have slight reflections

const square = (x: number, z: number): PlanPoint[] => [
  [x - 15, z - 15],
  [x + 15, z - 15],
  [x + 15, z + 15],
  [x - 15, z + 15],
];
const row = (z: number): ContextBuilding[] =>
  TYPES.map((building, index) => ({
    id: building,
    building,
    height: 30,
    center: [index * SPACING_M, z],
    points: square(index * SPACING_M, z),
  }));

export default function buildingColoursStage(): StageScene {
  const [near, far] = [new Group(), new Group()];
  const options = { sparseLighting: true, facadePilot: { bounds: [-1e4, 1e4, -1e4, 1e4] as const } };
  buildContextBuildings(near, row(ROWS_APART_M), options);
  buildContextBuildings(far, row(0), options);

  const camera = new PerspectiveCamera(8, PICTURE.width / PICTURE.height, 10, 10_000);
  camera.position.set(EYE.x, EYE.y, EYE.z);
  camera.lookAt(EYE.x, 15, ROWS_APART_M / 2);
  camera.updateMatrixWorld();
  const levels = createDistantBlockLod({ root: far, camera, profile: () => ({}) as RenderProfile });
  levels.update(0);
  if (levels.stats.active !== levels.stats.registered) throw new Error('Some buildings did not go far');

  const object = new Group().add(near, far);
  compareRows(object, camera);
  return {
    object,
    views: [{ name: 'rows', position: [EYE.x + 90, 170, 460], target: [EYE.x, 0, ROWS_APART_M / 2] }],
  };
}

function compareRows(object: Group, camera: PerspectiveCamera): void {
  const renderer = new WebGLRenderer({ antialias: false, preserveDrawingBuffer: true, logarithmicDepthBuffer: true });
  renderer.setSize(PICTURE.width, PICTURE.height);
  const scene = new Scene();
  scene.background = new Color(0x000000);
  const sun = new DirectionalLight(0xffffff, 2);
  sun.position.set(0.2, 0.8, 0.6);
  scene.add(object, sun, new HemisphereLight(0xffffff, 0x888888, 1));
  renderer.render(scene, camera);

  const gl = renderer.getContext();
  const colourAt = (x: number, y: number, z: number) => {
    const place = camera.position.clone().set(x, y, z).project(camera);
    const pixel = new Uint8Array(4);
    const [column, line] = [((place.x + 1) / 2) * PICTURE.width, ((place.y + 1) / 2) * PICTURE.height];
    gl.readPixels(Math.round(column), Math.round(line), 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, pixel);
    return [...pixel.subarray(0, 3)];
  };
  const faults = TYPES.flatMap((type, index) =>
    (['wall', 'roof'] as const).flatMap((part) => {
      const [near, far] = [ROWS_APART_M, 0].map((z) =>
        part === 'roof' ? colourAt(index * SPACING_M, 30, z) : colourAt(index * SPACING_M, 15, z + 15),
      );
      const change = Math.max(...near!.map((value, axis) => Math.abs(value - far![axis]!)));
      console.log(`${type} ${part}: ${near} near, ${far} far`);
      return change > ALLOWED || Math.max(...near!) === 0 ? [`${type} ${part}`] : [];
    }),
  );
  renderer.dispose();
  if (faults.length > 0) throw new Error(`These change their colour with distance: ${faults.join(', ')}`);
}
