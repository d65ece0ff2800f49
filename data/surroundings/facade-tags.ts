import { createHash } from 'node:crypto';
import type { AirportCode } from '../../app/src/core/capabilities';
import { readBuildings } from '../airports/mapped-buildings';
import { mapRecord } from '../lib/airport-map';
import { RECORDS, readRecord } from '../lib/records';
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
  // Only the buildings round Taoyuan carry the map's numbers.
  const numbered = icao === 'RCTP' ? readTaoyuanBuildings() : [];
  for (const { id, name } of [...readBuildings(icao), ...numbered]) {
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
