import type { AirportCode } from '../../core/capabilities';

export type RunwayGeometry = {
  /** Id of the runway in the airport's scene. */
  id: string;
  name: string;
  /** Both ends as [x, z] in scene metres. */
  points: [[number, number], [number, number]];
  width: number;
};

/** Runways of the four airports, in the coordinates of their scenes. `bearing` is the heading of a scene's x axis. */
export const runwayGeometry: Record<AirportCode, { bearing: number; runways: readonly RunwayGeometry[] }> = {
  RCTP: {
    bearing: 53,
    runways: [
      {
        id: 'RWY-05L',
        name: '05L/23R',
        points: [
          [2093.54, -861.3],
          [-1564.55, -606.71],
        ],
        width: 60,
      },
      {
        id: 'RWY-05R',
        name: '05R/23L',
        points: [
          [2029.86, 656.11],
          [-1767.38, 920.85],
        ],
        width: 60,
      },
    ],
  },
  RCSS: {
    bearing: 90,
    runways: [
      {
        id: 'RWY-10',
        name: '10/28',
        points: [
          [-1298.5, -36.49],
          [1303.26, 65.25],
        ],
        width: 60,
      },
    ],
  },
  RCKH: {
    bearing: 90,
    runways: [
      {
        id: 'RWY-09-27',
        name: '09/27',
        points: [
          [-1583.24, -66.17],
          [1563.53, 38.96],
        ],
        width: 60,
      },
    ],
  },
  RCMQ: {
    bearing: 176.69,
    runways: [
      {
        id: 'RCMQ-RWY',
        name: '18/36',
        points: [
          [-1837.14, 16.636],
          [1822.27, 5.926],
        ],
        width: 61,
      },
    ],
  },
};

export const isAirportWithRunways = (icao: string): icao is AirportCode => Object.hasOwn(runwayGeometry, icao);
