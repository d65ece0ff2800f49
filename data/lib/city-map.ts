import type { AirportCode } from '../../app/src/core/capabilities';
import type { PlanPoint, Polyline } from '../../app/src/core/plan';
import { readShapes, type Shape } from './packing';
import { readRecord } from './records';

// The city round each airport, in metres of that airport's scene. Outlines have no closing repeat.

/** `id` is "w" (way), "r" (relation) or "n" (node) and the map's number; an area in several pieces repeats it. */
type Mapped = { id?: string; name?: string };

export type Heights = {
  /** Metres, where the map gives more than a number of floors. */
  height?: number;
  /** Floors as mapped. */
  levels?: number;
  /** The highest floor with an address of its own: a lower limit. */
  floors?: number;
};

export type CityBuilding = Shape & Mapped & Heights & { use?: string; minHeight?: number };

export type Level = 'bridge' | 'tunnel';

/** Roads and paths meet at exactly equal points. */
export type CityRoad = Shape &
  Mapped & {
    /** motorway, trunk, primary, secondary, tertiary, residential, unclassified, living_street, service; of paths: footway, steps, cycleway, bridleway, path, track, pedestrian. */
    kind: string;
    ref?: string;
    /** Traffic runs with the points only. */
    oneway?: true;
    ramp?: true;
    /** alley, driveway, parking_aisle, busway, … */
    service?: string;
    /** Not open to everybody. */
    restricted?: true;
    level?: Level;
  };

/** `kind`: rail, subway, light_rail, monorail, narrow_gauge, tram, pier, runway. Running tracks have no `service`. */
export type CityTrack = Shape & { kind: string; ref?: string; service?: string; level?: Level };

/** `kind` of areas: sea, harbour, river, lake; of lines: river, stream, canal, drain, ditch. `detail`: pond, aquaculture, … */
export type CityWater = Shape & Mapped & { kind: string; detail?: string; level?: Level };

/** `use`: residential, industrial, farmland, wood, grass, square, aerodrome, …; `detail`: park, garden, golf_course, … */
export type CityLand = Shape & { use: string; detail?: string; name?: string };

/** Where a house number stands, to half a metre. Without `floors` the whole building has one address. */
export type Door = { point: PlanPoint; floors?: number };

/** One outline of a site, the main one first. `estimate`: drawn by hand where the map has none. */
export type Landmark = Shape &
  Heights & { site: string; name: string; id?: string; mappedName?: string; kind?: string; estimate?: true };

export type Tower = Shape & Mapped & Heights & { estimate?: true };
/** `points`: the deck of one carriageway; `banks`: where it meets the river's banks. */
export type RiverBridge = Shape & { name: string; ways: string[]; banks: Polyline };
export type GolfArea = Shape & Mapped & { kind: 'course' | 'fairway' | 'green' | 'bunker' | 'water' };
export type SurveyedBuilding = Shape & { height: number };

/** The name of a record below data/records, for a step's `inputs` and for `sourcesOf`. */
export function cityRecord(icao: AirportCode, layer: string): string {
  return `city/${icao.toLowerCase()}/${layer}`;
}

const packed =
  <Row extends Shape>(layer: string) =>
  (icao: AirportCode) =>
    readShapes<Row>(cityRecord(icao, `${layer}.pack`));
const plain = <Row>(icao: AirportCode, layer: string) => readRecord<Row[]>(cityRecord(icao, `${layer}.json`)).content;

/** Without those under the ground. */
export const readCityBuildings = packed<CityBuilding>('buildings');
export const readCityRoads = packed<CityRoad>('roads');
export const readCityPaths = packed<CityRoad>('paths');
export const readCityTracks = packed<CityTrack>('tracks');
export const readCityWaterAreas = packed<CityWater>('water-areas');
export const readCityWaterLines = packed<CityWater>('water-lines');
/** The largest first, which is the order to draw them in. */
export const readCityLand = packed<CityLand>('land');

export function readDoors(icao: AirportCode): Door[] {
  return packed<Shape & { floors?: number }>('doors')(icao).map(({ points, floors }) => ({ point: points[0], floors }));
}

export const readLandmarks = (icao: 'RCSS' | 'RCKH') => plain<Landmark>(icao, 'landmarks');
/** Buildings of 24 floors or 85 m and more, the tallest first. */
export const readKaohsiungTowers = () => plain<Tower>('RCKH', 'towers');
export const readTaipeiRiverBridges = () => plain<RiverBridge>('RCSS', 'river-bridges');
export const readTaichungGolfCourse = () => plain<GolfArea>('RCMQ', 'golf');
/** The city's own survey of about 2015, north of the centre; neighbouring houses are often one block. */
export const readTaipeiSurveyedBuildings = () => packed<SurveyedBuilding>('surveyed-buildings')('RCSS');
