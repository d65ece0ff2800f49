import { isPlanPoint, type PlanPoint, planLine } from '../../../core/plan';
import type { SoftLightSource } from '../../../scene/blocks/lights/soft-lights';
import type { SceneFeature } from '../../../scene/contracts/scene-data';

const MIN_RUNWAY_M = 1;

export type RunwayAxis = NonNullable<ReturnType<typeof createRunwayAxis>>;

/**
 * Returns a coordinate system for a runway: `along` is the distance from its start, `across` the one from its centre
 * line. Returns undefined for a runway without length or width.
 */
export function createRunwayAxis({ width, thresholds = [] }: SceneFeature, from?: PlanPoint, to?: PlanPoint) {
  if (!from || !to || width === undefined || !Number.isFinite(width)) return undefined;
  const { length, ux, uz, toLocal, toWorld } = planLine(from, to);
  if (!Number.isFinite(length) || length < MIN_RUNWAY_M) return undefined;
  return {
    length,
    width,
    toLocal,
    /**
     * Distance of each threshold along the runway, in the order of the data. Undefined for a threshold without a
     * position.
     */
    thresholdDistances: thresholds.map(({ point }) => (isPlanPoint(point) ? toLocal(point)[0] : undefined)),
    /**
     * Returns a light. With `facing` 1 it shines only towards the end of the runway, with −1 only towards its start.
     */
    createLight(along: number, across: number, height: number, color: number, facing?: 1 | -1): SoftLightSource {
      const [x, z] = toWorld(along, across);
      return { position: [x, height, z], color, ...(facing && { direction: [ux * facing, 0, uz * facing] }) };
    },
  };
}
