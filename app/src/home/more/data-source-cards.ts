/*
 * Holds the content of the data source page: one card for each subject, with its explanation and
 * its links to outside pages. The cards are plain data, and the module that builds the page turns
 * them into markup and escapes their text. Addresses come from the shared source tables, so a card
 * and the rest of the app refer to the same page. The list is built once, when the module loads,
 * including the date that is filled into the transport guide's text.
 */
import {
  APP_ORIGINS,
  DATA_PAGES,
  EXTERNAL_PAGES,
  OFFICIAL_PAGES,
  POSITION_SOURCES,
  REFERENCE_PAGES,
} from '../../core/sources';
import { transportGuideVerifiedAt } from '../../transport/guide/access-guide';

type SourcePage = { label: string; url: string };
/**
 * Title, paragraphs and labels are plain text. They are escaped when the page is built, so a tag
 * or an entity written here would show up literally.
 */
export type SourceCard = {
  title: string;
  paragraphs: readonly string[];
  links: readonly SourcePage[];
  /**
   * Whether the links are about transport to the airport. The native plugin has a method of its own to open such links,
   * see external-links.ts.
   */
  transport?: true;
};

/**
 * Shared by the cards for flight schedules and for public transport, so that both show the same
 * label and address.
 */
const exchange: SourcePage = { label: '交通部 TDX', url: EXTERNAL_PAGES.transportExchange };
/**
 * Shared by the cards for the home map and for flight details.
 */
const airports: SourcePage = { label: 'OurAirports 開放資料', url: DATA_PAGES.airports };

/**
 * Expects year, month and day in this order, joined by hyphens. Number drops leading zeros, so a
 * value like 2024-03-07 is shown with month 3 and day 7. With a part missing, the sentence would
 * contain the word "undefined" or "NaN".
 */
const [guideYear, guideMonth, guideDay] = transportGuideVerifiedAt.split('-').map(Number);

/**
 * The order here is the order on the page. Intervals and limits in the texts, such as 2, 5 and 30
 * minutes, are written out by hand and do not follow any constant, so a change to the polling or
 * expiry must be repeated here. The official page of an airport appears in several cards under
 * different labels, for example for transport, schedules and baggage, though each label opens the
 * same address. Mark a card with `transport` only if its links should take the transport route;
 * the card for buses and metro does not set it.
 */
