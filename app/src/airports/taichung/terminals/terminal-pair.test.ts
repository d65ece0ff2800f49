/*
 * Tests the assembled terminals in four ways: rejected records, faces seen from outside,
 * clerestories on a forked outline, and walls on a shared edge. The rejection cases place a
 * changed copy of the shipped record and compare the error message. The geometry tests build real
 * meshes and cast rays at them, so that they check where a surface is and which way it faces, not
 * how it was made. The last two tests bypass the full assembly and call the builders with small
 * outlines whose results can be worked out by hand.
 */
import { Group, type Mesh, type Object3D, Raycaster, Vector3 } from 'three';
import { expect, test } from 'vitest';
import { TERMINAL_APPEARANCE } from '../../../../../data/airports/taichung/terminal-appearance';
import type { PlanPoint } from '../../../core/plan';
import { createGroundLook } from '../../../scene/blocks/geometry/ground-look';
import { withoutPauses } from '../../../scene/blocks/geometry/sliced-build';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import { createTaichungMaterials } from '../site';
import type { TerminalAppearance } from './appearance';
import { buildDomesticCurvedRoof } from './domestic-roof';
import { buildTerminalMassing } from './massing';
import { assembleTerminalComplexInSlices, placeTerminalAppearanceInSlices } from './terminal-pair';

/**
 * The builders are generators that pause between steps. Wrapped like this they run in one call, so
 * that a test gets the result, or the error, directly.
 */
const placeTerminalAppearance = withoutPauses(placeTerminalAppearanceInSlices);
const assembleTerminalComplex = withoutPauses(assembleTerminalComplexInSlices);

const materials = createTaichungMaterials(createGroundLook({ countryside: 0, axis: [1, 0] }));
const { international, complex } = TERMINAL_APPEARANCE;
const PARAMETERS = 'international.estimated_parameters';

/** Returns the shipped record with other values at some paths. */
function changeRecord(changes: Record<string, unknown>): TerminalAppearance {
  // The clone keeps the changes of one case out of the imported record, which the other tests read
  // too.
  const record = structuredClone(TERMINAL_APPEARANCE);
  for (const [path, value] of Object.entries(changes)) {
    // A path names nested properties, and numbers in it are array indices:
    // `complex.join_edge_m.0.0` is the first number of the first point.
    const names = path.split('.');
    // Taking the last name off first makes the walk below stop at the object that holds the value.
    // That object must be reached by reference for the assignment to change the record.
    const last = names.pop()!;
    // The assignment goes through the property's normal setter, so setting `points.length` to 3
    // really cuts the array down to three points.
    Object.assign(
      names.reduce<object>((part, name) => Reflect.get(part, name), record),
      { [last]: value },
    );
  }
  return record;
}

/** Returns the first face that a ray hits from its front. */
const firstHit = (object: Object3D, from: [number, number, number], towards: [number, number, number]) =>
  new Raycaster(new Vector3(...from), new Vector3(...towards)).intersectObject(object)[0];

// Each case gives the changed paths and a text that the error must contain. The text matters as
// much as the failure, because it shows which check turned the record down.
test.each<[Record<string, unknown>, string]>([
  [{ scale: '1', 'complex.airport': 'RCKH' }, '航廈落位必須是未實測的剛性預覽'],
  [{ translation_xz: [10_000, 0] }, '航廈落位必須是未實測的剛性預覽'],
  [{ 'complex.join_edge_m.0.0': -105.001 }, 'Terminal assembly requires bounded unlocated domestic geometry'],
  [{ international: undefined }, 'Terminal assembly requires bounded unlocated domestic geometry'],
  [
    { 'complex.domestic_extension.roof_rise_m': 5, [`${PARAMETERS}.length_m`]: 1 },
    'Invalid domestic end extension estimate',
  ],
  [{ 'complex.domestic.points.length': 3 }, 'Invalid domestic end extension estimate'],
  [{ 'complex.domestic.points.3': [-310, -27.28] }, 'Invalid domestic end extension estimate'],
  [{ [`${PARAMETERS}.unknown`]: '3' }, 'International appearance requires bounded unlocated model estimates'],
  [
    { [`${PARAMETERS}.roof_seam_drop_m`]: 0.39, [`${PARAMETERS}.canopy_count`]: 3 },
    'Invalid shallow roof form estimate',
  ],
  [{ [`${PARAMETERS}.canopy_count`]: 4.5 }, 'Invalid photo-relative roof or shelter estimate'],
  [{ [`${PARAMETERS}.roof_end_road_m`]: 124 }, 'Invalid annotated roof cuts or exposed deck'],
  [{ [`${PARAMETERS}.annex_height_m`]: 15 }, 'Invalid lower annex model estimate'],
  [{ [`${PARAMETERS}.forecourt_island_inset_m`]: 11 }, 'Invalid open arcade or photo-relative driveway estimate'],
  [{ [`${PARAMETERS}.elevated_entry_height_m`]: 5 }, 'Invalid estimated entrance ramp levels'],
  [{ 'complex.domestic.height': 10 }, 'Domestic roof requires explicit bounded model estimates'],
  [{ 'complex.domestic.points.0.0': -225 }, 'Short domestic roof must be a partial bay'],
])('rejects a record changed by %j', (changes, message) => {
  // The call is wrapped in a function so that `expect` can catch the error, whether it comes from
  // the placement check or from a later step of the build.
  expect(() => placeTerminalAppearance(changeRecord(changes))).toThrow(message);
});

