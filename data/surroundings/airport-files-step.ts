/*
 * Runs two independent loops: facade tags for every airport code, then wall plans for the walled
 * airports alone. The walls depend on the roads in each airport's built package, so those packages
 * must exist before `run` is called, whereas the tags don't use them.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { AIRPORT_FACTS } from '../../app/src/airports/facts';
import { AIRPORT_CODES, type AirportCode } from '../../app/src/core/capabilities';
import type { AirportSceneData } from '../../app/src/scene/contracts/scene-data';
import { airportStepNames, factsFileOf } from '../airports/airports-step';
import { REPOSITORY } from '../lib/sources';
import type { DataStep } from '../lib/steps';
import { buildFacadeTags } from './facade-tags';
import { planPerimeterWall } from './perimeter';

// Taichung is missing, because the wall is part of its scene's code.
const WALLED_AIRPORTS: readonly AirportCode[] = ['RCTP', 'RCSS', 'RCKH'];
/**
 * Relative to the repository. Both `inputs` and `run` use it, so the declared input and the file
 * that is read stay the same.
 */
const airportDataFile = (icao: AirportCode) => `build/packages/${icao}/airport.json`;

/** Makes two small files for each airport: its perimeter wall, and what is known about the buildings around it. */
export const airportFilesStep: DataStep = {
  name: 'airport-files',
  after: airportStepNames(...WALLED_AIRPORTS),
  inputs: [
    ...WALLED_AIRPORTS.map(airportDataFile),
    ...AIRPORT_CODES.map(factsFileOf),
    'data/surroundings',
    'data/airports/grounds.ts',
    'data/airports/mapped-buildings.ts',
    'data/records/map',
    'data/records/city/rctp',
    'data/records/city/rcss',
    'data/taipei/outlines.ts',
    'app/src/home/runways/geometry.ts',
  ],
  run(output) {
    for (const icao of AIRPORT_CODES) {
      output.writeStaticFile(`data/context-facade-tags-${AIRPORT_FACTS[icao].reviewName}.json`, buildFacadeTags(icao));
    }
    for (const icao of WALLED_AIRPORTS) {
      // The annotation doesn't check the parsed JSON, so a package without `roads` would pass
      // undefined to the planner.
      const { roads }: AirportSceneData = JSON.parse(readFileSync(join(REPOSITORY, airportDataFile(icao)), 'utf8'));
      const plan = JSON.stringify(planPerimeterWall(icao, roads));
      // JSON text is also a valid JavaScript expression, so the plan can be imported as a module
      // without parsing.
      output.writeStaticFile(`data/perimeter-${icao}.js`, `export const perimeterPlan = ${plan};\n`);
    }
  },
};
