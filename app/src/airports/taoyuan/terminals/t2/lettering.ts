import { CanvasTexture, SRGBColorSpace } from 'three';
import type { TextureRectangle } from '../../../../scene/blocks/geometry/merged-shapes';

// One texture of 4 × 8 cells contains all signs and road markings of the coach station.
const CELL_PX = 128;
const COLUMNS = 4;
const ROWS = 8;
const BUS_ONLY = [...'公車專用'];
const NO_DOUBLE_PARKING = [...'禁止並排'];
const HEIGHT_LIMIT = '4.0m';
const STOPS = Array.from({ length: 10 }, (_, i) => `${i + 1}`);
const GLYPHS = [...STOPS, ...BUS_ONLY, ...NO_DOUBLE_PARKING, HEIGHT_LIMIT];

export const LETTERING = {
  stop: (number: number): number => number - 1,
  busOnly: BUS_ONLY.map((_, k) => STOPS.length + k),
  noDoubleParking: NO_DOUBLE_PARKING.map((_, k) => STOPS.length + BUS_ONLY.length + k),
  heightLimit: GLYPHS.length - 1,
};

/** Returns null if there is no document to draw with. The signs are then left out. */
export function createLetteringAtlas(): CanvasTexture | null {
  if (typeof document === 'undefined') return null;
  const canvas = document.createElement('canvas');
  canvas.width = COLUMNS * CELL_PX;
  canvas.height = ROWS * CELL_PX;
  const pen = canvas.getContext('2d');
  if (!pen) return null;
  pen.textAlign = 'center';
  pen.textBaseline = 'middle';
  GLYPHS.forEach((glyph, i) => {
    const x = CELL_PX * ((i % COLUMNS) + 0.5);
    const y = CELL_PX * (Math.floor(i / COLUMNS) + 0.5);
    if (glyph === HEIGHT_LIMIT) {
      pen.beginPath();
      pen.arc(x, y, 54, 0, Math.PI * 2);
      pen.fillStyle = '#f5f4eb';
      pen.fill();
      pen.lineWidth = 9;
      pen.strokeStyle = '#ae3230';
      pen.stroke();
      pen.font = 'bold 38px sans-serif';
      pen.fillStyle = '#292a2d';
    } else {
      pen.font = 'bold 92px sans-serif';
      pen.fillStyle = NO_DOUBLE_PARKING.includes(glyph) ? '#edc355' : '#f8f6ed';
    }
    pen.fillText(glyph, x, y + 3);
  });
  const atlas = new CanvasTexture(canvas);
  atlas.colorSpace = SRGBColorSpace;
  atlas.anisotropy = 8;
  return atlas;
}

/** Returns the part of the texture that shows a glyph, by the glyph's index in `GLYPHS`. */
export function findGlyphInAtlas(glyphIndex: number): TextureRectangle {
  const column = glyphIndex % COLUMNS;
  const row = Math.floor(glyphIndex / COLUMNS);
  return [column / COLUMNS, 1 - (row + 1) / ROWS, (column + 1) / COLUMNS, 1 - row / ROWS];
}
