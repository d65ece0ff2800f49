import sharp from 'sharp';
import { openStudio } from '../../../tools/model-picture/studio';
import { writeStatic } from '../files';
import type { Picture } from '../picture-list';
import { shots } from './shots';

const OVERSAMPLING = 1.5;
const MAX_SIZE_PX = 2400; // maximum size of a rendered image, because software rendering of larger ones takes too long

/**
 * Renders the airports for loading screens, cards and the trips page. With `only`, renders just the shots whose names
 * begin with one of these words.
 */
export async function photographScenes(log: (line: string) => void, only: readonly string[] = []): Promise<void> {
  const selectedShots = shots.filter(({ name }) => !only.length || only.some((word) => name.startsWith(word)));
  if (!selectedShots.length) throw new Error(`There are the shots ${shots.map(({ name }) => name).join(', ')}.`);
  const studio = await openStudio({
    script: "import '/data/art/scenes/photo-page.ts';",
    size: { width: 400, height: 300 },
  });
  studio.page.setDefaultTimeout(600_000);
  try {
    await studio.page.waitForFunction(() => 'photographScene' in window);
    for (const shot of selectedShots) {
      for (const { picture, view } of shot.pictures) {
        const started = performance.now();
        const scale = Math.min(OVERSAMPLING, MAX_SIZE_PX / Math.max(picture.width, picture.height));
        const size = { width: Math.round(picture.width * scale), height: Math.round(picture.height * scale) };
        const url = await studio.page.evaluate(
          ([which, from, drawn]) => globalThis.photographScene!(which, from, drawn),
          [shot, view, size] as const,
        );
        const bytes = await finishImage(Buffer.from(url.slice(url.indexOf(',') + 1), 'base64'), picture);
        writeStatic(picture.path, bytes);
        log(
          `${picture.path}: ${Math.round(bytes.length / 1000)} kB in ${Math.round((performance.now() - started) / 1000)} s`,
        );
      }
    }
  } finally {
    await studio.close();
  }
}

/** Scales an image to its final size and applies the same saturation and sharpness to all. */
async function finishImage(drawing: Buffer, { path, width, height }: Picture): Promise<Buffer> {
  const image = sharp(drawing)
    .resize(width, height)
    .removeAlpha()
    .modulate({ saturation: 1.08 })
    .sharpen({ sigma: 0.6 });
  return path.endsWith('.png')
    ? image.png({ palette: true, quality: 88, effort: 10 }).toBuffer()
    : image.webp({ quality: 84, effort: 6, smartSubsample: true }).toBuffer();
}
