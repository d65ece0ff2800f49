/*
 * Plans the ground first, then the buildings on it and then the roads, whose lines are fitted to
 * the finished footprints. The ground surfaces go into the city's file and also tell the building
 * planner where water lies. The elevation grid has a file of its own; the horizon is planned from
 * the same grid, and the grid's credit decides which source the city's file omits.
 */
import type { KaohsiungCityData } from '../../app/src/airports/kaohsiung/city/records';
import { facts } from '../../app/src/airports/kaohsiung/facts';
import { kaohsiungSurroundingsData } from '../../app/src/airports/kaohsiung/surroundings/surroundings-table';
import type { RoadSegment } from '../../app/src/scene/blocks/roads/surfaces';
import { VIADUCTS_MAPPED_AS_ROADS } from '../airports/kaohsiung/roads';
import { cityRecordPath } from '../lib/city-map';
import { sourceLinks } from '../lib/credits';
import type { DataStep } from '../lib/steps';
import { RAIL_INPUTS } from '../rail/rail-step';
import { kaohsiungTransit } from '../rail/scene/kaohsiung';
import { addPointsAtRampEnds } from '../surroundings/ramp-ends';
import { bendStreetsAroundObstacles } from '../surroundings/street-courses';
import { fitStreetsBetweenHouses } from '../surroundings/street-room';
import { planCityBuildings } from './buildings';
import { CITY_BOUNDS, ICAO } from './extent';
import { planCityElevation, planCityGround, planHorizon, TERRAIN_RECORDS } from './ground';
import { planCityRoads, planRoadPatch } from './roads';
import { unmappedTowerOutlines } from './towers';

/**
 * The step adds the terrain records and the station's source to these when it lists the sources in
 * the city's file.
 */
const CREDITED = [cityRecordPath(ICAO, 'buildings.pack'), cityRecordPath(ICAO, 'doors.pack'), 'island/land.pack'];

/** Makes the city around Kaohsiung's airport, its terrain and its horizon. */
export const kaohsiungCityStep: DataStep = {
  name: 'kaohsiung-city',
  inputs: [
    'data/kaohsiung-city',
    'data/surroundings',
    'data/airports/grounds.ts',
    'data/airports/rivers.ts',
    'data/airports/kaohsiung/extent.ts',
    'data/airports/kaohsiung/facilities.ts',
    'data/airports/kaohsiung/roads.ts',
    'data/airports/kaohsiung/water.ts',
    'data/records/city/rckh',
    'data/records/map/rckh',
    'data/records/island/land.pack',
    'app/src/airports/kaohsiung/facts.ts',
    'app/src/scene/blocks/roads/ramps.ts',
    'app/src/airports/kaohsiung/surroundings/surroundings-table.ts',
    ...RAIL_INPUTS,
  ],
  run(output) {
    const groundSurfaces = planCityGround();
    const elevation = planCityElevation();
    // Takes the first link of the rail record and drops any further ones.
    const [stationSource] = sourceLinks('rail/network.pack');
    const buildings = planCityBuildings(groundSurfaces);
    // Streets must avoid more than the city's own buildings. The airport's surroundings and the
    // towers without a mapped building are missing from `buildings`, so their outlines are added
    // here. They serve as obstacles and are not written to the city's file.
    const houses = [
      ...buildings,
      ...kaohsiungSurroundingsData.buildings,
      ...unmappedTowerOutlines().map((points) => ({ points })),
    ];
    const roads = planCityRoads();
    // These viaducts pass above the houses, so their lines are not bent around houses.
    const isViaduct = ({ source_way = 0 }: RoadSegment) => VIADUCTS_MAPPED_AS_ROADS.includes(source_way);
    // Every road lands in exactly one of these two lists. A road without `source_way` counts as
    // way 0.
    const viaducts = roads.filter(isViaduct);
    const streets = roads.filter((road) => !isViaduct(road));
    // The order matters: the room between the houses is judged for the bent lines, not for the
    // mapped ones.
    const streetsBesideHouses = fitStreetsBetweenHouses(bendStreetsAroundObstacles(streets, houses), houses);
    const { roads: rampRule } = facts;
    // Points at ramp ends are added after bending and fitting, so they belong to the final lines.
    // The viaducts rejoin the streets here and come first in the list.
    const city: KaohsiungCityData = {
      meta: { airport: ICAO, bounds: CITY_BOUNDS },
      ...groundSurfaces,
      buildings,
      roads: addPointsAtRampEnds([...viaducts, ...streetsBesideHouses], planRoadPatch(), rampRule),
      transit: kaohsiungTransit(),
      // Leaves out the source of the elevation grid, because the grid names it in its own `credit`.
      sources: [...sourceLinks(...CREDITED, ...TERRAIN_RECORDS), stationSource].filter(
        ({ title }) => title !== elevation.credit,
      ),
    };
    output.writeStaticFile('data/kaohsiung-city.json', city);
    output.writeStaticFile('data/kaohsiung-city-elevation.json', elevation);
    output.writeStaticFile('data/kaohsiung-horizon.json', planHorizon(elevation));
    output.note(`${city.buildings.length} buildings, ${city.roads.length} roads`);
  },
};
