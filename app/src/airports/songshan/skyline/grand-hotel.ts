/*
 * Builds the Grand Hotel inside a rectangle fitted to its mapped outline, with y = 0 at the given
 * ground height. The work is a generator: it adds blocks, walls, roofs, porch and forecourt to one
 * shape collector, and pauses between them so that the caller can spread the load. When all shapes
 * are in, the collector is finished into meshes. The generator's return value holds the root, the
 * frame and a function that sets the lighting, so the caller must run it to its end to get them.
 */
import type { Material, Object3D } from 'three';
import { type Polyline, range } from '../../../core/plan';
import { createMergedShapes } from '../../../scene/blocks/geometry/merged-shapes';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import type { SlicedBuild } from '../../../scene/blocks/geometry/sliced-build';
import { hideBeyond } from '../../../scene/contracts/drawing';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import { GRAND_HOTEL_ID } from '../city/tables';
import { addFrameGroup, closedRow, indices, pointToWorld, rectRing, ringAtHeight } from '../landmarks/kit';
import { HOTELS } from '../landmarks/kit/palette';
import type { CityLandmarkRecord } from '../scene-data';
import { createHotelMaterials, type Hotel } from './grand-hotel-materials';
import { addLowerRoof, addUpperRoof, upperRoofProfile } from './grand-hotel-roofs';
import { fitMinAreaRectangle } from './min-area-rectangle';
import { addQuadRows, type Wall, wallsOfBlock } from './solids';

const FLOORS = 14;
const FOUNDATION_DEPTH_M = 0.35;
/**
 * The glazed block in `addInnerBlocks` is 6.4 m high around y = 56.3, so it spans exactly this
 * floor and ceiling. Those numbers, and the heights in `addGallery`, have to move together with
 * these.
 */
const GALLERY = { floor: 53.1, ceiling: 59.5, recess: 2.5, closedInnerEnvelope: true };
/** Wider than the porch, with room for a car in front of its steps. Estimated. */
const FORECOURT = { widthM: 58, depthM: 35, underHotelM: 3 };
const TILE_RIBS_VISIBLE_M = 2500;
/**
 * Emissive intensity at full decorative light. Each key must be the name of a hotel material,
 * because `setLighting` looks the material up by it.
 */
const GLOW = { tiles: 0.48, tileRibs: 0.37, vermilion: 0.12, cream: 0.13 };
/** Share of lit hotel windows at the busiest time of the evening. */
const MAX_LIT_SHARE = 0.11;

/** `windows` is the brightness of the rooms, or the share of lit windows for each kind of building. */
type HotelLighting = { decorative?: number; windows?: number | readonly number[] };

/**
 * A plain number passes through unchanged. From a list, the hotels' share is scaled so that 0.11
 * gives full brightness and 0.055 gives half. A list without an entry for hotels gives dark rooms.
 */
function hotelRoomBrightness(brightnessOrLitShares: number | readonly number[]): number {
  if (typeof brightnessOrLitShares === 'number') return brightnessOrLitShares;
  const litShareOfHotels = brightnessOrLitShares[HOTELS] ?? 0;
  return Math.min(1, litShareOfHotels / MAX_LIT_SHARE);
}

