import { type AirportPlan, buildAirport } from '../build-airport';
import { kaohsiungStands } from './stands';
import { kaohsiungTaxiways, kaohsiungWays } from './taxiways';

const CONTACT = { INTERNATIONAL: range(21, 32), DOMESTIC: ['4', '5', '6', '7', '8', '12', '13'] };

const plan: AirportPlan = {
  icao: 'RCKH',
  name: '高雄國際機場',
  shortName: '高雄機場',
  note: '機場平面依 2021 年 10 月 OpenStreetMap；停機位、空橋、登機門對應與多數建築高度為估計。',
  taxiways: kaohsiungTaxiways,
  ways: kaohsiungWays,
  buildings: [
    { at: [-1011, 620], id: 'INT', kind: 'terminal', name: '高雄國際機場 國際航廈', height: 22 },
    { at: [-555, 667], id: 'DOM', kind: 'terminal', name: '高雄國際機場 國內航廈', height: 16 },
    { at: [-849, -494], id: 'TOWER', kind: 'tower', name: '小港機場新塔台', height: 60 },
    { at: [-1394, 467], kind: 'hangar', name: '飛機維修棚廠', height: 25 },
    { at: [-1253, 609], kind: 'parking', name: '立體停車場', height: 14 },
  ],
  stands: () => kaohsiungStands,
  gates: [
    ...CONTACT.INTERNATIONAL.map((ref) => ({ ref, terminal: '國際航廈', stands: [ref] })),
    ...CONTACT.DOMESTIC.map((ref) => ({ ref, terminal: '國內航廈', stands: [ref] })),
  ],
};

function range(first: number, last: number): string[] {
  return Array.from({ length: last - first + 1 }, (_, index) => String(first + index));
}

export const buildKaohsiungData = () => buildAirport(plan);
