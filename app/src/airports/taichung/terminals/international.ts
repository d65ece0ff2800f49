/*
 * Assembles the international terminal as a generator, which pauses between steps so that the
 * caller can spread the work. The steps share one `build` object: they add meshes to its root,
 * faces to its wall sheets, and members to its lists. Their order matters, because the sheets and
 * lists are turned into meshes only once the steps that fill them are done. The generator finally
 * returns the root with its materials, the records of the forecourt steps and a disposer.
 */
import { Group, type Mesh } from 'three';
import type { BuildResult } from '../../../scene/blocks/geometry/sliced-build';
import { buildElevatedEntry } from '../forecourt/elevated-entry';
import { buildTerminalForecourt } from '../forecourt/layout';
import { paintForecourtMarkings } from '../forecourt/markings';
import { buildEntrancePlatform } from '../forecourt/platform';
import { buildForecourtRamps } from '../forecourt/ramps';
import { createDisposer } from '../inventory';
import { addMembers, createSheet } from '../sheets';
import { addAnnex } from './annex';
import type { InternationalRecord } from './appearance';
import { checkInternationalTerminal } from './appearance-checks';
import { addFacades, addRearDeck, addRoof } from './hall';
import { addHallFrame } from './hall-frame';
import { createTerminalMaterials } from './materials';
import { createRoofShape } from './roof-shape';
import type { TerminalBuild } from './terminal-build';

export type InternationalTerminalStudy = BuildResult<typeof buildInternationalTerminalInSlices>;

const PANEL_M = { width: 2.4, height: 1.3 };

/** Builds the international terminal with its forecourt and its roads, in terminal coordinates. */
export function* buildInternationalTerminalInSlices(record: InternationalRecord) {
  // Runs before anything is created, so a record that fails the check leaves no geometry or
  // materials behind.
  checkInternationalTerminal(record);
  const parameters = record.estimated_parameters;
  const root = new Group();
  root.name = 'International terminal · unlocated appearance study';
  const materials = createTerminalMaterials();
  yield;
  const createWallSheet = (key: keyof TerminalBuild['walls']) =>
    createSheet(root, `Estimated international ${key}`, materials[key]);
  const walls = {
    wall: createWallSheet('wall'),
    glazing: createWallSheet('glazing'),
    annexGlazing: createWallSheet('annexGlazing'),
  };
  const build: TerminalBuild = { root, parameters, materials, walls, members: [], braces: [] };

  const roofShape = createRoofShape(parameters);
  addRoof(build, roofShape);
  yield;
  addFacades(build, roofShape);
  addRearDeck(build);
  yield;
  addAnnex(build);
  // Faces for these sheets must be added before this point. All three sheets are finished here,
  // but only the first, `wall`, is kept, so the order of the keys in `walls` matters.
  const [wall] = Object.values(walls).map((faces) => faces.finish());
  setPanelUvs(wall);
  addHallFrame(build, roofShape);
  yield;

  const platform = buildEntrancePlatform(build);
  const forecourt = buildTerminalForecourt(build);
  yield;
  const ramps = buildForecourtRamps(build, forecourt);
  yield;
  // `decks` is needed only for painting the markings. Taking it out here keeps it out of the
  // records and the root's user data.
  const { decks, ...elevated } = buildElevatedEntry(build, forecourt, platform);
  yield;
  paintForecourtMarkings(build, forecourt, decks);
  yield;
  // Comes after the forecourt steps because they receive the same `build` and its lists. A member
  // pushed later would not be drawn.
  addMembers(root, 'Estimated frame members', materials.frame, build.members);
  addMembers(root, 'Estimated shelter braces', materials.portico, build.braces);
  // Reaches only the direct children that exist by now, so parts have to be added to the root
  // before this loop. Ground surfaces receive shadows but cast none.
  for (const part of root.children) {
    part.receiveShadow = true;
    part.castShadow = !part.userData.estimatedGroundSurface;
  }

  const records = { ...platform, forecourt, ...ramps, ...elevated };
  // The fixed entries come last, so they win over a record of the same name.
  Object.assign(root.userData, records, {
    airport: 'RCMQ',
    studyOnly: true,
    georeferenced: false,
    dimensions_status: 'visual-estimate',
    trafficEligible: false,
    units: 'metres',
    roofForm: {
      sweptEnd: true,
      openTruss: true,
      externalTruss: true,
      recessedFacadeClosed: true,
      verticalEndWall: true,
      estimated: true,
      recessedEndWallX: roofShape.endWallX,
    },
  });
  return { root, materials, records, dispose: createDisposer(root, Object.values(materials)) };
}

/** Sets the texture coordinates from the position in metres, so that the panels have the same size on every wall. */
function setPanelUvs({ geometry }: Mesh): void {
  const { position, uv } = geometry.attributes;
  for (let i = 0; i < position.count; i++) {
    // Along a wall parallel to the x or z axis only one term of the sum changes, so 12 m of wall
    // spans 5 repeats of the texture. Values above 1 are fine because the wall's texture is set to
    // repeat.
    uv.setXY(i, (position.getX(i) + position.getZ(i)) / PANEL_M.width, position.getY(i) / PANEL_M.height);
  }
}
