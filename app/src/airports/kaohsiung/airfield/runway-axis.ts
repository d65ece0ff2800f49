import { isPlanPoint, type PlanPoint, planLine } from '../../../core/plan';
import type { SoftLightSource } from '../../../scene/blocks/lights/soft-lights';
import type { SceneFeature } from '../../../scene/contracts/scene-data';

const MIN_RUNWAY_M = 1;

export type RunwayAxis = NonNullable<ReturnType<typeof runwayAxis>>;

/** Places lights by their station along a runway and their offset across it; undefined for a runway without a size. */
export function runwayAxis({ width, thresholds = [] }: SceneFeature, from?: PlanPoint, to?: PlanPoint) {
  if (!from || !to || width === undefined || !Number.isFinite(width)) return undefined;
  const { length, ux, uz, toLocal, toWorld } = planLine(from, to);
  if (!Number.isFinite(length) || length < MIN_RUNWAY_M) return undefined;
  return {
    length,
    width,
    toLocal,
    /** Their stations, in the order of the data; undefined for one without a place. */
    thresholds: thresholds.map(({ point }) => (isPlanPoint(point) ? toLocal(point)[0] : undefined)),
    /** `facing` 1 shines towards growing stations only, −1 back. */
    light(station: number, offset: number, height: number, color: number, facing?: number): SoftLightSource {
      const [x, z] = toWorld(station, offset);
      return { position: [x, height, z], color, ...(facing && { direction: [ux * facing, 0, uz * facing] }) };
    },
  };
}
