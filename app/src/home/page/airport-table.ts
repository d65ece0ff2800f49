/** An airport as the home page lists it. */
export type ListedAirport = { icao: string; iata: string; name: string; lat: number; lon: number };

/** These have a 3D page. Positions as in /app-config.json. */
export const OPEN_AIRPORTS: readonly ListedAirport[] = [
  { icao: 'RCTP', iata: 'TPE', name: '桃園國際機場', lat: 25.077, lon: 121.232 },
  { icao: 'RCSS', iata: 'TSA', name: '臺北松山機場', lat: 25.06972222222222, lon: 121.5525 },
  { icao: 'RCKH', iata: 'KHH', name: '高雄國際機場', lat: 22.576944444444443, lon: 120.35027777777778 },
  { icao: 'RCMQ', iata: 'RMQ', name: '臺中國際機場', lat: 24.265, lon: 120.62083333333332 },
];

/** These are still to come, in the order of every list. */
export const COMING_AIRPORTS: readonly Omit<ListedAirport, 'lat' | 'lon'>[] = [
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
