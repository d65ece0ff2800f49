/*
 * Builds the scenes' rail data and checks it by geometry: stations must lie on their tracks,
 * platforms must fit, and railway sections must join. Several tests pass a generator's result
 * through the app's own network builder or path sampler, then compare distances in the horizontal
 * plane with a fixed limit. The other tests compare committed line paths with newly calculated
 * ones, and check Kaohsiung's timetable and Taichung's bus guide.
 */
import { Box3, Vector3 } from 'three';
import { expect, test } from 'vitest';
import { distance, nearestPointOnPolyline, type PlanPoint } from '../../../app/src/core/plan';
import { guideMarkup } from '../../../app/src/transit/buses/taichung-guide-markup';
import * as committed from '../../../app/src/transit/kaohsiung-metro/line-paths';
import { buildKaohsiungMetroNetwork } from '../../../app/src/transit/kaohsiung-metro/network';
import { expandKaohsiungMetroData } from '../../../app/src/transit/kaohsiung-metro/rail-data';
import { buildMetroNetwork } from '../../../app/src/transit/kit/network/metro-network';
import { orientTrackPair } from '../../../app/src/transit/kit/network/orientation';
import { createTrackPath } from '../../../app/src/transit/kit/track-path';
import { createTaipeiNetwork } from '../../../app/src/transit/taipei-metro/network';
import type { TaipeiMetroData } from '../../../app/src/transit/taipei-metro/rail-data';
import { taichungGuide } from '../../bus/taichung-guide';
import { kaohsiungLinePaths, kaohsiungMetroNetwork, kaohsiungTransit } from './kaohsiung';
import { hashKaohsiungRailData } from './kaohsiung-paths-origin';
import { kaohsiungTimetable } from './kaohsiung-timetable';
import { railwayStationsAround, railwaysAround } from './railways';
import { songshanMetroNetwork } from './songshan';
import { taipeiRegionalRail } from './taipei-lines';
import { taoyuanMetroNetwork } from './taoyuan';

/**
 * Drops the height, so that [-727, 11, 42] becomes [-727, 42] and estimated heights do not affect
 * the distances.
 */
const flat = ([x, , z]: readonly number[]): PlanPoint => [x, z];

test.each([
  ['Taoyuan', taoyuanMetroNetwork, 11],
  ['Songshan', songshanMetroNetwork, 24],
  ['Kaohsiung', kaohsiungMetroNetwork, 3],
])("%s's metro network can be built, with all stations on both tracks and trains on the right", (_, make, count) => {
  const { stations, tracks } = make();
  const model = buildMetroNetwork({ stations, tracks });
  // The first track must already have the direction that `orientTrackPair` gives it. Reversed
  // points would fail here.
  expect(orientTrackPair(tracks)[0].points).toEqual(tracks[0].points);
  expect(stations).toHaveLength(count);
  for (const { id, position } of stations) {
    // A station without a model or platform layout has no `platforms`, so the next line throws and
    // the test fails.
    const { platforms } = model.stationObjects.get(id)?.userData.platformLayout ?? {};
    expect(Math.min(...platforms.map(({ width }: { width: number }) => width)), id).toBeGreaterThan(3);
    for (const path of tracks.map(createTrackPath)) {
      // Positions are on the centre line, but tracks run beside it. The widest gap is at Taoyuan's
      // A14, where each track is 7.6 m away, just below the limit.
      expect(distance(flat(path.sample(Number(path.anchor(id)))), flat(position)), id).toBeLessThan(8);
    }
  }
});

test("Taipei's other stations are on their lines, and A1's island platforms fit between its tracks", () => {
  const { stations, tracks, buildings } = taipeiRegionalRail();
  const placeOn = (track: string, station: string) => {
    const path = createTrackPath(tracks.find(({ id }) => id === track) ?? tracks[0]);
    return flat(path.sample(Number(path.anchor(station))));
  };
  // City tracks are 4.1 m from the centre line at stations. A1 has to be measured on "A-S", which
  // is 2.3 m away, because "A-N" is 13.4 m away.
  for (const { id, line, position } of stations)
    expect(distance(placeOn(`${line}-S`, id), flat(position)), id).toBeLessThan(5);
  // Each pair has one track at 2.3 m and the other at 13.4 m on the same side of the centre line,
  // which leaves 11.1 m between them.
  for (const prefix of ['A-', 'A-C-'])
    expect(distance(placeOn(`${prefix}S`, 'A1'), placeOn(`${prefix}N`, 'A1'))).toBeCloseTo(11.1, 1);
  expect(buildings).not.toEqual([]);
});

