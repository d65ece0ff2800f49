/*
 * Builds the generic city towers from their mapped tiers. A tower's height selects a low or tall
 * style, which the site id may partly override. Each tier is then extruded and dressed with window
 * bands and, where they apply, spandrels and fins, and a few sites get extras such as a spire,
 * balconies or signs. Tier outlines are converted to the site's local frame first, and all later
 * steps work in that frame.
 */
import { meanPoint, type PlanPoint, range, rangeInclusive } from '../../../core/plan';
import type { LandmarkSite } from '../scene-data';
import {
  AS_BODY,
  AS_DETAIL,
  addPanel,
  addPost,
  addWindowBand,
  type FootprintFrame,
  indices,
  type LandmarkShapeBuilder,
  maxBy,
  type Ring,
  rectRing,
  ringAtHeight,
  ringToFrame,
  type Surface,
  type WindowBandOptions,
  wallsLongerThan,
  wallsOf,
} from './kit';

/**
 * One tier whose top reaches this height makes the whole tower tall, its lower tiers included.
 */
const MIN_TALL_M = 150;

/** The façade of a tower: its window bands, spandrels and fins. */
type FacadeStyle = {
  /**
   * Vertical distance between the starts of two window bands.
   */
  storeyM: number;
  band: WindowBandOptions & { heightM: number };
  /** Maximum height at which a window band starts. */
  maxBandY?: number;
  spandrels?: Surface;
  fins?: { spacingM: number; outM: number; thickM: number; surface: Surface };
};

/** Panels between some storeys. `bay` is longer than any wall, so that each wall gets a single panel. */
const SPANDREL = {
  firstM: 11,
  spacingM: 12,
  heightM: 1.25,
  frame: null,
  bay: 200,
  opening: 0.99,
  inset: 0.04,
  detail: AS_BODY,
};
const SILVER_BAND = { heightM: 0.48, glass: 'silver', bay: 25, opening: 0.995 } as const;
const WINDOW_BAND = { heightM: 1.75, glass: 'mallGlass', bay: 6, opening: 0.84 } as const;
const FINS = { spacingM: 8.5, outM: 0.16, thickM: 0.45, surface: 'silver' } as const;
const LOW_TOWER: FacadeStyle = { storeyM: 4.9, band: WINDOW_BAND };
const TALL_TOWER: FacadeStyle = { storeyM: 4.6, band: SILVER_BAND, fins: FINS };
/** Deviations from `LOW_TOWER` and `TALL_TOWER`, by site id or its prefix. `fins` has no effect on low towers. */
const SPECIAL_STYLES: Record<string, Partial<FacadeStyle>> = {
  'huanan-bank': {
    storeyM: 9.2,
    band: { ...SILVER_BAND, heightM: 0.9, inset: 0.65 },
    fins: { ...FINS, spacingM: 8, outM: 0.78, thickM: 1.05 },
  },
  'cinema-': { storeyM: 7, band: { ...WINDOW_BAND, heightM: 2.6, glass: 'darkGlass', bay: 5.5 }, maxBandY: 9 },
  'yihwa-': { storeyM: 3.92, band: { ...WINDOW_BAND, glass: 'hotelGlass' }, spandrels: 'hotelStone' },
  huaku: { band: WINDOW_BAND },
  marriott: { spandrels: 'skySilver', fins: { ...FINS, spacingM: 6.5, thickM: 0.85, surface: 'white' } },
  'kee-tai': { fins: { ...FINS, spacingM: 4.3 } },
};

type Tier = { bottom: number; top: number; ring: Ring; holes: Ring[] };

