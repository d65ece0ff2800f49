import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { AIRPORT_CODES } from '../../app/src/core/capabilities';
import type { AirportSceneData } from '../../app/src/scene/contracts/scene-data';
import { importedFiles } from '../lib/imported-files';
import { REPOSITORY } from '../lib/sources';
import type { DataStep } from '../lib/steps';
import { airportFileOf, airportStepNames, standsFileOf } from './airports-step';
import { createCrewCheck } from './crew-check';
import { checkGates, type OccupiedStand, type Structure } from './gate-check';

const LONG_787 = 'B78X';

type StandsFile = { parked: OccupiedStand[]; structures?: Structure[] };

/**
 * Check that aircraft can use every stand. These are separate steps because they take only seconds. They run again
 * after each change to a module that moves aircraft or crews on aprons, while making the airport itself takes much
 * longer.
 */
export const standSteps = AIRPORT_CODES.map(
  (icao): DataStep => ({
    name: `stands-${icao}`,
    after: airportStepNames(icao),
    get inputs() {
      return [airportFileOf(icao), standsFileOf(icao), ...importedFiles('data/airports/stands-step.ts')];
    },
    run(output) {
      const data = read<AirportSceneData>(airportFileOf(icao));
      const { parked: occupiedStands, structures } = read<StandsFile>(standsFileOf(icao));
      const checkCrew = createCrewCheck(data);
      const { gates, arrivals, departures, faults } = checkGates(data, occupiedStands, structures, checkCrew);
      output.note(`${gates} gates, ${arrivals} ways in and ${departures} out`);
      const long787s = occupiedStands.map((stand) =>
        takesLong787(data, stand) ? { ...stand, largest: LONG_787 } : stand,
      );
      const all = new Set([...faults, ...checkGates(data, long787s, structures, checkCrew).faults]);
      if (all.size) throw new Error(`there are gates that cannot be used:\n${[...all].join('\n')}`);
    },
  }),
);

const read = <Content>(path: string): Content => JSON.parse(readFileSync(join(REPOSITORY, path), 'utf8'));

const takesLong787 = ({ stand_compatibility }: AirportSceneData, { gate }: OccupiedStand): boolean =>
  Boolean(stand_compatibility?.long_787?.includes(gate.candidate_stands?.[0] ?? gate.ref!));
