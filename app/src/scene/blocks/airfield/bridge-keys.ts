// Keys that are stored in the userData of the fixed boarding bridges' parts. By these keys, a moving boarding bridge
// finds the fixed parts that it replaces.

import type { PlanPoint } from '../../../core/plan';

/** Returns the key of a point. Points that agree to the centimetre have the same key. */
export const bridgePointKey = ([x, z]: PlanPoint): string => `${x.toFixed(2)},${z.toFixed(2)}`;

/** Returns the key of a straight part of a bridge. The order of its two ends does not matter. */
export const bridgeSegmentKey = (a: PlanPoint, b: PlanPoint): string =>
  [bridgePointKey(a), bridgePointKey(b)].sort().join('|');
