/*
 * Tests journey previews from end to end: the app's own client code builds the request, the host's
 * API answers it, and the app's validator reads the answer. The tests compare rides, the time of
 * departure and the effect of preferences. They run at fixed times on the default date of `at`, so
 * results do not depend on the real clock.
 */
import { expect, test } from 'vitest';
import { buildJourneyRequest } from '../../../app/src/journeys/routes/journey-client';
import { type JourneyRequest, validateJourneyPreview } from '../../../app/src/journeys/routes/journey-responses';
import { networkSegmentForLeg, offlineMetroNetwork } from '../../../app/src/journeys/transit/offline-network';
import { journeyDestinations } from '../../../app/src/transport/guide/guide-texts';
import { ask, at } from '../ask.fixture';

/**
 * Latitude comes first, then longitude.
 */
const PLACES = {
  'Hsinchu HSR': [24.8082, 121.0403],
  'Taipei 101': [25.0339, 121.5645],
  'Taichung HSR': [24.1121, 120.6157],
  Tainan: [22.9971, 120.2126],
  'next door': [25.0622, 121.5512],
  Kinmen: [24.43, 118.32],
};

/**
 * `wishes` replaces single preferences of the built request, and the others keep the values that
 * the client sets.
 */
async function journey(
  from: keyof typeof PLACES,
  terminal: string,
  seconds: number,
  wishes: Partial<JourneyRequest['preferences']> = {},
) {
  const [latitude, longitude] = PLACES[from];
  const origin = { id: from, name: from, address: '', kind: 'place', latitude, longitude } as const;
  // The client takes milliseconds, while `ask` and the validator get seconds. The airport is the
  // part of the terminal before the colon, such as RCTP in "RCTP:T2".
  const built = buildJourneyRequest({
    origin,
    destination: journeyDestinations[terminal],
    airport: terminal.slice(0, 4),
    now: seconds * 1000,
  });
  const request = { ...built, preferences: { ...built.preferences, ...wishes } };
  return validateJourneyPreview((await ask('transit/journeys/preview', {}, seconds, request)).json, request, seconds);
}

test.each([
  ['Hsinchu HSR', 'RCTP:T2', ['hsr 桃園', 'metro 機場第二航廈']],
  ['Taipei 101', 'RCSS:T1', ['metro 大安', 'metro 松山機場']],
  ['Taichung HSR', 'RCMQ:INT', ['156 臺中國際機場']],
  ['Tainan', 'RCKH:INT', ['rail 高雄', 'metro 高雄國際機場']],
  ['next door', 'RCSS:T1', []],
] as const)('from %s to %s the rides are %j', async (from, terminal, expected) => {
  // Only the first alternative is compared.
  const [{ legs }] = (await journey(from, terminal, at('10:00'))).alternatives;
  const rides = legs.filter(({ mode }) => !['walk', 'wait', 'transfer'].includes(mode));
  // A bus is named by its route number and other rides by their mode, each followed by the place
  // where the ride ends.
  expect(rides.map((leg) => `${leg.mode === 'bus' ? leg.route_number : leg.mode} ${leg.to.name}`)).toEqual(expected);
  // The app must also be able to find each metro leg in its offline network.
  for (const leg of rides.filter(({ mode }) => mode === 'metro'))
    expect(networkSegmentForLeg(leg, offlineMetroNetwork.fetched_at * 1000)).toBeTruthy();
});

test('finds no route from Kinmen', async () => {
  expect(await journey('Kinmen', 'RCSS:T1', at('10:00'))).toMatchObject({ status: 'unavailable', alternatives: [] });
});

test('at two in the morning, the journey starts just before the first train', async () => {
  const [{ summary }] = (await journey('Taipei 101', 'RCTP:T1', at('02:00'))).alternatives;
  // Accepts times from 05:40 to 05:59.
  expect(summary.effective_departure_at).toMatch(/^2026-12-23T05:[45]/);
});

test('follows the preferences of the request', async () => {
  const ways = async (wishes: Partial<JourneyRequest['preferences']>) =>
    (await journey('Taipei 101', 'RCMQ:INT', at('10:00'), wishes)).alternatives;
  const slow = await ways({ allowed_modes: ['metro', 'rail', 'bus'], max_alternatives: 1 });
  // The single `false` checks two things: there is exactly one alternative, and it has no
  // high-speed train.
  expect(slow.map(({ legs }) => legs.some(({ mode }) => mode === 'hsr'))).toEqual([false]);
  // Limits that no route can meet give an empty list, not an error.
  expect(await ways({ max_transfers: 1 })).toEqual([]);
  expect(await ways({ max_walk_m: 300 })).toEqual([]);
});
