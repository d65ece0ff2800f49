import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { REPOSITORY } from '../../lib/sources';
import type { DataStep } from '../../lib/steps';
import { airportStepNames } from '../airports-step';
import { buildKaohsiungWithRoutes } from './apron';
import { planGroundCycle } from './ground-cycle';

const AIRPORT = 'build/packages/RCKH/airport.json';

/**
 * Plans the turnaround that Kaohsiung's preview page shows: how an aircraft arrives, is served and leaves. Uses the
 * same model of the airport as the page.
 */
export const groundCycleStep: DataStep = {
  name: 'kaohsiung-ground-cycle',
  inputs: [
    AIRPORT,
    'data/airports/kaohsiung',
    'app/src/aircraft',
    'app/src/airports/kaohsiung',
    'app/src/ground',
    'app/src/scene/blocks',
  ],
  after: airportStepNames('RCKH'),
  run(output) {
    const cycle = planGroundCycle(
      buildKaohsiungWithRoutes(JSON.parse(readFileSync(join(REPOSITORY, AIRPORT), 'utf8'))),
    );
    output.writeStaticFile('data/kaohsiung-ground-cycle.json', cycle);
    output.note(
      `stand ${cycle.stand}: ${Math.round(cycle.arrival.length)} m in, ${Math.round(cycle.departure.length)} m out`,
    );
  },
};
