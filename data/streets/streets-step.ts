import type { AirportCode } from '../../app/src/core/capabilities';
import { FRAMES } from '../frames';
import type { DataStep } from '../lib/steps';
import { buildStreetGraph } from './build-graph';
import { packGraph } from './graph';
import { STREETS_REACH_M, streetsFile, TERMINAL_AREAS_FILE } from './streets';
import { terminalAreas } from './terminal-areas';

const MARGIN_M = 1000; // a way between two places at the rim may have to leave it

/** What the desktop host finds walks and drives in, and the outlines by which the app knows that it is in a terminal. */
export const streetsStep: DataStep = {
  name: 'streets',
  inputs: ['data/streets', 'data/records/city', 'data/records/map', 'data/rail/lon-lat.ts'],
  run(output) {
    for (const icao of Object.keys(FRAMES) as AirportCode[]) {
      output.hostFile(streetsFile(icao), packGraph(buildStreetGraph(icao, STREETS_REACH_M + MARGIN_M)));
    }
    output.hostFile(TERMINAL_AREAS_FILE, terminalAreas());
  },
};
