// Not built yet: who covers which ground. Nobody blocks anybody, and nothing can be reserved.
import type { Footprint } from '../footprints';
import type { ObservedAircraft } from './observed-aircraft';

/** What a list function gives: one record for each thing on the ground. */
export type TrackedGround = {
  /** "flight:" and the id of a reported aircraft, or "parked:" and the key of an estimated one. */
  owner: string;
  layout: Footprint;
  /** False hides the entry. */
  active?: boolean;
  resource?: string;
};

export type GroundReservation = {
  /** "stand:" and its id, or "taxi-end:" and the place. */
  resource: string;
  layout: Footprint;
  /** Seconds of the occupancy's clock. */
  until: number;
  kind?: 'stand' | 'taxi-end';
};

export type GroundOccupancy = {
  /** The list function is asked at every query. Returns what removes it. */
  track(name: string, list: () => readonly TrackedGround[]): () => void;
  /** What the owner must not touch. */
  blockers(owner: string, now?: number): Footprint[];
  reserve(owner: string, reservation: GroundReservation, now?: number): boolean;
  release(owner: string): void;
  claim(owner: string, now?: number): GroundReservation | null;
  snapshot(now?: number): (Pick<GroundReservation, 'resource' | 'kind' | 'until'> & { owner: string })[];
  dispose(): void;
};

export type GroundOccupancyOptions = {
  clear(layout: Footprint, others: readonly Footprint[]): boolean;
  /** Seconds. */
  clock?(): number;
  /** Applied to what others cover. */
  protect?(layout: Footprint): Footprint;
};

export function createGroundOccupancy(_options: GroundOccupancyOptions): GroundOccupancy {
  return {
    track: () => () => {},
    blockers: () => [],
    reserve: () => false,
    release() {},
    claim: () => null,
    snapshot: () => [],
    dispose() {},
  };
}

/** The footprint with a margin on all sides. */
export const inflateFootprint = (layout: Footprint): Footprint => layout;

/** The ground that a reported aircraft is about to sweep, or null. */
export function groundCorridorFootprint(
  _aircraft: ObservedAircraft,
  _renderTime: number,
  _bearing: number,
  _model: string,
): Footprint | null {
  return null;
}
