import type { KaohsiungCityData } from '../../app/src/airports/kaohsiung/city/records';
import { cityRecord } from '../lib/city-map';
import { sourceLinks } from '../lib/credits';
import type { DataStep } from '../lib/steps';
import { RAIL_INPUTS } from '../rail/rail-step';
import { kaohsiungTransit } from '../rail/scene/kaohsiung';
import { leaveRoomForHouses } from '../surroundings/street-room';
import { planCityBuildings } from './buildings';
import { CITY_BOUNDS, ICAO } from './extent';
import { planCityElevation, planCityGround, planHorizon, TERRAIN_RECORDS } from './ground';
import { planCityRoads } from './roads';

const CREDITED = [cityRecord(ICAO, 'buildings.pack'), cityRecord(ICAO, 'doors.pack'), 'island/land.pack'];

/** The city round Kaohsiung's airport, its hills and its horizon. */
export const kaohsiungCityStep: DataStep = {
  name: 'kaohsiung-city',
  inputs: [
    'data/kaohsiung-city',
    'data/surroundings',
    'data/airports/grounds.ts',
    'data/airports/rivers.ts',
    'data/airports/kaohsiung/facilities.ts',
    'data/airports/kaohsiung/roads.ts',
    'data/airports/kaohsiung/water.ts',
    'data/records/city/rckh',
    'data/records/map/rckh',
    'data/records/island/land.pack',
    'app/src/airports/kaohsiung/surroundings/surroundings-table.ts',
    ...RAIL_INPUTS,
  ],
  run(output) {
    const ground = planCityGround();
    const elevation = planCityElevation();
    const [stationSource] = sourceLinks('rail/network.pack');
    const buildings = planCityBuildings(ground);
    const city: KaohsiungCityData = {
      meta: { airport: ICAO, bounds: CITY_BOUNDS },
      ...ground,
      buildings,
      roads: leaveRoomForHouses(planCityRoads(), buildings),
      transit: kaohsiungTransit(),
      // The grid names its own source.
      sources: [...sourceLinks(...CREDITED, ...TERRAIN_RECORDS), stationSource].filter(
        ({ title }) => title !== elevation.credit,
      ),
    };
    output.staticFile('data/kaohsiung-city.json', city);
    output.staticFile('data/kaohsiung-city-elevation.json', elevation);
    output.staticFile('data/kaohsiung-horizon.json', planHorizon(elevation));
    output.note(`${city.buildings.length} buildings, ${city.roads.length} roads`);
  },
};
