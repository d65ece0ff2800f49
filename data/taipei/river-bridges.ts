import type { RiverBridge } from '../../app/src/airports/songshan/city/tables';
import {
  distance,
  lerpPlanPoint,
  midpoint,
  nearestPointOnPolyline,
  offsetPolyline,
  type PlanPoint,
  type Polyline,
  planLine,
  polylineLength,
} from '../../app/src/core/plan';
import { type CityRoad, type MappedRiverBridge, readCityRoads, readTaipeiRiverBridges } from '../lib/city-map';
import { cutLineAt, uncoveredPieces } from '../lib/lines';
import { roundPoint, simplifyLine } from '../lib/plan';
import { isOnRiver } from './rivers';

/**
 * `isDeckMapped` is true if the scene uses the mapped roads as the bridge's deck. Otherwise it builds a deck itself.
 */
type Row = readonly [
  name: string,
  width: number,
  style: RiverBridge['style'],
  isDeckMapped: boolean,
  ...source: number[],
];

// The bridges over the Keelung River from its mouth upstream, then those over the Tamsui upstream. The numbers at the
// end of each row are the ids of mapped ways. Some of these are newer than our copy of the map.
const BRIDGES: readonly Row[] = [
  ['社子大橋', 26, 'beam', false, 241272981],
  ['百齡橋', 27, 'beam', true, 25976437],
  ['承德橋', 25, 'beam', true, 24006864],
  ['圓山大橋', 35, 'beam', true, 49134093],
  ['中山橋', 25, 'beam', true, 49795831, 1553438355],
  ['松江大橋', 22, 'beam', true, 380916093],
  ['大直橋', 26, 'dazhi', true, 137317898],
  ['民權大橋', 25, 'beam', true, 1070996017, 1241641158, 52907067],
  ['天際之眼', 6, 'eye', false, 1413443318, 1413443319, 1413443321, 1413443320],
  ['麥帥二橋', 19, 'arch-m2', true, 48793398],
  ['麥帥一橋', 35, 'arch-m1', true, 48793403],
  ['彩虹橋', 4.5, 'rainbow', false, 197842868],
  ['成美長壽橋', 5, 'suspension', false, 261159150],
  ['成美橋', 20, 'beam', false, 51813025],
  ['成功橋', 21, 'beam', false, 75367779],
  ['環東大橋', 19, 'double-arch', false, 1228682031],
  ['南湖大橋', 27, 'beam', false, 78380752],
  ['臺北橋', 25, 'beam', true, 50893540, 50893534, 50893549],
  ['忠孝橋', 29, 'beam', true, 105459854, 245472972, 51919199],
  ['中興橋', 26, 'beam', false, 29251836, 60787927],
];

type BridgeLine = Pick<RiverBridge, 'points' | 'water'>;

// biome-ignore format: points
const DAZHI: BridgeLine = {
  points: [[-820.84, -1063.13], [-824.77, -844.42], [-826.89, -779.58], [-830.16, -592.1], [-829.23, -531.7], [-832.3, -366.71]],
  water: [[-826.02, -806.28], [-828.84, -667.89]]
};
/**
 * This bridge is newer than our copy of the map. The line is estimated: from the park on one bank to the park on the
 * other.
 */
// biome-ignore format: points
const SKYLINE_EYE: PlanPoint[] = [[1745, 1182], [1965, 1122]];
/**
 * The mapped line of these bridges is a slip road beside the carriageways. This is the distance from there to the
 * bridge's centre line.
 */
const OFFSET_TO_CENTRE_LINE_M: Record<string, number | undefined> = { 麥帥一橋: -9.2 };
const MAX_FOOTBRIDGE_WIDTH_M = 6;
/**
 * How far a deck may extend beyond the river bank, in metres. It needs `min` for its ramp. Where the mapped line
 * continues beyond `max`, it is no longer the bridge, but a viaduct or a street.
 */
const BEYOND_BANKS_M = { road: { min: 75, max: 110 }, foot: { min: 30, max: 34 } };

/** Lines of the bridges that are not taken from the map. */
const ESTIMATED_LINES: Record<string, BridgeLine | undefined> = {
  大直橋: DAZHI,
  天際之眼: { points: SKYLINE_EYE, water: findBanks(SKYLINE_EYE) },
};

