/*
 * Holds the fixed texts of the guide for four airports, and the points at which journeys to their
 * terminals end. Each airport record joins its terminals with a list of items, and an item spreads
 * one of the shared bases below before it adds its own texts. Terminal ids tie everything
 * together: they are the keys of `locations` and `targets`, the entries in a car park's
 * `terminals`, and the second half of the keys in `journeyDestinations`. An id that is changed in
 * one place must therefore be changed in all of them. The airports are keyed by ICAO code, while
 * `iata` holds the shorter code.
 */
import { OFFICIAL_PAGES, TRANSPORT_PAGES } from '../../core/sources';
import type { JourneyDestination } from '../../journeys/routes/journey-responses';
import type { AirportTransportGuide, TransportGuideAirport, TransportTerminal } from './guide-types';

// The texts of the transport guide. They are based on open data, which contain no prices or opening hours. For these,
// the texts refer to the official websites.

const RAIL = { id: 'rail', category: 'public', icon: 'train', travel_mode: 'transit' } as const;
/**
 * Has no `travel_mode`, unlike `RAIL`. The bus items of Taoyuan and Taichung add it together with
 * a target for the map app; those of Songshan and Kaohsiung have neither. `as const` keeps the
 * literal types, without which the spread would widen `id` and `icon` to string and no longer fit
 * `TransportGuideItem`.
 */
const BUS = { id: 'bus', category: 'public', icon: 'bus' } as const;
/**
 * Drive items name no `target` or `targets`. What a map app searches for comes from the `query` of
 * a car park in `places`, so each airport's drive item needs at least one car park for each
 * terminal. The test of the guide checks this.
 */
const DRIVE = {
  id: 'drive',
  category: 'drive',
  icon: 'parking',
  title: '自行開車與停車',
  travel_mode: 'driving',
} as const;
/**
 * Leaves out `travel_mode`, as `BUS` does. Taoyuan and Taichung set it to driving beside their
 * taxi targets, while Songshan and Kaohsiung only describe where the taxis wait.
 */
const TAXI = { id: 'taxi', category: 'taxi', icon: 'car', title: '計程車' } as const;

/**
 * Kaohsiung and Taichung share this list, so a change here affects both. The ids INT and DOM are
 * also used as keys in the texts of these airports and in `DESTINATIONS`. At Songshan the same two
 * words are only aliases, for T1 and T2.
 */
const INTERNATIONAL_AND_DOMESTIC: readonly TransportTerminal[] = [
  { id: 'INT', name: '國際線航廈', aliases: ['INT', '國際線', '國際航廈'] },
  { id: 'DOM', name: '國內線航廈', aliases: ['DOM', '國內線', '國內航廈'] },
];

/**
 * Source of the bus and taxi items. Rail and parking link to pages of their own.
 */
const taoyuanPage = { label: '桃園機場交通資訊', url: TRANSPORT_PAGES.taoyuanTransport };
/**
 * The two terminals have separate stations, bus platforms and car parks, so the items use
 * `locations` and never the common `location`. The car parks are split as well: P1 and P2 belong
 * to T1, and P4 to T2. A choice of P1 together with T2 thus matches no car park, and the
 * navigation test expects no link for it. The aliases include the bare digits, so a schedule that
 * says "2" can be matched to T2.
 */
