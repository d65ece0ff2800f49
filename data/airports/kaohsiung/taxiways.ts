import type { AirfieldLines } from '../airfield';
import type { TaxiwayReferencedByApp } from '../referenced-taxiways';

export const kaohsiungTaxiways: AirfieldLines = {
  width: 23,
  widths: { S: 30 },
  // Taxiway A has been straightened. The map still has its old bend around the corner of the apron.
  unconfirmed: [[-1448, 276]],
  // The taxiways between the international piers continue beyond the last stands, but on the map they end earlier.
  added: [
    {
      ref: '',
      points: [
        [-1009, 538.1],
        [-1009.2, 542.3], // aircraft that were pushed back farther would touch the terminal with their tails
      ],
    },
    {
      ref: '',
      points: [
        [-1290.2, 521.6],
        [-1291.7, 566],
      ],
    },
    {
      ref: 'A1',
      points: [
        [-722.28, 506.67],
        [-724, 585],
      ],
    },
    // The eastern end of the parallel taxiway.
    {
      ref: 'F',
      points: [
        [1487.79, 220.46],
        [1476.87, 221.41],
      ],
    },
    // Taxiway A1 continues between the stands of the northern apron.
    {
      ref: '',
      points: [
        [-703, 148],
        [-707.72, 305.6],
        [-708.3, 324.5],
      ],
    },
  ],
};

/** Taxiways to which the airport's routes and tests refer by id. */
export const kaohsiungReferencedTaxiways: readonly TaxiwayReferencedByApp[] = [
  {
    id: 'TWY-OSM-102244703',
    nodes: [
      [5, -506.84, 331.39],
      [6, -517.81, 331.01],
    ],
  },
  {
    id: 'TWY-OSM-526614738',
    nodes: [
      [14, -1245.56, 306.76],
      [15, -1266.66, 306.13],
    ],
  },
  {
    id: 'TWY-OSM-367302545',
    nodes: [
      [24, -432.89, 447.42],
      [25, -432.07, 423.9],
    ],
  },
  // The taxiway between the piers. The app keeps jets off the segment that starts at its tenth point, which has index
  // 9.
  {
    id: 'TWY-OSM-102244714',
    nodes: [
      [8, -1008.23, 419.04],
      [9, -1010.05, 477.98],
    ],
    repeatsLineAfterLastNode: true,
  },
  {
    id: 'TWY-OSM-102244742',
    nodes: [
      [3, -993.26, 335.21],
      [4, -1000.03, 344.12],
    ],
  },
  // The taxiway west of the international terminal.
  { id: 'TWY-OSM-322903160', nodes: [[0, -1332.85, 304.18]], passesThrough: [-1288, 430] },
  // Taxiway A, from the same point to the runway.
  { id: 'TWY-OSM-102244706', nodes: [[0, -1332.85, 304.18]], passesThrough: [-1470, 201] },
  // The part of taxiway A1 on the northern apron.
  { id: 'TWY-OSM-1491029879', nodes: [[9, -707.72, 305.6]] },
  // The charts of 2026 call the easternmost taxiway J, and the next one to the west H.
  {
    id: 'TWY-OSM-501300389',
    ref: 'J',
    width: 35,
    nodes: [
      [12, 1490.12, 220.99],
      [13, 1476.87, 221.41],
    ],
    passesThrough: [1541, 148],
    endsAtLastNode: true,
  },
  {
    id: 'TWY-OSM-526614741',
    ref: 'H',
    width: 30,
    nodes: [
      [0, 1476.87, 221.41],
      [1, 1456.92, 220.81],
      [3, 1353.24, 215.56],
    ],
    passesThrough: [1400, 217],
    endsAtLastNode: true,
  },
];