export function riverBridgeTable(): RiverBridge[] {
  const carriageways = readCityRoads('RCSS').filter(({ level, ramp }) => level === 'bridge' && !ramp);
  return BRIDGES.map(([name, width, style, hasMappedDeck, ...source]) => {
    const line = ESTIMATED_LINES[name] ?? createBridgeLine(name, width, hasMappedDeck, carriageways);
    return { name, width, style, existing: hasMappedDeck, source, ...line };
  });
}

/**
 * Returns the centre line of a mapped bridge, extended or shortened so that it ends within `BEYOND_BANKS_M` of the
 * river.
 */
function createBridgeLine(
  name: string,
  width: number,
  hasMappedDeck: boolean,
  carriageways: readonly CityRoad[],
): BridgeLine {
  const bridge = readTaipeiRiverBridges().find((row) => row.name === name);
  if (!bridge) throw new Error(`The record of Taipei's river bridges has lost ${name}`);
  const centreLine = findBridgeCentreLine(bridge, width, carriageways);
  const [firstBank, secondBank] = bridge.banks.map((bank) =>
    roundPoint(nearestPointOnPolyline(centreLine, bank).point),
  );
  const banks: BridgeLine['water'] = [firstBank, secondBank];
  const { min, max } = width > MAX_FOOTBRIDGE_WIDTH_M ? BEYOND_BANKS_M.road : BEYOND_BANKS_M.foot;
  const minBeyondM = hasMappedDeck ? 0 : min; // a mapped deck already has its ramps
  const fitEnd = (line: Polyline) => fitEndBeyondBanks(line, banks, minBeyondM, max);
  const fitStart = (line: Polyline) => fitEnd(line.toReversed()).toReversed();
  return { points: fitStart(fitEnd(centreLine)), water: banks };
}

function findBridgeCentreLine(
  { name, points, banks, ways }: MappedRiverBridge,
  width: number,
  carriageways: readonly CityRoad[],
): PlanPoint[] {
  const ownCarriageway = carriageways.find(({ id }) => id === ways[0]);
  const parallelCarriageways = ownCarriageway?.oneway
    ? carriageways.filter((carriageway) => carriageway.name === ownCarriageway.name)
    : [];
  const offset = OFFSET_TO_CENTRE_LINE_M[name] ?? findOffsetToCentreLine(points, banks, parallelCarriageways, width);
  return offsetPolyline(simplifyLine(points, 0.9), offset).map(roundPoint);
}

/** Returns the points at which a line reaches and leaves the river. */
function findBanks(line: Polyline): BridgeLine['water'] {
  const piecesOnLand = uncoveredPieces(line, isOnRiver);
  const firstBank = piecesOnLand[0].at(-1)!;
  const secondBank = piecesOnLand.at(-1)![0];
  return [firstBank, secondBank];
}

/**
 * Returns the distance from the mapped line to the bridge's centre line. The mapped line is only one carriageway, and
 * the centre line lies in the middle between this one and the farthest parallel one.
 */
function findOffsetToCentreLine(
  mappedLine: Polyline,
  [firstBank, secondBank]: Polyline,
  carriageways: readonly CityRoad[],
  bridgeWidth: number,
): number {
  const { point: middle, along } = nearestPointOnPolyline(mappedLine, midpoint(firstBank, secondBank));
  const pointAhead = cutLineAt(mappedLine, along + 10)[0].at(-1)!;
  const tangentAtMiddle = planLine(middle, pointAhead);
  const carriagewayOffsets = carriageways
    .map(({ points }) => nearestPointOnPolyline(points, middle))
    .filter((nearest) => nearest.distance < bridgeWidth)
    .map(({ point }) => tangentAtMiddle.toLocal(point)[1]);
  const offsets = [0, ...carriagewayOffsets]; // 0 is the mapped line itself
  return (Math.min(...offsets) + Math.max(...offsets)) / 2;
}

/**
 * Shortens a line, or extends it straight, so that it ends `minBeyondM` to `maxBeyondM` beyond the last river bank.
 */
function fitEndBeyondBanks(line: Polyline, banks: Polyline, minBeyondM: number, maxBeyondM: number): Polyline {
  const lastBankM = Math.max(...banks.map((bank) => nearestPointOnPolyline(line, bank).along));
  const missingM = lastBankM + minBeyondM - polylineLength(line);
  if (missingM < 1) return cutLineAt(line, lastBankM + maxBeyondM)[0];
  const [secondLast, last] = line.slice(-2);
  const newEnd = lerpPlanPoint(secondLast, last, 1 + missingM / distance(secondLast, last));
  return [...line, roundPoint(newEnd)];
}
