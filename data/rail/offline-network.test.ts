import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { legHeadsign, networkSegmentForLeg, offlineMetroNetwork } from '../../app/src/journeys/transit/offline-network';
import {
  buildOfflineNetwork,
  formatOfflineNetwork,
  OFFLINE_NETWORK_FILE,
  offlineNetworkWarning,
} from './offline-network';

const { patterns, stations, fetched_at, retain_until } = offlineMetroNetwork;
const NOW = fetched_at * 1000;
const named = (mode: string, system: string, from: string, to: string, more = {}) => ({
  mode,
  system,
  from: stations[from]!,
  to: stations[to]!,
  ...more,
});

test('the committed network matches the records (update it with: npm run data -- offline-network)', () => {
  expect(readFileSync(OFFLINE_NETWORK_FILE, 'utf8')).toBe(formatOfflineNetwork(buildOfflineNetwork()));
  expect([retain_until - 1, retain_until].map((seconds) => Boolean(offlineNetworkWarning(seconds * 1000)))).toEqual([
    false,
    true,
  ]);
});

test('every line has patterns in both directions, with published running times', () => {
  const ways = new Set(
    patterns.map(({ system, line, service, direction }) => [system, line, service, direction].join()),
  );
  expect(ways.size).toBe(2 * (2 + 5 + 2));
  const edges = (id: string) => patterns.find((pattern) => pattern.id === id)!.edges.map((edge) => edge!.join(' '));
  expect(edges('TYMC:A-2:0:SP2')).toEqual([480, 660, 840, 120].map((run) => `${run} 0 published`));
  expect([...edges('TRTC:G-3:0:all'), ...edges('TRTC:G-3:1:all')]).toEqual([
    '203 0 published',
    '203 0 reverse_direction_reference',
  ]);
  expect([edges('KRTC:R:0:all').length, edges('KRTC:R:0:all')[0]]).toEqual([24, '120 300 published']);
});

test('finds the section of a line for a leg, by its list of stations or by the names of its first and last station', () => {
  const blue = named('metro', 'TRTC', 'TRTC:BL12', 'TRTC:BL23'); // two patterns, one run
  const express = named('metro', 'TYMC', 'TYMC:A12', 'TYMC:A1', { route_label: '直達車' });
  const legs = [
    blue,
    express,
    { mode: 'rail', system: 'KRTC', pattern_id: 'KRTC:R:0:all', stations: ['KRTC:R4', 'KRTC:R4A', 'KRTC:R5'] },
    { mode: 'rail', system: 'KRTC', pattern_id: 'KRTC:R:1:all', stations: ['KRTC:R4', 'KRTC:R4A'] },
    named('metro', 'TYMC', 'TYMC:A12', 'TYMC:A1'),
    { ...blue, from: { ...blue.from, latitude: blue.from.latitude + 0.0033 } },
  ];
  expect(legs.map((leg) => networkSegmentForLeg(leg, NOW)?.edges.length)).toEqual([
    11,
    3,
    2,
    undefined,
    undefined,
    undefined,
  ]);
  expect(networkSegmentForLeg(blue, NOW)).toBe(networkSegmentForLeg(blue, NOW + 1));
  const times = [fetched_at - 86_401, fetched_at - 86_400, retain_until];
  expect(times.map((seconds) => networkSegmentForLeg(blue, seconds * 1000) !== null)).toEqual([false, true, false]);

  const signs = [
    blue,
    express,
    { ...express, service_type: 'express' },
    { headsign: '往 淡水方向' },
    { system: 'TYMC', destination: 'A22老街溪站' },
  ];
  expect(signs.map((leg) => legHeadsign(leg, NOW))).toEqual(['南港展覽館', '', '台北', '淡水', '中壢']);
});
