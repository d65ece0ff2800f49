/*
 * Looks up each terminal's mapped building by its name and turns its ring into a latitude-first
 * polygon with one reference point. Rings stay in the airport's plan coordinates until the result
 * is assembled, so the centroid is taken in the plan and only then converted.
 */
import type { AirportCode } from '../../app/src/core/capabilities';
import { centroid } from '../../app/src/core/plan';
import type { AirportAreas } from '../../app/src/journeys/transit/responses';
import { unprojectorOf } from '../frames';
import { cityRecordPath, readCityBuildings } from '../lib/city-map';
import { RECORDS } from '../lib/records';
import { roundLonLat } from '../rail/lon-lat';

/** For each terminal's id in the app, such as "T1", its name on the map. */
const TERMINALS: Record<AirportCode, Record<string, string>> = {
  RCTP: { T1: '第一航廈', T2: '第二航廈' },
  RCSS: { T1: '第一航廈（國際線）', T2: '第二航廈（國內線）' },
  RCKH: { INT: '高雄國際機場 國際航廈', DOM: '高雄國際機場 國內航廈' },
  RCMQ: { INT: '台中機場國際線航廈', DOM: '台中機場國內線航廈' },
};

export function describeTerminalAreas(): AirportAreas {
  const airports = (Object.keys(TERMINALS) as AirportCode[]).map((airport) => {
    const buildings = readCityBuildings(airport);
    const unproject = unprojectorOf(airport);
    // The unprojected point has longitude first. Reversing it gives the latitude-first order that
    // `axis_order` declares below.
    const toLatLon = (point: readonly number[]) => roundLonLat(unproject(point)).reverse() as [number, number];
    const outlines = Object.entries(TERMINALS[airport]).map(([id, name]) => {
      const building = buildings.find((other) => other.name === name);
      // The name must match exactly, so a terminal renamed in the records stops the run here
      // instead of silently dropping out of the result.
      if (!building) throw new Error(`${RECORDS}/${cityRecordPath(airport, 'buildings')} lacks the terminal ${name}`);
      return { id, ring: building.points };
    });
    return {
      airport,
      terminals: outlines.map(({ id, ring }) => ({ id, polygon: ring.map(toLatLon) })),
      reference_points: outlines
        .map(({ ring }) => toLatLon(centroid(ring)))
        .map(([latitude, longitude]) => ({ latitude, longitude })),
    };
  });
  return { schema_version: 1, crs: 'WGS84', axis_order: 'latitude,longitude', airports };
}
