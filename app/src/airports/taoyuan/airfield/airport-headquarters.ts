/*
 * Draws an office block from plain boxes. The outline is converted to the axes of Terminal 3, and
 * only the size and centre of its bounds are used from there on. The building's group sits at that
 * centre, so the part builders work with x and z measured from the middle and y from the ground.
 * They share one `Block`, whose `box` function passes the boxes on to the caller's batches.
 */
import { Box3, Group, type Object3D, Vector3 } from 'three';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import type { AddBox, BuildOperations } from '../build-operations';
import { namedMaterial } from '../palette';
import { placeInTerminalFrame, sceneToTerminal } from '../terminals/terminal-frames';

// The outline is mapped; all other sizes are estimates of the finished building, in metres.
const PODIUM_HEIGHT = 5.8;
/**
 * Storeys above the podium. Their height follows from the total: at 35 m it is (35 - 5.8) / 6, or
 * about 4.87 m.
 */
const STOREYS = 6;
const CORE_WIDTH = 3;
/**
 * Taken off the depth as a whole, so each long face stands back by half of it, 2.25 m.
 */
const WING_SETBACK = 4.5;
/**
 * A target only. The real spacing is adjusted so that a whole number of panes fits the wing.
 */
const MULLION_SPACING = 2.5;
// The upper floors end this far below the roof's surface. Otherwise their top edges would flicker through it.
const ROOF_GAP = 0.2;
type Side = (typeof BOTH_SIDES)[number];

type HeadquartersMaterials = ReturnType<typeof createHeadquartersMaterials>;
/** A drawing function and materials for the building's parts, and the size of the whole building. */
type Block = { box: AddBox; mats: HeadquartersMaterials; width: number; depth: number; height: number };

/**
 * Builds the airport company's planned office. It fills the bounds of its outline, measured along the axes of Terminal
 * 3.
 */
export function buildAirportHeadquarters(
  group: Object3D,
  feature: SceneFeature,
  batchBox: BuildOperations['batchBox'],
): void {
  const outline = (feature.points ?? []).map(([x, z]) => {
    const [localX, localZ] = sceneToTerminal('T3', x, z);
    return new Vector3(localX, 0, localZ);
  });
  // A triangle or an L-shape therefore gives a full rectangle. As the points have y = 0, the
  // centre lies on the ground.
  const bounds = new Box3().setFromPoints(outline);
  const size = bounds.getSize(new Vector3());

  const frame = placeInTerminalFrame(new Group(), 'T3');
  const building = new Group();
  building.name = '桃機總部 · 完工外觀推估';
  bounds.getCenter(building.position);
  frame.add(building);
  group.add(frame);

  // Boxes are placed by their centre. The material comes last here but before the position in
  // `batchBox`.
  const box: AddBox = (width, height, depth, x, y, z, material) =>
    batchBox(building, width, height, depth, material, x, y, z);
  const block: Block = {
    box,
    mats: createHeadquartersMaterials(),
    width: size.x,
    depth: size.z,
    height: feature.height ?? 0,
  };
  buildPodium(block);
  buildCore(block);
  buildRoofEdge(block);
  for (const side of BOTH_SIDES) buildWing(block, side);
}

function createHeadquartersMaterials() {
  return {
    blueGlass: namedMaterial('總部 · 藍玻璃', 0x2a4767, 0.28, 0.16),
    greyGlass: namedMaterial('總部 · 藍灰玻璃', 0x365969, 0.32, 0.16),
    dark: namedMaterial('總部 · 深色窗框', 0x273945, 0.65),
    silver: namedMaterial('總部 · 銀灰框帶', 0xa3a9a8, 0.59, 0.18),
    louvre: namedMaterial('總部 · 金屬遮陽板', 0x879597, 0.52, 0.22),
    smallWindow: namedMaterial('總部 · 短邊小窗', 0x9aafb4, 0.31, 0.14),
  };
}

