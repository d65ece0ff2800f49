import type { AirportCode } from '../../app/src/core/capabilities';
import { FRAMES } from '../frames';
import type { DataStep } from '../lib/steps';
import { kaohsiungMetroNetwork } from './scene/kaohsiung';
import { kaohsiungTimetable } from './scene/kaohsiung-timetable';
import { placePiers } from './scene/pier-places';
import { railwaysRound } from './scene/railways';
import { songshanMetroNetwork } from './scene/songshan';
import { taipeiRegionalRail } from './scene/taipei-lines';
import { taoyuanMetroNetwork } from './scene/taoyuan';

/** What a step that uses anything of data/rail depends on. */
export const RAIL_INPUTS = [
  'data/rail',
  'data/records/rail',
  'data/records/calendar',
  'data/records/terrain',
  'data/airports/songshan/metro-exit.ts',
];

/** The metros and railways of the four scenes. */
export const railStep: DataStep = {
  name: 'rail',
  inputs: [...RAIL_INPUTS, 'data/surroundings', 'data/records/city'],
  run(output) {
    const networks = { RCTP: taoyuanMetroNetwork(), RCSS: songshanMetroNetwork(), RCKH: kaohsiungMetroNetwork() };
    for (const [icao, network] of Object.entries(networks)) {
      output.packageFile(icao as AirportCode, 'metro-network.json', '/api/metro/network', network);
    }
    // Stands in for packages whose network is known to be wrong.
    output.staticFile('data/native-metro-network.json', networks.RCTP);
    output.staticFile('data/taipei-rail.json', taipeiRegionalRail());
    output.staticFile('data/kaohsiung-timetable.json', kaohsiungTimetable());
    for (const icao of Object.keys(FRAMES) as AirportCode[]) {
      const railways = railwaysRound(icao);
      output.staticFile(`data/national-rail-${icao}.json`, { ...railways, tracks: placePiers(icao, railways.tracks) });
    }
  },
};
