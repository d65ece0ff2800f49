/*
 * Builds the scene of each listed airport from its packaged airport.json, sets its default
 * scenario and writes it out as a GLB file under models/. One list supplies the input paths, the
 * steps to wait for and the loop, so an airport added there is covered in all three. The step has
 * to wait for the airport steps because it depends on the airport.json files.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { SCENE_CAPABILITIES } from '../../app/src/airports/facts';
import { buildKaohsiung } from '../../app/src/airports/kaohsiung/build-kaohsiung';
import { buildTaoyuan } from '../../app/src/airports/taoyuan/build-taoyuan';
import type { SceneModel } from '../../app/src/scene/contracts/scene-model';
import { airportStepNames } from '../airports/airports-step';
import { REPOSITORY } from '../lib/sources';
import type { DataStep } from '../lib/steps';
import { writeGlb } from './glb';
import { buildSongshanWithNeighbours } from './songshan-alone';

const AIRPORTS = [
  { icao: 'RCTP', build: buildTaoyuan },
  { icao: 'RCSS', build: buildSongshanWithNeighbours },
  { icao: 'RCKH', build: buildKaohsiung },
] as const;
const airportFileOf = (icao: string) => `build/packages/${icao}/airport.json`;

/** Exports the airports' 3D models, which their pages offer for download. */
export const modelExportStep: DataStep = {
  name: 'model-export',
  inputs: [
    'data/models',
    'app/src/airports/kaohsiung',
    'app/src/airports/songshan',
    'app/src/airports/taoyuan',
    'app/src/scene/blocks',
    ...AIRPORTS.map(({ icao }) => airportFileOf(icao)),
  ],
  after: airportStepNames(...AIRPORTS.map(({ icao }) => icao)),
  run(output) {
    for (const { icao, build } of AIRPORTS) {
      const { model_export: file, default_scenario: scenario } = SCENE_CAPABILITIES[icao];
      const model: SceneModel = build(JSON.parse(readFileSync(join(REPOSITORY, airportFileOf(icao)), 'utf8')));
      // Must come before `writeGlb`, which gets the groups in the state that the scenario leaves
      // them.
      model.scenario(scenario);
      const content = writeGlb(model.groups as Required<SceneModel['groups']>);
      output.writeStaticFile(`models/${file}`, content);
      // Megabytes are decimal here: 2,540,000 bytes are noted as 2.5 MB.
      output.note(`${icao}: ${(content.length / 1e6).toFixed(1)} MB`);
    }
  },
};
