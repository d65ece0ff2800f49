/*
 * Checks the picture files under `STATIC` against the tables that describe them: the picture list,
 * the aircraft catalogue and the airlines' brands. These tests need the files on disk, and
 * `sizeOf` reads the real dimensions there. The last test draws its own small picture, so it needs
 * no stored file.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import catalog from '../../app/src/aircraft-card-art/catalog.json';
import { illustrationKeys } from '../../app/src/aircraft-card-art/table';
import { airlineBrands } from '../../app/src/flights/brand-table';
import { renderLoadingScreen } from '../../app/src/runtime/page/loading-screen-markup';
import { measureAircraft } from './aircraft/side-views';
import { STATIC } from './files';
import { LOADING_SCENES, pictures } from './picture-list';

test('pictures have the listed size, and the loading screen uses the same scenes', async () => {
  for (const { path, width, height } of pictures) {
    // `path` stands on both sides so that a failure names the picture.
    expect({ path, ...(await sizeOf(path)) }).toEqual({ path, width, height });
  }
  expect(renderLoadingScreen('RCTP')).toContain(JSON.stringify(LOADING_SCENES));
});

test('the catalogue lists all aircraft with the measurements of their images', async () => {
  // Compares arrays, so the catalogue must also keep the order of `illustrationKeys`.
  expect(Object.keys(catalog.images)).toEqual([...illustrationKeys]);
  for (const { file, width, height, nose, airframeWidth } of Object.values(catalog.images)) {
    expect({ file, ...(await sizeOf(`app-aircraft-backgrounds/${file}`)) }).toEqual({ file, width, height });
    expect(nose + airframeWidth).toBeLessThan(width);
  }
});

test('each airline with artwork has a fin', () => {
  // Airlines without a `tail` are skipped. Collecting the missing ones lets a failure show all of
  // them at once.
  const missing = airlineBrands.filter(({ tail }) => tail && !existsSync(join(STATIC, tail.replace('/static/', ''))));
  expect(missing).toEqual([]);
});

test('measureAircraft() measures the front part without the fin', async () => {
  // The body spans x 10 to 110 and y 30 to 50, and a strut reaches down to y 60. So the front is
  // 60 - 30 = 30 high, while the fin, up to y 5, must not change `frontTop`.
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="200" height="80">
    <rect x="10" y="30" width="100" height="20"/><rect x="20" y="50" width="4" height="10"/><rect x="90" y="5" width="20" height="25"/></svg>`;
  const picture = await sharp(Buffer.from(drawing)).png().toBuffer();
  expect(await measureAircraft(picture)).toEqual({
    nose: 10,
    airframeWidth: 100,
    frontWidth: 30,
    frontTop: 30,
    frontHeight: 30,
  });
});

async function sizeOf(path: string): Promise<{ width: number; height: number }> {
  const { width, height } = await sharp(join(STATIC, path)).metadata();
  return { width, height };
}
