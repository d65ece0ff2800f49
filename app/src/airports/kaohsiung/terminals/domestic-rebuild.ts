/*
 * Builds a terminal's covered walkways, front details, sign and roof parapets from one feature
 * record, as a generator that works in slices. Parts with the walkway profile get a floor, a
 * barrel roof, beams and columns, and all other parts get parapets only. The boxes on the front
 * come from a table of sizes and positions, placed with the frontage coordinates. The group hangs
 * on the parent from the start, so it is complete only once the caller has run the generator to
 * its end.
 */
import { type Group, type Material, MathUtils, MeshStandardMaterial, type Object3D } from 'three';
import { edgesOf, evenlySpaced, planLine, signedArea } from '../../../core/plan';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { paintTexture } from '../../../scene/blocks/geometry/painted-texture';
import { addGroup } from '../../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { createBeamBatch } from '../kit/instances';
import { addBox, extrudeFootprint } from '../kit/meshes';
import { evenlySpacedWithMaxGap } from '../kit/profiles';
import type { KaohsiungMaterials } from '../materials';
import type { FeaturePart, KaohsiungFeature } from '../scene-data';
import { createFrontageCoordinates } from './domestic-frontage';
import { domesticBlueSteel, domesticCreamRoof, domesticGlass, domesticMetal } from './materials';
import { DOMESTIC_HALL, WALKWAY_PROFILE, withDomesticHallHeight } from './parts';
import type { DomesticDetail } from './records';
import { buildBarrelRoof } from './walkway-roof';

// Metres, estimated by eye.
const FLOOR = { base: 0.035, thickness: 0.16 };
const ROOF_BEAM = { minLength: 1, y: 3.15, section: [0.24, 0.5] } as const;
/**
 * `base` must equal the top of the floor, 0.035 + 0.16 = 0.195, or the columns would float above
 * it or sink into it.
 */
const COLUMN = {
  spacing: 7,
  fromCorner: 0.2,
  inset: 0.12,
  base: 0.195,
  top: 3.27,
  section: 0.26,
  footing: 0.65,
  cell: 0.5,
};
const PIER_SPACING_M = 7;
/**
 * Horizontal scale of the letters. The sign's board stretches its texture sixfold, and letters of normal width could
 * not be read.
 */
const LETTER_NARROWING = 0.35;
/**
 * `hallFrontEdges` are indices into the edges of the hall's outline, so they hold only while its
 * points keep their order and starting point.
 */
const PARAPET = { belowRoof: 0.3, section: [0.3, 0.35], hallFrontEdges: [4, 5] } as const;

type Frontage = DomesticDetail['frontage'];

/** Builds the domestic terminal's covered walkways and the details on its roof and front. */
export function* buildDomesticPhotoRebuildInSlices(
  parent: Object3D,
  { parts = [], domestic_detail: detail }: KaohsiungFeature,
  materials: KaohsiungMaterials,
): SlicedBuild<Group | undefined> {
  if (!detail) return undefined;
  const group = addGroup(parent, 'domestic-photo-rebuild', {
    accuracy:
      'Photos and official floorplan; support spacing and facade dimensions are visual estimates, no gate/stand mapping',
  });
  const walkways = parts.filter(({ render_profile }) => render_profile === WALKWAY_PROFILE);
  const buildings = parts.filter((part) => !walkways.includes(part));
  yield* addWalkwaysInSlices(group, walkways, detail.frontage, materials);
  addFrontageParts(group, detail.frontage, materials);
  yield;
  addParapets(group, buildings, materials.building);
  return group;
}

