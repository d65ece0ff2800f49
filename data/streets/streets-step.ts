import type { AirportCode } from '../../app/src/core/capabilities';
import { FRAMES } from '../frames';
import type { DataStep } from '../lib/steps';
import { buildStreetGraph } from './build-graph';
import { packGraph } from './graph';
import { STREETS_REACH_M, streetsFileName, TERMINAL_AREAS_FILE } from './streets';
import { describeTerminalAreas } from './terminal-areas';

const MARGIN_M = 1000; // a route between two points near the edge may have to leave the area

/**
 * Makes the street networks in which the desktop host finds routes on foot and by car, and the outlines of the
 * terminals, by which the app detects that the user is in one.
 */
export const streetsStep: DataStep = {
  name: 'streets',
  inputs: ['data/streets', 'data/records/city', 'data/records/map', 'data/rail/lon-lat.ts'],
  run(output) {
    for (const icao of Object.keys(FRAMES) as AirportCode[]) {
      output.writeHostFile(streetsFileName(icao), packGraph(buildStreetGraph(icao, STREETS_REACH_M + MARGIN_M)));
    }
    output.writeHostFile(TERMINAL_AREAS_FILE, describeTerminalAreas());
  },
};
