import type { AirportCode } from '../../app/src/core/capabilities';
import { readMade } from '../lib/made-files';
import { oncePer } from '../lib/once';
import { HOST_FILES } from '../lib/steps';
import { openStreets, unpackGraph } from './graph';

/** Ways are found this far round each airport. */
export const STREETS_REACH_M = 8000;

export const streetsFile = (icao: AirportCode): string => `streets-${icao}.bin`;
export const TERMINAL_AREAS_FILE = 'terminal-areas.json';

export const streetsOf = oncePer((icao: AirportCode) =>
  openStreets(unpackGraph(readMade(`${HOST_FILES}/${streetsFile(icao)}`))),
);
