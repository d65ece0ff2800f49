import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { ROOT, writeStatic } from './files';

/** Copies the interface font, a single file for all weights. Chinese text uses the device's own font. */
export async function copyFonts(log: (line: string) => void): Promise<void> {
  const source = join(ROOT, 'node_modules/@fontsource-variable/inter');
  writeStatic('fonts/inter-latin.woff2', readFileSync(join(source, 'files/inter-latin-wght-normal.woff2')));
  writeStatic('fonts/inter-license.txt', readFileSync(join(source, 'LICENSE')));
  log('fonts: Inter');
}
