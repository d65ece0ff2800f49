// The fixed bridges carry these keys as marks; a moving bridge finds by them the parts that it replaces.

import type { PlanPoint } from '../../../core/plan';
/** Places that agree to the centimetre are one. */
export const bridgePointKey = ([x, z]: PlanPoint): string => `${x.toFixed(2)},${z.toFixed(2)}`;

/** The same from either end. */
export const bridgeSegmentKey = (a: PlanPoint, b: PlanPoint): string =>
  [bridgePointKey(a), bridgePointKey(b)].sort().join('|');
