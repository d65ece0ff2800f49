import type { SkylineTower } from '../../app/src/airports/kaohsiung/city/records';
import { centroid, type Polyline, pointInPolygon } from '../../app/src/core/plan';
import { MODEL_WINDOW } from '../airports/kaohsiung/extent';
import { readKaohsiungTowers, type Tower } from '../lib/city-map';
import { isWithin } from '../lib/core-bounds';
import { once } from '../lib/once';
import { round2 } from '../lib/plan';
import { seededRandom } from '../surroundings/hash';
import { isInCity } from './extent';
import { findLandmarkOutline } from './sites';

const TOWER_COUNT = 152;
const MIN_HEIGHT_M = 100;
const FLOOR_M = 3.6;
const FLOORS = { min: 18, max: 68 };
const SKY_TOWER = 'w34170948'; // the 85 Sky Tower, which has a model of its own

// biome-ignore format: one tower a line
const KNOWN_TOWERS: readonly (SkylineTower & { parts: [string] })[] = [
  { name: '遠雄The One', height: 267.6, floors: 68, finish: '#759397', pattern: 'vertical', crown: 'cap', parts: ['w434885024'] },
  { name: '50層世貿大樓', height: 221.6, floors: 50, finish: '#c3b59e', pattern: 'band', crown: 'tiered', parts: ['w93571693'] },
  { name: '漢來新世界中心', height: 181.05, floors: 42, finish: '#b6958b', pattern: 'grid', crown: 'cap', parts: ['w90993709'], setback: 0.64, podium: 28 },
  { name: '義享天地 A館', height: 155.6, floors: 31, finish: '#b29b77', pattern: 'band', crown: 'tiered', parts: ['w591747096'], setback: 0.47, podium: 34 },
  { name: '中鋼集團總部大樓', height: 134.15, floors: 29, finish: '#5a6469', pattern: 'brace', crown: 'flat', parts: ['w198038582'] },
  { name: '高雄長庚湖畔星光', height: 105.58, floors: 29, finish: '#c3b59e', pattern: 'grid', crown: 'cap', parts: ['w120683736'], setback: 0.65, podium: 9 },
  { name: '高雄大遠百', height: 100.55, floors: 18, finish: '#cbc8b8', pattern: 'band', crown: 'tiered', parts: ['w111732275'], setback: 0.7, podium: 40 },
];

// How many of the towers get each pattern, crown and colour. The counts include `KNOWN_TOWERS`, whose looks are real.
const PATTERNS = { band: 44, grid: 43, vertical: 38, balcony: 16, glass: 10, brace: 1 };
const CROWNS = { flat: 81, cap: 53, tiered: 13, hip: 5 };
// biome-ignore format: a row of colours
const FINISHES = {
  '#c3b59e': 28, '#b6958b': 24, '#cbc8b8': 21, '#7797a8': 13, '#a8a9a6': 13, '#5a6469': 12, '#8b9ca2': 11,
  '#d2d2c9': 10, '#998172': 9, '#759397': 6, '#b29b77': 2, '#a6a9a8': 2, '#b5b1a1': 1,
};

/** Returns the towers in `KNOWN_TOWERS`, and the tallest of all others, which get random looks. */
export const planTowers = once((): SkylineTower[] => {
  const knownOutlines = [SKY_TOWER, ...KNOWN_TOWERS.map(({ parts }) => parts[0])].map(findLandmarkOutline);
  const isKnown = ({ points }: Tower) =>
    knownOutlines.some((outline) => pointInPolygon(outline.points, ...centroid(points)));
  const isInAirportSurroundings = ({ points }: Tower) => points.some((point) => isWithin(point, MODEL_WINDOW));
  const unknownTowers = readKaohsiungTowers()
    .filter((tower, i, all) => !tower.id || all.findIndex(({ id }) => id === tower.id) === i)
    .filter((tower) => plausibleHeightOf(tower) >= MIN_HEIGHT_M && isInCity(tower.points))
    .filter((tower) => !isKnown(tower) && !isInAirportSurroundings(tower))
    .sort((a, b) => plausibleHeightOf(b) - plausibleHeightOf(a))
    .slice(0, TOWER_COUNT - KNOWN_TOWERS.length);
  const patterns = shuffleLooksOfUnknownTowers(PATTERNS, 'pattern');
  const crowns = shuffleLooksOfUnknownTowers(CROWNS, 'crown');
  const finishes = shuffleLooksOfUnknownTowers(FINISHES, 'finish');
  const generated = unknownTowers.map((tower, i): SkylineTower => {
    const height = plausibleHeightOf(tower);
    const mappedIdOrOutline = tower.id ?? tower.points;
    const floors = knownFloorsOf(tower) || Math.round(height / FLOOR_M);
    return {
      name: tower.name ?? '未具名高樓',
      height,
      floors: Math.min(FLOORS.max, Math.max(FLOORS.min, floors)),
      finish: finishes[i],
      pattern: patterns[i],
      crown: crowns[i],
      parts: [mappedIdOrOutline],
    };
  });
  return [...KNOWN_TOWERS, ...generated].sort((a, b) => b.height - a.height);
});

/** Returns the outlines of towers that are missing from the mapped buildings. */
export const unmappedTowerOutlines = (): Polyline[] =>
  planTowers().flatMap(({ parts }) => parts.filter(isUnmappedOutline));

/** A tower's part is the id of a mapped building, or an outline if the map has no such building. */
const isUnmappedOutline = (part: SkylineTower['parts'][number]) => typeof part !== 'string';

/**
 * Returns a tower's mapped height. If that is too low for a tower, it may be the height of the podium, so the height is
 * estimated from the floors.
 */
const plausibleHeightOf = (tower: Tower): number => {
  const { height = 0 } = tower;
  return height >= MIN_HEIGHT_M ? height : round2(knownFloorsOf(tower) * FLOOR_M);
};

/**
 * Returns the mapped number of floors or the highest floor in an address, whichever is larger, or 0 if both are
 * unknown.
 */
const knownFloorsOf = ({ levels: mappedFloors = 0, floors: highestAddressFloor = 0 }: Tower): number =>
  Math.max(mappedFloors, highestAddressFloor);

/**
 * Returns the looks for the towers that are not in `KNOWN_TOWERS`, in a random order that is the same on every run.
 * `counts` says how many of all towers have each look.
 */
function shuffleLooksOfUnknownTowers<Look extends string>(
  counts: Record<Look, number>,
  field: 'pattern' | 'crown' | 'finish',
): Look[] {
  return (Object.keys(counts) as Look[])
    .flatMap((look) => {
      const remaining = counts[look] - KNOWN_TOWERS.filter((tower) => tower[field] === look).length;
      return Array.from({ length: remaining }, (_, i) => ({ look, order: seededRandom(`${i} ${look} ${field}`) }));
    })
    .sort((a, b) => a.order - b.order)
    .map(({ look }) => look);
}
