/*
 * Builds the plaza's tower, podium and pavilion in one group. The tower and the pavilion are drawn
 * with builders from a single landmark kit, whose lighting function is returned on the group; the
 * podium is made of plain boxes with its own materials. The tower consists of two mirrored wings
 * on either side of a core, and the wings take their shape from two functions that give the
 * distance of each face at a height.
 */
import type { Group, Object3D } from 'three';
import { range, rangeInclusive } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { addGroup, BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import { box } from '../build-tools';
import { NANSHAN_PLAZA_ID } from '../city/tables';
import {
  AS_BODY,
  AS_DETAIL,
  addFrameGroup,
  createTaipeiLandmarkKit,
  indices,
  type LandmarkLighting,
  type LandmarkShapeBuilder,
  rectRing,
  ringAtHeight,
} from '../landmarks/kit';
import type { CityLandmarkRecord } from '../scene-data';
import { createMaterial } from './solids';

const HEIGHT_M = 272;
const DETAILS_VISIBLE_M = { tower: 1450, pavilion: 1000 };
/** Above `setbackY` the inner face of a wing is set back. */
const WING = { widthM: 64, setbackY: 230, roofY: 264, crownTopY: 271.5 };
/**
 * The section at 230 m still has the inner distance 7.5, because the setback applies strictly
 * above that height. The change to 8.7 therefore takes place between the sections at 230 m and 251
 * m.
 */
const WING_SECTIONS_Y = [0, 110, WING.setbackY, 251, WING.roofY];
const FLOOR_BANDS = { firstY: 6, spacingM: 4.5 };
/** Scene coordinates of the tower, the podium and the pavilion, which stand in a row along x. */
const POSITIONS = { towerX: 1476, podiumX: 1536, pavilionX: 1558, z: 3932 };

/** Distances of a wing's two faces from the tower's middle. The outer face leans inward. */
const outerDistanceAt = (y: number) => 22.5 - (9 * Math.min(y, HEIGHT_M)) / HEIGHT_M;
const innerDistanceAt = (y: number) => (y > WING.setbackY ? 8.7 : 7.5);

/** Builds the plaza at fixed coordinates. Its record isn't used. */
export function buildNanshanPlaza(
  parent: Object3D,
  _record: CityLandmarkRecord,
  ground = 0,
): Group & { setWindowLighting: LandmarkLighting } {
  const group = addGroup(parent, '臺北南山廣場 · tower, terraced retail and cultural pavilion');
  group.userData = { architecturalEstimate: true, sourceIds: [NANSHAN_PLAZA_ID], heightReference: HEIGHT_M };
  const kit = createTaipeiLandmarkKit();

  // The frame group carries the position, the quarter turn and the ground height, so the wings and
  // the core are described around the origin from y = 0. The podium and the pavilion use scene
  // coordinates and must add `ground` themselves.
  const tower = kit.start(
    addFrameGroup(group, { center: [POSITIONS.towerX, POSITIONS.z], angle: -Math.PI / 2 }, ground),
  );
  for (const side of BOTH_SIDES) addWing(tower, side);
  addCore(tower);
  tower.flush(DETAILS_VISIBLE_M.tower);

  addPodium(group, ground);

  const pavilion = kit.start(group);
  const roofMiddleZ = POSITIONS.z - 1;
  // The roof is 31 m deep, so its edges lie 15.5 m from the middle and about 6 m below or above 22
  // m. Height depends on z alone and linearly, which keeps the four corners in one plane.
  const roofYAt = (z: number) => ground + 22 + (z - roofMiddleZ) * 0.39;
  const roofOutline = rectRing(34, 31, POSITIONS.pavilionX + 2, roofMiddleZ);
  const roof = roofOutline.map(([x, z]): Point => [x, roofYAt(z), z]);
  pavilion.loft('roofSteel', [ringAtHeight(rectRing(14, 24, POSITIONS.pavilionX, POSITIONS.z), ground), roof]);
  pavilion.cap('silver', roof);
  pavilion.flush(DETAILS_VISIBLE_M.pavilion);
  return Object.assign(group, { setWindowLighting: kit.lighting });
}

/**
 * Builds one wing, on the side given by the sign of `side`. Each section is a rectangle between
 * the inner and outer faces: at y = 0 they are 7.5 m and 22.5 m out, so it is 15 m thick and
 * centred 15 m from the middle. At the roof only about 5 m remains.
 */
function addWing(builder: LandmarkShapeBuilder, side: number): void {
  const { widthM, roofY, crownTopY } = WING;
  const outerZAt = (y: number) => side * outerDistanceAt(y);
  const thicknessAt = (y: number) => outerDistanceAt(y) - innerDistanceAt(y);
  const middleZAt = (y: number) => (side * (outerDistanceAt(y) + innerDistanceAt(y))) / 2;
  const sectionAt = (y: number) => ringAtHeight(rectRing(widthM, thicknessAt(y), 0, middleZAt(y)), y);
  builder.loft('curtainBlue', WING_SECTIONS_Y.map(sectionAt));
  builder.cap('roofSteel', sectionAt(roofY));

  /** Adds a band along the outer face and both ends of the wing. */
  const addFloorBand = (y: number) => {
    builder.block('roofSteel', widthM, 0.45, 0.28, 0, y, outerZAt(y), AS_DETAIL);
    for (const end of BOTH_SIDES)
      builder.block('roofSteel', 0.25, 0.4, thicknessAt(y), (end * widthM) / 2, y, middleZAt(y), AS_DETAIL);
  };
  for (const y of range(FLOOR_BANDS.firstY, roofY, FLOOR_BANDS.spacingM)) addFloorBand(y);

  const [roofZ, crownTopZ] = [outerZAt(roofY), outerZAt(HEIGHT_M)];
  for (const x of rangeInclusive(-widthM / 2, widthM / 2, 4)) {
    // The outer face leans at a constant rate, so a single straight bar from the ground to the
    // roof follows it.
    builder.bar('skylightFrame', [x, 0, outerZAt(0)], [x, roofY, roofZ], 0.26);
    builder.bar('silver', [x, roofY, roofZ], [x, crownTopY, crownTopZ], 0.42, AS_BODY);
  }
  for (const railY of [266, 269, crownTopY])
    builder.block('silver', widthM + 0.4, 0.5, 0.48, 0, railY, outerZAt(railY));
}

/**
 * Fills the space between the wings. The core reaches 8.8 m from the middle, slightly beyond the
 * wings' inner faces at 7.5 m and 8.7 m, so no gap opens. The seams are 13.2 m deep and fit in the
 * 15 m between the wings.
 */
function addCore(builder: LandmarkShapeBuilder): void {
  builder.block('darkGlass', 60, 245, 17.6, 0, 0, 0);
  for (const end of BOTH_SIDES)
    for (const y of range(7, 233, 4.5)) builder.block('seam', 0.35, 2.8, 13.2, 30 * end, y, 0);
  builder.block('curtainBlue', 56, 15, 17.6, 0, 245, 0);
  for (const y of [246, 250, 254, 259]) builder.block('roofSteel', 56.3, 0.45, 17.9, 0, y, 0);
}

/** Adds the podium, whose planted roofs descend in steps. */
function addPodium(group: Object3D, ground: number): void {
  const walls = createMaterial('Terraced retail podium', 0xbac4c5, 0.5, { metalness: 0.28 });
  const planting = createMaterial('Podium planted terrace', 0x62795a, 1);
  for (const k of indices(4)) {
    for (const [material, height, y] of [
      [walls, 6, 3],
      [planting, 0.25, 6.1],
    ] as const) {
      // Each tier rises 5 m above the last and shrinks while shifting 3 m towards the tower. Its
      // edge on the tower's side thus moves in by 2.5 m and the opposite edge by 8.5 m, which
      // leaves the widest terraces facing away from the tower.
      const tier = box(
        group,
        67 - 11 * k,
        height,
        44 - 6 * k,
        material,
        POSITIONS.podiumX - 3 * k,
        ground + y + 5 * k,
        POSITIONS.z,
      );
      Object.assign(tier, { name: material.name, receiveShadow: true });
    }
  }
}
