/*
 * Renders the aircraft pictures in a browser page, stores them as WebP files and keeps a catalogue
 * with their sizes and the position of the aircraft in each. The earlier catalogue is loaded
 * first, so a run for a few keys keeps the entries of the others. Each picture arrives as an
 * oversampled PNG, is scaled down, encoded, written and then measured. The catalogue is saved
 * once, after the last picture, both in the app's source folder and among the static files.
 */
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import type { AircraftIllustration } from '../../../app/src/aircraft-card-art';
import { type IllustrationKey, illustrationKeys } from '../../../app/src/aircraft-card-art/table';
import { openStudio } from '../../../tools/model-picture/studio';
import { ROOT, writeStatic } from '../files';
import type { Frame } from './side-view-page';
import { variants } from './variants';

const FOLDER = 'app-aircraft-backgrounds';
const CATALOG = join(ROOT, 'app/src/aircraft-card-art/catalog.json');
const DESCRIPTION = 'Side views of the aircraft models on a transparent ground; the stylesheet shows the forward part.';

const WIDTH = 1600;
const MARGIN = { side: 18, top: 8, bottom: 37 };
const OVERSAMPLING = 2;
const USUAL_HEIGHT = 533;
const HEIGHTS: Partial<Record<IllustrationKey, number>> = {
  '747-400': 600,
  'A340-500': 600,
  'A300-600ST-Beluga': 577,
  'A340-600': 577,
  A319: 637,
  '757-200PCF': 538,
  '767-200ER': 538,
};
// The catalogue began with this many aircraft. The app's data marks all later ones as supplemental.
const FIRST_KEYS = 36;

const FRONT_SHARE = 0.3;
const MIN_ALPHA = 40; // of 255; pixels with less alpha belong to the soft edge, not to the aircraft

/**
 * Renders the aircraft of the flight cards, and measures where they are in the images. With `only`, renders just the
 * aircraft with these keys.
 */
export async function renderSideViews(log: (line: string) => void, only: readonly string[] = []): Promise<void> {
  // An empty `only` selects all keys. A name in it that is not an illustration key is ignored
  // without an error.
  const keys = illustrationKeys.filter((key) => !only.length || only.includes(key));
  const images: Record<string, AircraftIllustration> = { ...readCatalog() };
  const studio = await openStudio({
    script: "import '/data/art/aircraft/side-view-page.ts';",
    size: { width: 400, height: 300 },
  });
  try {
    // The page's function exists only once its module has been loaded and run, so calling it
    // earlier would fail.
    await studio.page.waitForFunction(() => 'photographAircraft' in window, undefined, { timeout: 120_000 });
    for (const key of keys) {
      const frame: Frame = {
        width: WIDTH,
        height: HEIGHTS[key] ?? USUAL_HEIGHT,
        margin: MARGIN,
        oversampling: OVERSAMPLING,
      };
      // The callback runs inside the page and cannot see this module's variables. The variant and
      // the frame are therefore passed as arguments, which must be serialisable.
      const picture = await studio.page.evaluate(([variant, size]) => globalThis.photographAircraft!(variant, size), [
        variants[key],
        frame,
      ] as const);
      // A data URL has a short header before its first comma; the rest is the PNG in base64.
      const source = Buffer.from(picture.slice(picture.indexOf(',') + 1), 'base64');
      // At the usual height this reduces 3200 × 1066 pixels to 1600 × 533, which smooths the
      // edges.
      const small = sharp(source).resize(frame.width, frame.height);
      const bytes = await small.clone().webp({ quality: 82, alphaQuality: 90, effort: 6 }).toBuffer();
      writeStatic(`${FOLDER}/${key}.webp`, bytes);
      const isLater = illustrationKeys.indexOf(key) >= FIRST_KEYS;
      // The measures come from the encoded WebP, so they describe the very image that is
      // delivered. Positions count from 0: index 35 is still one of the first 36 keys, and index
      // 36 is the first to be marked as supplemental.
      images[key] = {
        file: `${key}.webp`,
        width: frame.width,
        height: frame.height,
        ...(await measureAircraft(bytes)),
        inputBytes: source.length,
        bytes: bytes.length,
        sourceSha256: createHash('sha256').update(source).digest('hex'),
        ...(isLater && { supplemental: true, source: `PNG ${key}.png` }),
      };
    }
  } finally {
    // The studio closes even if a render fails. In that case the error skips `writeCatalog`, so
    // the old catalogue stays although some new images may already be written.
    await studio.close();
  }
  writeCatalog(images);
  log(`aircraft: ${keys.length}`);
}

type Measures = Pick<AircraftIllustration, 'nose' | 'airframeWidth' | 'frontWidth' | 'frontTop' | 'frontHeight'>;

/** Finds the aircraft in its image, and the front part that the flight cards show. */
export async function measureAircraft(picture: Buffer): Promise<Measures> {
  const { data, info } = await sharp(picture).ensureAlpha().raw().toBuffer({ resolveWithObject: true });
  // Alpha is the fourth byte of a pixel, which `ensureAlpha` guarantees to exist. In an image 1600
  // pixels wide, pixel (2, 1) has its alpha at (1600 + 2) × 4 + 3 = 6411.
  const isOpaque = (x: number, y: number) => data[(y * info.width + x) * info.channels + 3]! > MIN_ALPHA;
  const rows = Array.from({ length: info.height }, (_, y) => y);
  const columns = Array.from({ length: info.width }, (_, x) => x);
  const aircraftColumns = columns.filter((x) => rows.some((y) => isOpaque(x, y)));
  // At least one pixel must pass the alpha threshold, because the first and last columns are used
  // without a check.
  const nose = aircraftColumns[0]!;
  const airframeWidth = aircraftColumns.at(-1)! - nose + 1;
  // With the nose at column 18 and a width of 1564, the front part is 469 columns wide and ends at
  // column 486.
  const frontWidth = Math.round(FRONT_SHARE * airframeWidth);
  const frontColumns = aircraftColumns.filter((x) => x < nose + frontWidth);
  const frontRows = rows.filter((y) => frontColumns.some((x) => isOpaque(x, y)));
  const frontTop = frontRows[0]!;
  const frontHeight = frontRows.at(-1)! - frontTop + 1;
  return { nose, airframeWidth, frontWidth, frontTop, frontHeight };
}

function readCatalog(): Record<string, AircraftIllustration> {
  return existsSync(CATALOG) ? JSON.parse(readFileSync(CATALOG, 'utf8')).images : {};
}

function writeCatalog(found: Record<string, AircraftIllustration>): void {
  // Entries follow the order of `illustrationKeys`, whatever was rendered last. Entries whose key
  // is no longer in that list are dropped, and keys without a picture are left out.
  const images = Object.fromEntries(illustrationKeys.flatMap((key) => (found[key] ? [[key, found[key]]] : [])));
  const sum = (field: 'inputBytes' | 'bytes') =>
    Object.values(images).reduce((total, image) => total + (image[field] ?? 0), 0);
  const catalog = {
    generated: new Date().toISOString().slice(0, 10),
    description: DESCRIPTION,
    inputBytes: sum('inputBytes'),
    outputBytes: sum('bytes'),
    images,
  };
  const text = `${JSON.stringify(catalog, undefined, 2)}\n`;
  writeFileSync(CATALOG, text);
  writeStatic(`${FOLDER}/catalog.json`, text);
}