/** Builds the hotel. Its porch lies on the −z side of the rectangle that is fitted to its outline. */
export function* buildGrandHotelInSlices(
  parent: Object3D,
  { points = [] }: CityLandmarkRecord,
  ground = 0,
  heightAt: GroundHeight = () => ground,
) {
  const frame = fitMinAreaRectangle(points);
  const root = addFrameGroup(parent, frame, ground, 'Taipei Grand Hotel · golden double-eaved palace');
  // The walls stand inside the fitted rectangle: a frame of 100 by 50 m gives walls of 95 by 38 m.
  // The roofs are sized from these walls and reach beyond them.
  const [width, depth] = [0.95 * frame.width, 0.76 * frame.depth];
  const hotel: Hotel = { ...createHotelMaterials(), shapes: createMergedShapes(root), width, depth };
  root.userData = {
    sourceIds: [GRAND_HOTEL_ID],
    frame,
    architecturalEstimate: true,
    floors: FLOORS,
    roofType: 'double-eaved hip-and-gable with swept corners',
    sources: ["the hotel's own page", "the city's tourism page", 'a museum collection record'],
    upperGallery: GALLERY,
    roofSection: upperRoofProfile(hotel),
  };

  /** Returns the y of a foundation's foot, which lies below the hillside at all corners. The hotel stands on y = 0. */
  const foundationFootY = (base: Polyline) =>
    Math.min(0, ...base.map((corner) => heightAt(...pointToWorld(frame, corner)) - ground - FOUNDATION_DEPTH_M));
  // If the lowest corner of the hillside is 4 m below `ground`, the foot is at −4.35. On ground
  // that rises at all corners by more than the foundation's depth, it stays at 0.
  yield* addHotelInSlices(hotel, foundationFootY(rectRing(width, depth)));
  addForecourt(hotel, foundationFootY);
  yield;
  // Has to follow the last added shape. The materials identify the meshes: the light strips
  // receive no shadow, and the fine tile ribs are hidden at a distance.
  for (const mesh of hotel.shapes.finish()) {
    mesh.receiveShadow = mesh.material !== hotel.lightStrips;
    if (mesh.material === hotel.tileRibs) hideBeyond(TILE_RIBS_VISIBLE_M, mesh);
  }

  // An omitted value counts as 0, so a call with `windows` alone also switches the decorative
  // lights off. The light strips fade by opacity, the other materials by emissive intensity.
  function setLighting({ decorative: decorativeLevel = 0, windows = 0 }: HotelLighting): void {
    for (const [name, glow] of Object.entries(GLOW))
      hotel[name as keyof typeof GLOW].emissiveIntensity = glow * decorativeLevel;
    hotel.litWindows.emissiveIntensity = 0.65 * hotelRoomBrightness(windows);
    hotel.lightStrips.opacity = 0.8 * decorativeLevel;
  }
  return { root, frame, lighting: setLighting };
}

/**
 * Pauses after each wall and after each roof or porch, the points where the work divides into
 * pieces of moderate size.
 */
function* addHotelInSlices(hotel: Hotel, footY: number): SlicedBuild<void> {
  const { shapes, width, depth } = hotel;
  addInnerBlocks(hotel, footY);
  for (const wall of wallsOfBlock(shapes, width, depth)) {
    addGlazingAndColumns(hotel, wall, LOBBY);
    for (const storey of range(1, FLOORS, 1)) addGuestRoomStorey(hotel, wall, storey);
    addGallery(hotel, wall);
    addEaveBeamsAndLights(hotel, wall);
    yield;
  }
  for (const add of [addLowerRoof, addUpperRoof, addPorch]) {
    add(hotel);
    yield;
  }
}

/** Adds the blocks behind the columns and balconies. */
function addInnerBlocks({ shapes, width, depth, stone, glazing, vermilion }: Hotel, footY: number): void {
  // The block reaches from the foot up to y = 1, where the lobby begins. With a foot at −4 it is 5
  // m high and centred at −1.5.
  const foundation = { width, height: 1 - footY, depth, y: (footY + 1) / 2, material: stone };
  const lobby = { width: width - 4, height: 5, depth: depth - 6, y: 3.5, material: glazing };
  const eaveDeck = { width: width + 1, height: 0.6, depth: depth + 1, y: 50.2, material: vermilion };
  const gallery = {
    width: width - 2 * GALLERY.recess,
    height: 6.4,
    depth: depth - 2 * GALLERY.recess,
    y: 56.3,
    material: glazing,
  };
  for (const block of [foundation, lobby, eaveDeck, gallery])
    shapes.box(block.width, block.height, block.depth, 0, block.y, 0, block.material);
}

const countBays = ({ runsAlongX }: Wall) => (runsAlongX ? 24 : 12);
/**
 * There is one column more than there are bays, so both ends get one. A wall of 96 m along x has
 * bays of 4 m and columns from −48 to 48.
 */
const columnPositions = (wall: Wall) =>
  indices(countBays(wall) + 1).map((k) => wall.length * (k / countBays(wall) - 0.5));

type Storey = { middleY: number; height: number; columnRadius: number };
const LOBBY: Storey = { middleY: 3.5, height: 5, columnRadius: 0.44 };

