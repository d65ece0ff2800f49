import type { AirportCode } from '../../app/src/core/capabilities';
import type { PlanPoint } from '../../app/src/core/plan';

/**
 * A bus stop of the scene. It stands for all mapped stopping positions that are nearer to `center` than to the `center`
 * of any other stop.
 */
export type SceneStop = {
  id: string;
  name: string;
  center: PlanPoint;
  floor: string;
  location: string;
  layout?: string;
  /** Where coaches stop, if not at the mapped position. */
  kerbPoint?: PlanPoint;
  /** Position of the shelter, if the scene has a lane or a building at the mapped position. */
  shelter?: PlanPoint;
};

export const SCENE_STOPS: Record<AirportCode, SceneStop[]> = {
  RCTP: [
    {
      id: 'BUS-TPE-T1',
      name: '第一航廈客運站',
      center: [635, -50],
      floor: 'B1',
      location: '第一航廈西側地下客運月台',
      layout: 'T1-B1',
    },
    {
      id: 'BUS-TPE-T1-ALIGHT',
      name: '第一航廈下客站',
      center: [840, -100],
      kerbPoint: [808.2, -99.4],
      shelter: [824.8, -100.5], // below the canopy of the terminal's kerb
      floor: '1F',
      location: '第一航廈東側車道',
    },
    {
      id: 'BUS-TPE-T2',
      name: '第二航廈客運站',
      center: [160, -20],
      shelter: [107.7, -37.4], // on the coach platform
      floor: '1F',
      location: '第二航廈東側客運月台',
    },
  ],
  RCSS: [
    {
      id: 'BUS-TSA-WEST',
      name: '松山機場公車站（西側）',
      center: [-118, 715],
      floor: '1F',
      location: '航廈前公車道西段',
    },
    {
      id: 'BUS-TSA-EAST',
      name: '松山機場公車站（東側）',
      center: [-48, 712],
      floor: '1F',
      location: '航廈前公車道東段',
    },
  ],
  RCKH: [
    { id: 'BUS-KHH-INT', name: '高雄國際機場（國際）', center: [-890, 670], floor: '1F', location: '國際航廈前車道' },
    { id: 'BUS-KHH-DOM', name: '高雄國際機場（國內）', center: [-645, 705], floor: '1F', location: '國內航廈前車道' },
    {
      id: 'BUS-KHH-PARK',
      name: '高雄公園（捷運高雄國際機場站）',
      // This mapped position is used, because the stop's other positions would be in the middle of a traffic lane of
      // the scene.
      center: [-671, 907],
      floor: '路側',
      location: '中山四路南側，高雄公園旁',
    },
  ],
  // Taichung's transport guide describes these stops, so their `floor` and `location` are not shown.
  RCMQ: [
    {
      id: 'RCMQ-BUS-TERMINAL',
      name: '臺中國際機場客運站',
      center: [1198, 2275],
      kerbPoint: [1190.5, 2320.2],
      floor: '1F',
      location: '航廈前客運站',
    },
    {
      id: 'RCMQ-BUS-ROAD',
      name: '中航路往北（西勢十巷口）',
      center: [893, 2158],
      floor: '路側',
      location: '中航路一段',
    },
  ],
};

/**
 * Where buses enter and leave the scene if the rest of their route is unknown, for directions 0 and 1. All points are
 * on the airport's main road.
 */
export const GATEWAYS: Partial<Record<AirportCode, [from: PlanPoint, to: PlanPoint][]>> = {
  RCTP: [
    [
      [-1940, 134],
      [-2030, 124],
    ],
  ],
  RCSS: [
    [
      [-350, 1850],
      [-382, 1850],
    ],
  ],
  RCKH: [
    [
      [-1750, 190],
      [470, 1485],
    ],
    [
      [484, 1483],
      [-1730, 170],
    ],
  ],
};

/**
 * Pages of the airports and cities about their buses. We have taken the addresses from other publications without
 * opening them.
 */
export const BUS_PAGES = {
  RCTP: { airport: 'https://www.taoyuan-airport.com/transportation?lang=ch', city: 'https://ebus.tycg.gov.tw/ebus' },
  RCSS: { airport: 'https://www.tsa.gov.tw/layout2?id=4a638fb9-805b-4b40-8ac5-2ec522280088' },
  RCKH: { airport: 'https://www.kia.gov.tw/TRANS.html', city: 'https://ibus.tbkc.gov.tw/ibus' },
  RCMQ: { airport: 'https://www.tca.gov.tw/', city: 'https://citybus.taichung.gov.tw/ebus/driving-map' },
} satisfies Record<AirportCode, { airport: string; city?: string }>;

/**
 * Returns the address of the highway bureau's page about a coach route. It contains the route's name, with a 0 added if
 * that ends in a digit.
 */
export const coachPageOf = (route: string): string =>
  `https://www.taiwanbus.tw/eBUSPage/Query/QueryResult.aspx?rno=${/\d$/.test(route) ? `${route}0` : route}&lan=C`;
