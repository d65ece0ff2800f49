import type { KnownBuilding } from '../named-buildings';

/** Buildings of Taoyuan airport that have a name, a use or a shape of their own. */
export const taoyuanBuildings: readonly KnownBuilding[] = [
  { at: [730, -61], id: 'T1', kind: 'terminal', name: '第一航廈', height: 31 },
  { at: [30, -15], id: 'T2', kind: 'terminal', name: '第二航廈', height: 34 },
  { at: [314, -79], id: 'TOWER', kind: 'tower', name: '新塔台', height: 65 },
  { at: [44, -201], id: 'D', kind: 'concourse', name: '第二航廈 D 廊廳', height: 18 },
  { at: [0, 175], id: 'C', kind: 'concourse', name: '第二航廈 C 廊廳', height: 18 },
  { at: [590, -245], id: 'A', kind: 'concourse', name: '第一航廈 A 廊廳', height: 18 },
  { at: [900, 115], id: 'B', kind: 'concourse', name: '第一航廈 B 廊廳', height: 18 },
];
