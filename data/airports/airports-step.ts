import type { AirportSceneData } from '../../app/src/scene/scene-data';
import type { DataStep } from '../lib/steps';
import { buildKaohsiungData } from './kaohsiung/kaohsiung';
import { buildSongshanData } from './songshan/songshan';
import { buildTaichungData } from './taichung/taichung';
import { buildTaoyuanData } from './taoyuan/taoyuan';

const airports: readonly (() => AirportSceneData)[] = [
  buildTaoyuanData,
  buildSongshanData,
  buildKaohsiungData,
  buildTaichungData,
];

/** The answers of /api/airport. */
export const airportsStep: DataStep = {
  name: 'airports',
  inputs: [
    'data/airports',
    'data/sources/osm',
    'app/src/scene/capabilities.ts',
    'app/src/home/runway-geometry.ts',
    'app/src/runtime/geo-frame.ts',
  ],
  run(output) {
    for (const build of airports) {
      const data = build();
      output.packageFile(data.meta.icao, 'airport.json', '/api/airport', data);
    }
  },
};