test('the networks of Taipei and Kaohsiung can be built, with all stations at their positions in the data', () => {
  const [wenhu, regional] = [songshanMetroNetwork(), taipeiRegionalRail()];
  // The regional stations are also added to the main list, so that the loop below checks them
  // together with the Wenhu line's.
  const taipei = { ...wenhu, regional, stations: [...wenhu.stations, ...regional.stations] } as TaipeiMetroData;
  const city = { meta: { airport: 'RCKH' }, transit: kaohsiungTransit(), sources: [] };
  const kaohsiung = { ...expandKaohsiungMetroData(kaohsiungMetroNetwork(), city), timetable: kaohsiungTimetable() };
  const built = [
    [taipei.stations, createTaipeiNetwork(taipei)],
    [kaohsiung.stations, buildKaohsiungMetroNetwork(kaohsiung)],
  ] as const;
  for (const [stations, { stationObjects }] of built) {
    for (const { id, position } of stations) {
      // A missing model makes this line throw. A model without geometry has an empty box, whose
      // centre is the origin, so its station fails unless it is near the origin.
      const middle = new Box3().setFromObject(stationObjects.get(id)!).getCenter(new Vector3());
      expect(distance(flat(middle.toArray()), flat(position)), id).toBeLessThan(50);
    }
  }
});

test("the committed line paths of Kaohsiung's scene match the records", () => {
  const fresh = { kaohsiungLinePaths: kaohsiungLinePaths(), kaohsiungPathsOrigin: hashKaohsiungRailData() };
  // The spread turns the module into a plain object with all its exports, so an additional export
  // there fails as well. The message names the script to run after a change to the records.
  expect({ ...committed }, 'run data/rail/scene/write-kaohsiung-paths.ts').toEqual(fresh);
});

test("Kaohsiung's timetable has its stops in order with a time for each, and a calendar until 2076", () => {
  const { paths, offsets, calendar, schedules } = kaohsiungTimetable();
  for (const line of ['R', 'O', 'C'] as const) {
    const distances = paths[line].stops.map((stop) => stop.distance);
    expect(distances[0]).toBe(0);
    // The first stop has no predecessor, so `!at` accepts it. Every later stop must be more than
    // 200 m beyond the one before.
    expect(distances.every((metres, at) => !at || metres > distances[at - 1] + 200)).toBe(true);
    // Each line has two lists of offsets, and both need one entry for each stop.
    expect(offsets[line].map(({ length }) => length)).toEqual([distances.length, distances.length]);
  }
  expect(paths.O.stops.map(({ station }) => station)).toContain('R10');
  // A missing day would give undefined, which does not equal false. The false values therefore
  // show that the calendar has entries for those days too.
  expect(['20261225', '20280101', '20400606', '20760101'].map((key) => calendar[key])).toEqual([
    true,
    true,
    false,
    false,
  ]);
  for (const { departures } of Object.values(schedules.R)) expect(departures[1].at(-1)).toBe(1460);
});

test.each(['RCTP', 'RCSS', 'RCKH', 'RCMQ'] as const)(
  'the railways around %s are connected and reach all their stations',
  (icao) => {
    const { tracks, stations, bounds } = railwaysAround(icao);
    expect(stations.map(({ name }) => name)).toEqual(railwayStationsAround(icao).map(({ name }) => name));
    for (const { point, track, distance: along } of stations) {
      // The stored distance must agree with the station's projection onto its track to within half
      // a metre.
      expect(nearestPointOnPolyline(tracks[track].points, point).along).toBeCloseTo(along, 0);
    }
    // The high-speed line may end only at the border of the scene and at its termini.
    const ends = tracks
      .filter(({ system }) => system === 'THSR')
      .flatMap(({ points }) => [points[0], points[points.length - 1]]);
    const termini = stations.filter(({ id }) => id === 'THSR-左營' || id === 'THSR-南港');
    // Points are compared as text, because two arrays with the same coordinates are not equal with
    // `===`. Each end finds itself once, so a count of 1 means that no other section starts or
    // ends there.
    const loose = ends
      .filter((end) => ends.filter((other) => String(other) === String(end)).length === 1)
      .filter(
        (end) =>
          !end.some((metres) => bounds.includes(metres)) && !termini.some(({ point }) => distance(point, end) < 1500),
      );
    expect(loose).toEqual([]);
  },
);

test("the high-speed line is at ground level where it leaves Taoyuan's tunnel", () => {
  const { tracks, stations } = railwaysAround('RCTP');
  const endsOf = (level: string) =>
    tracks.filter((track) => track.level === level).flatMap(({ points }) => [String(points[0]), String(points.at(-1))]);
  expect(tracks[stations[0].track].level).toBe('tunnel');
  // Sections that follow each other share an end point. A shared point here would mean that a
  // tunnel leads straight onto a bridge, without a section at ground level.
  expect(endsOf('tunnel').filter((end) => endsOf('bridge').includes(end))).toEqual([]);
  expect(endsOf('tunnel').filter((end) => endsOf('surface').includes(end)).length).toBeGreaterThanOrEqual(4);
});

test("Taichung's guide has a destination for every route", () => {
  const guide = taichungGuide();
  expect(guideMarkup(guide)).not.toContain('詳見官方路線資訊');
  expect(guide.groups.every(({ rows }) => rows.length)).toBe(true);
  // Splitting gives whole route names, so '555' cannot match a part of a longer name.
  const [first, , third] = guide.groups[0].rows.map(([, routes]) => routes.split('、'));
  expect([first.includes('555'), third.includes('91延')]).toEqual([true, true]);
});
