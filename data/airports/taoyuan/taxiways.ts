import { type PlacedLine, readTaxiways } from '../airfield';
import type { TaxiLine } from '../taxi-network';

// Lines farther south belong to the closed air base, including a taxiway to it that is gone.
const AIRPORT_END_Z = 1000;

// The taxiway for the south concourse of Terminal 3. It continues Q to W2 and is not mapped yet.
const Q_WEST: PlacedLine = {
  ref: 'Q',
  points: [
    [-302.43, 395.31],
    [-1089.05, 449],
  ],
};

// W1 and W2 have replaced the old cross taxiway between Terminals 2 and 3. Only its link north of NP remains.
const LINK_NORTH_OF_NP_Z = -359;

function removeOldCrossTaxiway(line: PlacedLine): PlacedLine[] {
  const isOld = line.points.every(([x, z]) => x > -450 && x < -300 && z < 480);
  if (!isOld) return [line];
  const start = line.points.findIndex(([, z]) => z < LINK_NORTH_OF_NP_Z);
  if (start < 0) return [];
  const link = line.points.slice(start);
  return [
    {
      ref: line.ref,
      points: link.slice(
        0,
        link.findIndex(([, z]) => z > LINK_NORTH_OF_NP_Z),
      ),
    },
  ];
}

export function readTaoyuanTaxiways(): TaxiLine[] {
  return readTaxiways('RCTP', {
    width: 23,
    added: [Q_WEST],
    shouldKeep: ({ points }) => points.every(([, z]) => z < AIRPORT_END_Z),
    // The map was made during the works for Terminal 3, which have ended on the airfield.
    selectOpenParts: removeOldCrossTaxiway,
  });
}
