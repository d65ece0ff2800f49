/*
 * Puts lettering on façades and switches it between day and night. Each sign is a flat plane whose
 * texture holds white characters, and the material's colour tints them. The sign keeps both its
 * tints in `userData`, where the light switch finds them later, so changing the time of day needs
 * no repainting.
 */
import { DoubleSide, Mesh, MeshBasicMaterial, type MeshStandardMaterial, type Object3D, PlaneGeometry } from 'three';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import { paintTexture } from '../../../scene/blocks/geometry/painted-texture';

export type FacadeSign = {
  text: string;
  center: Point;
  width: number;
  height: number;
  tint?: number;
  nightTint?: number;
  /** Whether the characters are spread over the whole width. */
  tracking?: boolean;
  yaw?: number;
};

/**
 * A sign of 10 by 1.5 m asks for a texture of 320 by 48 pixels.
 */
const PIXELS_PER_M = 32;
const MAX_TEXT_SHARE = 0.94; // of the sign's width
const MOSAIC_GLOW = 0.45;

export function addFacadeSign(group: Object3D, sign: FacadeSign): void {
  const { text, center, width, height, tint = 0x144862, nightTint = 0xfff2d2, tracking = true, yaw = 0 } = sign;
  const map = paintTexture(width * PIXELS_PER_M, height * PIXELS_PER_M, (pen, widthPx, heightPx) => {
    // Spreading splits by code point, so a character stored as two UTF-16 units stays whole.
    const characters = [...text];
    const maxTextWidth = MAX_TEXT_SHARE * widthPx;
    const { characterWidths, textWidth } = setFittingFont(pen, characters, 0.8 * heightPx, maxTextWidth);
    const gaps = characters.length - 1;
    // Shares the unused width among the gaps. With 300.8 pixels available, five characters 200
    // wide get 25.2 between them. A single character has no gap, and the test avoids dividing by
    // zero.
    const spacing = tracking && gaps > 0 ? Math.max(0, maxTextWidth - textWidth) / gaps : 0;
    pen.fillStyle = '#ffffff';
    pen.textAlign = 'left';
    let x = (widthPx - textWidth - spacing * gaps) / 2;
    for (const [i, character] of characters.entries()) {
      pen.fillText(character, x, 0.53 * heightPx);
      x += characterWidths[i] + spacing;
    }
  });
  // Without a texture no sign is added.
  if (!map) return;
  // Each sign has its own material, so its tint can change independently.
  const material = new MeshBasicMaterial({ map, color: tint, transparent: true, depthWrite: false, side: DoubleSide });
  const mesh = new Mesh(new PlaneGeometry(width, height), material);
  mesh.name = text;
  mesh.position.set(...center);
  mesh.rotation.y = yaw;
  Object.assign(mesh.userData, {
    facadeSign: true,
    signDayColor: tint,
    signNightColor: nightTint,
    signAspect: width / height,
  });
  group.add(mesh);
}

type Pen = Parameters<Parameters<typeof paintTexture>[2]>[0];

/** Sets a font of `maxSize` pixels, or a smaller one if the text would be too wide. Returns the widths in that font. */
function setFittingFont(pen: Pen, characters: readonly string[], maxSize: number, maxWidth: number) {
  // Leaves the pen set to the measured font, so the last call decides what the text is drawn with.
  const setFontAndMeasure = (size: number) => {
    pen.font = `600 ${size}px Inter, "PingFang TC", sans-serif`;
    const characterWidths = characters.map((character) => pen.measureText(character).width);
    return { characterWidths, textWidth: characterWidths.reduce((sum, width) => sum + width, 0) };
  };
  const largest = setFontAndMeasure(maxSize);
  // Width grows in proportion to size: text 400 wide at 38.4 pixels fits into 300.8 at about 28.9.
  return largest.textWidth > maxWidth ? setFontAndMeasure((maxSize * maxWidth) / largest.textWidth) : largest;
}

/** Returns a function that switches all signs and mosaics under `root` between day and night. */
export function createFacadeLightSwitch(root: Object3D): (isNight: boolean) => void {
  const signs: Mesh<PlaneGeometry, MeshBasicMaterial>[] = [];
  const mosaics: MeshStandardMaterial[] = [];
  // Searches once, so call this after the signs and mosaics have been added. Later ones would not
  // switch.
  root.traverse((object) => {
    if (!(object instanceof Mesh)) return;
    if (object.userData.facadeSign) signs.push(object);
    if (object.userData.domesticMosaic) mosaics.push(object.material);
  });
  return (isNight) => {
    for (const { material, userData } of signs)
      material.color.setHex(isNight ? userData.signNightColor : userData.signDayColor);
    for (const material of mosaics) material.emissiveIntensity = isNight ? MOSAIC_GLOW : 0;
  };
}