function* addWalkwaysInSlices(
  group: Object3D,
  walkways: readonly FeaturePart[],
  frontage: Frontage,
  materials: KaohsiungMaterials,
): SlicedBuild<void> {
  const steel = domesticBlueSteel(materials);
  // The order of the materials must match the names on the left. The batches serve all walkways
  // and are finished after the last one.
  const [beams, columns, footings] = [steel, steel, materials.concrete].map((material) =>
    createBeamBatch(group, material),
  );
  // Shared by all walkways, so that walkways which touch do not get two columns in one place.
  const occupiedCells = new Set<string>();
  for (const walkway of walkways) {
    const floor = extrudeFootprint(walkway.points, FLOOR.thickness, FLOOR.base, materials.concrete);
    floor.name = 'domestic-covered-path-floor';
    group.add(buildBarrelRoof(walkway, frontage, domesticCreamRoof(materials)), floor);
    // The sign follows the direction in which the outline runs, so the inset leads inside for
    // either direction.
    const inward = Math.sign(signedArea(walkway.points));
    for (const [from, to] of edgesOf(walkway.points)) {
      const { length, toWorld } = planLine(from, to);
      // A shorter edge gets neither a beam nor columns. The limit also keeps the clamp's bounds in
      // order, which needs a length of at least 0.4.
      if (length < ROOF_BEAM.minLength) continue;
      beams.beam([from[0], ROOF_BEAM.y, from[1]], [to[0], ROOF_BEAM.y, to[1]], ...ROOF_BEAM.section);
      for (const dueAlong of evenlySpacedWithMaxGap(0, length, COLUMN.spacing)) {
        // Moves the columns at the ends away from the corners: on an edge of 10 m, 0 becomes 0.2
        // and 10 becomes 9.8.
        const along = MathUtils.clamp(dueAlong, COLUMN.fromCorner, length - COLUMN.fromCorner);
        const [x, z] = toWorld(along, inward * COLUMN.inset);
        // Snaps to a grid of 0.5 m to find duplicates. At a right-angled corner at (0, 0), the two
        // edges propose (0.2, 0.12) and (0.12, 0.2); both give the cell `0,0`, and only the first
        // column is built.
        const cell = `${Math.round(x / COLUMN.cell)},${Math.round(z / COLUMN.cell)}`;
        if (occupiedCells.has(cell)) continue;
        occupiedCells.add(cell);
        columns.beam([x, COLUMN.base, z], [x, COLUMN.top, z], COLUMN.section);
        // The footing fills the height of the floor slab, so its wider outline ends level with the
        // floor.
        footings.beam([x, FLOOR.base, z], [x, COLUMN.base, z], COLUMN.footing);
      }
    }
    yield;
  }
  columns.finish('domestic-covered-path-columns').userData = { base_height: COLUMN.base, top_height: COLUMN.top };
  footings.finish('domestic-covered-path-footings');
  beams.finish('domestic-roof-beams');
}

/**
 * Equal boxes along the terminal's front. There is one for each combination of a share of the front's length, a
 * distance `fromWall` towards the road and a height `y`.
 */
type FrontagePart = [
  name: string,
  material: Material,
  size: Point,
  positions: { shares: number[]; fromWall: number[]; y: number[] },
];

