import type { PlanPoint } from '../../../app/src/core/plan';
import type { ParkedGate } from '../gate-check';
import type { StandRow } from '../stand-rows';

// Rows on the aprons beyond the gates. Every aircraft has its taxiway behind it, so it is pushed back like at a gate.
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
  row(501, 13, [1330, -502], [2290, -566], 'B748F'), // before the cargo buildings
  row(601, 7, [-240, 513], [225, 481], 'B77W'), // south of taxiway Q
  row(608, 7, [425, 468], [880, 437], 'B77W'),
];

/** Until their bridges are in use, the apron of these planned gates is one of remote stands. From east to west. */
const USED_UNTIL_THEN = ['D15', 'D16', 'D17', 'D18'];

export const standsBeforeTerminal3 = (parked: readonly ParkedGate[]): StandRow[] =>
  USED_UNTIL_THEN.map((ref, index) => {
    const { stop, heading, largest } = parked.find(({ gate }) => gate.ref === ref)!;
    const place = { from: stop, to: stop, facing: heading, largest };
    return { refs: [String(701 + index)], ...place, routes: ['international'], until: ref };
  });
