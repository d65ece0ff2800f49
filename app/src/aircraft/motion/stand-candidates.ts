// Not built yet: no stand suits.
import type { ScheduleRow } from '../../flights/schedule-payload';
import type { AirportSceneData, SceneFeature } from '../../scene/scene-data';

export function normalizeGateRef(value: unknown): string {
  // Only null and undefined become an empty string; other falsy values keep their text, so 0 gives
  // '0'.
  return String(value ?? '');
}
export function compatibleStandsFor(
  _data: AirportSceneData,
  _row: ScheduleRow,
  _preferredRef?: string | null,
): SceneFeature[] {
  return [];
}
