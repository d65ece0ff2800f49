import sharp from 'sharp';
import { openStudio } from '../../../tools/model-picture/studio';
import { writeStatic } from '../files';
import type { Picture } from '../picture-list';
import { shots } from './shots';

const OVERSAMPLING = 1.5;
const MAX_SIZE_PX = 2400; // of a drawing; software rendering takes long for more

/** Photographs the airports for loading screens, cards and trips. `only`: names of some of the shots. */
export async function photographScenes(log: (line: string) => void, only: readonly string[] = []): Promise<void> {
  const wanted = shots.filter(({ name }) => !only.length || only.some((word) => name.startsWith(word)));
  if (!wanted.length) throw new Error(`There are the shots ${shots.map(({ name }) => name).join(', ')}.`);
  const studio = await openStudio({
    script: "import '/data/art/scenes/photo-page.ts';",
    size: { width: 400, height: 300 },
  });
  studio.page.setDefaultTimeout(600_000);
  try {
    await studio.page.waitForFunction(() => 'photographScene' in window);
    for (const shot of wanted) {
      for (const { picture, view } of shot.pictures) {
        const started = performance.now();
        const scale = Math.min(OVERSAMPLING, MAX_SIZE_PX / Math.max(picture.width, picture.height));
        const size = { width: Math.round(picture.width * scale), height: Math.round(picture.height * scale) };
        const url = await studio.page.evaluate(
          ([which, from, drawn]) => globalThis.photographScene!(which, from, drawn),
          [shot, view, size] as const,
        );
        const bytes = await develop(Buffer.from(url.slice(url.indexOf(',') + 1), 'base64'), picture);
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

/** The same finish for every picture. */
async function develop(drawing: Buffer, { path, width, height }: Picture): Promise<Buffer> {
  const image = sharp(drawing)
    .resize(width, height)
    .removeAlpha()
    .modulate({ saturation: 1.08 })
    .sharpen({ sigma: 0.6 });
  return path.endsWith('.png')
    ? image.png({ palette: true, quality: 88, effort: 10 }).toBuffer()
    : image.webp({ quality: 84, effort: 6, smartSubsample: true }).toBuffer();
}
