import type { AirportCode } from '../../app/src/core/capabilities';
import type { CityLand, CityRoad, CityWater } from './city-map';
import { readShapes, type Shape } from './packing';
import { readRecord } from './records';

// Readers for the map of each airfield and the few kilometres around it, in metres of the airport's scene, exact to the
// centimetre. These records lack OpenStreetMap's ids, so each `id` is made from the object's position (see
// `idFromCentre`).

/**
 * `kind` of areas: aerodrome, apron, hangar, helipad. `kind` of lines: runway, stopway, taxiway, parking_position,
 * jet_bridge, construction.
 */
export type AirfieldShape = Shape & { id: string; kind: string; ref?: string };
export type NearBuilding = Shape & { id: string; name?: string; height?: number };

/** Returns the path of a map record, relative to data/records. */
export function mapRecordPath(icao: AirportCode, file: string): string {
  return `map/${icao.toLowerCase()}/${file}`;
}

export function readAirfield(icao: AirportCode): { areas: AirfieldShape[]; lines: AirfieldShape[] } {
  return readRecord<ReturnType<typeof readAirfield>>(mapRecordPath(icao, 'airfield.json')).content;
}

const createLayerReader =
  <Row extends Shape>(layer: string) =>
  (icao: AirportCode) =>
    readShapes<Row>(mapRecordPath(icao, `${layer}.pack`));

export const readNearBuildings = createLayerReader<NearBuilding>('buildings');
export const readNearRoads = createLayerReader<CityRoad & { id: string }>('roads');
export const readNearWaterAreas = createLayerReader<CityWater>('water-areas');
export const readNearWaterLines = createLayerReader<CityWater>('water-lines');
export const readNearLand = createLayerReader<CityLand>('land');
