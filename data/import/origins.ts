/*
 * Describes where the imported data comes from. The importers put these objects into the `sources`
 * of their record heads, so a change here reaches a record only when it is imported again. The
 * importer's test requires a source, date, licence and credit for every stored record, but no
 * `url`.
 */
import type { RecordSource } from '../lib/records';

// Authors, dates and licences of the source files. Update the dates here when newer files are imported.

const ODBL = 'ODbL 1.0';
/**
 * Several entries share this text, so an edit changes the licence named for all of them.
 */
export const OGDL = 'Open Government Data License, Taiwan, 1.0';

/**
 * The importer's test compares this licence with its exact text.
 */
export const OPEN_STREET_MAP: RecordSource = {
  source: 'OpenStreetMap',
  date: '2021-10',
  licence: ODBL,
  credit: '© OpenStreetMap 貢獻者 · © OpenMapTiles',
  url: 'https://www.openstreetmap.org/copyright',
};

export const TERRAIN_MODEL: RecordSource = {
  source: "The Ministry of the Interior's 20 m terrain model",
  date: '2016',
  licence: OGDL,
  credit: '內政部 20 公尺網格數值地形模型',
  url: 'https://data.gov.tw/dataset/35430',
};

export const HOUSE_NUMBERS: RecordSource = {
  source: 'House-number coordinates of the city and county governments',
  date: '2026',
  licence: OGDL,
  credit: '門牌坐標資料：臺北市、新北市、桃園市、臺中市、高雄市、屏東縣政府',
  url: 'https://data.gov.tw/license',
};

/**
 * The licence is the city's own, unlike that of `TAIPEI_METRO_EXITS`, which comes from the same
 * site.
 */
export const TAIPEI_BUILDING_MODELS: RecordSource = {
  source: "Taipei City's 3D building models",
  date: '2015',
  licence: 'Taipei City open-data licence',
  credit: '臺北市政府 臺北市自動化3D近似建物模型',
  url: 'https://data.taipei/',
};

/**
 * The licence asks for the citation, so the credit has to keep it.
 */
export const SEA_FLOOR: RecordSource = {
  source: 'SRTM15+',
  date: '2019',
  licence: 'Free to use with its citation',
  credit: 'SRTM15+ (Tozer et al. 2019)',
  url: 'https://doi.org/10.1029/2019EA000658',
};

/**
 * Shared by the rail and the bus entries.
 */
const TDX_CREDIT = 'Data: TDX 運輸資料流通服務 (Ministry of Transportation and Communications)';

export const RAIL_OPERATORS: RecordSource = {
  source: "The rail operators' lines, stations and timetables, by way of TDX",
  date: '2026-07-09',
  licence: OGDL,
  credit: TDX_CREDIT,
  url: 'https://tdx.transportdata.tw/',
};

export const TAIPEI_METRO_EXITS: RecordSource = {
  source: "Taipei Metro's coordinates of station exits",
  date: '2023',
  licence: OGDL,
  credit: '臺北大眾捷運股份有限公司 (Taipei Metro)',
  url: 'https://data.taipei/',
};

export const BUS_AUTHORITIES: RecordSource = {
  source: 'Bus stops and routes of TDX and the city governments; each row has its own date',
  date: '2026-09',
  licence: OGDL,
  credit: `${TDX_CREDIT}; Taichung, Kaohsiung, Taoyuan and Taipei City Governments`,
  url: 'https://tdx.transportdata.tw/',
};

/**
 * The years covered are part of `source`, so they have to change together with the calendar file.
 */
export const OFFICE_CALENDAR: RecordSource = {
  source: 'The calendar of working days of government offices, 2025 to 2027',
  date: '2026',
  licence: OGDL,
  credit: '行政院人事行政總處 (Directorate-General of Personnel Administration)',
  url: 'https://www.dgpa.gov.tw/',
};

/**
 * The island import uses this for coasts that it reads from the npm package world-atlas, so this
 * entry has to match the installed package rather than a file in the source folder.
 */
export const NATURAL_EARTH: RecordSource = {
  source: 'Natural Earth 4.1, land at 1:10 million',
  date: '2018',
  licence: 'Public domain',
  credit: 'Natural Earth',
  url: 'https://www.naturalearthdata.com/',
};
