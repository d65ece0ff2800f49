import { TAICHUNG_FRAME } from '../../../app/src/airports/taichung/frame';
import type { PlanPoint } from '../../../app/src/scene/contracts/scene-data';
import { type AirportPlan, type BuiltAirport, buildAirport } from '../build-airport';

// The terminals stand along one front; their aircraft face it.
const TOWARDS_TERMINALS: PlanPoint = [-0.471, 0.883];
const FROM_FRONT_M = 17;

const plan: AirportPlan = {
  icao: 'RCMQ',
  name: '臺中國際機場',
  shortName: '臺中機場',
  note: '機場平面依 2021 年 10 月 OpenStreetMap；停機位、空橋與建築高度為估計。',
  taxiways: { width: 23 },
  buildings: [
    { at: [1097, 2228], id: 'RCMQ-INT', kind: 'terminal', name: '國際線航廈', height: 20 },
    { at: [920, 2120], id: 'RCMQ-DOM', kind: 'terminal', name: '國內線航廈', height: 14 },
  ],
  detail: (building) => (building.kind === 'terminal' ? { ...building, height_status: 'visual-estimate' } : building),
  showsName: ([, z]) => z > 1200,
  stands: () => [
    {
      refs: ['1', '2', '3', '4', '5'],
      from: [1217.4, 2248.4],
      to: [1037.2, 2152.3],
      facing: TOWARDS_TERMINALS,
      largest: 'A321',
      routes: ['international'],
      bridgeFrom: FROM_FRONT_M,
    },
    {
      refs: ['6', '7', '8'],
      from: [983.5, 2123],
      to: [883.5, 2068],
      facing: TOWARDS_TERMINALS,
      largest: 'AT76',
      routes: ['domestic'],
      bridgeFrom: FROM_FRONT_M,
    },
  ],
  gates: [
    ...['1', '2', '3', '4', '5'].map((ref) => ({ ref, terminal: '國際線航廈', stands: [ref] })),
    ...['6', '7', '8'].map((ref) => ({ ref, terminal: '國內線航廈', stands: [ref] })),
  ],
};

export function buildTaichungData(): BuiltAirport {
  const { data, parked } = buildAirport(plan);
  const named = data.taxiways.filter(({ ref }) => ref);
  const ends = named.flatMap(({ points }) => [points[0], points[points.length - 1]]);
  const site = {
    ...data,
    meta: { ...data.meta, ...TAICHUNG_FRAME },
    taxiway_control_points: [...new Set(ends)].map((center) => ({ center })),
  };
  return { data: site, parked };
}
