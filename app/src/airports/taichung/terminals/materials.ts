import { type DataTexture, RepeatWrapping } from 'three';
import { createPixelTexture, createPlainMaterial } from '../site';

export type TerminalMaterials = ReturnType<typeof createTerminalMaterials>;

const ROUGHNESS = 0.78;
const ROOF_TEXTURE = { width: 256, height: 128 };
// The pattern of the roof's texture. Greys are from 0 to 255, sizes in pixels.
const PLAIN_GREY = 208;
const SEAM = { everyRows: 4, darkerBy: 12 };
const PANEL = { width: 9, height: 8, greys: [180, 195, 207, 220, 230] };
/**
 * The area with panels of different greys begins in row `firstRow`, and lies to the right of a slanted line. In the
 * texture's last row this line is at column `borderInLastRow`, and in each row before it `borderShiftPerRow` columns
 * farther to the right.
 */
const PANELLED_AREA = { firstRow: 35, borderInLastRow: 180, borderShiftPerRow: 0.25 };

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
  materials.roof.map = computeTexture(ROOF_TEXTURE.width, ROOF_TEXTURE.height, roofColorAt);
  materials.wall.map = computeTexture(32, 32, (column, row) => Array(3).fill(column === 0 || row === 0 ? 186 : 239));
  materials.wall.map.wrapS = materials.wall.map.wrapT = RepeatWrapping;
  return materials;
}

/**
 * Returns the colour of a pixel in the roof's texture. Seams cover the whole texture. The part for the roof beyond the
 * step also has panels of different greys.
 */
function roofColorAt(column: number, row: number): number[] {
  const { firstRow, borderInLastRow, borderShiftPerRow } = PANELLED_AREA;
  const borderColumn = borderInLastRow + (ROOF_TEXTURE.height - row) * borderShiftPerRow;
  const hasPanels = row >= firstRow && column > borderColumn;
  const surfaceGrey = hasPanels ? panelGreyAt(column, row) : PLAIN_GREY;
  const isSeam = row % SEAM.everyRows === 0;
  const grey = isSeam ? surfaceGrey - SEAM.darkerBy : surfaceGrey;
  return [grey - 5, grey, grey + 4]; // slightly blue
}

/** Returns the grey of the panel at a pixel. The factors make the greys look randomly distributed. */
function panelGreyAt(column: number, row: number): number {
  const [panelColumn, panelRow] = [Math.floor(column / PANEL.width), Math.floor(row / PANEL.height)];
  return PANEL.greys[(panelColumn * 13 + panelRow * 7) % PANEL.greys.length];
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