test('every face of the terminals is visible from outside', () => {
  const { root, setDomesticVisible } = assembleTerminalComplex(international, complex);
  // Each entry holds a start point, a direction and a part of the expected mesh name. A face wound
  // the wrong way lets its ray through, so the ray reports whatever lies behind it.
  const looks: [Parameters<typeof firstHit>[1], Parameters<typeof firstHit>[2], string][] = [
    [[1, 4, -60], [0, 0, 1], 'international glazing'],
    [[1, 7, 30], [0, 0, -1], 'international wall'],
    [[1, 50, 1], [0, -1, 0], 'broad curved roof'],
    [[67, 21.8, 1], [-1, 0, 0], 'international glazing'],
    [[174, 1, -20], [0, 1, 0], 'open-annex soffit'],
    [[175, 4, -7], [-1, 0, 0], 'international glazing'],
    [[-240, 13.9, 1], [-1, 0, 0], 'domestic glazing'],
    [[-340, 3, -20], [1, 0, 0], 'extension wall'],
    [[-100, 50, 20], [0, -1, 0], 'short fifth roof'],
    [[-95, 50, -20], [0, -1, 0], 'Exposed lower flat roof'],
    [[1, 1, 34], [0, 1, 0], 'deck underside'],
    [[1, 5, 34], [0, 0, 1], 'parapets'],
    [[195, 1, -15], [0, -1, 0], 'forecourt carriageway'],
  ];
  // A ray that hits nothing gives an undefined name, which fails as well. The message names the
  // start point, since the loop runs many checks in one test.
  for (const [from, towards, name] of looks)
    expect(firstHit(root, from, towards)?.object.name, `from ${from}`).toContain(name);

  // Raycasting ignores `visible`, so the wall between the terminals is checked by its flag: hidden
  // while the domestic terminal stands against it, shown once that is gone.
  const endWall = root.getObjectByName('Rear flat-roof end wall')!;
  expect(endWall.visible).toBe(false);
  setDomesticVisible(false);
  expect(endWall.visible).toBe(true);
});

test('a bay boundary that crosses a forked outline twice gets two clerestories', () => {
  // biome-ignore format: round the outline, clockwise
  const points: PlanPoint[] = [[0, 30], [40, 30], [40, 20], [10, 20], [10, 10], [40, 10], [40, 0], [0, 0]];
  // Two bays over a length of 40 put the boundary at x = 20. There it crosses both arms of the
  // outline, at z from 0 to 10 and from 20 to 30, but not the notch between them.
  const roof = buildDomesticCurvedRoof(
    { ...complex.domestic, points, roof_study: { ...complex.domestic.roof_study, bays: 2 } },
    materials,
  );
  // The ray starts just past the boundary and looks back at it. In the notch, at z = 15, there is
  // no clerestory to stop it, and it goes on to the wall at x = 10.
  const xAt = (z: number) => firstHit(roof, [21, 12.5, z], [-1, 0, 0]).point.x;
  expect([5, 15, 25].map(xAt)).toEqual([20, 10, 20].map((x) => expect.closeTo(x)));
});

test('where two plain terminals share an edge, only the higher one has a wall there, above the roof of the other', () => {
  const block = (x: number, height: number): SceneFeature => ({
    id: `${x}`,
    kind: 'terminal',
    center: [x + 5, 5],
    height,
    height_status: 'visual-estimate',
    // biome-ignore format: round the outline
    points: [[x, 0], [x + 10, 0], [x + 10, 10], [x, 10]],
  });
  // The blocks are 10 m squares that meet at x = 10, the left one 3 m high and the right one 40 m.
  const pair = [block(0, 3), block(10, 40)];
  const [low, high] = pair.map((terminal) => {
    const group = new Group();
    buildTerminalMassing(group, terminal, pair, materials);
    return group.children[1] as Mesh;
  });
  // A wall takes two triangles, or six indices. The low block has three walls, as its fourth side
  // is against the higher block.
  expect(low.geometry.index!.count).toBe(3 * 6);
  expect(firstHit(high, [5, 4, 5], [1, 0, 0]).point.x).toBe(10);
  // At a height of 2 the ray passes below the foot of the wall, which starts at 3. The far wall at
  // x = 20 faces away from the ray and does not count.
  expect(firstHit(high, [5, 2, 5], [1, 0, 0])).toBeUndefined();
  expect(() => buildTerminalMassing(new Group(), block(0, 2.9), [], materials)).toThrow(
    '航廈量體必須標示有效模型估計高度',
  );
});
