/*
 * Builds the two terminals as one complex and places it in the scene. Assembly checks the records,
 * builds the international terminal, adds the domestic one beside it and returns both under one
 * root. Placement runs that first, then moves the road parts to a separate group, gives both
 * groups the same position and rotation, and tags and describes each terminal. Both steps are
 * generators that yield between pieces of work, so the result is ready only when they have run to
 * the end.
 */
import { Box3, Group } from 'three';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import type { BuildResult } from '../../../scene/blocks/geometry/sliced-build';
import type { VisualDescription } from '../../../scene/contracts/scene-model';
import { createDisposer } from '../inventory';
import { atHeight, toPlanPoint } from '../sheets';
import { createPlainMaterial, tagFeature } from '../site';
import { type ComplexRecord, type InternationalRecord, type TerminalAppearance, terminalFrame } from './appearance';
import { checkComplex, checkIsEstimatedPlacement } from './appearance-checks';
import { addEndExtension, addShortRoof } from './domestic-ends';
import { buildDomesticCurvedRoof } from './domestic-roof';
import { REAR_END_WALL } from './hall';
import { buildInternationalTerminalInSlices } from './international';

export type TerminalComplexStudy = BuildResult<typeof assembleTerminalComplexInSlices>;
export type PlacedTerminalStudy = BuildResult<typeof placeTerminalAppearanceInSlices>;

/** Names of meshes that belong to the roads, although they do not lie on the ground. */
const ROAD_STRUCTURES = new Set([
  'Estimated elevated entrance platform',
  'Estimated entrance platform parapet',
  'Estimated uphill vehicle carriageway',
  'Estimated uphill deck underside and fascia',
  'Estimated uphill vehicle parapets',
  'Estimated elevated entry supports',
  'Estimated elevated frontage walkway',
  'Estimated pedestrian ramp rails',
]);
const ARCHITECTURE = '雙航廈外觀整合；屋頂、雨棚、突出量體及道路為模型估計。';
const DOMESTIC_ARCHITECTURE = '國內航廈保留四片曲面主屋頂與端部較低量體。';

/** Builds both terminals side by side, in the one coordinate system that they share. */
export function* assembleTerminalComplexInSlices(internationalRecord: InternationalRecord, complex: ComplexRecord) {
  // The check comes before anything is built, so a rejected record leaves no meshes behind.
  checkComplex(complex, internationalRecord);
  const international = yield* buildInternationalTerminalInSlices(internationalRecord);
  // The glazing is the international terminal's own material, so a change to it shows on both
  // terminals.
  const materials = {
    roof: createPlainMaterial(0x94a8b4, 0.85),
    wall: createPlainMaterial(0x53616a, 0.85),
    glazing: international.materials.glazing,
  };
  // The curved roof comes first because it creates the group to which the two end parts are added.
  const domesticRoot = buildDomesticCurvedRoof(complex.domestic, materials);
  addShortRoof(domesticRoot, complex.domestic, internationalRecord.estimated_parameters, materials);
  addEndExtension(domesticRoot, complex, materials);
  yield;

  const { root: internationalRoot, records } = international;
  const root = new Group();
  root.name = 'Taichung terminal complex · unlocated appearance study';
  // The copy lets placement add its own entries to the root without changing those of the
  // international terminal.
  root.userData = { ...internationalRoot.userData, assembled: true };
  root.add(internationalRoot, domesticRoot);

  // The end wall is shown only while the domestic terminal is hidden, as it closes the side where
  // the two meet. Change both through this function, or the side is left open or the wall shows
  // needlessly.
  function setDomesticVisible(isShown: unknown): void {
    domesticRoot.visible = Boolean(isShown);
    internationalRoot.getObjectByName(REAR_END_WALL)!.visible = !isShown;
  }
  setDomesticVisible(true);
  const releaseDomestic = createDisposer(domesticRoot);
  function dispose(): void {
    releaseDomestic();
    international.dispose();
  }
  return { root, internationalRoot, domesticRoot, records, setDomesticVisible, dispose };
}

/**
 * Places both terminals in the scene, with their roads in a group of their own. Throws if the record `appearance` is
 * not marked as an estimate, or has sizes outside the allowed ranges.
 */
export function* placeTerminalAppearanceInSlices(appearance: TerminalAppearance) {
  // This runs before assembly, so a record with an unsuitable placement fails without the cost of
  // a build.
  checkIsEstimatedPlacement(appearance);
  const study = yield* assembleTerminalComplexInSlices(appearance.international, appearance.complex);
  const { root, internationalRoot, domesticRoot } = study;
  const roads = new Group();
  root.name = 'Taichung terminal complex · approximate scene placement';
  roads.name = 'Taichung estimated access roads';
  Object.assign(root.userData, { placementStatus: appearance.status, approximatelyLocated: true });
  // Adding a part to `roads` removes it from its old parent. Looping over the live list would then
  // skip the part after each one moved, so the loop uses a copy.
  for (const part of [...internationalRoot.children]) {
    if (!part.userData.estimatedGroundSurface && !ROAD_STRUCTURES.has(part.name)) continue;
    part.userData.skipSelection = true;
    roads.add(part);
  }
  // The moved parts keep their local positions, so the roads stay lined up with the terminals only
  // if both groups get the same transform.
  for (const group of [root, roads]) {
    group.position.set(appearance.translation_xz[0], 0, appearance.translation_xz[1]);
    // A positive turn about y in three.js takes +x towards -z. With the sign reversed, a positive
    // yaw takes +x towards +z.
    group.rotation.y = -appearance.yaw_radians;
    group.updateMatrixWorld(true);
  }

  const features = new Map([
    ['RCMQ-DOM', domesticRoot],
    ['RCMQ-INT', internationalRoot],
  ]);
  // The roads have left the international terminal by now, so they affect neither its tag nor its
  // height, which is rounded to 0.1 m.
  for (const [id, terminal] of features) {
    yield;
    tagFeature(terminal, id);
    terminal.userData.visualDescription = {
      height: Math.round(new Box3().setFromObject(terminal).max.y * 10) / 10,
      height_status: 'visual-estimate',
      architecture: ARCHITECTURE + (terminal === domesticRoot ? DOMESTIC_ARCHITECTURE : ''),
      accuracy: `約略定位・非實測。依 ${appearance.source_date}來源快照的航廈共用邊與長軸落位，保留原外觀比例；牆線、樓高與道路高差尚待校準，不作滑行或碰撞依據。`,
    } satisfies VisualDescription;
  }
  const coordinates = terminalFrame(appearance);
  // The holes are plain coordinates outside the placed groups, so they have to be converted to the
  // scene here.
  const groundHoles = study.records.groundHoles.map((ring) => ring.map(coordinates.toScene));
  // Only x and z are converted. The height stays as it is because the groups stand at y = 0.
  const toScene = (point: Point): Point => atHeight(coordinates.toScene(toPlanPoint(point)), point[1]);
  return { root, roads, features, groundHoles, study, toScene };
}
