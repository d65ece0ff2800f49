// All web addresses outside the app, and the names of the services behind the live data. The API server's responses use
// the same names, so that the pages recognise them.

/** Sources of live aircraft positions: their names and websites. */
export const POSITION_SOURCES = {
  /**
   * A community network that fills in where other networks have no positions. While all positions come from it, pages
   * add " 備援" (backup) to its name.
   */
  aggregator: { name: 'ADSB.lol', url: 'https://www.adsb.lol/' },
  openSky: { name: 'OpenSky Network', url: 'https://opensky-network.org/' },
  /** A public tracking site. The app reads nothing from it, but links to it for comparison. */
  tracker: { name: 'FlightAware', url: 'https://www.flightaware.com/' },
} as const;

/** The source of aircraft types: `source` is its name in the server's responses, and `label` its name in the app. */
export const AIRCRAFT_DATABASE = { source: 'Aircraft type database', label: '航機機型資料庫' } as const;

export const OFFICIAL_PAGES = {
  RCTP: 'https://www.taoyuan-airport.com/',
  RCSS: 'https://www.tsa.gov.tw/',
  RCKH: 'https://www.kia.gov.tw/',
  RCMQ: 'https://www.tca.gov.tw/',
} as const;

/** The web map that opens outside the app for directions and searches. */
export const EXTERNAL_MAP_ORIGIN = 'https://www.google.com';

/** Default address of the street map's tiles. The app's configuration can replace it. */
export const STREET_MAP_TILES = 'https://tile.openstreetmap.org/{z}/{x}/{y}.png';

/** Pages of airports and transport operators that the transport guide links to. */
export const TRANSPORT_PAGES = {
  taoyuanTransport: 'https://www.taoyuan-airport.com/transportation?lang=ch',
  taoyuanParking: 'https://www.taoyuan-airport.com/parking',
  airportMetroTimes: 'https://www.tymetro.com.tw/tymetro-new/tw/_pages/travel-guide/timetable-search.php',
  songshanTransport: 'https://www.tsa.gov.tw/layout2?id=4a638fb9-805b-4b40-8ac5-2ec522280088',
  taipeiMetroTimes: 'https://web.metro.taipei/pages/tw/ticketroutetimequery',
  kaohsiungTransport: 'https://www.kia.gov.tw/TRANS.html',
  kaohsiungMetroArrivals: 'https://www.krtc.com.tw/Guide/train_times?n=R4',
  kaohsiungLightRail: 'https://www.krtc.com.tw/KLRT/timetable',
  kaohsiungMetroStations: 'https://www.krtc.com.tw/Guide/station_guide',
  taichungBuses: 'https://citybus.taichung.gov.tw/ebus/driving-map',
} as const;

export const EXTERNAL_PAGES = {
  transportExchange: 'https://tdx.transportdata.tw/',
  openData: 'https://data.gov.tw/',
  openStreetMap: 'https://www.openstreetmap.org/copyright',
  airportMetro: 'https://www.tymetro.com.tw/',
  taichungBuses: 'https://citybus.taichung.gov.tw/ebus/driving-map',
  kaohsiungFlights: 'https://www.kia.gov.tw/InstantScheduleC001110.aspx?ArrDep=2',
  kaohsiungOpenData: 'https://www.kia.gov.tw/opendata.html',
  kaohsiungTracking: `${POSITION_SOURCES.tracker.url}live/airport/RCKH`,
} as const;

/** Sources used for the airport pages, apart from the map data. */
export const REFERENCE_PAGES = {
  speechSynthesiser: 'https://github.com/espeak-ng/espeak-ng',
  solarEquations: 'https://gml.noaa.gov/grad/solcalc/solareqns.PDF',
  airportLighting: 'https://www.faa.gov/air_traffic/publications/atpubs/aim_html/chap2_section_1.html',
  taichungCity: 'https://www.taichung.gov.tw/',
  nanshanPlaza: 'https://www.mjd.co.jp/en/projects/27998/',
  taipeiTwinTowers: 'https://www.dorts.gov.taipei/',
  taipeiMetro: 'https://www.metro.taipei/',
} as const;

/** Sources of the home page's data, listed on its page of sources. */
export const DATA_PAGES = {
  transportApi: 'https://tdx.transportdata.tw/api-service/swagger',
  timeZones: 'https://openflights.org/data',
  weatherReports: 'https://aviationweather.gov/',
  solarPosition: 'https://gml.noaa.gov/grad/solcalc/',
  kaohsiungMetro: 'https://www.krtc.com.tw/',
  naturalEarth: 'https://www.naturalearthdata.com/',
  seaFloor: 'https://www.naturalearthdata.com/downloads/10m-raster-data/10m-ocean-bottom/',
  seaAndLandHeights: 'https://doi.org/10.1029/2019EA000658',
  nightLights: 'https://earthobservatory.nasa.gov/features/NightLights',
  airports: 'https://ourairports.com/data/',
  streetMapTerms: 'https://www.google.com/help/terms_maps/',
  streetMapPrivacy: 'https://policies.google.com/privacy',
  streetMapData: 'https://developers.google.com/maps/documentation/android-sdk/play-data-disclosure',
} as const;

/** Origins of this app's own servers. Airline pictures may be loaded only from these. `app` is also the API server. */
export const APP_ORIGINS = {
  app: 'https://quillbay.localhost',
  pictures: 'https://media.quillbay.localhost',
} as const;
