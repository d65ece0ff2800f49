/*
 * Builds either a grid of aircraft families or one chosen type with a list of named camera views.
 * The `type` setting decides which, and without it the other settings are not read. For a single
 * type the model is built first, and then the reversers, lights and gear are set on that same
 * object, so the returned stage already shows them. A `from` setting finally replaces the whole
 * list of views with one. Positions are in metres, with the nose towards +x, y upwards and z
 * across the wings.
 */
import { Box3, Group, Mesh, MeshStandardMaterial, Vector3 } from 'three';
import { updateAircraftLights } from '../../app/src/aircraft/aircraft-lights';
import { buildAircraftModel } from '../../app/src/aircraft/aircraft-model';
import { setThrustReverserAmount } from '../../app/src/aircraft/engines/reversers';
import { poseLandingGear } from '../../app/src/aircraft/gear/motion';
import type { AircraftFamily } from '../../app/src/aircraft/types/families';
import { aircraftPlanforms } from '../../app/src/aircraft/types/planforms';
import { aircraftProfiles } from '../../app/src/aircraft/types/profiles';
import type { StageScene } from '../model-picture/page';

// All families of aircraft in plain grey, from the side and from the front. Settings of `npm run model`:
// - `--set type=A321`: shows this type from all sides. The following settings need it
// - `--set from=12,2,-9 --set at=5,0,0`: position and target of the camera
// - `--set gear=0.4`: landing gear, from 0 (retracted) to 1 (down)
// - `--set reversers=1`: deploys the thrust reversers
// - `--set lights=parked`, `taxi` or `flight`
// - `--set beams=1 --night`: shows the light beams
const GREY = new MeshStandardMaterial({ color: 0xaab0b6, roughness: 0.55, metalness: 0.05 });
const COLUMNS = 6;
/**
 * The front view hangs 24 m below its side view, which leaves 54 - 24 = 30 m down to the side view
 * of the next row.
 */
const CELL_M = { width: 84, height: 54, frontBelowSide: 24 };
const FAR_M = 6000; // far away, so that there is almost no perspective

export default function aircraftStage({ query, night }: { query: URLSearchParams; night: boolean }): StageScene {
  const type = query.get('type');
  if (!type) return createFamilyGrid();
  const stage = createSingleType(type);
  const { object } = stage;
  if (query.has('reversers')) setThrustReverserAmount(object, Number(query.get('reversers')));
  const lights = query.get('lights') ?? 'taxi';
  // `??` keeps the speed of 0 for `parked`, which `||` would turn into 250. `flight` is not in the
  // table and so gets 250.
  updateAircraftLights(object, {
    night,
    ground: lights !== 'flight',
    speed: { parked: 0, taxi: 30 }[lights] ?? 250,
    height: 100,
    inferred: lights === 'parked',
    project: query.has('beams'),
  });
  // Tests whether the setting is there, not its value, so that `gear=0` still retracts the gear.
  if (query.has('gear')) poseLandingGear(object, Number(query.get('gear')));
  if (!query.has('from')) return stage;
  // Turns `12,2,-9` into [12, 2, -9]. Without `at` the camera looks at the origin.
  const readPoint = (name: string) => (query.get(name) ?? '0,0,0').split(',').map(Number) as [number, number, number];
  return { ...stage, views: [{ name: 'chosen', position: readPoint('from'), target: readPoint('at') }] };
}

