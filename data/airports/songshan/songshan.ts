import { projectorOf } from '../../frames';
import { roundPoint } from '../../lib/plan';
import { readMap } from '../../lib/sources';
import { type AirportPlan, buildAirport } from '../build-airport';
import { type AirfieldProperties, airfieldFile } from '../grounds';
import { rowOfLine, type StandRow } from '../stand-rows';
import type { TaxiLine } from '../taxi-network';

// Songshan is the one airport whose lead-in lines are mapped. The stands before the terminals carry their numbers from
// east to west; three of them have none on the map. Those in the middle of the apron are numbered here.
const NUMBERED: readonly { ref: string; near: readonly [number, number] }[] = [
  { ref: '5', near: [105, 572] },
  { ref: '6', near: [37, 574] },
  { ref: '7', near: [7, 574] },
];
const INTERNATIONAL = new Set(['4', '5', '6', '7', '8']);
const DOMESTIC = new Set(['9', '10', '11', '12', '13', '14']);
const WIDE_BODY = new Set(['4', '5', '6', '8']);
const FROM_BRIDGE_M = 20;
// The mapped lines run on below the noses; wheels stop this far before their ends.
const SET_BACK_M = 14;
const APRON_FRONT_Z = 560; // where the terminals' bridges reach

function songshanStands(taxiways: readonly TaxiLine[]): StandRow[] {
  const project = projectorOf('RCSS');
  let remote = 50;
  return readMap<AirfieldProperties>(airfieldFile('RCSS')).flatMap(({ properties, geometry }) => {
    if (properties.class !== 'parking_position' || geometry.type !== 'LineString') return [];
    const line = geometry.coordinates.map((position) => roundPoint(project(position)));
    const end = line.reduce((south, point) => (point[1] > south[1] ? point : south));
    const known = NUMBERED.find(({ near }) => Math.hypot(near[0] - end[0], near[1] - end[1]) < 12);
    const ref = properties.ref ?? known?.ref ?? String(++remote);
    const served = end[1] > APRON_FRONT_Z && (INTERNATIONAL.has(ref) || DOMESTIC.has(ref));
    return [
      rowOfLine(ref, line, taxiways, {
        largest: WIDE_BODY.has(ref) ? 'A333' : remote > 50 && !properties.ref && !known ? 'AT76' : 'A321',
        routes: INTERNATIONAL.has(ref)
          ? ['international']
          : DOMESTIC.has(ref)
            ? ['domestic']
            : ['domestic', 'international'],
        ...(served && { bridgeFrom: FROM_BRIDGE_M, setBack: SET_BACK_M }),
      }),
    ];
  });
}

const plan: AirportPlan = {
  icao: 'RCSS',
  name: '臺北松山機場',
  shortName: '松山機場',
  note: '機場平面與停機線依 2021 年 10 月 OpenStreetMap；空橋、登機門對應與建築高度為估計。',
  taxiways: { width: 23 },
  buildings: [
    { at: [-29, 629], id: 'T1', kind: 'terminal', name: '第一航廈（國際線）', height: 20 },
    { at: [-235, 644], id: 'T2', kind: 'terminal', name: '第二航廈（國內線）', height: 18 },
    { at: [-36, -219], id: 'TOWER', kind: 'tower', name: '松山機場塔台', height: 32 },
    { at: [-51, 866], id: 'CAA', kind: 'office', name: '交通部民用航空局', height: 24 },
    { at: [633, 670], id: 'AIRBASE', name: '松山基地', height: 12 },
    { at: [109, 742], id: 'P3', kind: 'parking', name: '第三立體停車場', height: 16 },
    ...[
      [702, 514],
      [314, 617],
      [776, 496],
      [501, 584],
      [600, 534],
      [293, 723],
      [239, 736],
      [387, 613],
      [1112, 453],
    ].map(([x, z]) => ({ at: [x, z] as [number, number], kind: 'hangar' })),
  ],
  stands: songshanStands,
  gates: [
    // Stands 7 and 9 lie too near their neighbours to be used beside them.
    ...['4', '5', '6', '8'].map((stand, index) => ({ ref: String(6 + index), terminal: 'T1', stands: [stand] })),
    ...['10', '11', '12', '13'].map((stand, index) => ({
      ref: String(1 + index),
      terminal: 'T2',
      stands: [stand],
    })),
  ],
};

export const buildSongshanData = () => buildAirport(plan);
