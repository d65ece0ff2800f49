// Makes the pictures, sounds and the font of the pages: npm run art [-- step [what]]. The results go to public/static/,
// except for speech clips and music. These go to data/art/, where the local server and `npm run data` read them.
// Example: npm run art -- aircraft A320ceo 747-400

import { exitWithError } from '../../tools/arguments';
import { renderSideViews } from './aircraft/side-views';
import { writeLogos } from './brand';
import { makeContactSheet } from './contact-sheet';
import { writeFinsAndManifest } from './fins';
import { copyFonts } from './fonts';
import { drawOperatorMarks } from './operator-marks';
import { photographScenes } from './scenes/photographs';
import { makeSounds } from './sounds/make-sounds';
import { makeMusic } from './sounds/music';
import { makeSpeechClips } from './sounds/speech-clips';
import { drawTerminalSigns } from './terminal-signs';

/**
 * A step of `npm run art`. `only` are the words after the step's name. Some steps make only the pictures that these
 * words name.
 */
type ArtStep = (log: (line: string) => void, only: readonly string[]) => Promise<void>;

const steps: Record<string, ArtStep> = {
  brand: writeLogos,
  fins: writeFinsAndManifest,
  operators: drawOperatorMarks,
  signs: drawTerminalSigns,
  sounds: makeSounds,
  speech: makeSpeechClips,
  music: makeMusic,
  fonts: copyFonts,
  aircraft: renderSideViews,
  scenes: photographScenes,
  sheet: makeContactSheet,
};

const [name, ...only] = process.argv.slice(2);
if (name && !(name in steps)) exitWithError(`There is no step "${name}"; there are ${Object.keys(steps).join(', ')}.`);
for (const step of name ? [name] : Object.keys(steps)) await steps[step]!(console.log, only);
