import type { PlanPoint } from '../../../app/src/core/plan';
import type { ParkedGate } from '../gate-check';
import type { StandRow } from '../stand-rows';

// Rows of stands on the aprons away from the terminals. Their taxiways run behind the aircraft, which are pushed back
// as at a gate.
const SOUTH: PlanPoint = [0.068, 0.998];

const row = (first: number, count: number, from: PlanPoint, to: PlanPoint, largest: string): StandRow => ({
  refs: Array.from({ length: count }, (_, index) => String(first + index)),
  from,
  to,
  facing: SOUTH,
  largest,
  routes: ['international'],
});

export const taoyuanRemoteStands: readonly StandRow[] = [
  row(501, 13, [1330, -502], [2290, -566], 'B748F'), // in front of the cargo buildings
  row(601, 7, [-240, 513], [225, 481], 'B77W'), // south of taxiway Q
  row(608, 7, [425, 468], [880, 437], 'B77W'),
];

/**
 * Planned gates of Terminal 3, from east to west. Until their boarding bridges are in use, their apron has remote
 * stands.
 */
const USED_UNTIL_THEN = ['D15', 'D16', 'D17', 'D18'];

export const standsBeforeTerminal3 = (parked: readonly ParkedGate[]): StandRow[] =>
  USED_UNTIL_THEN.map((ref, index) => {
    const { stop, heading, largest } = parked.find(({ gate }) => gate.ref === ref)!;
    const place = { from: stop, to: stop, facing: heading, largest };
    return { refs: [String(701 + index)], ...place, routes: ['international'], until: ref };
  });
