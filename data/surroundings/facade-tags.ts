import { createHash } from 'node:crypto';
import type { AirportCode } from '../../app/src/core/capabilities';
import { pointInPolygon } from '../../app/src/core/plan';
import { readGrounds } from '../airports/grounds';
import { readBuildings } from '../airports/mapped-buildings';
import { mapRecordPath } from '../lib/airport-map';
import { readCityBuildings } from '../lib/city-map';
import { isWithin } from '../lib/core-bounds';
import { RECORDS, readRecord } from '../lib/records';
import { CITY_BOUNDS, osmNumberOf } from '../taipei/outlines';
import { guessTypeByName } from './context-buildings';
import { readTaoyuanBuildings } from './taoyuan-city';

type Tags = Record<string, string>;

/**
 * Derives tags such as the building type from the names of mapped buildings. `tags` lists them by the id with which the
 * scene looks a building up.
 */
export function buildFacadeTags(icao: AirportCode): {
  airport?: AirportCode;
  sources: Tags;
  tags: Record<string, Tags>;
} {
  const tags: Record<string, Tags> = {};
  for (const { id, name } of listBuildings(icao)) {
    const building = guessTypeByName(name);
    if (!building && !name) continue;
    const hasTypeLetter = /^[wr]/.test(id);
    const osmId = hasTypeLetter ? id : `w${id}`;
    tags[osmId] = {
      ...(building && { building }),
      name,
      ...(/博物館|紀念館|故居|文物館/.test(name) && { tourism: 'museum' }),
      ...(/變電所/.test(name) && { power: 'substation' }),
    };
  }
  const file = mapRecordPath(icao, 'buildings.pack');
  const digest = createHash('sha256').update(readRecord(file).body).digest('hex');
  return { ...(icao !== 'RCTP' && { airport: icao }), sources: { [`${RECORDS}/${file}`]: digest }, tags };
}

/**
 * Returns all mapped buildings with the ids that their scene uses. Around Taoyuan, these are OpenStreetMap ids such as
 * "w123". In Taipei they lack the letter, which tells ways from relations.
 */
function listBuildings(icao: AirportCode): { id: string; name: string }[] {
  const nearbyBuildings = readBuildings(icao);
  if (icao === 'RCTP') return [...nearbyBuildings, ...readTaoyuanBuildings()];
  if (icao !== 'RCSS') return nearbyBuildings;
  const grounds = readGrounds(icao);
  const city = readCityBuildings(icao).filter(({ points }) => isWithin(points[0], CITY_BOUNDS));
  return [
    ...nearbyBuildings.filter(({ center }) => pointInPolygon(grounds, ...center)),
    ...city.map(({ id, name = '' }) => ({ id: osmNumberOf(id), name })),
  ];
}
