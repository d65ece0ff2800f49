import type { Vector3 } from 'three';
import type { ObservationRow, TaichungObservations } from '../../traffic/feed/taichung-observations';
import type { ObservationState } from './tracked-aircraft';

/** One aircraft of the layer. */
export type ObservationEntry = {
  row: ObservationRow;
  position: Vector3 | null;
  /** Null without the tracker, and while that has nothing to draw. */
  motion: ObservationState | null;
  visible: boolean;
};

/** What is kept of the last answer; a failure changes only its status. */
export type FeedState = Pick<TaichungObservations, 'status'> &
  Partial<Pick<TaichungObservations, 'server_time' | 'sample_kind'>>;

/** What the list, the card and the summaries read of the layer. */
export type ObservationView = {
  entries: ReadonlyMap<string, ObservationEntry>;
  feed(): FeedState | undefined;
  /** The layer's clock, Unix seconds. */
  now(): number;
  /** Its row is, or the tracker still draws it. */
  isCurrent(entry: ObservationEntry): boolean;
  followPosition(id: string): Vector3 | null;
  hasAirframe(id: string): boolean;
  select(id: string): void;
};

export const MAX_ENTRIES = 64;

export const isSynthetic = (feed: FeedState | undefined): boolean => feed?.sample_kind === 'synthetic-fixture';

export const isOnGround = ({ motion, row }: ObservationEntry): boolean => motion?.ground ?? row.on_ground === true;
