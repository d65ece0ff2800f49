/*
 * Models a twin tower in two states that stand on the same site pad. The finished tower consists
 * of tapered solids drawn from the site's outline and the record's height. The construction site
 * is put together from plain boxes in a rectangle fitted around the outline, with heights taken
 * from the progress table. Both are returned as separate groups and start out visible, so the
 * caller has to hide one.
 */
import { BoxGeometry, type Group, InstancedMesh, type Material, Matrix4, type Object3D } from 'three';
import { rangeInclusive } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup, BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import { addFrameGroup } from '../landmarks/kit';
import type { CityLandmarkRecord } from '../scene-data';
import type { SkylineMaterials } from './materials';
import { fitMinAreaRectangle } from './min-area-rectangle';
import { createMaterial, extrudeTapered, mergeByMaterial } from './solids';

/** How far the towers were built on the day that the model shows, 15 May 2026. */
const PROGRESS = { C1: { floors: 41, heightM: 207 }, D1: { floors: 32, heightM: 165 } };
/**
 * Sets the distance between slabs and the length of the columns. The floor counts in `PROGRESS`
 * are only stored as information and do not affect the geometry.
 */
const STOREY_M = 5;
/** The scales are the tower's width as a share of the site's, at its foot, at the foot of its crown and at the top. */
const PLANNED = { podiumM: 45, crownM: 12, footScale: 0.39, crownFootScale: 0.36, topScale: 0.31 };

/** Builds the tower twice in the same place, as a construction site and finished. The caller shows one of the two. */
export function buildCurrentAndPlannedTower(
  group: Object3D,
  record: CityLandmarkRecord,
  ground: number,
  materials: SkylineMaterials,
) {
  const { points = [], height = 0 } = record;
  // Added to the outer group, so it remains whichever state is shown.
  extrudeTapered(group, points, ground, ground + 0.4, materials.sitePad);
  const constructionSite = buildTwinsSnapshot(group, record, ground);

  const finishedTower = addGroup(group, 'Planned completion massing');
  // For a height of 280 m the podium ends at 45 m, the shaft at 268 m and the crown at 280 m above
  // the ground.
  const [podiumTop, crownFoot, top] = [ground + PLANNED.podiumM, ground + height - PLANNED.crownM, ground + height];
  extrudeTapered(finishedTower, points, ground, podiumTop, materials.lightGrey, 1, 0.94);
  const { footScale, crownFootScale, topScale } = PLANNED;
  extrudeTapered(finishedTower, points, podiumTop, crownFoot, materials.plannedShaft, footScale, crownFootScale);
  extrudeTapered(finishedTower, points, crownFoot, top, materials.lightGrey, crownFootScale, topScale);
  // Podium and crown share one material, so merging waits until both exist.
  mergeByMaterial(finishedTower);
  return { constructionSite, finishedTower };
}

function buildTwinsSnapshot(parent: Object3D, { name = '', points = [] }: CityLandmarkRecord, ground = 0): Group {
  // Any name without `C1`, even an empty one, counts as D1.
  const tower = name.includes('C1') ? 'C1' : 'D1';
  const { floors, heightM: height } = PROGRESS[tower];
  const frame = fitMinAreaRectangle(points);
  // From here on positions are relative to the fitted rectangle: zero height is the ground, and
  // the group supplies the rotation.
  const group = addFrameGroup(parent, frame, ground, `Taipei Twins ${tower} · construction snapshot`);
  group.userData = {
    architecturalEstimate: true,
    constructionSnapshot: '2026-05-15 official progress; approximate massing',
    notLiveProgress: true,
    floorsReference: floors,
    heightEstimated: height,
  };
  const concrete = createMaterial('Twins concrete', 0xa9b0ae, 0.9);
  const steel = createMaterial('Twins steel', 0x8b6b58, 0.7);
  const curtainWall = createMaterial('Twins curtain wall', 0x6d8790, 0.5, { metalness: 0.2 });
  const crane = createMaterial('Twins crane', 0xcba446, 0.65);

  /** Adds boxes of the same size as one instanced mesh. */
  function addBoxes(piece: string, size: Point, material: Material, centres: Point[]): void {
    const mesh = new InstancedMesh(new BoxGeometry(...size), material, centres.length);
    // Instances are only moved, not turned or scaled, so all share the geometry's size.
    for (const [i, centre] of centres.entries()) mesh.setMatrixAt(i, new Matrix4().makeTranslation(...centre));
    mesh.name = piece;
    mesh.receiveShadow = true;
    group.add(mesh);
  }

  const [w, d] = [0.83 * frame.width, 0.82 * frame.depth];
  // C1 gets 35 slabs, from 35 to 205 m, and D1 gets 27, up to 165 m. The lowest lies 1 m above the
  // podium.
  const slabs = rangeInclusive(35, height, STOREY_M);
  // Six columns for each slab, centred half a storey lower, so they reach down to the slab below.
  // The lowest ones end inside the podium.
  const columnsUnder = (y: number) =>
    [-w / 2, 0, w / 2].flatMap((x) => BOTH_SIDES.map((side): Point => [x, y - STOREY_M / 2, (side * d) / 2]));
  addBoxes('Construction podium', [frame.width, 34, frame.depth], concrete, [[0, 17, 0]]);
  // The glass stands inside the slabs' edges. Otherwise their faces would coincide and flicker.
  addBoxes('Partially installed curtain wall', [w - 0.3, 0.54 * height, d - 0.3], curtainWall, [[0, 0.27 * height, 0]]);
  // Spans 0.22 to 1.02 of the height. For C1 that is about 46 to 211 m, so the core shows above
  // the glass, which ends near 112 m, and above the top slab.
  addBoxes('Exposed concrete core', [0.32 * w, 0.8 * height, 0.35 * d], concrete, [[0, 0.62 * height, 0]]);
  addBoxes(
    'Unfinished floor slab',
    [w, 0.55, d],
    concrete,
    slabs.map((y) => [0, y, 0]),
  );
  addBoxes('Exposed steel column', [0.6, STOREY_M, 0.6], steel, slabs.flatMap(columnsUnder));

  const [mastX, jibY] = [0.24 * w, height + 24];
  addBoxes('Tower crane mast', [1.5, jibY, 1.5], crane, [[mastX, jibY / 2, 0]]);
  // Reaches 22 m behind the mast and 42 m in front of it, so the counterweight at -19 m and the
  // cable at 34 m both hang from it.
  addBoxes('Tower crane jib', [64, 1.2, 1.1], crane, [[mastX + 10, jibY, 0]]);
  addBoxes('Crane counterweight', [5, 3, 4], concrete, [[mastX - 19, jibY - 1.2, 0]]);
  // Hangs from the jib down to the building's current height.
  addBoxes('Crane hook cable', [0.12, 24, 0.12], steel, [[mastX + 34, jibY - 12, 0]]);
  return group;
}
