import type { KnownBuilding } from '../named-buildings';

/**
 * Buildings of Taoyuan airport with a name, use or appearance of their own. The scene refers to them by these ids. The
 * others keep the id that is made from their position.
 */
export const taoyuanBuildings: readonly KnownBuilding[] = [
  { at: [730, -61], id: 'T1', kind: 'terminal', name: '第一航廈', height: 31.3 },
  { at: [30, -15], id: 'T2', kind: 'terminal', name: '第二航廈', height: 34 },
  // The wings of Terminal 2 are part of its model. Their outlines still keep aircraft and trees away.
  { at: [10, -141], id: 'OSM-256728260', kind: 'connector', name: '第二航廈北側擴建翼樓', height: 25.7 },
  { at: [31, 115], id: 'OSM-618029527', kind: 'connector', name: '第二航廈南側擴建翼樓', height: 25.7 },

  { at: [314, -79], id: 'TOWER', kind: 'tower', name: '新塔台', height: 65 },
  { at: [248, -97], id: 'OSM-758856658', name: '塔台院區機電區', height: 9 },
  { at: [287, -79], id: 'OSM-758856660', name: '備勤區', height: 11 },
  { at: [350, -110], id: 'OSM-758856661', name: '飛航服務區', height: 13 },
  { at: [291, -110], id: 'OSM-758856662', name: '動力空調區', height: 10 },
  { at: [252, -60], id: 'OSM-758856663', name: '塔台院區門廳', height: 8 },
  { at: [316, -31], name: '舊塔台', height: 46 },

  { at: [1337, -283], id: 'OSM-429086433', name: '台北郵件處理中心', height: 14 },
  { at: [1567, -72], id: 'OSM-429093279', name: '財政部關務署臺北關', height: 18 },
  { at: [1523, -346], id: 'OSM-429086418', name: 'UPS 倉儲', height: 15 },
  { at: [1666, -342], id: 'OSM-429086420', name: 'UPS 倉儲', height: 15 },
  { at: [1770, -309], id: 'OSM-429086415', name: '華儲公司', height: 14 },
  { at: [1896, -423], id: 'OSM-429086416', name: '貨運站機坪側雨棚', height: 12 },
  { at: [1927, -343], id: 'OSM-429086421', name: '貨運站', height: 17 },
  { at: [2266, -403], id: 'OSM-285658185', name: '長榮空運倉儲', height: 18 },
  { at: [2131, -383], id: 'OSM-429086417', name: '貨運站', height: 14 },
  { at: [2085, -82], id: 'OSM-543271080', name: '貨運倉庫', height: 15 },
  { at: [2238, -172], id: 'OSM-429086419', name: '貨運辦公大樓', height: 16 },

  { at: [1876, 164], kind: 'hangar', name: '維修機棚', height: 30 },
  { at: [1639, 180], kind: 'hangar', name: '維修機棚', height: 28 },
  { at: [2097, 146], kind: 'hangar', name: '維修機棚', height: 28 },
  { at: [-1590, 352], kind: 'hangar', name: '長榮航太科技維修機棚', height: 32 },
  { at: [-1394, 107], name: '華航諾富特桃園機場飯店', height: 30 },
  { at: [-1621, 108], name: '華航飛航訓練中心', height: 18 },
  { at: [-1718, 246], name: '長榮航勤', height: 12 },
  { at: [1328, -371], name: '桃園機場消防隊北站', height: 9 },
  { at: [1253, 963], name: '機場消防隊南站', height: 9 },

  { at: [-187, 3], omit: true }, // car park 4, which is not a building
  // the links and concourses of the terminals, which structures.ts defines instead
  { at: [735, -180], omit: true },
  { at: [745, 58], omit: true },
  { at: [590, -245], omit: true },
  { at: [900, 115], omit: true },
  { at: [0, 175], omit: true },
  { at: [44, -201], omit: true },
];
