import type { AirportCode } from '../../app/src/core/capabilities';
import type { PlanPoint, Polyline } from '../../app/src/core/plan';
import { projectorOf } from '../frames';
import { readShapes, type Shape } from './packing';
import { readRecord } from './records';

// What belongs to no single airport: points are [longitude, latitude], outlines have no closing repeat.

/** `taiwan` is missing on the islets of other countries. */
export type Island = Shape & { taiwan?: true };
export type MainRoad = Shape & { kind: 'motorway' | 'trunk' | 'primary' };
export type Town = { name: string; kind: 'city' | 'town'; position: PlanPoint };

export const readIslands = () => readShapes<Island>('island/land.pack');
/** About 30 m exact. */
export const readMainRoads = () => readShapes<MainRoad>('island/main-roads.pack');
export const readBuiltUpAreas = () => readShapes<Shape>('island/built-up.pack');
/** The land from Vietnam to Japan at a small scale, Taiwan included. */
export const readRegionLand = () => readShapes<Shape>('island/region.pack');
export const readTowns = () => readRecord<Town[]>('island/towns.json').content;

/** The outlines of all islands in an airport's scene, unrounded. */
export function readCoastOutlines(icao: AirportCode): Polyline[] {
  const project = projectorOf(icao);
  return readIslands().map(({ points }) => points.map(project));
}
