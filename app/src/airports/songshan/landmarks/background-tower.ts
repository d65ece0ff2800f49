import { meanPoint, type PlanPoint, range, rangeInclusive } from '../../../core/plan';
import type { LandmarkSite } from '../scene-data';
import {
  addPanel,
  addPost,
  addWindowBand,
  BODY,
  bestOf,
  carryInto,
  DETAIL,
  type FootprintFrame,
  indices,
  type LandmarkShapeBuilder,
  level,
  type Ring,
  rectRing,
  type Surface,
  type WindowBandOptions,
  wallsOf,
} from './kit';

const TALL_FROM_M = 150;

/** How a tower's tiers are dressed. */
type Dress = {
  storeyM: number;
  band: WindowBandOptions & { heightM: number };
  /** No band starts higher. */
  bandsUpToM?: number;
  spandrels?: Surface;
  fins?: { spacingM: number; outM: number; thickM: number; surface: Surface };
};

const SILVER_BAND = { heightM: 0.48, glass: 'silver', bay: 25, opening: 0.995 } as const;
const WINDOW_BAND = { heightM: 1.75, glass: 'mallGlass', bay: 6, opening: 0.84 } as const;
const FINS = { spacingM: 8.5, outM: 0.16, thickM: 0.45, surface: 'silver' } as const;
const LOW_TOWER: Dress = { storeyM: 4.9, band: WINDOW_BAND };
const TALL_TOWER: Dress = { storeyM: 4.6, band: SILVER_BAND, fins: FINS };
/** By id, or by what ids begin with. Only tall towers wear their fins. */
const OWN_DRESS: Record<string, Partial<Dress>> = {
  'huanan-bank': {
    storeyM: 9.2,
    band: { ...SILVER_BAND, heightM: 0.9, inset: 0.65 },
    fins: { ...FINS, spacingM: 8, outM: 0.78, thickM: 1.05 },
  },
  'cinema-': { storeyM: 7, band: { ...WINDOW_BAND, heightM: 2.6, glass: 'darkGlass', bay: 5.5 }, bandsUpToM: 9 },
  'yihwa-': { storeyM: 3.92, band: { ...WINDOW_BAND, glass: 'hotelGlass' }, spandrels: 'hotelStone' },
  huaku: { band: WINDOW_BAND },
  marriott: { spandrels: 'skySilver', fins: { ...FINS, spacingM: 6.5, thickM: 0.85, surface: 'white' } },
  'kee-tai': { fins: { ...FINS, spacingM: 4.3 } },
};

type Tier = { bottom: number; top: number; ring: Ring; holes: Ring[] };

/** A tower without a model of its own: its tiers, dressed by a few rules. */
export function buildBackgroundTower(
  b: LandmarkShapeBuilder,
  frame: FootprintFrame,
  { id, material = 'glass', tiers: mapped = [], walkway }: LandmarkSite,
): void {
  const tiers = mapped.map(
    (tier): Tier => ({
      ...tier,
      ring: carryInto(frame, tier.ring),
      holes: tier.holes.map((hole) => carryInto(frame, hole)),
    }),
  );
  const isTall = tiers.some(({ top }) => top >= TALL_FROM_M);
  const family = id.replace(/^(cinema-|yihwa-).*/, '$1');
  const dress = { ...(isTall ? TALL_TOWER : LOW_TOWER), ...OWN_DRESS[family] };
  for (const tier of tiers) {
    b.prism(id === 'marriott' ? 'curtainLight' : material, tier.ring, tier.bottom, tier.top - tier.bottom, tier.holes);
    addBands(b, tier, dress);
    if (isTall && tier.top - tier.bottom > 20) addFins(b, tier, dress);
  }
  if (id === 'farglory-finance')
    addSpire(
      b,
      bestOf(tiers, ({ top }) => top),
    );
  if (id === 'huaku') addBalconies(b, tiers[0].ring);
  if (family === 'cinema-') addSigns(b, tiers, ['curtainBlue', 'roseTrim', 'amber'], 0.15, [9.1, 16]);
  if (id === 'xinyi-a9' || id === 'att-4-fun') addSigns(b, tiers, ['darkGlass'], 0.49, [12, 21]);
  if (id === 'far-eastern-a13') for (const tier of tiers) addGlazedBase(b, tier);
  if (walkway) addWalkway(b, carryInto(frame, walkway));
}

