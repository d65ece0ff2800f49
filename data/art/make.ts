import { exitWithError } from '../../tools/arguments';
import { photographAircraft } from './aircraft/side-views';
import { drawBrand } from './brand';
import { makeContactSheet } from './contact-sheet';
import { drawFins } from './fins';
import { copyFonts } from './fonts';
import { drawOperatorMarks } from './operator-marks';
import { photographScenes } from './scenes/photographs';
import { makeSounds } from './sounds/make-sounds';
import { makeMusic } from './sounds/music';
import { makeSpeechClips } from './sounds/speech-clips';
import { drawTerminalSigns } from './terminal-signs';

/** `only`: the words after the step's name, for steps that make many things. */
type ArtStep = (log: (line: string) => void, only: readonly string[]) => Promise<void>;

// npm run art [-- step [what]]: makes the pictures, sounds and the font that the pages show, in public/static/;
// speech clips and music stay in data/art/, for the packages and the host.
//   npm run art -- aircraft A320ceo 747-400
const steps: Record<string, ArtStep> = {
  brand: drawBrand,
  fins: drawFins,
  operators: drawOperatorMarks,
  signs: drawTerminalSigns,
  sounds: makeSounds,
  speech: makeSpeechClips,
  music: makeMusic,
  fonts: copyFonts,
  aircraft: photographAircraft,
  scenes: photographScenes,
  sheet: makeContactSheet,
};

const [name, ...only] = process.argv.slice(2);
if (name && !(name in steps)) exitWithError(`There is no step "${name}"; there are ${Object.keys(steps).join(', ')}.`);
for (const step of name ? [name] : Object.keys(steps)) await steps[step]!(console.log, only);
