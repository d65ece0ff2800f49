import { MODELLED_LANDMARKS, type ModelledLandmarkId } from '../../app/src/airports/songshan/landmarks/site-ids';
import type { LandmarkSite } from '../../app/src/airports/songshan/scene-data';
import { boundsRing, type PlanPoint, type Polyline } from '../../app/src/core/plan';
import { closeGaps, unionPolygons } from '../lib/offset';
import { once } from '../lib/once';
import { backgroundTowers } from './background-towers';
import { redrawOutlines } from './fitted-outlines';
import { clipToBox, largestOutline, osmNumbersOf, outlinesOf, tidyRing } from './outlines';

type SitePlan = Partial<Pick<LandmarkSite, 'name' | 'status' | 'selectable'>> & {
  facing: PlanPoint;
  /** Number of mapped outlines that are used, from the first one. Defaults to all. */
  outlineCount?: number;
  /** Whether the courtyards within the outlines are kept as holes. */
  hasCourtyards?: true;
  /**
   * Ids of temporary buildings that stood in front of the landmark. The map still has them, so the landmark's model
   * replaces them, too.
   */
  replacedBuildingIds?: readonly string[];
  /** Divides the mapped outlines into the parts that the model needs, in the model's order. */
  divide?(outlines: Polyline[]): Polyline[];
};

const [SOUTH, NORTH, EAST, WEST]: PlanPoint[] = [
  [0, 1],
  [0, -1],
  [1, 0],
  [-1, 0],
];
const TEMPLE_YARD_M = 9;

const SITES: Record<ModelledLandmarkId, SitePlan> = {
  beimen: { facing: SOUTH },
  'ximen-red-house': {
    facing: EAST,
    // Parts: the octagon, and the cross-shaped market.
    divide: ([all]) => [clipToBox(all, [-4617, -4580, 3040, 3100]), clipToBox(all, [-4690, -4617, 3040, 3100])],
  },
  'ximen-new-world': { facing: EAST, selectable: false },
  'ximen-wannian': { facing: WEST, selectable: false },
  'nishi-honganji-base': { facing: EAST, selectable: false },
  'nishi-honganji-belfry': { facing: EAST, selectable: false },
  'taipei-dome': { facing: WEST, outlineCount: 3 },
  'small-arena': { facing: SOUTH },
  'taipei-stadium': { facing: SOUTH },
  'sun-yat-sen': { facing: SOUTH },
  'cks-memorial': { facing: [-1, -0.6] },
  'national-theater': { facing: [0.5, -1] },
  'concert-hall': { facing: [-0.5, 1] },
  'taipei-post': { facing: NORTH },
  'zhongshan-hall': { facing: EAST },
  'city-hall': {
    facing: WEST,
    // Parts: the base, and the two wings that cross it.
    divide: ([all]) => [all, boundsRing([1153, 1278, 3538, 3557]), boundsRing([1152, 1277, 3610, 3631])],
  },
  'city-council': { facing: SOUTH },
  'civic-square': {
    facing: SOUTH,
    // Parts: the square, and its two pools.
    divide: ([all]) => [all, boundsRing([1026, 1040, 3478, 3518]), boundsRing([1025, 1039, 3646, 3686])],
  },
  'twtc-one': { facing: SOUTH },
  ticc: { facing: SOUTH },
  'grand-hyatt': { facing: NORTH },
  'twtc-trade-tower': { facing: WEST },
  longshan: {
    facing: SOUTH,
    // A single part: the temple's halls together with the courtyards between them.
    divide: (halls) => [
      tidyRing(largestOutline(closeGaps(unionPolygons(halls.map((hall) => [hall])), TEMPLE_YARD_M)), 2),
    ],
  },
  astronomy: { facing: WEST },
  'science-center': { facing: SOUTH },
  'fine-arts': { facing: NORTH, hasCourtyards: true, replacedBuildingIds: ['370396085'] },
  'songshan-cultural': { facing: WEST, outlineCount: 9, hasCourtyards: true },
  'palace-museum': { facing: SOUTH },
  'presidential-office': { facing: EAST, hasCourtyards: true },
  'fubon-a25': {
    name: '富邦信義 A25',
    facing: WEST,
    divide: ([tower]) => [tower, boundsRing([1754, 1785, 3338, 3377])],
  },
  xingtian: { facing: SOUTH },
  'far-eastern': {
    facing: WEST,
    divide: ([podium]) => [podium, boundsRing([-332, -292, 4790, 4828]), boundsRing([-332, -292, 4857, 4895])],
  },
  'sky-tower': { facing: EAST, divide: ([podium]) => [podium, boundsRing([1349, 1394, 3654, 3706])] },
  'four-seasons': { facing: NORTH, status: 'architect-design' },
  'green-ring': { name: '南山 A21 綠環塔', facing: SOUTH, status: 'construction-one-third' },
  'cathay-landmark': { facing: NORTH },
  'wanhua-station': { facing: SOUTH },
  'songshan-station': {
    facing: NORTH,
    // Parts: the station, the tower on its eastern end, and the tower across the street.
    divide: ([station, east]) => [station, clipToBox(station, [2672, 2750, 2250, 2310]), east],
  },
};

/** All modelled landmarks, followed by the towers in the background. */
export const taipeiLandmarkSites = once((): LandmarkSite[] => {
  const sites = [...Object.entries(SITES).map(([id, plan]) => createLandmarkSite(id, plan)), ...backgroundTowers()];
  assertLandmarksHaveModels(sites);
  return sites;
});

function createLandmarkSite(
  id: string,
  { outlineCount, hasCourtyards, replacedBuildingIds = [], divide, ...fields }: SitePlan,
): LandmarkSite {
  const outlines = outlinesOf(id).slice(0, outlineCount);
  const [{ name, holes = [], estimate }] = outlines;
  const mappedRings = outlines.map(({ points }) => points);
  const parts = (divide?.(mappedRings) ?? mappedRings).map((ring) => tidyRing(ring));
  const redrawnParts = redrawOutlines(id, parts, fields.facing)?.map((ring) => tidyRing(ring));
  return {
    id,
    name,
    status: 'illustrated-exterior',
    ...fields,
    rings: redrawnParts ?? parts,
    holes: hasCourtyards ? holes.map((ring) => tidyRing(ring)) : [],
    sourceIds: [...osmNumbersOf(outlines), ...replacedBuildingIds],
    ...((divide || redrawnParts || estimate) && { estimate: true }),
  };
}

/** Throws if a site has no model in the app, because the airport page could not open then. */
export function assertLandmarksHaveModels(sites: readonly Pick<LandmarkSite, 'id' | 'name' | 'status'>[]): void {
  const modelled = new Set<string>(MODELLED_LANDMARKS);
  const unknown = sites.find(({ id, status }) => status !== 'background-exterior' && !modelled.has(id));
  if (unknown) throw new Error(`Missing Taipei landmark model for ${unknown.id}: ${unknown.name} cannot be shipped`);
}
