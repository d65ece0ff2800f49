import { drawBrand } from './brand';
import { drawFins } from './fins';
import { copyFonts } from './fonts';
import { drawPlaceholders } from './placeholders';
import { makeSounds } from './sounds';

// npm run art [-- step names]: makes the pictures and sounds that the pages show, in public/static/.
const steps: Record<string, (log: (line: string) => void) => Promise<void>> = {
  brand: drawBrand,
  fins: drawFins,
  sounds: makeSounds,
  fonts: copyFonts,
  placeholders: drawPlaceholders,
};

const names = process.argv.slice(2);
const unknown = names.find((name) => !(name in steps));
if (unknown) throw new Error(`There is no step "${unknown}"; there are ${Object.keys(steps).join(', ')}.`);
for (const name of names.length ? names : Object.keys(steps)) await steps[name]!(console.log);