/** Adds the glazed ground floor and the columns along its front and back. */
function buildPodium({ box, mats, width, depth }: Block): void {
  // The glass stands 5 m inside the bounds at the front and back, which leaves the columns, at 2.1
  // m, free in front of it.
  box(width - 9, PODIUM_HEIGHT, depth - 10, 0, PODIUM_HEIGHT / 2, 0, mats.greyGlass);
  // Nine columns on each side, with the outer ones 2 m from the ends. At a width of 60 m they
  // stand 7 m apart, from x = -28 to 28.
  for (let i = 0; i <= 8; i++) {
    for (const side of BOTH_SIDES) {
      const x = (i / 8 - 0.5) * (width - 4);
      box(0.85, PODIUM_HEIGHT, 0.85, x, PODIUM_HEIGHT / 2, side * (depth / 2 - 2.1), mats.silver);
    }
  }
}

/** Adds the dark part of the upper floors between the two wings. */
function buildCore({ box, mats, depth, height }: Block): void {
  const upperHeight = height - PODIUM_HEIGHT - ROOF_GAP;
  // The core is 4.5 m less deep than the wings, so it shows as a groove 2.25 m deep on both long
  // faces.
  box(CORE_WIDTH, upperHeight, depth - 9, 0, PODIUM_HEIGHT + upperHeight / 2, 0, mats.dark);
}

/**
 * The band runs from 0.35 m below the roof height to 0.01 m above it, and so covers the tops of
 * the upper floors, which end 0.2 m below.
 */
function buildRoofEdge({ box, mats, width, depth, height }: Block): void {
  box(width + 0.32, 0.36, depth - WING_SETBACK + 0.3, 0, height - 0.17, 0, mats.silver);
}

function buildWing({ box, mats, width, depth, height }: Block, side: Side): void {
  const upperHeight = height - PODIUM_HEIGHT - ROOF_GAP;
  const middle = PODIUM_HEIGHT + upperHeight / 2;
  // The roof gap is left out here, so the topmost band lies at the full height and not at the top
  // of the glass.
  const storey = (height - PODIUM_HEIGHT) / STOREYS;
  const length = (width - CORE_WIDTH) / 2;
  const wingDepth = depth - WING_SETBACK;
  // At a width of 60 m a wing is 28.5 m long with its centre at 15.75 m. It runs from the core's
  // side at 1.5 m to the end at 30 m.
  const wingX = (side * (length + CORE_WIDTH)) / 2;
  box(length, upperHeight, wingDepth, wingX, middle, 0, side < 0 ? mats.blueGlass : mats.greyGlass);

  // A wing of 28.5 m gets 11 panes of about 2.59 m. The loop below leaves out both ends, which
  // makes 10 mullions.
  const panes = Math.round(length / MULLION_SPACING);
  for (const face of BOTH_SIDES) {
    const faceZ = face * (wingDepth / 2 + 0.04);
    for (let k = 1; k < panes; k++) {
      box(0.085, upperHeight, 0.12, wingX + (k / panes - 0.5) * length, middle, faceZ, mats.dark);
    }
    // This includes the level at the top, so six storeys get seven bands of louvres, each with its
    // upper side at the floor level.
    for (let floor = 0; floor <= STOREYS; floor++) {
      const y = PODIUM_HEIGHT + floor * storey;
      box(length, 0.34, 1.03, wingX, y - 0.17, faceZ + 0.43 * face, mats.louvre);
      // The silver strip overlaps the louvre's outer edge and stands slightly proud of it on the
      // outside and on top.
      box(length, 0.14, 0.13, wingX, y - 0.06, faceZ + 0.91 * face, mats.silver);
    }
  }

  // Only the outer end gets these details, as the inner one is against the core.
  const endX = side * (width / 2 + 0.09);
  for (let k = 0; k <= 12; k++) box(0.14, upperHeight, 0.1, endX, middle, wingDepth * (k / 12 - 0.5), mats.dark);
  for (const corner of BOTH_SIDES)
    box(0.42, upperHeight, 1.25, endX, middle, corner * (wingDepth / 2 - 1.55), mats.silver);
  // Unlike the long faces, the end has no band at roof level, because each one stands on the floor
  // of its storey.
  for (let floor = 0; floor < STOREYS; floor++) {
    const y = PODIUM_HEIGHT + floor * storey;
    box(0.44, 0.85, wingDepth, endX, y + 0.43, 0, mats.silver);
    for (const half of BOTH_SIDES) {
      // The windows project less than the bands, so the bands set the building's full width.
      box(0.22, 1.4, 1.15, endX + 0.045 * side, y + 0.52 * storey, half * 0.23 * wingDepth, mats.smallWindow);
    }
  }
}