const taoyuan: TransportGuideAirport = {
  iata: 'TPE',
  name: '桃園國際機場',
  terminals: [
    { id: 'T1', name: '第一航廈', aliases: ['1', 'T1', '第一航廈'] },
    { id: 'T2', name: '第二航廈', aliases: ['2', 'T2', '第二航廈'] },
  ],
  items: [
    {
      ...RAIL,
      title: '桃園機場捷運',
      summary: 'A12 第一航廈站、A13 第二航廈站',
      points: [
        '往台北的直達車只停長庚醫院、新北產業園區與台北車站；其他車站請搭普通車。',
        '轉乘高鐵請搭往中壢方向的列車，在 A18 高鐵桃園站下車。',
      ],
      locations: {
        T1: '依第一航廈內「機場捷運」指標前往 A12 機場第一航廈站。',
        T2: '依第二航廈內「機場捷運」指標前往 A13 機場第二航廈站；往台北的下一站是第一航廈。',
      },
      targets: { T1: '桃園機場捷運 A12 機場第一航廈站', T2: '桃園機場捷運 A13 機場第二航廈站' },
      source: { label: '桃園捷運時刻查詢', url: TRANSPORT_PAGES.airportMetroTimes },
    },
    {
      ...BUS,
      title: '國道客運與公車',
      summary: '往台北、台中、宜蘭、新竹與桃園市區',
      points: [
        '往台北：1819 臺北轉運站、1840 與 1841 松山機場、1843 南港、1960 市府轉運站；往新北：1962 板橋、1968 新店、990 淡水。',
        '往台中搭 1623 或 1860，往羅東搭 1661，往新竹搭 1250；706 到桃園火車站，5089 到中壢。',
      ],
      locations: {
        T1: '依「客運巴士」指標前往第一航廈西南側的客運月台；上車月台與下車處不在同一側。',
        T2: '依「客運巴士」指標前往第二航廈東北側的客運月台；989、990 在第 8 月台上車。',
      },
      targets: { T1: '桃園國際機場 第一航廈 客運站', T2: '桃園國際機場 第二航廈 客運站' },
      travel_mode: 'transit',
      source: taoyuanPage,
    },
    {
      ...DRIVE,
      summary: '第一航廈 P1、P2；第二航廈 P4',
      points: [
        '由國道 2 號進入機場後，兩座航廈的車道會分開，請先確認航班所在的航廈。',
        '送機依「出境」指標、接機依「入境」指標；需要等候請進停車場。',
      ],
      locations: {
        T1: '第一航廈兩側各有一座停車場：東北側是 P1，西南側是 P2。',
        T2: '第二航廈請停西南側的 P4，再依指標步行進入航廈。',
      },
      places: [
        {
          id: 'P1',
          terminals: ['T1'],
          name: '第一航廈・P1 停車場',
          query: '桃園國際機場 第一航廈 P1 停車場',
          location: '第一航廈東北側的 1 號平面停車場，依「P1」指標進入。',
        },
        {
          id: 'P2',
          terminals: ['T1'],
          name: '第一航廈・P2 停車場',
          query: '桃園國際機場 第一航廈 P2 停車場',
          location: '第一航廈西南側的 2 號平面停車場，靠客運月台這一側，依「P2」指標進入。',
        },
        {
          id: 'P4',
          terminals: ['T2'],
          name: '第二航廈・P4 停車場',
          query: '桃園國際機場 第二航廈 P4 停車場',
          location: '第二航廈西南側的 4 號停車場，依「P4」指標進入。',
        },
      ],
      fee_note: '各停車場的費率與剩餘車位，請查看桃園機場的停車資訊頁。',
      source: { label: '桃園機場停車資訊', url: TRANSPORT_PAGES.taoyuanParking },
    },
    {
      ...TAXI,
      summary: '兩座航廈各有排班計程車',
      points: [
        '兩座航廈各有自己的乘車處，不必移動到另一座航廈。',
        '前往機場時請告訴司機第一或第二航廈；兩者相距約 700 公尺。',
      ],
      locations: {
        T1: '出第一航廈入境大廳後，依「計程車」指標到排班處候車。',
        T2: '出第二航廈入境大廳後，依「計程車」指標到排班處候車。',
      },
      targets: { T1: '桃園國際機場 第一航廈 計程車乘車處', T2: '桃園國際機場 第二航廈 計程車乘車處' },
      travel_mode: 'driving',
      fee_note: '機場排班計程車的計費方式與國道通行費，請查看桃園機場的交通資訊頁。',
      source: taoyuanPage,
    },
  ],
};

/**
 * Main source of all four Songshan items. Rail and parking add a second link through
 * `extra_sources`.
 */
const songshanPage = { label: '松山機場交通與停車', url: TRANSPORT_PAGES.songshanTransport };
/**
 * Lists both terminals for each car park, because all three can be reached on foot from either
 * one; `location` then says which terminal is nearer. The airport's name is put before the car
 * park's name in the query, since a name such as 第一號小型車停車場 doesn't tell a map app which airport is
 * meant.
 */
