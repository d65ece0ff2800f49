import type { AirportCode } from '../../app/src/core/capabilities';
import type { PlanPoint, Polyline } from '../../app/src/core/plan';
import { projectorOf } from '../frames';
import { readShapes, type Shape } from './packing';
import { readRecord } from './records';

// Readers for maps that belong to no single airport. Points are [longitude, latitude], and rings do not repeat their
// first point.

/** `taiwan` is missing on the islets of other countries. */
export type Island = Shape & { taiwan?: true };
export type MainRoad = Shape & { kind: 'motorway' | 'trunk' | 'primary' };
export type Town = { name: string; kind: 'city' | 'town'; position: PlanPoint };

export const readIslands = () => readShapes<Island>('island/land.pack');
/** Taiwan's main roads, exact to about 30 m. */
export const readMainRoads = () => readShapes<MainRoad>('island/main-roads.pack');
export const readBuiltUpAreas = () => readShapes<Shape>('island/built-up.pack');
/** Coarse coastlines from Vietnam to Japan, including Taiwan. */
export const readLandAroundTaiwan = () => readShapes<Shape>('island/region.pack');
export const readTowns = () => readRecord<Town[]>('island/towns.json').content;

/** Returns the coastlines of all islands in an airport's scene, unrounded. */
export function readCoastOutlines(icao: AirportCode): Polyline[] {
  const project = projectorOf(icao);
  return readIslands().map(({ points }) => points.map(project));
}
