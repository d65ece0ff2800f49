// Map data of Taipei that is part of the app. data/taipei/write-tables.ts writes the files in tables/.
import type { PlanPoint, PolygonSet, Polyline } from '../../../core/plan';
import type { ContextFeature } from '../../../scene/blocks/buildings/context-landmarks';
import type { TerrainKeepZone } from './basin-terrain';
import type { SignatureStyle } from './bridge-structures';
import squares from './tables/civic-squares.json' with { type: 'json' };
import reach from './tables/east-river-reach.json' with { type: 'json' };
import nangang from './tables/nangang-station.json' with { type: 'json' };
import bridges from './tables/river-bridges.json' with { type: 'json' };
import slabs from './tables/shinkong-slabs.json' with { type: 'json' };
import plazas from './tables/station-plazas.json' with { type: 'json' };

export type RiverBridge = {
  name: string;
  width: number;
  style: SignatureStyle | 'beam';
  /** Whether the mapped roads already include the bridge's deck. */
  existing: boolean;
  /** Ids of the mapped ways that the bridge consists of. */
  source: number[];
  points: Polyline;
  /** A point on each bank of the river, between which the bridge crosses the water. */
  water: [PlanPoint, PlanPoint];
};

/** The surfaces of a public square. Each ring repeats its first point. */
export type CivicSquare = { name: string } & Record<'paving' | 'paths' | 'gardens' | 'pools', PolygonSet>;

export type ShinkongSlabs = {
  source_id: string;
  note: string;
  parts: { base: number; top: number; points: Polyline; holes: Polyline[] }[];
};

type MappedOutline = { id: string; points: Polyline };
/**
 * The surfaces and structures around Taipei Main Station, in the station's own coordinates: x along its width, z along
 * its depth.
 */
export type StationPlazas = {
  source: string;
  frame: { area: number; width: number; depth: number; angle: number; center: PlanPoint };
  estimated: string[];
  roadClearance: number;
  paving: PolygonSet;
  checker: PolygonSet;
  coveredPaths: (MappedOutline & { width: number })[];
  roofs: MappedOutline[];
  fountain: MappedOutline;
  utilities?: MappedOutline[];
};

export const taipeiRiverBridges = bridges as unknown as readonly RiverBridge[];
export const civicSquares = squares as unknown as readonly CivicSquare[];
/** The Keelung river east of the mapped waters, as far as Nangang. */
export const taipeiEastRiverReach = reach as unknown as PolygonSet;
export const nangangStationRecords = nangang as unknown as readonly (ContextFeature & { id: string })[];
export const shinkongSlabs = slabs as unknown as ShinkongSlabs;
export const taipeiStationPlazas = plazas as unknown as StationPlazas;

// Ids of mapped buildings that have a detailed model in the skyline.
export const GRAND_HOTEL_ID = '25202548';
export const NANSHAN_PLAZA_ID = '383731054';
/** The park that the landmark "civic-square" replaces. */
export const CIVIC_SQUARE_PARK_ID = '309157011';

/** The hill below the Grand Hotel. It keeps its height, while other hills in the dense city are levelled. */
export const GRAND_HOTEL_HILL: TerrainKeepZone = { center: [-2647.55, -981.36], radius: 90, fade: 140 };
