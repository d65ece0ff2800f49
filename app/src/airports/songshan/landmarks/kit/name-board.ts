/*
 * Paints text onto flat boards and hangs them on a building's walls. `addNameBoard` picks a
 * horizontal or a vertical texture for the text, takes the place and the angle from the wall's
 * `EdgeFrame`, and passes both to `addSign`. That function can also be called directly with
 * another texture. Each sign goes straight under `parent` and not through the shape builder, so it
 * isn't merged with other shapes.
 */
import {
  Mesh,
  MeshStandardMaterial,
  type MeshStandardMaterialParameters,
  type Object3D,
  PlaneGeometry,
  type Texture,
} from 'three';
import type { Point } from '../../../../scene/blocks/geometry/merged-shapes';
import { paintTexture } from '../../../../scene/blocks/geometry/painted-texture';
import type { EdgeFrame } from './rings';

const BOARD_FONT = 'bold 72px serif';

type Sign = {
  name: string;
  width: number;
  height: number;
  at: Point;
  angle?: number;
  look?: MeshStandardMaterialParameters;
};

/**
 * Adds a painted plane as a mesh of its own. Without a document to paint in, as in tests, there is no texture and no
 * sign.
 */
export function addSign(
  parent: Object3D,
  map: Texture | null,
  { name, width, height, at, angle = 0, look }: Sign,
): void {
  if (!map) return;
  // `look` is spread last, so it can replace the roughness and even the map.
  const sign = new Mesh(new PlaneGeometry(width, height), new MeshStandardMaterial({ map, roughness: 0.85, ...look }));
  sign.name = name;
  sign.position.set(...at);
  sign.rotation.y = angle;
  parent.add(sign);
}

/**
 * `y` is the height of the board's middle, since a plane is centred on its position. `out` is the
 * distance in metres in front of the wall.
 */
export function addNameBoard(
  parent: Object3D,
  edge: EdgeFrame,
  text: string,
  width: number,
  height: number,
  y: number,
  out: number,
  vertical = false,
): void {
  const texture = vertical ? createVerticalSignTexture(text) : createHorizontalSignTexture(text);
  addSign(parent, texture, { name: text, width, height, at: edge.point(0, y, out), angle: edge.angle });
}

const createHorizontalSignTexture = (text: string) =>
  paintTexture(384, 96, (pen, width, height) => {
    pen.fillStyle = '#e8dcc6';
    pen.fillRect(0, 0, width, height);
    pen.fillStyle = '#332827';
    pen.font = BOARD_FONT;
    pen.fillText(text, width / 2, 50);
  });

const createVerticalSignTexture = (text: string) =>
  paintTexture(96, 480, (pen, width, height) => {
    pen.fillStyle = '#25433d';
    pen.fillRect(0, 0, width, height);
    pen.fillStyle = '#ee5249';
    pen.font = BOARD_FONT;
    // Spreading splits by code points, so a character outside the basic plane stays whole.
    const characters = [...text];
    // Each character gets an equal share of the height and sits at its middle: three on 480 pixels
    // are at 80, 240 and 400.
    for (const [k, character] of characters.entries())
      pen.fillText(character, width / 2, ((k + 0.5) * height) / characters.length);
  });