const songshanCarPark = (id: string, name: string, location: string) => ({
  id,
  terminals: ['T1', 'T2'],
  name,
  query: `臺北松山機場 ${name}`,
  location,
});
/**
 * The terminals are numbered, but they also stand for international (T1) and domestic (T2)
 * flights. The aliases therefore cover both ways of naming them: "INT" and "1" both belong to T1.
 * Rail, bus and parking have one `location` for both terminals, and only the taxi item has a text
 * for each.
 */
const songshan: TransportGuideAirport = {
  iata: 'TSA',
  name: '臺北松山機場',
  terminals: [
    { id: 'T1', name: '第一航廈・國際線', aliases: ['1', 'T1', 'INT', '國際線', '第一航廈'] },
    { id: 'T2', name: '第二航廈・國內線', aliases: ['2', 'T2', 'DOM', '國內線', '第二航廈'] },
  ],
  items: [
    {
      ...RAIL,
      title: '臺北捷運文湖線',
      summary: 'BR13 松山機場站',
      points: [
        '往動物園方向：在南京復興轉松山新店線，忠孝復興轉板南線（往台北車站），大安轉淡水信義線。',
        '往南港展覽館方向經過大直與內湖。三個出口都有無障礙設施。',
      ],
      location: 'BR13 松山機場站在航廈正前方：1 號出口靠第一航廈（國際線），2 號出口靠第二航廈（國內線）。',
      target: '臺北捷運 松山機場站',
      source: songshanPage,
      extra_sources: [{ label: '臺北捷運票價與乘車時間', url: TRANSPORT_PAGES.taipeiMetroTimes }],
    },
    {
      ...BUS,
      title: '市區公車與國道客運',
      summary: '往雙北、林口、桃園與桃園機場',
      points: [
        '往桃園機場搭 1840 或 1841；967 往林口與市政府，5350 往六福村。',
        '225 往蘆洲，214直、254、262區 往中和，707 往三峽；部分路線只有單向停靠，請看站牌。',
      ],
      location: '公車月台在航廈前、捷運 3 號出口旁；1840 與 967 停西側，1841 與市區公車停東側。',
      source: songshanPage,
    },
    {
      ...DRIVE,
      summary: '第一、第二平面停車場與第三立體停車場',
      points: [
        '由敦化北路與民權東路口進入機場；東側是國際線，西側是國內線。',
        '三座停車場都可步行到兩座航廈，請依航廈選較近的一座。',
      ],
      location: '兩座平面停車場在航廈前廣場的兩側，立體停車場在第一航廈東南側。',
      places: [
        songshanCarPark('P1', '第一號小型車停車場', '航廈前廣場西側的平面停車場，離第二航廈（國內線）最近。'),
        songshanCarPark('P2', '第二號小型車停車場', '航廈前廣場東側的平面停車場，離第一航廈（國際線）較近。'),
        songshanCarPark('P3', '第三號小型車停車場', '第一航廈東南側的立體停車場，依「第三停車場」指標進入。'),
      ],
      fee_note: '平面與立體停車場的費率，請查看松山機場的交通與停車頁。',
      source: songshanPage,
      extra_sources: [{ label: '臺北松山機場', url: OFFICIAL_PAGES.RCSS }],
    },
    {
      ...TAXI,
      summary: '國際線與國內線航廈前排班',
      points: ['機場就在市區；前往時請告訴司機國際線或國內線，兩座航廈左右相鄰。'],
      locations: {
        T1: '出東側的第一航廈（國際線）後，依「計程車」指標到航廈前的排班處。',
        T2: '出西側的第二航廈（國內線）後，依「計程車」指標到航廈前的排班處。',
      },
      fee_note: '車資與加收規定，請查看松山機場的交通與停車頁。',
      source: songshanPage,
    },
  ],
};

/**
 * Source of all four Kaohsiung items. Only rail adds a second link.
 */
const kaohsiungPage = { label: '高雄機場交通資訊', url: TRANSPORT_PAGES.kaohsiungTransport };
/**
 * Both terminals use the same metro station but different exits. That is why the rail item has a
 * text for each terminal in `locations` but a single `target` for the map app. INT has two car
 * parks to choose from and DOM has one.
 */
