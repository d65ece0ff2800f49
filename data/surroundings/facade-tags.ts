import { createHash } from 'node:crypto';
import type { AirportCode } from '../../app/src/core/capabilities';
import { pointInPolygon } from '../../app/src/core/plan';
import { readGrounds } from '../airports/grounds';
import { readBuildings } from '../airports/mapped-buildings';
import { mapRecord } from '../lib/airport-map';
import { readCityBuildings } from '../lib/city-map';
import { isWithin } from '../lib/core-bounds';
import { RECORDS, readRecord } from '../lib/records';
import { CITY_BOUNDS, mapNumberOf } from '../taipei/outlines';
import { typeByName } from './context-buildings';
import { readTaoyuanBuildings } from './taoyuan-city';

type Tags = Record<string, string>;

/** What the names of mapped buildings tell about them, under the keys by which the scene looks buildings up. */
export function buildFacadeTags(icao: AirportCode): {
  airport?: AirportCode;
  sources: Tags;
  tags: Record<string, Tags>;
} {
  const tags: Record<string, Tags> = {};
  for (const { id, name } of namedBuildings(icao)) {
    const building = typeByName(name);
    if (!building && !name) continue;
    tags[/^[wr]/.test(id) ? id : `w${id}`] = {
      ...(building && { building }),
      name,
      ...(/博物館|紀念館|故居|文物館/.test(name) && { tourism: 'museum' }),
      ...(/變電所/.test(name) && { power: 'substation' }),
    };
  }
  const file = mapRecord(icao, 'buildings.pack');
  const digest = createHash('sha256').update(readRecord(file).body).digest('hex');
  return { ...(icao !== 'RCTP' && { airport: icao }), sources: { [`${RECORDS}/${file}`]: digest }, tags };
}

/** Round Taoyuan and in Taipei the buildings carry the map's numbers; in Taipei bare, also those of relations. */
function namedBuildings(icao: AirportCode): { id: string; name: string }[] {
  const near = readBuildings(icao);
  if (icao === 'RCTP') return [...near, ...readTaoyuanBuildings()];
  if (icao !== 'RCSS') return near;
  const grounds = readGrounds(icao);
  const city = readCityBuildings(icao).filter(({ points }) => isWithin(points[0], CITY_BOUNDS));
  return [
    ...near.filter(({ center }) => pointInPolygon(grounds, ...center)),
    ...city.map(({ id, name = '' }) => ({ id: mapNumberOf(id), name })),
  ];
}