export const SOURCE_CARDS: readonly SourceCard[] = [
  {
    title: '機場交通 · 搭機與接送指南',
    paragraphs: [
      `交通指南依四座機場與捷運營運單位的公開資訊整理，於 ${guideYear} 年 ${guideMonth} 月 ${guideDay} 日核對，隨 App 提供，離線也能閱讀。`,
      '路線規劃與發車資訊由共用服務提供，並標示來源與更新時間；票價、時刻表與臨時改道請以官方連結為準。',
      '道路導航會開啟外部地圖 App。定位與乘車提示依 App 的定位設定與你的同意運作；輸入的地點與行程只送往地點或交通服務，不會存入會員帳戶。',
    ],
    transport: true,
    links: [
      { label: '桃園機場交通', url: OFFICIAL_PAGES.RCTP },
      { label: '松山機場停車與交通', url: OFFICIAL_PAGES.RCSS },
      { label: '高雄機場交通', url: OFFICIAL_PAGES.RCKH },
      { label: '臺中機場公車', url: OFFICIAL_PAGES.RCMQ },
    ],
  },
  {
    title: '交通街道底圖 · Google Maps',
    paragraphs: [
      'Android 版的交通地圖以 Google Maps SDK 繪製街道底圖；路線、車站與發車資訊來自以 TDX 為基礎的共用服務，不是 Google 提供。',
      'SDK 會處理顯示底圖所需的裝置與連線資料，詳見下列說明。App 不會開啟 SDK 自己的定位功能；街道底圖也不包含在離線地圖內。',
    ],
    transport: true,
    links: [
      { label: 'Google Maps 服務條款', url: DATA_PAGES.streetMapTerms },
      { label: 'Google 隱私權政策', url: DATA_PAGES.streetMapPrivacy },
      { label: 'Google Maps SDK 資料說明', url: DATA_PAGES.streetMapData },
    ],
  },
  {
    title: '航班班表 · 交通部 TDX',
    paragraphs: [
      '四座機場的航班來自交通部 TDX 運輸資料流通服務，由共用服務每 2 分鐘擷取一次。畫面上的更新時間是資料擷取的時間，不是航班異動的時間。',
      '來源延遲時，30 分鐘內擷取的班表仍會顯示並標明擷取時間；超過 30 分鐘就不再顯示。',
      '目的地的表定抵達時間取自 TDX 定期航班時刻表。「預計抵達 HH:mm」是表定抵達時間加上出發延誤的推估，以中性底色表示，不是目的地機場的回報。各地時區參照 OpenFlights 與 IANA 時區資料。',
      '「航班」列出接下來的班次，當日其他班次在「查看當日航班」。',
    ],
    links: [
      exchange,
      { label: 'TDX 資料服務與 API', url: DATA_PAGES.transportApi },
      { label: 'OpenFlights · ODbL', url: DATA_PAGES.timeZones },
      { label: '機場時區對應資料', url: `${APP_ORIGINS.app}/static/data/airport-timezones.json` },
      { label: '桃園機場班表', url: OFFICIAL_PAGES.RCTP },
      { label: '松山機場班表', url: OFFICIAL_PAGES.RCSS },
      { label: '高雄機場班表', url: OFFICIAL_PAGES.RCKH },
      { label: '臺中機場班表', url: OFFICIAL_PAGES.RCMQ },
    ],
  },
  {
    title: '航機位置 · ADS-B',
    paragraphs: [
      `航機位置來自 ${POSITION_SOURCES.openSky.name} 與 ${POSITION_SOURCES.aggregator.name} 社群觀測，桃園與高雄另加入 Ferrowind 接收站。同一架航機採用最新且未過期的觀測，並與班表分開處理。`,
      '航跡平滑、起降銜接、滑行與停機位置由模型推估，不是實際機位確認。',
    ],
    links: [
      { label: POSITION_SOURCES.openSky.name, url: POSITION_SOURCES.openSky.url },
      { label: `${POSITION_SOURCES.aggregator.name} · ODbL`, url: POSITION_SOURCES.aggregator.url },
    ],
  },
  {
    title: '公車、捷運與航廈電車',
    paragraphs: [
      '公車到站預估與車輛位置來自 TDX，每 2 分鐘更新；固定路線與車站依營運單位公開資料。倒數時間是來源的預估。',
      '車輛、捷運列車與航廈電車可能依時刻表或模型移動。離線地圖不含即時交通資料。',
    ],
    links: [
      exchange,
      { label: '桃園機場捷運', url: EXTERNAL_PAGES.airportMetro },
      { label: '臺北捷運', url: REFERENCE_PAGES.taipeiMetro },
      { label: '高雄捷運', url: DATA_PAGES.kaohsiungMetro },
    ],
  },
  {
    title: '天氣與日照',
    paragraphs: [
      '機場天氣取自 NOAA 航空天氣中心的 METAR 觀測，由共用服務每 5 分鐘查詢；日照依 NOAA 的太陽位置算法計算。',
      '雲、雨、霧與陰影是畫面呈現。「晴天模擬」只改變外觀，不改變天氣資料。',
    ],
    links: [
      { label: 'NOAA Aviation Weather Center · METAR', url: DATA_PAGES.weatherReports },
      { label: 'NOAA 太陽位置計算', url: DATA_PAGES.solarPosition },
    ],
  },
  {
    title: '首頁地圖與地形',
    paragraphs: [
      '臺灣的海岸線取自 OpenStreetMap，鄰近陸地取自 Natural Earth；地形與臺灣周邊海底取自 SRTM15+，較遠海域只以概略深度上色。機場位置來自 OurAirports。',
      '夜間燈光依城鎮與道路分布繪製，不是衛星影像；同一地區的海底地形圖與夜間衛星影像可從下列連結對照。這些都是固定資料，不是即時影像。',
    ],
    links: [
      { label: 'Natural Earth', url: DATA_PAGES.naturalEarth },
      { label: 'Natural Earth／CleanTOPO2 海底地形', url: DATA_PAGES.seaFloor },
      { label: 'NASA · Earth at Night', url: DATA_PAGES.nightLights },
      airports,
      { label: 'SRTM15+ 地形與海深', url: DATA_PAGES.seaAndLandHeights },
    ],
  },
  {
    title: '3D 機場與圖像',
    paragraphs: [
      '機場場景依公開的機場資料與 OpenStreetMap 重建，部分尺寸與燈光為估計。',
      '航班與跑道卡片上的航機背景是機型示意圖，不是照片；來源沒有提供機型時不顯示。各機場的資料來源列在機場畫面的「模型範圍與資料來源」。航空公司標誌屬各公司所有。',
    ],
    links: [{ label: '© OpenStreetMap contributors · ODbL', url: EXTERNAL_PAGES.openStreetMap }],
  },
  {
    title: '航班詳情 · 航線與抵達服務',
    paragraphs: [
      '虛線是兩座機場之間的示意航線；實線是臺灣周邊最近兩分鐘觀測到的航跡。機場座標與陸地輪廓為公開資料。',
      '報到櫃檯與行李轉盤來自 TDX 與機場看板，沒有資料時標示尚未公告。App 不推測樓層，也不提供室內定位。',
    ],
    links: [
      airports,
      { label: 'Natural Earth', url: DATA_PAGES.naturalEarth },
      { label: '桃園機場行李提領', url: OFFICIAL_PAGES.RCTP },
      { label: '松山機場設施', url: OFFICIAL_PAGES.RCSS },
      { label: '高雄機場入境服務', url: OFFICIAL_PAGES.RCKH },
      { label: '臺中機場入境導覽', url: OFFICIAL_PAGES.RCMQ },
    ],
  },
];
