import type { AirportCode } from '../../app/src/core/capabilities';
import { readGeneratedFile } from '../lib/made-files';
import { memoize } from '../lib/once';
import { HOST_FILES } from '../lib/steps';
import { indexStreets, unpackGraph } from './graph';

/** Street routes can be found up to this distance from each airport. */
export const STREETS_REACH_M = 8000;

export const streetsFileName = (icao: AirportCode): string => `streets-${icao}.bin`;
export const TERMINAL_AREAS_FILE = 'terminal-areas.json';

export const streetsOf = memoize((icao: AirportCode) =>
  indexStreets(unpackGraph(readGeneratedFile(`${HOST_FILES}/${streetsFileName(icao)}`))),
);