function createSingleType(type: string): StageScene {
  const object = buildAircraftModel(type);
  const { family, profile } = object.userData;
  // `bodyWidth` falls back to `width` for profiles that do not have their own value.
  const { length, span, width, cg, bodyWidth = width } = profile;
  const [engineD, engineZ] = aircraftPlanforms[family].engines[0];
  // `engineD` counts backwards from the nose, while x counts from the middle. With a length of 40
  // and an `engineD` of 14, x is 20 - 14 - 1 = 5.
  const engine: [number, number, number] = [length / 2 - engineD - 1, -profile.engine, engineZ];
  // The larger of length and span sets the camera distances of the overall views, so that small
  // and large types fill the picture alike. At 2.4 times the size, a field of view of 24 degrees
  // covers 2 * 2.4 * tan(12°) = 1.02 times the size.
  const size = Math.max(length, span);
  const nose = length / 2;
  return {
    object,
    views: [
      { name: 'corner', position: [size * 0.75, size * 0.35, size * 0.85] },
      { name: 'side', position: [0, 0, size * 2.4], fov: 24 },
      { name: 'front', position: [size * 2.6, 0, 0], fov: 24 },
      { name: 'top', position: [0, size * 2.6, 1], fov: 24 },
      { name: 'nose', position: [nose + bodyWidth, bodyWidth, bodyWidth * 2], target: [nose - bodyWidth, 0, 0] },
      { name: 'door', position: [nose - 2, 1, -bodyWidth * 2], target: [nose - 7, 0.5, 0] },
      { name: 'engine', position: [engine[0] + 6, 1, engineZ + 6], target: engine },
      { name: 'engine-aft', position: [engine[0] - 12, -3, engineZ + 6], target: engine },
      { name: 'tail', position: [-nose - width * 2, width * 2, width * 4], target: [width * 2 - nose, width, 0] },
      { name: 'wing-tip', position: [-length * 0.35, 8, span / 2 + 9], target: [-length * 0.1, 0, span / 2 - 5] },
      { name: 'nose-gear', position: [nose + 2, 0.6 - cg, 6], target: [nose - 5, -0.6 * cg, 0] },
      { name: 'main-gear', position: [10, 0.8 - cg, 13], target: [-1, -0.7 * cg, 2] },
      { name: 'main-gear-aft', position: [-14, 1 - cg, 9], target: [-2, -0.7 * cg, 1] },
      { name: 'below', position: [1, -0.75 * length, 0], target: [0, 0, 0] },
      { name: 'wing-root', position: [length * 0.4, 6, length * 0.4], target: [0, 0, 2] },
    ],
  };
}

function createFamilyGrid(): StageScene {
  const object = new Group();
  const families = Object.keys(aircraftProfiles) as AircraftFamily[];
  families.forEach((family, i) => {
    // `inferred` models cast no shadows on their neighbours
    const sideView = buildAircraftModel(family, undefined, { inferred: true });
    // An array of materials stays an array of the same length, because the groups of a geometry
    // pick their material by index.
    sideView.traverse((part) => {
      if (part instanceof Mesh) part.material = Array.isArray(part.material) ? part.material.map(() => GREY) : GREY;
    });
    // Cloned after the change of materials, so that the copy is grey too. It shares the geometry
    // with the side view.
    const frontView = sideView.clone();
    sideView.position.set((i % COLUMNS) * CELL_M.width, -Math.floor(i / COLUMNS) * CELL_M.height, 0);
    // `copy` returns the position of `frontView`, so the subtraction leaves the side view where it
    // is. For i = 7 the side view is at (84, -54) and the front view at (84, -78).
    frontView.position.copy(sideView.position).y -= CELL_M.frontBelowSide;
    frontView.rotation.y = -Math.PI / 2; // turns the nose towards the camera
    object.add(sideView, frontView);
  });
  const box = new Box3().setFromObject(object);
  const [x, y] = box.getCenter(new Vector3()).toArray();
  const size = box.getSize(new Vector3());
  // The height that the camera must cover, with a margin of 4%. A wide grid needs more height than
  // its own: 500 m across in a window of 1600 x 900 needs 281 m, or 292.5 m with the margin.
  const height = 1.04 * Math.max(size.y, (size.x * innerHeight) / innerWidth);
  // The angle under which this height appears from `FAR_M`, in degrees: 292.5 m gives about 2.8.
  const fov = (2 * Math.atan(height / 2 / FAR_M) * 180) / Math.PI;
  return { object, views: [{ name: 'grid', position: [x, y, FAR_M], target: [x, y, 0], fov }] };
}