/** Builds a tower that has no model of its own: its mapped tiers with a standard façade. */
export function buildBackgroundTower(
  builder: LandmarkShapeBuilder,
  frame: FootprintFrame,
  { id, material = 'glass', tiers: mapped = [], walkway }: LandmarkSite,
): void {
  const tiers = mapped.map(
    (tier): Tier => ({
      ...tier,
      ring: ringToFrame(frame, tier.ring),
      holes: tier.holes.map((hole) => ringToFrame(frame, hole)),
    }),
  );
  const isTall = tiers.some(({ top }) => top >= MIN_TALL_M);
  // Sites of one family share a style: `cinema-2` looks up `cinema-`. Other sites look up their
  // full id, and an id without an entry adds nothing to the usual style.
  const sharedPrefix = ['cinema-', 'yihwa-'].find((prefix) => id.startsWith(prefix));
  const usualStyle = isTall ? TALL_TOWER : LOW_TOWER;
  // The merge is shallow: an override of `band` or `fins` replaces the whole object, which is why
  // the special styles spread a base object into theirs.
  const style = { ...usualStyle, ...SPECIAL_STYLES[sharedPrefix ?? id] };
  for (const tier of tiers) {
    builder.prism(
      id === 'marriott' ? 'curtainLight' : material,
      tier.ring,
      tier.bottom,
      tier.top - tier.bottom,
      tier.holes,
    );
    addFacadeBands(builder, tier, style);
    if (isTall && tier.top - tier.bottom > 20) addFins(builder, tier, style);
  }
  if (id === 'farglory-finance')
    addSpire(
      builder,
      maxBy(tiers, ({ top }) => top),
    );
  if (id === 'huaku') addBalconies(builder, tiers[0].ring);
  if (sharedPrefix === 'cinema-') addSigns(builder, tiers, ['curtainBlue', 'roseTrim', 'amber'], 0.15, [9.1, 16]);
  if (id === 'xinyi-a9' || id === 'att-4-fun') addSigns(builder, tiers, ['darkGlass'], 0.49, [12, 21]);
  if (id === 'far-eastern-a13') for (const tier of tiers) addLowerGlassBand(builder, tier);
  if (walkway) addWalkway(builder, ringToFrame(frame, walkway));
}

function addFacadeBands(
  builder: LandmarkShapeBuilder,
  tier: Tier,
  { storeyM, band: windowBand, maxBandY = Infinity, spandrels }: FacadeStyle,
): void {
  const { ring, holes, bottom, top } = tier;
  if (spandrels && top - bottom > 30) addSpandrels(builder, tier, spandrels);
  // The rim ends 0.01 above the tier's top, so the two surfaces do not coincide and flicker.
  if (top - bottom > 0.9) builder.prism('roofSteel', ring, top - 0.19, 0.2, holes, AS_DETAIL);
  // The storeys of all tiers are counted from the ground, so that their window bands line up.
  const firstBandY = Math.ceil((bottom + 0.8) / storeyM) * storeyM;
  // Leaves room for the full band below the rim. With `maxBandY` 9 and storeys of 7 m, a tier that
  // starts at the ground gets just the band at 7, because 14 is too high.
  const lastBandY = Math.min(maxBandY, top - 0.2 - windowBand.heightM);
  for (const y of rangeInclusive(firstBandY, lastBandY, storeyM))
    addWindowBand(builder, ring, y, windowBand.heightM, { ...windowBand, frame: null });
}

function addSpandrels(builder: LandmarkShapeBuilder, { ring, bottom, top }: Tier, surface: Surface): void {
  const { firstM, spacingM, heightM, ...look } = SPANDREL;
  // Unlike window bands, spandrels are counted from the tier's own bottom: a tier from 0 to 40
  // gets them at 11, 23 and 35.
  for (const y of range(bottom + firstM, top - heightM, spacingM))
    addWindowBand(builder, ring, y, heightM, { ...look, glass: surface });
}

function addFins(builder: LandmarkShapeBuilder, { ring, bottom, top }: Tier, { fins = FINS }: FacadeStyle): void {
  for (const face of wallsOf(ring)) {
    // Rounding down keeps the fins at least `spacingM` apart: a wall of 30 m with 8.5 m spacing
    // gets 3 fins, 10 m apart. They start at the wall's first corner and leave out its last, where
    // the next wall begins. A wall shorter than the spacing gets none.
    const count = Math.floor(face.length / fins.spacingM);
    for (const k of indices(count))
      addPost(builder, fins.surface, face, k / count, [bottom + 0.4, top - 0.4], fins.outM, fins.thickM);
  }
}

function addSpire(builder: LandmarkShapeBuilder, { ring, top }: Tier): void {
  // An absolute height, not one above the roof. The four bars lean from a 10 m square on the roof
  // to this point, where the upper part of the mast starts.
  const apexM = 194;
  const [x, z] = meanPoint(ring);
  for (const foot of ringAtHeight(rectRing(10, 10, x, z), top))
    builder.bar('silver', foot, [x, apexM, z], 0.64, AS_BODY);
  builder.cylinder('silver', 1.4, 29.5, x, top, z, AS_BODY, 0.58);
  builder.cylinder('silver', 0.58, 14.3, x, apexM, z, AS_BODY, 0.15);
}

