import type { AirportCode } from '../../app/src/core/capabilities';
import { FRAMES } from '../frames';
import { importedDataFiles } from '../lib/imported-files';
import type { DataStep } from '../lib/steps';
import { taoyuanMetroOnPiers } from '../surroundings/taoyuan-piers';
import { kaohsiungMetroNetwork } from './scene/kaohsiung';
import { kaohsiungTimetable } from './scene/kaohsiung-timetable';
import { addRailwayPiers } from './scene/pier-places';
import { railwaysAround } from './scene/railways';
import { songshanMetroNetwork } from './scene/songshan';
import { taipeiRegionalRail } from './scene/taipei-lines';

/** Inputs of every step that uses a module of `data/rail`. */
export const RAIL_INPUTS = [
  'data/rail',
  'data/records/rail',
  'data/records/calendar',
  'data/records/terrain',
  'data/airports/songshan/metro-exit.ts',
];

/** Writes the metros and railways that the four airport scenes show. */
export const railStep: DataStep = {
  name: 'rail',
  inputs: [
    ...RAIL_INPUTS,
    'app/src/airports/taoyuan/facts.ts',
    'app/src/airports/taoyuan/terminals/terminal-frames.ts',
    'app/src/scene/blocks/roads/ramps.ts',
    'app/src/transit/kit/network/track-parts.ts',
    ...importedDataFiles('data/rail/rail-step.ts'),
    'data/surroundings',
    'data/records/city',
    'data/records/island',
    'data/records/map/rctp',
  ],
  run(output) {
    const networks = { RCTP: taoyuanMetroOnPiers(), RCSS: songshanMetroNetwork(), RCKH: kaohsiungMetroNetwork() };
    for (const [icao, network] of Object.entries(networks)) {
      output.writePackageFile(icao as AirportCode, 'metro-network.json', '/api/metro/network', network);
    }
    // Older packages, which stay installed on devices, contain a faulty network. The app uses this file instead of
    // theirs.
    output.writeStaticFile('data/native-metro-network.json', networks.RCTP);
    output.writeStaticFile('data/taipei-rail.json', taipeiRegionalRail());
    output.writeStaticFile('data/kaohsiung-timetable.json', kaohsiungTimetable());
    for (const icao of Object.keys(FRAMES) as AirportCode[]) {
      const railways = railwaysAround(icao);
      output.writeStaticFile(`data/national-rail-${icao}.json`, {
        ...railways,
        tracks: addRailwayPiers(icao, railways.tracks),
      });
    }
  },
};
