import { distance, type PlanBounds, type PlanPoint } from '../../../app/src/core/plan';

/** The level ground, on lines of the fine grid. */
export const CORE: PlanBounds = [-2200, 2300, -1500, 2500];
/** The fine grid, on lines of the far one; woods, water and main roads reach this far. */
export const NEAR: PlanBounds = [-8400, 8400, -6000, 12_000];
/** The far grid: out to the central mountains. */
export const FAR: PlanBounds = [-48_000, 48_000, -48_000, 48_000];
export const STEP_M = { near: 100, far: 600 };

/** Round the airfield and the towns below it, Qingshui and Shalu, every street and house is there. */
const TOWNS = { middle: [300, 1900] as PlanPoint, radiusM: 5300 };
export const isInTowns = (point: PlanPoint): boolean => distance(point, TOWNS.middle) < TOWNS.radiusM;

/** The map is of late 2021 and tells no dates of single objects. */
export const MAP_SNAPSHOT = '2021-10-01T00:00:00Z';
export const wayOf = (id = ''): number | undefined => (id.startsWith('w') ? Number(id.slice(1)) : undefined);
