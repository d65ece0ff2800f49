import sharp from 'sharp';
import { airlineBrands } from '../../app/src/flights/brand-table';
import { writeStatic } from './files';

/** The fins of the airlines that have artwork, in the formats that their brands name. */
export async function drawFins(log: (line: string) => void): Promise<void> {
  let drawn = 0;
  for (const { tail, tail_colour: ground = '#d4dbe0', colour = ground } of airlineBrands) {
    if (!tail) continue;
    const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 80"><path d="M2 78 60 10Q66 3 77 3H98L72 78Z" fill="${ground}"/><circle cx="70" cy="36" r="13" fill="${colour}"/></svg>`;
    const path = tail.replace('/static/', '');
    writeStatic(
      path,
      path.endsWith('.svg')
        ? svg
        : await sharp(Buffer.from(svg), { density: 360 }).resize(500, 400).png({ palette: true }).toBuffer(),
    );
    drawn++;
  }
  writeStatic('airlines/manifest.json', `${JSON.stringify(airlineBrands)}\n`);
  log(`fins: ${drawn}`);
}
