/*
 * Checks the street search and the turn instructions, first on a small invented town and then
 * through the route preview for real terminals. In the town, `wayOf` builds the graph, searches it
 * and returns the corners and turns as plain values, so each expected route can be traced by hand.
 * The tests with terminals check only plausible ranges, because exact routes depend on the map
 * data.
 */
import { expect, test } from 'vitest';
import type { PlanPoint } from '../../../app/src/core/plan';
import { haversineMeters } from '../../../app/src/flights/geo-helpers';
import {
  type RoutePreviewRequest,
  validateRoutePreview,
  validateWalkingManeuvers,
} from '../../../app/src/journeys/routes/road-responses';
import { journeyDestinations } from '../../../app/src/transport/guide/guide-texts';
import type { CityRoad } from '../../../data/lib/city-map';
import { connectWays } from '../../../data/streets/build-graph';
import { indexStreets, packGraph, unpackGraph } from '../../../data/streets/graph';
import { createStreetSearch } from '../../../data/streets/street-search';
import { TAXI, type Traveller, WALKER } from '../../../data/streets/travellers';
import { ask, at } from '../ask.fixture';
import { findTurns } from './turns';

/**
 * Reads corners from text: '0,0 100,0' becomes the points [0, 0] and [100, 0]. Fields in `more`
 * replace the defaults.
 */
const road = (corners: string, more: Partial<CityRoad> = {}): CityRoad => ({
  kind: 'residential',
  points: corners.split(' ').map((corner) => corner.split(',').map(Number) as unknown as PlanPoint),
  ...more,
});

// A block of 200 m, with +z to the south. A bridge and a street cross in its middle and share a point there. A motorway
// crosses it, too.
const TOWN = [
  road('0,0 100,0 200,0', { oneway: true }),
  road('200,0 200,100 200,200 100,200 0,200 0,100 0,0'),
  road('0,100 100,100 200,100', { level: 'bridge' }),
  road('100,0 100,100 100,200'),
  road('0,200 90,80 200,0', { kind: 'motorway', oneway: true }),
  road('-100,300 0,200'),
  road('200,0 300,-100'),
  road('40,140 60,140'), // not connected to any other street
];

function wayOf(traveller: Traveller, from: PlanPoint, to: PlanPoint) {
  // Packing and unpacking the graph first lets these tests cover the stored form, too.
  const streets = indexStreets(unpackGraph(packGraph(connectWays(TOWN))));
  const { findRouteEndpoints, findRoutes } = createStreetSearch(streets, traveller);
  const [way] = findRoutes(findRouteEndpoints(from, 100).slice(0, 2), [findRouteEndpoints(to, 100).slice(0, 2)]);
  if (!way) throw new Error('no way');
  // Joining turns each point into "x,z". Coordinates are rounded so that small errors of
  // calculation do not break the comparison.
  const corners = way.points.map((point) => point.map(Math.round)).join(' ');
  return { corners, turns: findTurns(streets, way).map(({ kind }) => kind) };
}

test('a taxi follows one-way streets, a walker does not have to', () => {
  expect(wayOf(WALKER, [170, 0], [130, 0]).corners).toBe('170,0 130,0');
  // The street runs one way towards +x, so the taxi must go round. From 200,100 back to 100,0 it
  // is 400 m both over the bridge and along the south side, so the pattern leaves the middle open.
  expect(wayOf(TAXI, [170, 0], [130, 0]).corners).toMatch(/^170,0 200,0 200,100 .* 100,0 130,0$/);
});

test('no route leaves a bridge for the street below, and turns have the right direction', () => {
  // Changing streets at 100,100 would take only 120 m, but that point is on the bridge. The walker
  // goes round by the west side instead, 280 m. West to south, south to east and east to north are
  // all left turns.
  expect(wayOf(WALKER, [40, 100], [100, 160])).toEqual({
    corners: '40,100 0,100 0,200 100,200 100,160',
    turns: ['turn_left', 'turn_left', 'turn_left'],
  });
  // East to south is a right turn, since +z points south.
  expect(wayOf(WALKER, [40, 0], [100, 30]).turns).toEqual(['turn_right']);
});

test('only taxis use the motorway, and no route starts on a street without connections', () => {
  expect(wayOf(TAXI, [-50, 250], [250, -50]).corners).toContain('90,80');
  expect(wayOf(WALKER, [-50, 250], [250, -50]).corners).not.toContain('90,80');
  // The unconnected street is only 10 m from the start, yet the route begins on the west side, 30
  // m away.
  expect(wayOf(WALKER, [30, 140], [0, 180]).corners).toBe('0,140 0,180');
});

test.each([
  ['RCTP:T2', 25.056, 121.2105],
  ['RCSS:T1', 25.0513, 121.5498],
  ['RCKH:INT', 22.5648, 120.354],
  ['RCMQ:INT', 24.2372, 120.5587],
])('a walk and a taxi ride to %s follow the streets', async (terminal, latitude, longitude) => {
  const ends = { origin: { latitude, longitude }, destination: journeyDestinations[terminal] };
  const route = async (request: RoutePreviewRequest) =>
    (await ask('transit/route-preview', {}, at('10:00'), request)).json;
  const [onFoot, byTaxi] = [
    { mode: 'walking', ...ends, include_maneuvers: true },
    { mode: 'taxi', ...ends },
  ] as const;
  const walk = validateWalkingManeuvers(await route(onFoot), onFoot);
  const ride = validateRoutePreview(await route(byTaxi), byTaxi);
  const straightM = haversineMeters(ends.origin, ends.destination);
  for (const { distance_m, sections } of [walk, ride]) {
    // The ratio of route to straight line: above 1, because streets bend, and below 4, to catch
    // absurd detours. For 1,000 m, the route must be between 1,000 m and 4,000 m long.
    expect(distance_m / straightM).toSatisfy((detour: number) => detour > 1 && detour < 4);
    expect(sections[0].points.length).toBeGreaterThan(10);
  }
  expect(ride.duration_seconds).toBeLessThan(walk.duration_seconds / 2);
  // One maneuver is the arrival, so this asks for at least two turns.
  expect(walk.maneuvers?.length).toBeGreaterThan(2);
});