/**
 * The third argument of a wall's `box` and `point` is the distance out from the wall, so the
 * glazing at −2.8 lies behind the columns. Lobby columns run from y = 1 to 6.2, which takes them
 * into the first balcony slab.
 */
function addGlazingAndColumns({ shapes, glazing, vermilion }: Hotel, wall: Wall, storey: Storey): void {
  const { length, box, point } = wall;
  const { middleY, height, columnRadius } = storey;
  box(0, middleY, -2.8, length - 4, height, 0.35, glazing);
  const [footY, topY] = [middleY - height / 2, middleY + height / 2 + 0.2];
  for (const along of columnPositions(wall))
    shapes.strut(point(along, footY, 0.05), point(along, topY, 0.05), columnRadius, vermilion);
}

/** Adds a storey of guest rooms with a balcony. */
function addGuestRoomStorey(hotel: Hotel, wall: Wall, storey: number): void {
  const { vermilion, cream, litWindows } = hotel;
  const { runsAlongX, length, box } = wall;
  // Storeys are 3.4 m apart and start on top of the lobby at y = 6: storey 1 is centred at 7.7,
  // storey 2 at 11.1.
  const [y, height] = [6 + (storey - 0.5) * 3.4, 2.85];
  addGlazingAndColumns(hotel, wall, { middleY: y, height, columnRadius: 0.31 });
  // The slab reaches from 2.5 m behind the wall's plane to 1.5 m in front of it.
  box(0, y - height / 2, -0.5, length, 0.35, 4, vermilion);
  box(0, y - 0.1, 0, length, 0.28, 0.22, cream);
  const columns = columnPositions(wall);
  for (const along of columns) box(along, y - 0.65, 0, 0.12, 0.9, 0.14, cream);

  const bayWidth = length / countBays(wall);
  const windowWidth = (runsAlongX ? 0.63 : 0.6) * bayWidth;
  for (const bay of indices(countBays(wall))) {
    // The lit pane lies 5 mm in front of the glazing, so the two surfaces don't flicker. On a long
    // wall, storey 1 has bay 3 lit, since (21 + 3) % 11 is 2, while bay 0 gives 3 and stays dark.
    if (isRoomLit(wall, storey, bay)) box(columns[bay] + bayWidth / 2, y, -2.58, windowWidth, 1.9, 0.08, litWindows);
  }
}

/** Lights some rooms as if by chance, but always the same ones. */
const isRoomLit = ({ runsAlongX }: Wall, storey: number, bay: number): boolean =>
  runsAlongX ? (7 * bay + 3 * storey) % 11 < 3 : (5 * bay + storey) % 9 < 2;

/**
 * The gallery has two layers. Posts and lit panes follow the recessed glass and divide its shorter
 * length, while the round columns stand on the outer wall's plane and divide the full length. Both
 * use the same number of bays, so the inner ones are slightly narrower.
 */
function addGallery({ shapes, vermilion, cream, litWindows }: Hotel, wall: Wall): void {
  const { runsAlongX, length, box, point } = wall;
  const innerLength = length - 2 * GALLERY.recess;
  const innerBay = innerLength / countBays(wall);
  const [railY, glazingY, columnTopY] = [55, 56.3, 59.1];
  box(0, railY, -2.45, innerLength, 0.28, 0.18, vermilion);
  for (const k of indices(countBays(wall))) {
    const along = k * innerBay - innerLength / 2;
    box(along, glazingY, -2.43, 0.23, 6.4, 0.22, vermilion);
    // Lights panes 2, 7, 12, 17 and 22 on a long wall, and 1, 5 and 9 on a short one.
    const isPaneLit = runsAlongX ? k % 5 === 2 : k % 4 === 1;
    if (isPaneLit) box(along + innerBay / 2, 56.6, -2.38, 0.7 * innerBay, 2.8, 0.08, litWindows);
  }
  for (const along of columnPositions(wall))
    shapes.strut(point(along, GALLERY.floor, 0), point(along, columnTopY, 0), 0.29, vermilion);
  if (runsAlongX) addBalustrade(wall, cream);
}

