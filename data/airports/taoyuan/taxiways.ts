import type { PlanPoint } from '../../../app/src/core/plan';
import { type PlacedLine, readTaxiways } from '../airfield';
import type { TaxiLine } from '../taxi-network';

// Lines farther south belong to the closed air base, including a taxiway to it that is gone.
const AIRPORT_END_Z = 1000;

// The taxiway for the south concourse of Terminal 3. It continues Q to W2 and is not mapped yet.
const TAXIWAY_Q_WEST: PlacedLine = {
  ref: 'Q',
  points: [
    [-302.43, 395.31],
    [-1089.05, 449],
  ],
};

// W1 and W2 have replaced the old cross taxiway between Terminals 2 and 3. Only its part north of taxiway NP remains.
const OLD_CROSS_TAXIWAY = { minX: -450, maxX: -300, maxZ: 480 };
const TAXIWAY_NP_Z = -359;

const isOldCrossTaxiway = ({ points }: PlacedLine) =>
  points.every(([x, z]) => x > OLD_CROSS_TAXIWAY.minX && x < OLD_CROSS_TAXIWAY.maxX && z < OLD_CROSS_TAXIWAY.maxZ);

/** Returns the first part of a line that is north of taxiway NP, if it has one. */
function keepPartNorthOfTaxiwayNP({ ref, points }: PlacedLine): PlacedLine[] {
  const isNorthOfTaxiwayNP = ([, z]: PlanPoint) => z < TAXIWAY_NP_Z;
  const start = points.findIndex(isNorthOfTaxiwayNP);
  if (start < 0) return [];
  const northernPoints = points.slice(start);
  const end = northernPoints.findIndex((point) => !isNorthOfTaxiwayNP(point));
  return [{ ref, points: end < 0 ? northernPoints : northernPoints.slice(0, end) }];
}

export function readTaoyuanTaxiways(): TaxiLine[] {
  return readTaxiways('RCTP', {
    width: 23,
    added: [TAXIWAY_Q_WEST],
    shouldKeep: ({ points }) => points.every(([, z]) => z < AIRPORT_END_Z),
    // The map shows the airfield while Terminal 3 was being built. All taxiways are open now, but of the old cross
    // taxiway only the part north of taxiway NP is left.
    selectPartsInUse: (line) => (isOldCrossTaxiway(line) ? keepPartNorthOfTaxiwayNP(line) : [line]),
  });
}
