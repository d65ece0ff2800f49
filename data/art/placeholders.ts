/*
 * Fills the gaps in the static folder: each entry of `pictures` without a file gets a gradient sky
 * above flat ground, and files that exist are left alone.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { STATIC, writeStatic } from './files';
import { pictures } from './picture-list';

/** A plain horizon of the right size for each photograph that is not taken yet. */
export async function drawPlaceholders(log: (line: string) => void): Promise<void> {
  const missing = pictures.filter(({ path }) => !existsSync(join(STATIC, path)));
  for (const { path, width, height } of missing) {
    // Only the path tells the light: `app-trips-hero/night.webp` gets the dark colours,
    // `app-trips-hero/sunset.webp` the bright ones.
    const [top, low, ground] = path.includes('night')
      ? ['#0b1a2b', '#27425a', '#101c26']
      : ['#6fa3c7', '#dbe7ec', '#8b9c94'];
    const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><defs>
      <linearGradient id="sky" x2="0" y2="1"><stop stop-color="${top}"/><stop offset="1" stop-color="${low}"/></linearGradient></defs>
      <rect width="100%" height="64%" fill="url(#sky)"/><rect y="64%" width="100%" height="36%" fill="${ground}"/></svg>`;
    const image = sharp(Buffer.from(svg));
    // The encoding has to follow the extension, because the path is fixed by the list.
    writeStatic(path, await (path.endsWith('.png') ? image.png({ palette: true }) : image.webp()).toBuffer());
  }
  log(`placeholders: ${missing.length}`);
}
