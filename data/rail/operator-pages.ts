import type { RailSystem } from './network';

/**
 * The operators' timetable pages, which the airports' data names as sources. They have no date of access, because we
 * copied the addresses from other publications and have not opened the pages.
 */
export const OPERATOR_PAGES = {
  TYMC: 'https://www.tymetro.com.tw/tymetro-new/tw/_pages/travel-guide/timetable-search.php',
  TRTC: 'https://web.metro.taipei/pages/tw/ticketroutetimequery',
  NTMC: 'https://web.metro.taipei/pages/tw/ticketroutetimequery',
  KRTC: 'https://www.krtc.com.tw/Guide/station_guide',
  KLRT: 'https://www.krtc.com.tw/KLRT/timetable',
  TMRT: 'https://www.tmrt.com.tw/',
  THSR: 'https://www.thsrc.com.tw/ArticleContent/a3b630bb-1066-4352-a1ef-58c7b4e8ef7c',
  TRA: 'https://www.railway.gov.tw/tra-tip-web/tip/tip001/tip112/gobytime',
} satisfies Record<RailSystem, string>;

export const SONGSHAN_STATION_MAP = 'https://www.tsa.gov.tw/tsa/global/img/airloc/0070817.pdf';
