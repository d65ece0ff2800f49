import { type DataTexture, RepeatWrapping } from 'three';
import { createPixelTexture, createPlainMaterial } from '../site';

export type TerminalMaterials = ReturnType<typeof createTerminalMaterials>;

const ROUGHNESS = 0.78;
const PANEL_GREYS = [180, 195, 207, 220, 230];

export function createTerminalMaterials() {
  const materials = {
    roof: createPlainMaterial(0xb8c2c7, ROUGHNESS),
    wall: createPlainMaterial(0x707679, ROUGHNESS),
    glazing: createPlainMaterial(0x26333a, 0.32),
    frame: createPlainMaterial(0x4f565b, ROUGHNESS),
    portico: createPlainMaterial(0xc4c8c6, ROUGHNESS),
    annexRoof: createPlainMaterial(0x8c8c82, ROUGHNESS),
    annexGlazing: createPlainMaterial(0x94b7bc, ROUGHNESS),
    road: createPlainMaterial(0x44494c, ROUGHNESS),
    paving: createPlainMaterial(0xb4b3a9, ROUGHNESS),
    island: createPlainMaterial(0x74856c, ROUGHNESS),
    rearDeck: createPlainMaterial(0x858986, 0.95),
    forecourtPaint: createPlainMaterial(0xffffff),
  };
  materials.forecourtPaint.vertexColors = true;
  materials.roof.map = computeTexture(256, 128, roofPixel);
  materials.wall.map = computeTexture(32, 32, (column, row) => Array(3).fill(column === 0 || row === 0 ? 186 : 239));
  materials.wall.map.wrapS = materials.wall.map.wrapT = RepeatWrapping;
  return materials;
}

/**
 * Returns a pixel of the roof's texture: seams on the whole roof, and a patchwork of panels on its second part, which
 * uses the right half of the texture.
 */
function roofPixel(column: number, row: number): number[] {
  const isPatched = row > 34 && column > 180 + (128 - row) * 0.25;
  const panel = (Math.floor(column / 9) * 13 + Math.floor(row / 8) * 7) % PANEL_GREYS.length;
  const grey = (isPatched ? PANEL_GREYS[panel] : 208) - (row % 4 === 0 ? 12 : 0);
  return [grey - 5, grey, grey + 4];
}

function computeTexture(
  width: number,
  height: number,
  pixelAt: (column: number, row: number) => number[],
): DataTexture {
  const data = new Uint8Array(width * height * 4).fill(255);
  for (let pixel = 0; pixel < width * height; pixel++)
    data.set(pixelAt(pixel % width, Math.floor(pixel / width)), pixel * 4);
  return createPixelTexture({ data, width, height });
}
