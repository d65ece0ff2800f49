import { smoothstep } from '../../../core/plan';

/** Sand, green, dark green and brown. Each is used for noise values up to `below`. */
const PALETTE = [
  { below: 0.38, color: [165, 166, 117, 255] },
  { below: 0.51, color: [67, 102, 62, 255] },
  { below: 0.7, color: [37, 72, 49, 255] },
  { below: Infinity, color: [83, 56, 39, 255] },
];
const HEIGHT_TO_GIRTH = 0.74; // the shaft's height divided by its circumference: about 22 m / 30 m
const WARP = 0.06; // how far the pattern is displaced, to give it irregular edges

/**
 * Returns the paint of the tower's shaft as rows of RGBA pixels. Its left and right edges match, so that it wraps
 * around the shaft without a seam.
 */
export function buildCamouflageTexture(width = 256, height = 512) {
  const data = new Uint8Array(width * height * 4);
  for (let row = 0; row < height; row++) {
    const y = (HEIGHT_TO_GIRTH * row) / (height - 1);
    for (let column = 0; column < width; column++) {
      const x = column / (width - 1);
      const warpedX = x + WARP * (noise(x, y, 16) - 0.5);
      const warpedY = y + WARP * (noise(x, y, 24) - 0.5);
      const value = 0.8 * noise(warpedX, warpedY, 32) + 0.2 * noise(x, y, 64);
      const { color } = PALETTE.find(({ below }) => value < below)!;
      data.set(color, (row * width + column) * 4);
    }
  }
  return { data, width, height };
}

/** Returns smooth noise from 0 to 1. Per unit it has `cells` random values, and along x it repeats after one unit. */
function noise(x: number, y: number, cells: number): number {
  const column = Math.floor(x * cells);
  const row = Math.floor(y * cells);
  const shareX = smoothstep(0, 1, x * cells - column);
  const shareY = smoothstep(0, 1, y * cells - row);
  const left = ((column % cells) + cells) % cells;
  const right = (left + 1) % cells;
  const upper = hash(left, row) * (1 - shareX) + hash(right, row) * shareX;
  const lower = hash(left, row + 1) * (1 - shareX) + hash(right, row + 1) * shareX;
  return upper * (1 - shareY) + lower * shareY;
}

/** Returns a random-looking number from 0 to 1. Ordinary products would lose their low bits, so it uses 32-bit ones. */
function hash(a: number, b: number): number {
  const mixed = Math.imul(a + 3917, b + 7349) ^ Math.imul(a, 92_837_111) ^ Math.imul(b, 689_287_499);
  return (Math.imul(mixed ^ (mixed >>> 13), 1_274_126_177) >>> 0) / 0xffff_ffff;
}
