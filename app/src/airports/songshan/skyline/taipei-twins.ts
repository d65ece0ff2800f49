import { BoxGeometry, type Group, InstancedMesh, type Material, Matrix4, type Object3D } from 'three';
import { rangeInclusive } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup, BOTH_SIDES } from '../build-tools';
import { addFrameGroup } from '../landmarks/kit';
import type { CityLandmarkRecord } from '../scene-data';
import type { SkylineMaterials } from './materials';
import { fitMinAreaRectangle } from './min-area-rectangle';
import { extrudeTapered, finish, mergeAlike } from './solids';

/** How far the towers had come on the day of the snapshot, whatever height is planned. */
const PROGRESS = { C1: { floors: 41, heightM: 207 }, D1: { floors: 32, heightM: 165 } };
const STOREY_M = 5;
const PLANNED = { podiumM: 45, crownM: 12 };

/** A building site and the finished tower in one place; whoever calls shows one of them. */
export function buildPlannedTower(
  group: Object3D,
  record: CityLandmarkRecord,
  ground: number,
  materials: SkylineMaterials,
) {
  const { points = [], height = 0 } = record;
  extrudeTapered(group, points, ground, ground + 0.4, materials.sitePad);
  const snapshot = buildTwinsSnapshot(group, record, ground);

  const massing = addGroup(group, 'Planned completion massing');
  const [podium, shoulder] = [ground + PLANNED.podiumM, ground + height - PLANNED.crownM];
  extrudeTapered(massing, points, ground, podium, materials.lightGrey, 1, 0.94);
  extrudeTapered(massing, points, podium, shoulder, materials.plannedShaft, 0.39, 0.36);
  extrudeTapered(massing, points, shoulder, ground + height, materials.lightGrey, 0.36, 0.31);
  mergeAlike(massing);
  return { snapshot, massing };
}

function buildTwinsSnapshot(parent: Object3D, { name = '', points = [] }: CityLandmarkRecord, ground = 0): Group {
  const tower = name.includes('C1') ? 'C1' : 'D1';
  const { floors, heightM: h } = PROGRESS[tower];
  const frame = fitMinAreaRectangle(points);
  const group = addFrameGroup(parent, frame, ground, `Taipei Twins ${tower} · construction snapshot`);
  group.userData = {
    architecturalEstimate: true,
    constructionSnapshot: '2026-05-15 official progress; approximate massing',
    notLiveProgress: true,
    floorsReference: floors,
    heightEstimated: h,
  };
  const concrete = finish('Twins concrete', 0xa9b0ae, 0.9);
  const steel = finish('Twins steel', 0x8b6b58, 0.7);
  const curtainWall = finish('Twins curtain wall', 0x6d8790, 0.5, { metalness: 0.2 });
  const crane = finish('Twins crane', 0xcba446, 0.65);

  /** Equal boxes are one mesh. */
  function boxes(piece: string, size: Point, material: Material, centres: Point[]): void {
    const mesh = new InstancedMesh(new BoxGeometry(...size), material, centres.length);
    for (const [i, centre] of centres.entries()) mesh.setMatrixAt(i, new Matrix4().makeTranslation(...centre));
    mesh.name = piece;
    mesh.receiveShadow = true;
    group.add(mesh);
  }

  const [w, d] = [0.83 * frame.width, 0.82 * frame.depth];
  const slabs = rangeInclusive(35, h, STOREY_M);
  const columnsUnder = (y: number) =>
    [-w / 2, 0, w / 2].flatMap((x) => BOTH_SIDES.map((side): Point => [x, y - STOREY_M / 2, (side * d) / 2]));
  boxes('Construction podium', [frame.width, 34, frame.depth], concrete, [[0, 17, 0]]);
  // The slabs' edges stand clear of the glass, with which they would flicker.
  boxes('Partially installed curtain wall', [w - 0.3, 0.54 * h, d - 0.3], curtainWall, [[0, 0.27 * h, 0]]);
  boxes('Exposed concrete core', [0.32 * w, 0.8 * h, 0.35 * d], concrete, [[0, 0.62 * h, 0]]);
  boxes(
    'Unfinished floor slab',
    [w, 0.55, d],
    concrete,
    slabs.map((y) => [0, y, 0]),
  );
  boxes('Exposed steel column', [0.6, STOREY_M, 0.6], steel, slabs.flatMap(columnsUnder));

  const [mastX, jibY] = [0.24 * w, h + 24];
  boxes('Tower crane mast', [1.5, jibY, 1.5], crane, [[mastX, jibY / 2, 0]]);
  boxes('Tower crane jib', [64, 1.2, 1.1], crane, [[mastX + 10, jibY, 0]]);
  boxes('Crane counterweight', [5, 3, 4], concrete, [[mastX - 19, jibY - 1.2, 0]]);
  boxes('Crane hook cable', [0.12, 24, 0.12], steel, [[mastX + 34, jibY - 12, 0]]);
  return group;
}
