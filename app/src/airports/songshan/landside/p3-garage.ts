/*
 * Builds a multi-storey car park with barred wall openings, a stair tower, an entrance and signs.
 * The parts are first placed in scene coordinates, the walls along the outline and the others at
 * fixed positions. As the last step the whole group is turned about its centre, which works only
 * for parts that are already in it. The tower, entrance and signs do not follow a changed outline.
 */
import { type Material, Mesh, MeshBasicMaterial, type Object3D, PlaneGeometry } from 'three';
import { type PlanPoint, type Polyline, range, rangeInclusive } from '../../../core/plan';
import { createMergedShapes, type MergedShapes, type Point } from '../../../scene/blocks/geometry/merged-shapes';
import { paintTexture } from '../../../scene/blocks/geometry/painted-texture';
import { BOTH_SIDES } from '../../../scene/blocks/geometry/scene-objects';
import type { SceneFeature } from '../../../scene/contracts/scene-data';
import type { SongshanBuildTools } from '../build-tools';
import { type WallEdge, wallEdges } from '../edges';
import type { SongshanMaterials } from '../palette';

export type GarageFeature = SceneFeature & { mapped_points?: Polyline; rotation_y?: number };

const WALL_HEIGHT_M = 12.8;
/**
 * Shorter walls stay plain: they get neither openings nor a parapet.
 */
const MIN_WALL_WITH_OPENINGS_M = 14;
const DECKS_Y = [2.1, 5.7, 9.3];
/**
 * A slight turn of about 1.1° that the tower, the signs and parts of the portal have on their own.
 * The feature's rotation is added to it later, when the group turns.
 */
const YAW = 0.02;
const ENTRANCE_X = 96;

/** Builds the multi-storey car park at its mapped position, then turns it about its centre. */
export function buildP3Garage(group: Object3D, feature: GarageFeature, { polygon, mats }: SongshanBuildTools): void {
  // The mapped outline has priority over the plain points.
  const outline = feature.mapped_points ?? feature.points ?? [];
  group.userData.architecture = 'P3';
  // The roof slab is 0.35 m thick and lies on top of the walls.
  group.add(polygon(outline, mats.garageStone, WALL_HEIGHT_M), polygon(outline, mats.roof, 0.35, WALL_HEIGHT_M));
  const shapes = createMergedShapes(group);
  for (const edge of wallEdges(outline)) {
    if (edge.length > MIN_WALL_WITH_OPENINGS_M) addBarredOpenings(shapes, edge, mats);
  }
  addStairTower(shapes, mats);
  addEntranceDrive(shapes, mats);
  addEntrancePortal(shapes, mats);
  shapes.finish();
  addSigns(group);

  // Has to stay last, since it shifts just the children that the group holds at this moment.
  turnAboutPoint(group, feature.center, feature.rotation_y ?? 0);
}

/** Turns a group about a point of the plan. Its parts must be placed in scene coordinates. */
function turnAboutPoint(group: Object3D, [x, z]: PlanPoint, yaw: number): void {
  group.position.set(x, 0, z);
  // Cancels the move of the group, so that with yaw 0 everything stays where it was. With the
  // centre at x = 90, a part at x = 96 ends up at 6 within the group and therefore turns about the
  // centre, not about the scene's origin.
  for (const child of group.children) child.position.sub(group.position);
  group.rotation.y = yaw;
}

/** Adds barred openings for each deck, and the parapet and roof edge above them. */
function addBarredOpenings({ box }: MergedShapes, { length, yaw, at }: WallEdge, mats: SongshanMaterials): void {
  const { dark, white } = mats;
  const addToWall = (size: [number, number, number], along: number, y: number, material: Material) => {
    const [x, z] = at(along, 0.2);
    box(...size, x, y, z, material, yaw);
  };
  const addBarredOpening = (along: number, y: number) => {
    addToWall([4.8, 2.45, 0.24], along, y, dark);
    // Panel, upright bars and crossbars share one centre line and are 0.24, 0.3 and 0.32 m thick.
    // The bars therefore stand out 3 and 4 cm from the panel instead of lying in its surface.
    for (const barOffset of [-2.1, 0, 2.1]) addToWall([0.085, 2.5, 0.3], along + barOffset, y, white);
    for (const barOffset of [-0.8, 0, 0.8]) addToWall([4.85, 0.065, 0.32], along, y + barOffset, white);
  };
  // A wall of 20 m gets openings at 4, 10 and 16 m on each deck. They are 4.8 m wide, which leaves
  // 1.2 m of wall between them.
  for (const deckY of DECKS_Y) for (const along of range(4, length - 2, 6)) addBarredOpening(along, deckY);

  const [middle, parapetY] = [length / 2, 14.15];
  addToWall([length, 2.05, 0.24], middle, parapetY, dark);
  for (const along of rangeInclusive(0, length, 6)) addToWall([0.32, 2.5, 0.32], along, 14.2, white);
  addToWall([length, 1, 0.35], middle, 13.35, mats.garageStone);
  // Half a metre longer than the wall at either end, so that the roof edges of adjoining walls
  // meet at the corners.
  addToWall([length + 1, 0.35, 2.2], middle, 15.6, mats.roof);
}

