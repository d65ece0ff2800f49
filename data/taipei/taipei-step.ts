/*
 * Declares the data step that writes the sites of Taipei's landmarks to a static JSON file, and
 * the input list that it shares with other steps built on this folder.
 */
import { MAP_STATE } from '../airports/sources';
import type { DataStep } from '../lib/steps';
import { taipeiLandmarkSites } from './landmark-sites';

/** Inputs of every step that uses a module of `data/taipei`, in addition to the city's records. */
export const TAIPEI_INPUTS = [
  'data/taipei',
  'app/src/airports/songshan/city/tables',
  'app/src/airports/songshan/city/tables.ts',
  'app/src/airports/songshan/landmarks/site-ids.ts',
  'app/src/airports/songshan/landmarks/kit/footprint-frame.ts',
  'app/src/airports/songshan/landmarks/kit/rings.ts',
  'app/src/airports/songshan/skyline/min-area-rectangle.ts',
];

export const taipeiLandmarksStep: DataStep = {
  name: 'taipei-landmarks',
  inputs: [...TAIPEI_INPUTS, 'data/records/city/rcss'],
  run(output) {
    // Computed only when the step runs, so importing `TAIPEI_INPUTS` alone does not call it.
    const sites = taipeiLandmarkSites();
    output.writeStaticFile('data/taipei-landmark-sites.json', { osmSnapshot: MAP_STATE, license: 'ODbL', sites });
    output.note(`${sites.length} sites`);
  },
};
