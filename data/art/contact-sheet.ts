/*
 * Lays out scaled copies of the finished pictures in rows, one group after another, and saves them
 * as a single PNG. The pictures are read from the static folder, so they must have been written
 * before. `left` and `top` track the next free position, and the final `top` becomes the height of
 * the sheet.
 */
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import sharp, { type OverlayOptions } from 'sharp';
import { illustrationKeys } from '../../app/src/aircraft-card-art/table';
import { airlineBrands } from '../../app/src/flights/brand-table';
import { ROOT, STATIC } from './files';
import { pictures } from './picture-list';

const OUT = 'build/pictures/art.png';
const WIDTH = 2000;
const GAP = 8;

type Row = { height: number; background?: string; paths: readonly string[] };

/**
 * Matches the text anywhere in the path and keeps the order of the picture list.
 */
const pathsContaining = (part: string) => pictures.filter(({ path }) => path.includes(part)).map(({ path }) => path);
const rows: readonly Row[] = [
  { height: 320, paths: pathsContaining('loading/') },
  { height: 170, paths: pathsContaining('app-home-cards/') },
  { height: 150, paths: pathsContaining('home-airports/') },
  { height: 240, paths: [...pathsContaining('-hero/'), ...pathsContaining('transport-art/')] },
  { height: 70, paths: illustrationKeys.map((key) => `app-aircraft-backgrounds/${key}.webp`) },
  { height: 60, paths: airlineBrands.flatMap(({ tail }) => (tail ? [tail.replace('/static/', '')] : [])) },
  {
    height: 150,
    background: '#24465c',
    paths: ['brand/quillbay-stacked-white.svg', 'brand/app-icon-20261030-512.png'],
  },
];

/** Puts all pictures on one sheet, to check that their styles match. */
export async function makeContactSheet(log: (line: string) => void): Promise<void> {
  const placed: OverlayOptions[] = [];
  let top = GAP;
  for (const { height, background = '#eef2f4', paths } of rows) {
    let left = GAP;
    for (const path of paths) {
      const image = sharp(join(STATIC, path)).resize({ height }).flatten({ background });
      // The width is known only after scaling, and the line break below depends on it.
      const { data, info } = await image.png().toBuffer({ resolveWithObject: true });
      // A picture 150 wide at position 1900 would end at 2050, beyond 2000, so it starts a new
      // line within the same group.
      if (left + info.width > WIDTH) {
        left = GAP;
        top += height + GAP;
      }
      placed.push({ input: data, left, top });
      left += info.width + GAP;
    }
    top += height + GAP;
  }
  const out = join(ROOT, OUT);
  mkdirSync(dirname(out), { recursive: true });
  await sharp({ create: { width: WIDTH, height: top, channels: 3, background: '#eef2f4' } })
    .composite(placed)
    .toFile(out);
  log(`All pictures side by side: ${OUT}`);
}