function addFrontageParts(group: Object3D, frontage: Frontage, materials: KaohsiungMaterials): void {
  const { length, yaw, pointAt } = createFrontageCoordinates(frontage);
  const { building, concrete } = materials;
  const [glass, metal] = [domesticGlass(materials), domesticMetal(materials)];
  // Piers are given as shares of the length, with gaps of at most 7 m: a front of 100 m is divided
  // into 15 gaps of about 6.67 m.
  const [middle, ends, piers] = [[0.5], [0.07, 0.93], evenlySpaced(0, 1, Math.ceil(length / PIER_SPACING_M))];
  // A negative `fromWall` lies behind the wall: the central roof, 20 deep at −37, covers 27 to 47
  // m behind it. Some rows depend on each other. The service head's front is at −7 + 3.5 = −3.5,
  // and the vents at −3.46 with a depth of 0.08 sit right on it, so they must be moved together.
  const frontageParts: FrontagePart[] = [
    ['domestic-raised-central-roof', building, [length, 2.5, 20], { shares: middle, fromWall: [-37], y: [8.75] }],
    ['domestic-front-white-pier', building, [0.5, 6.5, 0.55], { shares: piers, fromWall: [0.24], y: [3.45] }],
    ['domestic-canopy-outrigger', building, [0.19, 0.28, 3.3], { shares: piers, fromWall: [1.65], y: [6.62] }],
    [
      'domestic-horizontal-fascia',
      building,
      [length, 0.09, 0.16],
      { shares: middle, fromWall: [0.28], y: [7.05, 7.25, 7.45] },
    ],
    [
      'domestic-upper-gallery-glass',
      glass,
      [length - 0.5, 0.85, 0.09],
      { shares: middle, fromWall: [0.08], y: [6.15] },
    ],
    ['domestic-roof-service-head', building, [8, 2.4, 7], { shares: ends, fromWall: [-7], y: [8.79] }],
    ['domestic-roof-head-vent', metal, [6, 0.1, 0.08], { shares: ends, fromWall: [-3.46], y: [8.1, 8.35, 8.6, 8.85] }],
    ['domestic-low-roof-equipment', metal, [5, 0.9, 3], { shares: [0.25, 0.43, 0.7], fromWall: [-10], y: [8.05] }],
    ['domestic-upper-curb-walkway', concrete, [length, 0.28, 2.5], { shares: middle, fromWall: [1.25], y: [4.19] }],
    [
      'domestic-upper-walkway-rail',
      building,
      [length, 0.1, 0.12],
      { shares: middle, fromWall: [0.25, 2.45], y: [4.85] },
    ],
  ];
  // Without a texture there is no material, and the front is built without its sign.
  const lettering = createNameSignMaterial();
  if (lettering)
    frontageParts.push([
      'domestic-terminal-sign',
      lettering,
      [70, 0.7, 0.035],
      { shares: middle, fromWall: [0.38], y: [7.35] },
    ]);
  // Places every combination of the three lists; the vents, with two shares, one distance and four
  // heights, make eight boxes.
  for (const [name, material, size, { shares, fromWall: distances, y: heights }] of frontageParts) {
    for (const share of shares) {
      for (const fromWall of distances) {
        for (const y of heights) addBox(group, name, size, pointAt(share, fromWall, y), yaw, material);
      }
    }
  }
}

function createNameSignMaterial(): Material | null {
  const map = paintTexture(2048, 128, (pen, width, height) => {
    pen.fillStyle = '#d9dfe0';
    pen.fillRect(0, 0, width, height);
    pen.fillStyle = '#173b70';
    pen.font = 'bold 84px Inter,sans-serif';
    // The board is 70 / 0.7 = 100 times as wide as high, the canvas only 16 times, so the texture
    // is stretched 6.25-fold. Letters scaled by 0.35 thus end up about 2.2 times their normal
    // width. The transform also moves the origin to the canvas's centre, where the text is drawn.
    pen.setTransform(LETTER_NARROWING, 0, 0, 1, width / 2, height / 2);
    pen.fillText('國內線航廈  Domestic Terminal', 0, 0);
  });
  return map && new MeshStandardMaterial({ map, roughness: 0.8 });
}

function addParapets(group: Object3D, buildings: readonly FeaturePart[], material: Material): void {
  const parapets = createBeamBatch(group, material);
  // The hall's height is adjusted first, because the parapets' level is derived from it.
  for (const { name, points, height = 0 } of buildings.map(withDomesticHallHeight)) {
    const y = height - PARAPET.belowRoof;
    edgesOf(points).forEach(([from, to], i) => {
      // Skips just this edge; the hall's other edges keep their parapets.
      if (name === DOMESTIC_HALL.name && PARAPET.hallFrontEdges.some((edge) => edge === i)) return;
      parapets.beam([from[0], y, from[1]], [to[0], y, to[1]], ...PARAPET.section);
    });
  }
  parapets.finish('domestic-roof-parapets');
}
