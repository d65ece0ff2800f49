/*
 * Bundles materials, shape functions and sign makers into one kit, through which `addCanopy`
 * draws. Boxes and struts go into merged shapes on the root, while each sign is a mesh with a
 * painted texture of its own. The kit does not finish the merged shapes itself; it passes their
 * functions on, so its user must do that after the last shape.
 */
import { DoubleSide, type Group, type Material, Mesh, MeshBasicMaterial, PlaneGeometry } from 'three';
import { createMergedShapes, type Point } from '../../../scene/blocks/geometry/merged-shapes';
import { paintTexture } from '../../../scene/blocks/geometry/painted-texture';
import { createMaterials } from '../palette';

/**
 * The glass doesn't write depth, so one pane never hides another that is drawn after it.
 */
const MATERIALS = {
  white: { color: 0xe6e9e4 },
  steel: { color: 0x818c8e },
  stone: { color: 0x777e7b },
  glass: {
    color: 0x70a8ad,
    transparent: true,
    opacity: 0.47,
    metalness: 0.18,
    roughness: 0.24,
    depthWrite: false,
    side: DoubleSide,
  },
  dark: { color: 0x243b43 },
  green: { color: 0x457666 },
  leaf: { color: 0x698348 },
  wood: { color: 0x6a5845 },
};
const SIGN_PX = 1024;
const MAX_NAME_PX = 980;
const LOWER_LEFT_VERTEX = 2; // of a `PlaneGeometry`
const signFont = (size: number) => `900 ${size}px Inter, "Songti TC", "Noto Serif TC", "PMingLiU", serif`;

export type StationExitKit = ReturnType<typeof createStationExitKit>;

/**
 * Creates the materials and drawing functions for the metro station's exit. In its group's coordinates, the street lies
 * towards −z.
 */
export function createStationExitKit(root: Group) {
  const shapes = createMergedShapes(root);
  const light = new MeshBasicMaterial({ color: 0xffe6b7 });

  type Paint = Parameters<typeof paintTexture>[2];
  function addSign(signText: string, plate: PlaneGeometry, center: Point, background: string, paint: Paint) {
    const { width, height } = plate.parameters;
    // The canvas takes the plate's proportions, so the text isn't stretched. A plate of 2.3 by 2.6
    // m gets about 1158 px of height.
    const map = paintTexture(SIGN_PX, (SIGN_PX * height) / width, (pen, widthPx, heightPx) => {
      pen.fillStyle = background;
      pen.fillRect(0, 0, widthPx, heightPx);
      paint(pen, widthPx, heightPx);
    });
    if (!map) return undefined;
    const sign = new Mesh(plate, new MeshBasicMaterial({ map, side: DoubleSide }));
    sign.position.set(...center);
    // A plane faces +z. The half turn makes the sign face the street.
    sign.rotation.y = Math.PI;
    Object.assign(sign.userData, { exitSign: false, signText });
    root.add(sign);
    return sign;
  }

  function addNameBoard(text: string, width: number, center: Point): void {
    addSign(text, new PlaneGeometry(width, 1.1), center, '#183d48', (pen, widthPx, heightPx) => {
      let size = Math.floor(0.68 * heightPx);
      pen.font = signFont(size);
      // Shrinks the text until it leaves about 22 px free at either end. The font must be set
      // again before each measurement, and the lower limit of 1 px ends the loop for very long
      // names.
      while (size > 1 && pen.measureText(text).width > MAX_NAME_PX) {
        size--;
        pen.font = signFont(size);
      }
      pen.fillStyle = '#ffffff';
      pen.fillText(text, widthPx / 2, heightPx / 2);
    });
  }

  /** Adds a yellow plate whose lower edge rises to the left. */
  function addExitSign(center: Point): void {
    const plate = new PlaneGeometry(2.3, 2.6);
    raiseLowerLeftCorner(plate, 0.42);
    const sign = addSign('出口 3', plate, center, '#f2c75e', (pen, _, heightPx) => {
      pen.fillStyle = '#182e38';
      pen.font = signFont(0.19 * heightPx);
      pen.fillText('出口', 512, 0.19 * heightPx);
      pen.font = signFont(0.6 * heightPx);
      // The digit sits right of the middle, at 590 of 1024 px, away from the raised lower left
      // corner.
      pen.fillText('3', 590, 0.57 * heightPx);
    });
    // `addSign` marks a new sign as no exit sign and returns nothing if there is no texture, hence
    // the check.
    if (sign) sign.userData.exitSign = true;
  }

  return {
    ...shapes,
    ...createMaterials(MATERIALS, { roughness: 0.75 }),
    root,
    light,
    addTube: (a: Point, b: Point, radius: number, material: Material) => shapes.strut(a, b, radius, material, 8),
    addLightBar: (x: number, y: number, z: number, width = 3) => shapes.box(width, 0.12, 0.3, x, y, z, light),
    addNameBoard,
    addExitSign,
  };
}

/** Raises a corner to a share of the plate's height, without distorting the texture on the plate. */
function raiseLowerLeftCorner({ attributes, parameters }: PlaneGeometry, share: number): void {
  // Heights on the plate run from −0.5 to 0.5 of its height. A share of 0.42 on the 2.6 m plate
  // moves the corner from −1.3 to −0.208. The texture coordinate runs from 0 to 1 and takes the
  // share as it is.
  attributes.position.setY(LOWER_LEFT_VERTEX, (share - 0.5) * parameters.height);
  attributes.uv.setY(LOWER_LEFT_VERTEX, share);
}
