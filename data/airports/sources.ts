import type { SourceLink } from '../../app/src/core/capabilities';

/** What the map data of every airport is made from, as the sources dialog lists it. */
export const MAP_SOURCES: SourceLink[] = [
  {
    title: '© OpenStreetMap 貢獻者 · © OpenMapTiles（ODbL 1.0）',
    url: 'https://www.openstreetmap.org/copyright',
    date: '2021 年 10 月',
  },
];

/** The hills round Taoyuan and Taipei. */
export const TERRAIN_SOURCE: SourceLink = {
  title: '內政部 20 公尺網格數值地形模型（政府資料開放授權條款第 1 版）',
  url: 'https://data.gov.tw/dataset/35430',
};