function addBands(
  b: LandmarkShapeBuilder,
  { ring, holes, bottom, top }: Tier,
  { storeyM, band, bandsUpToM = Infinity, spandrels }: Dress,
): void {
  if (spandrels && top - bottom > 30) {
    for (const y of range(bottom + 11, top - 1.25, 12)) {
      addWindowBand(b, ring, y, 1.25, {
        glass: spandrels,
        frame: null,
        bay: 200,
        opening: 0.99,
        inset: 0.04,
        detail: BODY,
      });
    }
  }
  if (top - bottom > 0.9) b.prism('roofSteel', ring, top - 0.19, 0.2, holes, DETAIL);
  // One rhythm from the ground up, whatever the tiers.
  const first = Math.ceil((bottom + 0.8) / storeyM) * storeyM;
  for (const y of rangeInclusive(first, Math.min(bandsUpToM, top - 0.2 - band.heightM), storeyM))
    addWindowBand(b, ring, y, band.heightM, { ...band, frame: null });
}

function addFins(b: LandmarkShapeBuilder, { ring, bottom, top }: Tier, { fins = FINS }: Dress): void {
  for (const face of wallsOf(ring)) {
    const count = Math.floor(face.length / fins.spacingM);
    for (const k of indices(count))
      addPost(b, fins.surface, face, k / count, [bottom + 0.4, top - 0.4], fins.outM, fins.thickM);
  }
}

function addSpire(b: LandmarkShapeBuilder, { ring, top }: Tier): void {
  const apexM = 194;
  const [x, z] = meanPoint(ring);
  for (const foot of level(rectRing(10, 10, x, z), top)) b.bar('silver', foot, [x, apexM, z], 0.64, BODY);
  b.cylinder('silver', 1.4, 29.5, x, top, z, BODY, 0.58);
  b.cylinder('silver', 0.58, 14.3, x, apexM, z, BODY, 0.15);
}

function addBalconies(b: LandmarkShapeBuilder, ring: Ring): void {
  for (const { at } of wallsOf(ring, 17)) {
    const slab = [at(0.12, 0, 1.8), at(0.88, 0, 1.8), at(0.88, 0, -0.35), at(0.12, 0, -0.35)].map(
      ([x, , z]): PlanPoint => [x, z],
    );
    for (const y of range(5, 150, 8)) {
      b.prism('concrete', slab, y, 0.62, [], DETAIL);
      b.bar('greenTile', at(0.19, y + 1, 1.25), at(0.81, y + 1, 1.25), 0.55);
    }
  }
}

/** On the long face that lies farthest to the front. `width` is a share of that face. */
function addSigns(
  b: LandmarkShapeBuilder,
  tiers: readonly Tier[],
  panels: readonly Surface[],
  width: number,
  [foot, head]: readonly number[],
): void {
  const { ring } = bestOf(tiers, (tier) => (tier.bottom === 0 ? tier.ring.length : 0));
  const face = bestOf(wallsOf(ring), ({ a, b: end }) => Math.abs(end[0] - a[0]) + 0.48 * (a[1] + end[1]));
  for (const [k, surface] of panels.entries()) {
    const from = 0.16 + 0.21 * k;
    addPanel(b, 'shade', face, [from, from + width], [foot, head], 0.28);
    addPanel(b, surface, face, [from + 0.007, from + width - 0.007], [foot + 0.3, head - 0.3], 0.31);
  }
}

function addGlazedBase(b: LandmarkShapeBuilder, { ring, bottom, top }: Tier): void {
  const [from, to] = [Math.max(bottom, 15), Math.min(top, 26)];
  if (to - from > 0.1)
    addWindowBand(b, ring, from, to - from, { glass: 'curtainLight', bay: 6, inset: 0.25, opening: 0.96 });
}

function addWalkway(b: LandmarkShapeBuilder, ring: Ring): void {
  b.prism('concrete', ring, 6.2, 0.65);
  b.prism('silver', ring, 10.3, 0.4);
  for (const edge of wallsOf(ring, 8)) {
    b.bar('silver', edge.at(0, 8), edge.at(1, 8), 0.18);
    for (const share of range(0, 1, 0.25)) addPost(b, 'silver', edge, share, [6.8, 10.3], 0, 0.22);
  }
}
