import type { AirportCode } from '../../app/src/core/capabilities';
import type { PlanPoint, Polyline } from '../../app/src/core/plan';
import { readShapes, type Shape } from './packing';
import { readRecord } from './records';

// Readers for the map of the city around each airport, in metres of the airport's scene. Rings do not repeat their
// first point.

/**
 * `id` is "w" (way), "r" (relation) or "n" (node) and the number in OpenStreetMap. All parts of one multipolygon have
 * the same id.
 */
type Mapped = { id?: string; name?: string };

export type Heights = {
  /** Mapped height in metres. Missing where the map has only a number of floors. */
  height?: number;
  /** Mapped number of floors. */
  levels?: number;
  /** Highest floor that appears in an address. The building has at least as many. */
  floors?: number;
};

export type CityBuilding = Shape & Mapped & Heights & { use?: string; minHeight?: number };

export type Level = 'bridge' | 'tunnel';

/** A road or path. Ways that are connected share exactly equal points. */
export type CityRoad = Shape &
  Mapped & {
    /**
     * Of roads: motorway, trunk, primary, secondary, tertiary, residential, unclassified, living_street, service. Of
     * paths: footway, steps, cycleway, bridleway, path, track, pedestrian.
     */
    kind: string;
    ref?: string;
    /** Traffic runs only in the order of the points. */
    oneway?: true;
    ramp?: true;
    /** Kind of service road: alley, driveway, parking_aisle, busway, … */
    service?: string;
    /** Closed to the public. */
    restricted?: true;
    level?: Level;
  };

/**
 * `kind`: rail, subway, light_rail, monorail, narrow_gauge, tram. The source's layer also contains piers and runways
 * (`pier`, `runway`). Running tracks have no `service`, unlike sidings and yards.
 */
export type CityTrack = Shape & { kind: string; ref?: string; service?: string; level?: Level };

/**
 * `kind` of areas: sea, harbour, river, lake. `kind` of lines: river, stream, canal, drain, ditch. `detail`: pond,
 * aquaculture, …
 */
export type CityWater = Shape & Mapped & { kind: string; detail?: string; level?: Level };

/**
 * `use`: residential, industrial, farmland, wood, grass, square, aerodrome, …; `detail`: park, garden, golf_course, …
 */
export type CityLand = Shape & { use: string; detail?: string; name?: string };

/**
 * Position of a house number, exact to half a metre. `floors` is the highest floor that has an address there. It is
 * missing where the whole building has one address.
 */
export type Address = { point: PlanPoint; floors?: number };

/**
 * One outline of a landmark. A landmark with several outlines has several entries with the same `site`, the main one
 * first. `estimate` marks outlines drawn by hand, because the map has none.
 */
export type LandmarkOutline = Shape &
  Heights & { site: string; name: string; id?: string; mappedName?: string; kind?: string; estimate?: true };

export type Tower = Shape & Mapped & Heights & { estimate?: true };
/** `points` is the deck of one carriageway, `banks` the points where it crosses the river's banks. */
export type MappedRiverBridge = Shape & { name: string; ways: string[]; banks: Polyline };
export type GolfArea = Shape & Mapped & { kind: 'course' | 'fairway' | 'green' | 'bunker' | 'water' };
export type SurveyedBuilding = Shape & { height: number };

/** Returns the path of a city record, relative to data/records. */
export function cityRecordPath(icao: AirportCode, layer: string): string {
  return `city/${icao.toLowerCase()}/${layer}`;
}

const createLayerReader =
  <Row extends Shape>(layer: string) =>
  (icao: AirportCode) =>
    readShapes<Row>(cityRecordPath(icao, `${layer}.pack`));
const readJsonLayer = <Row>(icao: AirportCode, layer: string) =>
  readRecord<Row[]>(cityRecordPath(icao, `${layer}.json`)).content;

/** Contains no underground buildings. */
export const readCityBuildings = createLayerReader<CityBuilding>('buildings');
export const readCityRoads = createLayerReader<CityRoad>('roads');
export const readCityPaths = createLayerReader<CityRoad>('paths');
export const readCityTracks = createLayerReader<CityTrack>('tracks');
export const readCityWaterAreas = createLayerReader<CityWater>('water-areas');
export const readCityWaterLines = createLayerReader<CityWater>('water-lines');
/** Sorted from the largest to the smallest area: the order in which to draw them. */
export const readCityLand = createLayerReader<CityLand>('land');

export function readAddresses(icao: AirportCode): Address[] {
  return createLayerReader<Shape & { floors?: number }>('doors')(icao).map(({ points, floors }) => ({
    point: points[0],
    floors,
  }));
}

export const readLandmarkOutlines = (icao: 'RCSS' | 'RCKH') => readJsonLayer<LandmarkOutline>(icao, 'landmarks');
/** Buildings with at least 24 floors or 85 m, the tallest first. */
export const readKaohsiungTowers = () => readJsonLayer<Tower>('RCKH', 'towers');
export const readTaipeiRiverBridges = () => readJsonLayer<MappedRiverBridge>('RCSS', 'river-bridges');
export const readTaichungGolfCourse = () => readJsonLayer<GolfArea>('RCMQ', 'golf');
/**
 * The city's own survey of about 2015, which covers the north of the centre. Adjacent houses often form one outline.
 */
export const readTaipeiSurveyedBuildings = () => createLayerReader<SurveyedBuilding>('surveyed-buildings')('RCSS');