function addBalustrade(wall: Wall, material: Material): void {
  const { length, box } = wall;
  const bay = length / countBays(wall);
  for (const along of columnPositions(wall)) box(along, 54.4, 0.2, 0.13, 1.2, 0.16, material);
  // The extra bay in the length lets the rails run half a bay past the last column at each end.
  for (const railY of [53.9, 55]) box(0, railY, 0.2, length + bay, 0.15, 0.18, material);
}

/** Adds the beams and stepped brackets under both roofs, and the light strips that illuminate them. */
function addEaveBeamsAndLights({ vermilion, green, lightStrips }: Hotel, wall: Wall): void {
  const { runsAlongX, length, box } = wall;
  box(0, 50.7, 5, length + 9, 0.13, 0.25, lightStrips);
  // Walls along z get the lower light strip but no beams, brackets or upper strip.
  if (!runsAlongX) return;
  box(0, 56, 5, length + 8, 0.13, 0.25, lightStrips);
  for (const y of [49.7, 57.8]) {
    box(0, y, 1, length + 3, 0.6, 1.2, vermilion);
    for (const along of columnPositions(wall)) addBracket(wall, along, y, green);
  }
}

/** Adds a bracket of three steps, each longer than the one below and farther out. */
function addBracket({ box }: Wall, along: number, y: number, material: Material): void {
  // The steps are 1.3, 1.8 and 2.3 m long, and their centres lie 1, 1.6 and 2.2 m out from the
  // wall.
  for (const step of indices(3)) box(along, y + 0.32 * step, 1 + 0.6 * step, 1.3 + 0.5 * step, 0.22, 1.5, material);
}

/** Adds the level ground in front of the porch. Its retaining walls reach below the surface of the hillside. */
function addForecourt({ shapes, depth, stone, cream }: Hotel, foundationFootY: (base: Polyline) => number): void {
  const [wide, deep] = [FORECOURT.widthM, FORECOURT.depthM];
  // Places the ground so that its rear edge lies 3 m inside the hotel's front wall and leaves no
  // gap. With a depth of 60 m the centre is at −44.5, and the ground runs from −62 to −27.
  const z = FORECOURT.underHotelM - (depth + deep) / 2;
  const foot = foundationFootY(rectRing(wide, deep, 0, z));
  // The top is level with the hotel's y = 0, and the block hangs down from there to `foot`, which
  // is never above 0.
  shapes.box(wide, -foot, deep, 0, foot / 2, z, stone);
  // Low walls stand on three edges, moved inward by half their thickness so that their outer faces
  // are flush with the block. The side towards the hotel stays open.
  shapes.box(wide, 1, 0.4, 0, 0.5, z - deep / 2 + 0.2, cream);
  for (const side of BOTH_SIDES) shapes.box(0.4, 1, deep, side * (wide / 2 - 0.2), 0.5, z, cream);
}

function addPorch({ shapes, depth, stone, cream, vermilion, tiles, green }: Hotel): void {
  // The base is 21 m deep around this centre, so it reaches 2.5 m behind the hotel's front wall
  // and joins it.
  const z = -depth / 2 - 8;
  shapes.box(42, 2, 21, 0, 1, z, stone);
  // The first step is the lowest and the farthest from the hotel.
  for (const step of indices(6)) shapes.box(38, 0.3, 1.3, 0, 0.15 + 0.14 * step, z - 13 + 0.65 * step, cream);
  for (const columnX of [-19, -6.3, 6.3, 19]) {
    for (const columnZ of [z - 7, z + 6]) {
      shapes.strut([columnX, 2, columnZ], [columnX, 9.2, columnZ], 0.48, vermilion);
    }
  }
  shapes.box(45, 0.7, 22, 0, 9, z, vermilion);
  // The rings run from the eaves inward. The second is lower than the first, which turns the eaves
  // up, and the last is the highest.
  const roofSections = [
    { wide: 47, deep: 24, y: 10 },
    { wide: 43, deep: 20, y: 9.4 },
    { wide: 31, deep: 9, y: 12.1 },
  ];
  addQuadRows(
    shapes,
    roofSections.map(({ wide, deep, y }) => closedRow(ringAtHeight(rectRing(wide, deep, 0, z), y))),
    tiles,
  );
  // The roof's rings leave an opening of 31 by 9 m at the top, and this panel closes it.
  shapes.box(31, 0.2, 9, 0, 12.08, z, green);
}
