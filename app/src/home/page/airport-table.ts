import { AIRPORT_PAGES } from '../../airports/facts';
import { AIRPORT_CODES } from '../../core/capabilities';

/** Airports with a 3D page, which are open to the user. */
export const AVAILABLE_AIRPORTS = AIRPORT_CODES.map((icao) => ({ icao, ...AIRPORT_PAGES[icao] }));

/** Airports that have no 3D page yet. All lists on the home page show them in this order. */
export const UPCOMING_AIRPORTS: readonly { icao: string; iata: string; name: string }[] = [
  { icao: 'RCNN', iata: 'TNN', name: '臺南機場' },
  { icao: 'RCYU', iata: 'HUN', name: '花蓮機場' },
  { icao: 'RCFN', iata: 'TTT', name: '臺東機場' },
  { icao: 'RCQC', iata: 'MZG', name: '澎湖機場' },
  { icao: 'RCBS', iata: 'KNH', name: '金門機場' },
  { icao: 'RCFG', iata: 'LZN', name: '馬祖南竿' },
  { icao: 'RCMT', iata: 'MFK', name: '馬祖北竿' },
  { icao: 'RCKU', iata: 'CYI', name: '嘉義機場' },
  { icao: 'RCKW', iata: 'HCN', name: '恆春機場' },
  { icao: 'RCLY', iata: 'KYD', name: '蘭嶼機場' },
  { icao: 'RCGI', iata: 'GNI', name: '綠島機場' },
  { icao: 'RCCM', iata: 'CMJ', name: '七美機場' },
  { icao: 'RCWA', iata: 'WOT', name: '望安機場' },
];

export const SOON = '敬請期待';