const kaohsiung: TransportGuideAirport = {
  iata: 'KHH',
  name: '高雄國際機場',
  terminals: INTERNATIONAL_AND_DOMESTIC,
  items: [
    {
      ...RAIL,
      title: '高雄捷運紅線',
      summary: 'R4 高雄國際機場站',
      points: [
        '往市區請搭往岡山方向：R10 美麗島轉橘線，R11 高雄車站轉臺鐵，R16 左營轉高鐵。',
        '另一個方向只有一站，就是終點 R3 小港。',
      ],
      locations: {
        INT: '國際線航廈請走 R4 高雄國際機場站的 6 號出口。',
        DOM: '國內線航廈請走 R4 高雄國際機場站的 2 號出口。',
      },
      target: '高雄捷運 高雄國際機場站',
      source: kaohsiungPage,
      extra_sources: [{ label: '高雄捷運車站資訊', url: TRANSPORT_PAGES.kaohsiungMetroStations }],
    },
    {
      ...BUS,
      title: '客運與市區公車',
      summary: '9117 往枋寮、墾丁；12、紅3 往市區與林園',
      points: [
        '9117 往墾丁小灣，9117A 只到枋寮；往高雄市區（自立站）的班車也停同一站，上車前請確認方向。',
        '12 路（延駛飛機路）往高雄車站、紅3 林園幹線延駛往林園，停在機場南側的「高雄公園」站。',
      ],
      locations: {
        INT: '9117 停「高雄國際機場(國際)」站，在國際線航廈東南側。',
        DOM: '9117 停「高雄國際機場(國內)」站，在國內線航廈西南側。',
      },
      source: kaohsiungPage,
    },
    {
      ...DRIVE,
      summary: '兩座航廈前的停車場與國際線立體停車場',
      points: ['由中山四路進入機場；國際線航廈在西，國內線航廈在東，相距約 500 公尺。'],
      locations: {
        INT: '國際線航廈前有平面停車場，西側另有立體停車場。',
        DOM: '國內線航廈前有平面停車場，沿中山四路一側延伸。',
      },
      places: [
        {
          id: 'DOM-front',
          terminals: ['DOM'],
          name: '國內航廈前停車場',
          query: '高雄國際機場 國內線航廈 停車場',
          location: '國內線航廈與中山四路之間的平面停車場，依「國內線」指標進入。',
        },
        {
          id: 'INT-front',
          terminals: ['INT'],
          name: '國際航廈前停車場',
          query: '高雄國際機場 國際線航廈 平面停車場',
          location: '國際線航廈與中山四路之間的平面停車場，依「國際線」指標進入。',
        },
        {
          id: 'INT-right',
          terminals: ['INT'],
          name: '國際航廈立體停車場',
          query: '高雄國際機場 國際線航廈 立體停車場',
          location: '國際線航廈西側的立體停車場，走出航廈時在右手邊。',
        },
      ],
      fee_note: '國際線與國內線停車場的費率，請查看高雄機場的交通資訊頁。',
      source: kaohsiungPage,
    },
    {
      ...TAXI,
      summary: '國際線與國內線航廈前排班',
      points: ['兩座航廈是分開的建築；前往時請告訴司機國際線或國內線，以免多走一段路。'],
      locations: {
        INT: '出國際線航廈入境大廳後，依「計程車」指標到面向中山四路一側的排班處。',
        DOM: '出國內線航廈到站出口後，依「計程車」指標到航廈前的排班處。',
      },
      fee_note: '車資與跨縣市的計費方式，請查看高雄機場的交通資訊頁。',
      source: kaohsiungPage,
    },
  ],
};

/**
 * Main source of all Taichung items. It is the airport's general website from `OFFICIAL_PAGES`,
 * not a page about transport.
 */
const taichungPage = { label: '臺中國際機場', url: OFFICIAL_PAGES.RCMQ };
/**
 * The only airport without a rail item, so a lookup of "rail" can fail here although it works for
 * the other three. A choice made for another airport can't simply be carried over: the terminal
 * ids differ from T1 and T2 too.
 */
