// Keys in the userData of the parts of fixed bridges. Moving bridges use them to find the parts that they replace.

import type { PlanPoint } from '../../../core/plan';
/** Points that agree to the centimetre have the same key. */
export const bridgePointKey = ([x, z]: PlanPoint): string => `${x.toFixed(2)},${z.toFixed(2)}`;

/** The order of the two ends does not matter. */
export const bridgeSegmentKey = (a: PlanPoint, b: PlanPoint): string =>
  [bridgePointKey(a), bridgePointKey(b)].sort().join('|');
