import type { PlanPoint } from '../../../app/src/scene/scene-data';
import { type AirportPlan, buildAirport } from '../build-airport';
import type { RouteType, StandRow } from '../stand-rows';

// The international terminal's two piers run north with fixed bridges on both sides; the noses point at the piers.
const TOWARDS_WEST: PlanPoint = [-1, 0.018];
const TOWARDS_EAST: PlanPoint = [1, -0.018];
const TOWARDS_SOUTH: PlanPoint = [0.018, 1];
const FROM_PIER_M = 17;

const pier = (refs: string[], stops: PlanPoint[], facing: PlanPoint, largest: string): StandRow[] =>
  refs.map((ref, index) => ({
    refs: [ref],
    from: stops[index],
    to: stops[index],
    facing,
    largest,
    routes: ['international'],
    bridgeFrom: FROM_PIER_M,
  }));

const remote = (refs: string[], from: PlanPoint, to: PlanPoint, largest: string, routes: RouteType[]): StandRow => ({
  refs,
  from,
  to,
  facing: TOWARDS_SOUTH,
  largest,
  routes,
});

const plan: AirportPlan = {
  icao: 'RCKH',
  name: '高雄國際機場',
  shortName: '高雄機場',
  note: '機場平面依 2021 年 10 月 OpenStreetMap；停機位、空橋、登機門對應與多數建築高度為估計。',
  taxiways: {
    width: 23,
    // The lanes between the international piers go on past the last stands there; the map stops before them.
    added: [
      {
        ref: '',
        points: [
          [-1009, 538.1],
          [-1009.2, 544],
        ],
      },
      {
        ref: '',
        points: [
          [-1290.2, 521.6],
          [-1290.9, 540],
        ],
      },
      {
        ref: 'A1',
        points: [
          [-722.28, 506.67],
          [-724, 585],
        ],
      },
    ],
  },
  buildings: [
    { at: [-1011, 620], id: 'INT', kind: 'terminal', name: '高雄國際機場 國際航廈', height: 22 },
    { at: [-555, 667], id: 'DOM', kind: 'terminal', name: '高雄國際機場 國內航廈', height: 16 },
    { at: [-849, -494], id: 'TOWER', kind: 'tower', name: '小港機場新塔台', height: 60 },
    { at: [-1394, 467], kind: 'hangar', name: '飛機維修棚廠', height: 25 },
    { at: [-1253, 609], kind: 'parking', name: '立體停車場', height: 14 },
  ],
  stands: () => [
    ...pier(
      ['21', '23', '25'],
      [
        [-925, 398],
        [-926, 460],
        [-927, 522],
      ],
      TOWARDS_EAST,
      'A321',
    ),
    ...pier(
      ['22', '24', '27'],
      [
        [-826, 418],
        [-828, 488],
        [-830, 562],
      ],
      TOWARDS_WEST,
      'A333',
    ),
    ...pier(
      ['30', '32', '34'],
      [
        [-1096, 418],
        [-1097, 478],
        [-1098, 524],
      ],
      TOWARDS_WEST,
      'A321',
    ),
    ...pier(['31'], [[-1194, 392]], TOWARDS_EAST, 'A333'),
    ...pier(
      ['33', '35'],
      [
        [-1196, 462],
        [-1198, 510],
      ],
      TOWARDS_EAST,
      'A321',
    ),
    {
      refs: ['4', '5', '6', '7', '8', '12', '13'],
      from: [-692, 590],
      to: [-432, 597],
      facing: TOWARDS_SOUTH,
      largest: 'A321',
      routes: ['domestic'],
      bridgeFrom: FROM_PIER_M,
    },
    remote(['511', '512', '513', '514', '515'], [-510, 292], [-700, 285], 'A333', ['international', 'domestic']),
    remote(['516', '517'], [-780, 282], [-850, 280], 'B77W', ['international', 'domestic']),
    remote(['520', '521', '522'], [-1040, 275], [-1190, 269], 'B77W', ['international', 'domestic']),
  ],
  gates: [
    ...['21', '22', '23', '24', '25', '27', '30', '31', '32', '33', '34', '35'].map((ref) => ({
      ref,
      terminal: '國際航廈',
      stands: [ref],
    })),
    ...['4', '5', '6', '7', '8', '12', '13'].map((stand) => ({ ref: stand, terminal: '國內航廈', stands: [stand] })),
  ],
};

export const buildKaohsiungData = () => buildAirport(plan);