function addStairTower({ box }: MergedShapes, { garageStone, glass, roof, white }: SongshanMaterials): void {
  const [x, z] = [81.5, 774];
  box(8.8, 18.8, 9.2, x, 9.4, z, garageStone, YAW);
  // The tower's front is at z = 778.6. The panes are centred 12 cm further out, so they stay
  // visible despite the slight turn.
  for (const windowY of [3.1, 6.7, 10.3]) {
    box(3.4, 3.1, 0.18, x, windowY, 778.72, glass, YAW);
    box(3.7, 0.18, 0.75, x, windowY + 1.65, 778.8, roof, YAW); // a canopy over the window
  }
  box(9, 0.5, 9.4, x, 19.05, z, white, YAW);
}

function addEntranceDrive({ box }: MergedShapes, { dark, white, yellow }: SongshanMaterials): void {
  const [length, z] = [11.5, 782.1];
  box(11, 0.12, length, ENTRANCE_X, 0.13, z, dark);
  // The road surface ends at a height of 0.19 m and the lines start just above it.
  for (const side of BOTH_SIDES) box(0.15, 0.025, length, ENTRANCE_X + side * 5.4, 0.21, z, white);
  box(0.2, 0.03, 5, ENTRANCE_X, 0.22, 783.5, yellow);
}

function addEntrancePortal({ box }: MergedShapes, { dark, white, yellow }: SongshanMaterials): void {
  for (const side of BOTH_SIDES) box(0.55, 3.3, 0.6, ENTRANCE_X + side * 6.3, 1.65, 776.7, white);
  // The panel fills the space between the pillars and ends at 2.8 m, just below the beam.
  box(12, 2.7, 0.26, ENTRANCE_X, 1.45, 776.5, dark, YAW);
  box(12, 0.55, 0.5, ENTRANCE_X, 3.1, 776.65, yellow, YAW);
}

function addSigns(group: Object3D): void {
  type SignLook = { text: string; widthPx: number; background: string; colour: string; fontPx: number; textY: number };
  const createSignMaterial = ({ text, widthPx, background, colour, fontPx, textY }: SignLook) => {
    const map = paintTexture(widthPx, 128, (pen) => {
      pen.fillStyle = background;
      pen.fillRect(0, 0, widthPx, 128);
      pen.fillStyle = colour;
      pen.font = `bold ${fontPx}px sans-serif`;
      pen.fillText(text, widthPx / 2, textY);
    });
    // Without a texture this is null, and addSign then leaves the sign out. The basic material
    // needs no light, so the signs can be read at night.
    return map && new MeshBasicMaterial({ map });
  };
  const addSign = (material: Material | null, width: number, height: number, center: Point, yaw: number) => {
    if (material) group.add(new Mesh(new PlaneGeometry(width, height).rotateY(yaw).translate(...center), material));
  };
  const parking = createSignMaterial({
    text: 'P₃',
    widthPx: 256,
    background: '#d1d1c9',
    colour: '#183c69',
    fontPx: 104,
    textY: 70,
  });
  const entrance = createSignMaterial({
    text: 'P3 入口',
    widthPx: 512,
    background: '#e5bd4e',
    colour: '#172933',
    fontPx: 80,
    textY: 67,
  });
  addSign(parking, 7.3, 3.7, [81.5, 17, 778.75], YAW);
  // A quarter turn back makes the sign face smaller x. It hangs 14 cm in front of that side of the
  // tower, which is at x = 77.1.
  addSign(parking, 7.3, 3.7, [76.96, 17, 774], YAW - Math.PI / 2);
  addSign(entrance, 11, 2, [96, 3.8, 776.95], YAW);
}
