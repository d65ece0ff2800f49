import type { AirportCode } from '../../app/src/core/capabilities';
import type { CityLand, CityRoad, CityWater } from './city-map';
import { readShapes, type Shape } from './packing';
import { readRecord } from './records';

// The map from which an airport's own data is made, in metres of its scene: the airfield and what lies within a few
// kilometres, to the centimetre. It has no way numbers, so an `id` is made of a thing's place (see `mapId`).

/** Areas: aerodrome, apron, hangar, helipad. Lines: runway, stopway, taxiway, parking_position, jet_bridge, construction. */
export type AirfieldShape = Shape & { id: string; kind: string; ref?: string };
export type NearBuilding = Shape & { id: string; name?: string; height?: number };

/** The name of a record below data/records, for a step's `inputs` and for `sourcesOf`. */
export function mapRecord(icao: AirportCode, file: string): string {
  return `map/${icao.toLowerCase()}/${file}`;
}

export function readAirfield(icao: AirportCode): { areas: AirfieldShape[]; lines: AirfieldShape[] } {
  return readRecord<ReturnType<typeof readAirfield>>(mapRecord(icao, 'airfield.json')).content;
}

const packed =
  <Row extends Shape>(layer: string) =>
  (icao: AirportCode) =>
    readShapes<Row>(mapRecord(icao, `${layer}.pack`));

export const readNearBuildings = packed<NearBuilding>('buildings');
export const readNearRoads = packed<CityRoad & { id: string }>('roads');
export const readNearWaterAreas = packed<CityWater>('water-areas');
export const readNearWaterLines = packed<CityWater>('water-lines');
export const readNearLand = packed<CityLand>('land');
