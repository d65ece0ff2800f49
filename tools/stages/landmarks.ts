/*
 * Lays out invented outlines of landmarks, passes them to the app's landmark builder and puts a
 * plane under the result. Two small helpers make the oval and rectangular outlines, and a third
 * combines rectangles into a station hall. The builder gets a minimal stand-alone model whose
 * groups already hang under the returned root, so whatever it adds to them appears in the picture.
 */
import { Group, Mesh, MeshStandardMaterial, PlaneGeometry } from 'three';
import type { PlanPoint } from '../../app/src/core/plan';
import {
  buildContextLandmarksInSlices,
  type ContextFeature,
} from '../../app/src/scene/blocks/buildings/context-landmarks';
import { finishNow } from '../../app/src/scene/blocks/geometry/sliced-build';
import type { SceneModel } from '../../app/src/scene/contracts/scene-model';
import type { StageScene } from '../model-picture/page';

// One landmark of each kind on flat ground. Settings of `npm run model`:
// - `--set view=ball-park,hall`: only some of the views below

const ovalRing = (x: number, z: number, radiusX: number, radiusZ: number, corners = 48): PlanPoint[] =>
  Array.from({ length: corners }, (_, i) => {
    const angle = (2 * Math.PI * i) / corners;
    return [x + radiusX * Math.cos(angle), z + radiusZ * Math.sin(angle)];
  });
const boxRing = (x: number, z: number, width: number, depth: number): PlanPoint[] => [
  [x - width / 2, z - depth / 2],
  [x + width / 2, z - depth / 2],
  [x + width / 2, z + depth / 2],
  [x - width / 2, z + depth / 2],
];
function createStationHall(kind: string, x: number): ContextFeature {
  const z = 5250;
  const southwards = Math.PI / 2; // the direction across the tracks, which run from west to east
  // These are indexes of sides in the order of `boxRing`: side 1 joins corners 1 and 2, both at
  // the larger x, and side 3 joins corners 3 and 0, both at the smaller x. Changing the corner
  // order there would move the openings.
  const [eastSide, westSide] = [1, 3];
  // Twelve strips, 9 m wide with their centres 10 m apart, leave gaps of 1 m. They reach from 59.5
  // m west to 59.5 m east of the centre, just inside the 120 m hall, and stand out 3 m beyond its
  // 70 m depth on both sides.
  const roofStrips = Array.from({ length: 12 }, (_, i) => boxRing(x - 55 + 10 * i, z, 9, 76));
  return {
    kind,
    name: kind,
    points: boxRing(x, z, 120, 70),
    crossAxis: southwards,
    // openings from 20 % to 80 % of the length of these sides
    portals: [
      [eastSide, 0.2, 0.8],
      [westSide, 0.2, 0.8],
    ],
    strips: roofStrips,
  };
}

/**
 * The athletics stadium is a single C-shaped outline. Of the 48 corners, 7.5 degrees apart,
 * `slice(5, 44)` keeps those from 37.5 to 322.5 degrees, which leaves the side towards larger x
 * open. The inner arc is reversed so that the outline runs out along one arc and back along the
 * other without crossing itself.
 */
const FEATURES: ContextFeature[] = [
  { kind: 'stadium', name: 'Ball park', pitch: ovalRing(-7632, 4855, 68, 66), points: ovalRing(-7632, 4855, 112, 108) },
  {
    kind: 'world-games-stadium',
    name: 'Athletics',
    pitch: boxRing(-7300, 4850, 190, 90),
    points: [...ovalRing(-7300, 4850, 150, 105).slice(5, 44), ...ovalRing(-7300, 4850, 103, 62).slice(5, 44).reverse()],
  },
  { kind: 'station-office', name: 'Office', levels: 20, points: boxRing(-7600, 5100, 45, 35) },
  { kind: 'station-hotel', name: 'Hotel', levels: 26, points: boxRing(-7530, 5100, 45, 35) },
  { kind: 'museum', name: 'Museum', height: 14, points: boxRing(-7450, 5100, 60, 40) },
  { kind: 'gallery', name: 'Gallery', height: 14, points: boxRing(-7370, 5100, 60, 40) },
  { kind: 'station', name: 'Station', height: 18, points: boxRing(-7290, 5100, 60, 30) },
  createStationHall('hsr-hall', -7600),
  createStationHall('tra-hall', -7440),
  { kind: 'park', name: 'Park', points: ovalRing(-7300, 5250, 50, 40) },
  { kind: 'water', name: 'Pond', points: ovalRing(-7200, 5250, 40, 40), holes: [ovalRing(-7200, 5250, 12, 12)] },
];

export default function landmarksStage({ query }: { query: URLSearchParams }): StageScene {
  const root = new Group();
  const groups = { terrain: new Group(), roads: new Group(), buildings: new Group() };
  root.add(...Object.values(groups));
  // Only these three fields exist, and the cast hides this from the type checker. A builder that
  // starts to read another field of the model would find undefined here.
  const model = { groups, features: new Map(), selectables: [] } as unknown as SceneModel;
  finishNow(buildContextLandmarksInSlices(model, FEATURES, () => 0));
  const ground = new Mesh(new PlaneGeometry(1600, 1400), new MeshStandardMaterial({ color: 0x8b9088 }));
  ground.rotation.x = -Math.PI / 2;
  // The plane covers x from -8250 to -6650 and z from 4300 to 5700, so a new landmark has to stay
  // within that area to have ground under it.
  ground.position.set(-7450, 0, 5000);
  root.add(ground);
  const views: NonNullable<StageScene['views']> = [
    { name: 'ball-park', position: [-7560, 90, 5040], target: [-7634, 0, 4860] },
    { name: 'athletics', position: [-7120, 130, 5020], target: [-7300, 5, 4850] },
    { name: 'buildings', position: [-7420, 90, 5250], target: [-7440, 25, 5100] },
    { name: 'hall', position: [-7480, 60, 5390], target: [-7520, 10, 5250] },
  ];
  // Views keep the order of the list above, whatever the order in the setting, and unknown names
  // are ignored.
  const viewNames = query.get('view')?.split(',');
  return { object: root, views: views.filter(({ name }) => !viewNames || viewNames.includes(name)), shadowReach: 300 };
}
