/*
 * Draws one tail-fin picture for each brand that has a `tail` path, then writes a JSON list of the
 * brands, with or without a fin. Each drawing is an SVG string made from the brand's `tail_colour`
 * and its entry in `finMotifs`, clipped to the fin's outline.
 */
import sharp from 'sharp';
import type { AirlineBrand } from '../../app/src/flights/airline-brands';
import { airlineBrands } from '../../app/src/flights/brand-table';
import { writeStatic } from './files';
import { motifs } from './fin-motifs';
import { finMotifs } from './fin-table';

const OUTLINE = 'M2 78 60 10Q66 3 77 3H98L72 78Z'; // same shape as tail-mask.svg
const SIZE = { width: 500, height: 400 };

const FIN_CREDITS = {
  source: 'data/art/fins.ts',
  license: 'Drawn for this app. The trademarks of the airlines stay with their owners.',
  art_note: '依航空公司標準塗裝配色繪製的示意圖，並非特定航機的塗裝。',
};

/** Draws the fins in the file formats that `airlineBrands` names, and writes the list of all brands. */
export async function writeFinsAndManifest(log: (line: string) => void): Promise<void> {
  const brandsWithFin = airlineBrands.filter(({ tail }) => tail);
  for (const brand of brandsWithFin) {
    const path = brand.tail!.replace('/static/', '');
    const svg = drawFin(brand);
    writeStatic(path, path.endsWith('.svg') ? svg : await toPng(svg));
  }
  // `reverse` is part of the list's format, but the app does not read it.
  const records = airlineBrands.map((brand) => {
    const hasFin = Boolean(brand.tail);
    // Spreading `false` adds nothing, so a brand without a fin gets no credits.
    return { ...brand, reverse: brand.tail, ...(hasFin && FIN_CREDITS) };
  });
  writeStatic('airlines/manifest.json', `[\n${records.map((record) => JSON.stringify(record)).join(',\n')}\n]\n`);
  log(`fins: ${brandsWithFin.length}`);
}

function drawFin({ iata, tail_colour }: AirlineBrand): string {
  const motif = finMotifs[iata];
  // Stops the run before the manifest is written; fins drawn earlier in the loop are already on
  // disk.
  if (!motif) throw new Error(`${iata} has no motif for its fin`);
  const [name, ...colours] = motif;
  const draw: (...colours: string[]) => string = motifs[name];
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${SIZE.width}" height="${SIZE.height}" viewBox="0 0 100 80"><clipPath id="fin"><path d="${OUTLINE}"/></clipPath><g clip-path="url(#fin)"><path d="M0 0H100V80H0Z" fill="${tail_colour}"/>${draw(...colours)}</g></svg>\n`;
}

/**
 * Density 144 is twice the default of 72, so the SVG is rendered at 1000 × 800 and scaled down to
 * 500 × 400, which gives smoother edges.
 */
const toPng = (svg: string) => sharp(Buffer.from(svg), { density: 144 }).resize(SIZE).png({ palette: true }).toBuffer();
