/*
 * Builds landmarks at their real places in the city and a row of sample towers near the origin,
 * all in one group. Both builders return a `lighting` function, and both get the same state, so
 * that landmarks and towers show the same time of day. The views are fixed scene positions and do
 * not follow the buildings.
 */
import { CircleGeometry, Group, Mesh, MeshStandardMaterial, type Object3D } from 'three';
import { buildKaohsiungLandmarksInSlices } from '../../app/src/airports/kaohsiung/city/landmarks/landmarks';
import type { SkylineTower } from '../../app/src/airports/kaohsiung/city/records';
import { buildKaohsiungSkyline } from '../../app/src/airports/kaohsiung/city/skyline';
import { withoutPauses } from '../../app/src/scene/blocks/geometry/sliced-build';
import { computeCityLighting } from '../../app/src/scene/blocks/lights/city-lighting';
import type { StageScene, StageView } from '../model-picture/page';

/**
 * Makes the build in slices run through in one call, so that its result can be used at once.
 */
const buildKaohsiungLandmarks = withoutPauses(buildKaohsiungLandmarksInSlices);

// Kaohsiung's four landmarks, and a row of towers with all facade patterns and roof shapes. With --night they are lit.

const PATTERNS = ['grid', 'band', 'vertical', 'glass', 'balcony', 'brace'] as const;
/**
 * Shorter than the list of patterns, so the shapes repeat: the fifth tower is `flat` again and the
 * sixth `cap`.
 */
const CROWNS = ['flat', 'cap', 'tiered', 'hip'] as const;
/**
 * Read by the index of the pattern, so each pattern needs an entry here.
 */
const FINISHES = ['#c3b59e', '#b6958b', '#759397', '#7797a8', '#cbc8b8', '#5a6469'];

const VIEWS: StageView[] = [
  { name: 'sky85', position: [-5650, 190, -3720], target: [-5151, 185, -3860] },
  { name: 'station', position: [-4800, 130, -6700], target: [-4904, 5, -6950] },
  { name: 'pillars', position: [-4990, 5, -6860], target: [-4950, 9, -6950] },
  { name: 'music', position: [-6400, 75, -4380], target: [-6270, 25, -4572] },
  { name: 'exhibition', position: [-5350, 80, -3200], target: [-5326, 8, -3438] },
  { name: 'towers', position: [190, 100, 250], target: [140, 62, 0] },
];

export default function cityStage({ night }: { night: boolean }): StageScene {
  const object = new Group();
  // Holds just the parts that this call supplies. `buildings` is the returned group itself.
  const model = { groups: { buildings: object }, features: new Map<string, Object3D>(), selectables: [] };
  // Each tower is 34 m wide and 30 m deep, with a gap of 16 m to the next. The row ends at x 284,
  // and the `towers` view looks at about its middle and half its height.
  const towers = PATTERNS.map(
    (pattern, i): SkylineTower => ({
      name: pattern,
      height: 125,
      floors: 32,
      finish: FINISHES[i],
      pattern,
      crown: CROWNS[i % CROWNS.length],
      parts: [
        [
          [50 * i, 0],
          [50 * i + 34, 0],
          [50 * i + 34, 30],
          [50 * i, 30],
        ],
      ],
    }),
  );
  // A negative altitude puts the sun below the horizon.
  const state = computeCityLighting({ altitude: night ? -18 : 48, preview: true });
  buildKaohsiungLandmarks(model).lighting(state);
  buildKaohsiungSkyline(object, [], () => 0, towers).lighting(state);
  const ground = new Mesh(
    new CircleGeometry(20_000).rotateX(-Math.PI / 2),
    new MeshStandardMaterial({ color: 0x7d8378 }),
  );
  ground.receiveShadow = true;
  return { object: object.add(ground), views: VIEWS, shadowReach: 400 };
}
