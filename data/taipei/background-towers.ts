import type { LandmarkSite, LandmarkTier } from '../../app/src/airports/songshan/scene-data';
import { boundsRing, type PlanBounds } from '../../app/src/core/plan';
import { clipToBox, insetRing, osmNumbersOf, outlinesOf, tidyRing } from './outlines';

/**
 * One tier of a tower, from the top of the tier below it to its own `top`. Its walls stand `setBackM` inside the
 * outline. With `part`, the tier covers only this part of the outline.
 */
type TierPlan = readonly [top: number, setBackM: number, part?: PlanBounds];
type TowerPlan = {
  id: string;
  name?: string;
  /** Name of the landmark whose mapped outlines contain the tower, as for `outlinesOf`. Defaults to `id`. */
  site?: string;
  /** Index of the tower's outline among those of the site. Defaults to the first one. */
  outline?: number;
  /** Only this part of the outline belongs to the tower. */
  part?: PlanBounds;
  material: NonNullable<LandmarkSite['material']>;
  tiers: readonly TierPlan[];
  walkway?: PlanBounds;
};

const W_HOTEL: PlanBounds = [1246, 1338, 3214, 3246];
const MARRIOTT: PlanBounds = [664, 739, -1212, -1177];
const UNI_TOWER: PlanBounds = [1275, 1353, 3310, 3371];

// The map has only one outline and at most one height for each tower, so the tiers are estimates.
// biome-ignore format: a table
const TOWERS: readonly TowerPlan[] = [
  { id: 'farglory-finance', material: 'glass',
    tiers: [[18, 0], [60, 1], [100, 1.6], [128, 2.4], [142, 4], [151, 6], [158, 8.5], [164.5, 11.5]] },
  { id: 'huanan-bank', material: 'curtainLight', tiers: [[18.4, 0], [55.2, 5], [92, 5.6], [128.8, 6.2], [147.2, 7], [154.5, 11]] },
  { id: 'uni-president', material: 'paleGlass',
    tiers: [[14, 0], [32, 1], [60, 0, UNI_TOWER], [88, 1, UNI_TOWER], [112, 2, UNI_TOWER], [126, 3.5, UNI_TOWER],
      [136, 6, UNI_TOWER], [143, 9, UNI_TOWER], [149, 13, UNI_TOWER], [154, 18, UNI_TOWER]] },
  { id: 'w-taipei', name: '市府轉運站・臺北 W 飯店', material: 'curtainBlue',
    tiers: [[24, 0], [38, 4], [142, 0, W_HOTEL], [150.8, 4, W_HOTEL]] },
  { id: 'marriott', material: 'curtainLight', tiers: [[28, 0], [142, 0, MARRIOTT], [150, 4, MARRIOTT]] },
  ...[98, 98, 156, 156].map((top, outline): TowerPlan => (
    { id: `yihwa-${outline + 1}`, site: 'yihwa', outline, material: 'paleGlass', tiers: [[top - 6, 0], [top, 3]] })),
  { id: 'huaku', material: 'paleGlass', tiers: [[150, 0], [153, 3]] },
  { id: 'kee-tai', material: 'curtainLight', tiers: [[144, 0], [151, 3]] },
  { id: 'cinema-west', site: 'cinema', part: [1400, 1449, 3780, 3890], material: 'curtainLight', tiers: [[20, 0], [26, 4]],
    walkway: [1446, 1460, 3817, 3823] },
  { id: 'cinema-east', site: 'cinema', part: [1458, 1510, 3780, 3890], material: 'curtainLight', tiers: [[20, 0], [26, 4]] },
  { id: 'xinyi-a9', material: 'paleGlass', tiers: [[40, 0], [46, 5]] },
  { id: 'att-4-fun', material: 'curtainBlue', tiers: [[42, 0], [50, 6]] },
  { id: 'far-eastern-a13', material: 'glass', tiers: [[26, 0], [52, 1.5], [68, 7]] },
];

export function backgroundTowers(): LandmarkSite[] {
  return TOWERS.map(({ id, name, site = id, outline = 0, part, material, tiers, walkway }) => {
    const mapped = outlinesOf(site)[outline];
    const ring = tidyRing(part ? clipToBox(mapped.points, part) : mapped.points);
    return {
      id,
      name: name ?? mapped.name,
      status: 'background-exterior',
      facing: [0, 1],
      rings: [ring],
      holes: [],
      sourceIds: osmNumbersOf([mapped]),
      estimate: true,
      material,
      tiers: tiers.map(([top, setBackM, coveredPart], index): LandmarkTier => {
        const coveredRing = coveredPart ? clipToBox(ring, coveredPart) : ring;
        return {
          bottom: tiers[index - 1]?.[0] ?? 0,
          top,
          ring: setBackM > 0 ? insetRing(coveredRing, setBackM) : tidyRing(coveredRing),
          holes: [],
        };
      }),
      ...(walkway && { walkway: tidyRing(boundsRing(walkway)) }),
    };
  });
}
