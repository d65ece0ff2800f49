import { once } from '../../../data/lib/once';
import { metresBetween } from '../../../data/rail/lon-lat';
import { railNetwork } from '../../../data/rail/network';
import { MINUTE } from '../../world/taipei';
import { busStops } from './bus-trips';

/**
 * A walk from one stop to another, to change trains or buses. `official` means that the operator publishes how long the
 * walk takes.
 */
export type Transfer = { from: string; to: string; seconds: number; metres: number; official: boolean };

/** For each stop: the transfers that begin there. */
export type TransfersByStop = ReadonlyMap<string, readonly Transfer[]>;

// Estimates the walk between stations of different operators from the straight distance. `gatesS` is the time for
// stairs and ticket gates. Chosen so that the walk at Taipei Main Station from the metro (BL12) to the airport line
// (A1) takes ten minutes.
const BETWEEN_OPERATORS = { gatesS: 190, secondsPerMetre: 1 };
const BUS_TO_STATION_M = 400;
// Pairs of stations that are close together, but are no interchanges. Routes must not contain a transfer between them.
const EXCLUDED_PAIRS = [
  'TRTC:O20 TYMC:A6',
  'KRTC:R21 TRA:楠梓',
  'KLRT:C21A TRA:美術館',
  'KLRT:C31 KRTC:O8',
  'KLRT:C31 TRA:科工館',
];
// Time for changing between two trains or buses at the same stop, if the operator does not publish it.
const SAME_STOP_S: Record<string, number> = { THSR: 300, TRA: 240, BUS: 120 };
const DEFAULT_SAME_STOP_S = 60;

const createEstimatedTransfer = (from: string, to: string, metres: number): Transfer => ({
  from,
  to,
  metres,
  seconds: Math.round(BETWEEN_OPERATORS.gatesS + metres * BETWEEN_OPERATORS.secondsPerMetre),
  official: false,
});

/**
 * Groups the transfers by the stop where they begin. Each can be used in both directions. If a pair of stops is listed
 * twice, the official time is used.
 */
function groupByStop(transfers: readonly Transfer[]): TransfersByStop {
  const transfersByStop = new Map<string, Transfer[]>();

  function addIfNew(transfer: Transfer): void {
    const fromSameStop = transfersByStop.get(transfer.from) ?? [];
    if (fromSameStop.some(({ to }) => to === transfer.to)) return;
    transfersByStop.set(transfer.from, [...fromSameStop, transfer]);
  }

  const officialFirst = [
    ...transfers.filter(({ official }) => official),
    ...transfers.filter(({ official }) => !official),
  ];
  for (const transfer of officialFirst) {
    addIfNew(transfer);
    addIfNew({ ...transfer, from: transfer.to, to: transfer.from });
  }
  return transfersByStop;
}

const stationTransfers = once((): Transfer[] =>
  railNetwork()
    .transfers.filter(({ from, to }) => from !== to && !EXCLUDED_PAIRS.includes(`${from} ${to}`))
    .map(({ from, to, minutes, metres }) =>
      minutes === null
        ? createEstimatedTransfer(from, to, metres)
        : { from, to, metres, seconds: minutes * MINUTE, official: true },
    ),
);

function findBusTransfers(): Transfer[] {
  const transfers: Transfer[] = [];
  for (const stop of busStops().values()) {
    for (const station of railNetwork().stations) {
      const metres = Math.round(metresBetween(stop.position, station.position));
      if (metres < BUS_TO_STATION_M) transfers.push(createEstimatedTransfer(stop.id, station.id, metres));
    }
  }
  return transfers;
}

export const railTransfers = once(() => groupByStop(stationTransfers()));

export const railAndBusTransfers = once(() => groupByStop([...stationTransfers(), ...findBusTransfers()]));

/** Published times for changing trains at the same station, by station. */
const officialSameStopS = once(() => {
  const secondsByStation = new Map<string, number>();
  for (const { from, to, minutes } of railNetwork().transfers) {
    if (from === to) secondsByStation.set(from, Number(minutes) * MINUTE);
  }
  return secondsByStation;
});

/** Returns how long it takes to change from one train or bus to another at the same stop, seconds. */
export function sameStopTransferS(stop: string): number {
  const operator = stop.slice(0, stop.indexOf(':'));
  return officialSameStopS().get(stop) ?? SAME_STOP_S[operator] ?? DEFAULT_SAME_STOP_S;
}
