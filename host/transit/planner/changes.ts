import { once } from '../../../data/lib/once';
import { metresBetween } from '../../../data/rail/lon-lat';
import { railNetwork } from '../../../data/rail/network';
import { busStops } from './bus-trips';

/**
 * A walk from one stop to another, to change trains or buses. `official` means that the operator publishes how long it
 * takes.
 */
export type Change = { from: string; to: string; seconds: number; metres: number; official: boolean };
export type Changes = ReadonlyMap<string, readonly Change[]>;

// Estimates the walk between stations of different operators from the straight distance. `gatesS` is the time for
// stairs and ticket gates. Chosen so that the walk at Taipei Main Station from the metro (BL12) to the airport line
// (A1) takes ten minutes.
const BETWEEN_OPERATORS = { gatesS: 190, secondsPerMetre: 1 };
const BUS_TO_STATION_M = 400;
// Pairs of stations that are close together, but are no interchanges. Routes must not contain a change between them.
const EXCLUDED_PAIRS = [
  'TRTC:O20 TYMC:A6',
  'KRTC:R21 TRA:楠梓',
  'KLRT:C21A TRA:美術館',
  'KLRT:C31 KRTC:O8',
  'KLRT:C31 TRA:科工館',
];
// Time for changing between two trains or buses at the same stop, if the operator does not publish it.
const SAME_STOP_S: Record<string, number> = { THSR: 300, TRA: 240, BUS: 120 };
const SAME_PLATFORM_S = 60;

const createEstimatedChange = (from: string, to: string, metres: number): Change => ({
  from,
  to,
  metres,
  seconds: Math.round(BETWEEN_OPERATORS.gatesS + metres * BETWEEN_OPERATORS.secondsPerMetre),
  official: false,
});

/**
 * Groups the changes by the stop where they begin. Each can be used in both directions. If a pair of stops is listed
 * twice, the official time is used.
 */
function groupByStop(changes: readonly Change[]): Changes {
  const origins = new Map<string, Change[]>();
  for (const change of changes.toSorted((left, right) => Number(right.official) - Number(left.official))) {
    for (const direction of [change, { ...change, from: change.to, to: change.from }]) {
      const known = origins.get(direction.from) ?? [];
      if (!known.some(({ to }) => to === direction.to)) origins.set(direction.from, [...known, direction]);
    }
  }
  return origins;
}

const stationChanges = once(() =>
  railNetwork()
    .transfers.filter(({ from, to }) => from !== to && !EXCLUDED_PAIRS.includes(`${from} ${to}`))
    .map(({ from, to, minutes, metres }) =>
      minutes === null
        ? createEstimatedChange(from, to, metres)
        : { from, to, metres, seconds: minutes * 60, official: true },
    ),
);

export const railChanges = once(() => groupByStop(stationChanges()));

export const railAndBusChanges = once(() =>
  groupByStop([
    ...stationChanges(),
    ...[...busStops().values()].flatMap((stop) =>
      railNetwork().stations.flatMap((station) => {
        const metres = Math.round(metresBetween(stop.position, station.position));
        return metres < BUS_TO_STATION_M ? [createEstimatedChange(stop.id, station.id, metres)] : [];
      }),
    ),
  ]),
);

const changeSecondsByStation = once(
  () =>
    new Map(
      railNetwork().transfers.flatMap(({ from, to, minutes }) => (from === to ? [[from, Number(minutes) * 60]] : [])),
    ),
);

export const changeSecondsAt = (stop: string): number =>
  changeSecondsByStation().get(stop) ?? SAME_STOP_S[stop.slice(0, stop.indexOf(':'))] ?? SAME_PLATFORM_S;