function addBalconies(builder: LandmarkShapeBuilder, ring: Ring): void {
  for (const { atShare } of wallsLongerThan(ring, 17)) {
    // The slab covers the middle 76 % of the wall, reaches 1.8 m out, and goes 0.35 m into the
    // wall so that no gap shows.
    const corners = [atShare(0.12, 0, 1.8), atShare(0.88, 0, 1.8), atShare(0.88, 0, -0.35), atShare(0.12, 0, -0.35)];
    const slab = corners.map(([x, , z]): PlanPoint => [x, z]);
    for (const y of range(5, 150, 8)) {
      builder.prism('concrete', slab, y, 0.62, [], AS_DETAIL);
      builder.bar('greenTile', atShare(0.19, y + 1, 1.25), atShare(0.81, y + 1, 1.25), 0.55);
    }
  }
}

/** Adds signs as framed panels, side by side on one long wall near the site's front. */
function addSigns(
  builder: LandmarkShapeBuilder,
  tiers: readonly Tier[],
  panels: readonly Surface[],
  widthShare: number,
  [bottom, top]: readonly number[],
): void {
  const wall = findLongFrontWall(findMostDetailedGroundTier(tiers).ring);
  for (const [k, surface] of panels.entries()) {
    // Signs start at 0.16, 0.37 and 0.58 of the wall. With a width of 0.15, this leaves gaps of
    // 0.06.
    const startShare = 0.16 + 0.21 * k;
    const endShare = startShare + widthShare;
    const [frameShare, frameM] = [0.007, 0.3]; // width of the frame at the sides, and above and below
    const innerShares = [startShare + frameShare, endShare - frameShare] as const;
    addPanel(builder, 'shade', wall, [startShare, endShare], [bottom, top], 0.28);
    addPanel(builder, surface, wall, innerShares, [bottom + frameM, top - frameM], 0.31);
  }
}

/**
 * Tiers above the ground score 0, so a tier that starts at exactly 0 wins, and among those the one
 * with the most corners.
 */
const findMostDetailedGroundTier = (tiers: readonly Tier[]): Tier =>
  maxBy(tiers, ({ bottom, ring: { length: cornerCount } }) => (bottom === 0 ? cornerCount : 0));

/**
 * How much a wall's z counts against its length when the wall for the signs is chosen. The front of a site is at +z.
 */
const FRONT_WEIGHT = 0.96;

/**
 * A wall of 40 m along x at z = 10 scores 49.6 and beats one of 45 m at z = -10, which scores
 * 35.4. Walls that run along z gain nothing from their length.
 */
const findLongFrontWall = (ring: Ring) =>
  maxBy(wallsOf(ring), ({ from, to }) => {
    const lengthAlongX = Math.abs(to[0] - from[0]);
    const middleZ = (from[1] + to[1]) / 2;
    return lengthAlongX + FRONT_WEIGHT * middleZ;
  });

const LOWER_GLASS_BAND = { bottom: 15, top: 26 };

function addLowerGlassBand(builder: LandmarkShapeBuilder, { ring, bottom, top }: Tier): void {
  // Clips the band to the tier: one from 0 to 20 gets glass from 15 to 20, and one that starts at
  // 26 or higher gets none.
  const bandBottom = Math.max(bottom, LOWER_GLASS_BAND.bottom);
  const height = Math.min(top, LOWER_GLASS_BAND.top) - bandBottom;
  if (height <= 0.1) return;
  addWindowBand(builder, ring, bandBottom, height, { glass: 'curtainLight', bay: 6, inset: 0.25, opening: 0.96 });
}

function addWalkway(builder: LandmarkShapeBuilder, ring: Ring): void {
  const [floorY, floorM, handrailY, roofY] = [6.2, 0.65, 8, 10.3];
  builder.prism('concrete', ring, floorY, floorM);
  builder.prism('silver', ring, roofY, 0.4);
  // Sides of 8 m or less get no handrail or posts.
  for (const side of wallsLongerThan(ring, 8)) {
    builder.bar('silver', side.atShare(0, handrailY), side.atShare(1, handrailY), 0.18);
    // The posts start at 6.8, just inside the floor slab, whose top is at 6.85.
    for (const share of range(0, 1, 0.25)) addPost(builder, 'silver', side, share, [6.8, roofY], 0, 0.22);
  }
}
