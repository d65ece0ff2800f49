import type { Vector3 } from 'three';
import type { ObservationRow, TaichungObservations } from '../../traffic/feed/taichung-observations';
import type { ObservationState } from './tracked-aircraft';

/** An observed aircraft, as it is drawn in the scene and shown in lists. */
export type ObservationEntry = {
  row: ObservationRow;
  position: Vector3 | null;
  /**
   * Pose and movement in which the aircraft is drawn now, worked out from its reports. Null if it is not drawn, or if
   * the page lacks the map data for that.
   */
  motion: ObservationState | null;
  visible: boolean;
};

/** Data about the last response. A failed request changes only the status. */
export type FeedState = Pick<TaichungObservations, 'status'> &
  Partial<Pick<TaichungObservations, 'server_time' | 'sample_kind'>>;

/** The observed aircraft, for the parts of the page that list and describe them. */
export type ObservationSource = {
  entries: ReadonlyMap<string, ObservationEntry>;
  feed(): FeedState | undefined;
  /** Time of the page clock, Unix seconds. */
  now(): number;
  /** Whether the aircraft's last report is recent, or the aircraft is still drawn without one. */
  isCurrent(entry: ObservationEntry): boolean;
  /** Returns null if the aircraft is hidden, or drawn only at its last known position. */
  visiblePositionOf(id: string): Vector3 | null;
  hasAirframe(id: string): boolean;
  select(id: string): void;
};

export const MAX_ENTRIES = 64;

export const isSynthetic = (feed: FeedState | undefined): boolean => feed?.sample_kind === 'synthetic-fixture';

export const isOnGround = ({ motion, row }: ObservationEntry): boolean => motion?.ground ?? row.on_ground === true;
