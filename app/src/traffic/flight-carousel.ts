// Not built yet: the tour from flight to flight. The page has no button for it.
import type { FollowCandidate } from './follow-candidates';

export type FlightCarousel = {
  update(force?: boolean): void;
  /** The user took over. */
  pause(): void;
  owns(target: { kind: string; id: string } | null): boolean;
  readonly overview: boolean;
  readonly overviewTarget: FollowCandidate | null;
  dispose(): void;
};

export type FlightCarouselOptions = {
  candidates(): FollowCandidate[];
  /** False makes the tour try the next one. */
  select(candidate: FollowCandidate): boolean;
  release(candidate: FollowCandidate): void;
  onChange(): void;
};

export function createFlightCarousel(_options: FlightCarouselOptions): FlightCarousel {
  return { update() {}, pause() {}, owns: () => false, overview: false, overviewTarget: null, dispose() {} };
}
