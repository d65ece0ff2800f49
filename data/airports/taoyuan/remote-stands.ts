import type { PlanPoint } from '../../../app/src/core/plan';
import type { OccupiedStand } from '../gate-check';
import type { StandRow } from '../stand-rows';

// Rows of stands on the aprons away from the terminals. Their taxiways run behind the aircraft, which are pushed back
// as at a gate.
const SOUTH: PlanPoint = [0.068, 0.998];

const createRow = (first: number, count: number, from: PlanPoint, to: PlanPoint, largestType: string): StandRow => ({
  refs: Array.from({ length: count }, (_, index) => String(first + index)),
  firstStop: from,
  lastStop: to,
  facing: SOUTH,
  largestType,
  routes: ['international'],
});

export const taoyuanRemoteStands: readonly StandRow[] = [
  createRow(501, 13, [1330, -502], [2290, -566], 'B748F'), // in front of the cargo buildings
  createRow(601, 7, [-240, 513], [225, 481], 'B77W'), // south of taxiway Q
  createRow(608, 7, [425, 468], [880, 437], 'B77W'),
];

/**
 * Planned gates of Terminal 3, from east to west. Until their boarding bridges are in use, their apron has remote
 * stands.
 */
const PLANNED_GATES = ['D15', 'D16', 'D17', 'D18'];

export const createInterimStands = (occupiedStands: readonly OccupiedStand[]): StandRow[] =>
  PLANNED_GATES.map((plannedGate, index) => {
    const { stop, heading, largest } = occupiedStands.find(({ gate }) => gate.ref === plannedGate)!;
    return {
      refs: [String(701 + index)],
      firstStop: stop,
      facing: heading,
      largestType: largest,
      routes: ['international'],
      replacedByGate: plannedGate,
    };
  });
