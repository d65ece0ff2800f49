import {
  Group,
  MathUtils,
  type Mesh,
  type MeshStandardMaterial,
  type Object3D,
  PerspectiveCamera,
  Vector3,
} from 'three';
import { updateAircraftLights } from '../../app/src/aircraft/aircraft-lights';
import { type AircraftModel, buildAircraftModel } from '../../app/src/aircraft/aircraft-model';
import { createVisualLodManager } from '../../app/src/aircraft/visual-lod';
import { renderProfileFor } from '../../app/src/scene/contracts/render-profile';
import type { StageScene } from '../model-picture/page';

// Aircraft in full detail, and beside each the two simplified forms that are drawn when it is small on the screen.
// Settings of `npm run model`:
// - `--set types=A321,AT76`: only these types
// - `--set from=above`, `side` or `below`
const TYPES = 'AT76,A321,A21N,B738,B38M,E190,A333,A339,A359,B789,B763,B77W,B77F,B748F,A388';
const SIZES_PX = [Infinity, 50, 12];
const MAX_ROWS = 5;
const MAX_COLUMNS = 3;
const CELL_M = { width: 84, height: 62 };
const FAR_M = 6000; // far away, so that there is almost no perspective
const ROTATIONS = { above: [0.5, -0.7], side: [0.12, 0], below: [-0.5, -0.7] };
const FIN_COLOURS = [0x0f7a4a, 0x1c4fa0, 0xb0252d, 0xe08a1e];

export default function farAircraftStage({ query, night }: { query: URLSearchParams; night: boolean }): StageScene {
  const object = new Group();
  const types = (query.get('types') ?? TYPES).split(',');
  const [pitch, yaw] = ROTATIONS[(query.get('from') ?? 'above') as keyof typeof ROTATIONS];
  const columns = types.length > MAX_ROWS ? MAX_COLUMNS : 1;
  types.forEach((type, i) => {
    SIZES_PX.forEach((sizePx, form) => {
      const model = buildAircraftModel(type);
      paintFin(model, FIN_COLOURS[(i + form) % FIN_COLOURS.length]);
      model.rotation.set(pitch, yaw, 0);
      model.position.set(
        ((i % columns) * SIZES_PX.length + form) * CELL_M.width,
        -Math.floor(i / columns) * CELL_M.height,
        0,
      );
      updateAircraftLights(model, { night });
      const lodRoot = new Group().add(model);
      if (Number.isFinite(sizePx)) showDetailLevelForSize(lodRoot, model, sizePx);
      object.add(lodRoot);
    });
  });
  const width = columns * SIZES_PX.length * CELL_M.width;
  const height = Math.ceil(types.length / columns) * CELL_M.height;
  const [x, y] = [(width - CELL_M.width) / 2, (CELL_M.height - height) / 2];
  const fov = 2 * MathUtils.radToDeg(Math.atan(Math.max(height, (width * innerHeight) / innerWidth) / 2 / FAR_M));
  return { object, views: [{ name: 'forms', position: [x, y, FAR_M], target: [x, y, 0], fov }] };
}

/**
 * Gives the tail fin a colour, as an airline's livery does. Distant aircraft share one shape, and the picture shows
 * whether each still keeps its own colour.
 */
function paintFin(model: AircraftModel, colour: number): void {
  const fin = model.getObjectByName('Airline vertical tail') as Mesh<never, MeshStandardMaterial[]>;
  if (!model.userData.profile.cargo) for (const { color } of fin.material) color.set(colour);
}

/** Switches the model to the detail level that the app draws when an aircraft is `sizePx` long on the screen. */
function showDetailLevelForSize(root: Object3D, model: AircraftModel, sizePx: number): void {
  const { length, span } = model.userData.profile;
  const camera = new PerspectiveCamera(90); // sees 2 m of height for each metre of distance
  camera.position.copy(model.position).add(new Vector3(0, 0, FAR_M));
  camera.updateMatrixWorld();
  const viewHeightM = 2 * FAR_M;
  const viewHeightPx = (viewHeightM * sizePx) / Math.max(length, span);
  const profile = renderProfileFor('auto');
  const detailLevels = createVisualLodManager({ root, camera, profile: () => profile, height: () => viewHeightPx });
  let isSettled = false;
  while (!isSettled) isSettled = detailLevels.createAllProxies(1000);
}