const taichung: TransportGuideAirport = {
  iata: 'RMQ',
  name: '臺中國際機場',
  terminals: INTERNATIONAL_AND_DOMESTIC,
  items: [
    {
      ...BUS,
      title: '臺中市公車',
      summary: '302 往市區、156 往高鐵臺中站',
      points: [
        '機場沒有捷運或火車站。往市區搭 302（臺中公園），往高鐵臺中站搭 156。',
        '182、183、185、186 與 237 至 239 往豐原轉運中心；反方向往清水、梧棲與臺中港，上車前請確認方向。',
      ],
      location: '「臺中國際機場」站在國際線航廈南端，有三個月台：555 在第 1 月台，91延 在第 3 月台，其他路線請看站牌。',
      target: '臺中國際機場 公車站',
      travel_mode: 'transit',
      source: taichungPage,
      extra_sources: [{ label: '臺中市公車即時動態', url: TRANSPORT_PAGES.taichungBuses }],
    },
    {
      ...DRIVE,
      summary: '國際線地下停車場、國內線北側停車場',
      points: ['由中航路進入機場；國際線航廈在南，國內線航廈在北，兩者可步行往返。'],
      locations: {
        INT: '國際線請停國際線航廈的地下停車場。',
        DOM: '國內線請停國內線航廈北側的停車場。',
      },
      places: [
        {
          id: 'INT-B1',
          terminals: ['INT'],
          name: '國際航廈地下停車場',
          query: '臺中國際機場 國際線航廈 地下停車場',
          location: '在南側的國際線航廈，依「停車場」指標由航廈前車道進入。',
        },
        {
          id: 'DOM-north',
          terminals: ['DOM'],
          name: '國內航廈北側停車場',
          query: '臺中國際機場 國內線航廈 北側停車場',
          location: '在國內線航廈北側，依「國內線」與「停車場」指標進入。',
        },
      ],
      fee_note: '兩座停車場的費率與開放時間，請查看臺中國際機場網站。',
      source: taichungPage,
    },
    {
      ...TAXI,
      summary: '航廈前排班，可往市區與高鐵臺中站',
      points: ['機場位於沙鹿，離臺中市區與高鐵站都有一段路；請向司機說明是臺中車站還是高鐵臺中站。'],
      location: '出航廈後依「計程車」指標，到面向中航路一側的排班處候車。',
      target: '臺中國際機場 計程車乘車處',
      travel_mode: 'driving',
      fee_note: '車資與加收規定，請查看臺中國際機場網站。',
      source: taichungPage,
    },
  ],
};

/**
 * The keys must stay the same as the first half of the keys in `journeyDestinations`.
 * `verified_at` is written as year-month-day, because the test reads its three numbers from the
 * page and compares them with the date in the text about the data sources. Both have to be changed
 * together.
 */
export const airportTransportGuide: AirportTransportGuide = {
  verified_at: '2026-12-26', // the day on which the texts were last checked against the open data
  airports: { RCTP: taoyuan, RCSS: songshan, RCKH: kaohsiung, RCMQ: taichung },
};

/**
 * Latitude comes before longitude. Both are plain numbers, so the compiler doesn't notice when
 * they are swapped; here latitudes lie between 22 and 26 and longitudes between 120 and 122.
 * Labels may repeat, as those of Kaohsiung and Taichung do, but ids may not: `Object.fromEntries`
 * would keep only the last row with the same id.
 */
const DESTINATIONS: readonly [id: string, label: string, latitude: number, longitude: number][] = [
  ['RCTP:T2', '桃園機場第二航廈附近', 25.077409, 121.233175],
  ['RCTP:T1', '第一航廈附近', 25.081402, 121.237446],
  ['RCSS:T2', '第二航廈・國內線附近', 25.063941, 121.550239],
  ['RCSS:T1', '第一航廈・國際線附近', 25.064332, 121.552559],
  ['RCKH:INT', '國際線航廈附近', 22.572206, 120.340519],
  ['RCKH:DOM', '國內線航廈附近', 22.57113, 120.345047],
  ['RCMQ:DOM', '國內線航廈附近', 24.255537, 120.600478],
  ['RCMQ:INT', '國際線航廈附近', 24.253766, 120.599661],
];

/** Destinations of journeys to the airport. The keys consist of airport and terminal, such as "RCTP:T2". */
export const journeyDestinations: Readonly<Record<string, JourneyDestination>> = Object.fromEntries(
  DESTINATIONS.map(([id, label, latitude, longitude]) => [id, { id, label, latitude, longitude }]),
);
