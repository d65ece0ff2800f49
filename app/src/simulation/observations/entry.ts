import type { Vector3 } from 'three';
import type { ObservationRow, TaichungObservations } from '../../traffic/feed/taichung-observations';
import type { ObservationState } from './tracked-aircraft';

/** An observed aircraft as the layer draws and lists it. */
export type ObservationEntry = {
  row: ObservationRow;
  position: Vector3 | null;
  /**
   * State in which the tracker draws the aircraft. Null if there is no tracker, or if it does not draw the aircraft
   * now.
   */
  motion: ObservationState | null;
  visible: boolean;
};

/** Data about the last response. A failed request changes only the status. */
export type FeedState = Pick<TaichungObservations, 'status'> &
  Partial<Pick<TaichungObservations, 'server_time' | 'sample_kind'>>;

/** The part of the observation layer that its list, its cards and its summaries use. */
export type ObservationSource = {
  entries: ReadonlyMap<string, ObservationEntry>;
  feed(): FeedState | undefined;
  /** The layer's clock, Unix seconds. */
  now(): number;
  /** Whether the aircraft's last report is recent, or the tracker still draws it. */
  isCurrent(entry: ObservationEntry): boolean;
  visiblePositionOf(id: string): Vector3 | null;
  hasAirframe(id: string): boolean;
  select(id: string): void;
};

export const MAX_ENTRIES = 64;

export const isSynthetic = (feed: FeedState | undefined): boolean => feed?.sample_kind === 'synthetic-fixture';

export const isOnGround = ({ motion, row }: ObservationEntry): boolean => motion?.ground ?? row.on_ground === true;
