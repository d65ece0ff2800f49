// Not built yet: the home page's state across a visit to an airport. Nothing is kept, and a return starts at the address.
import type { HomePageName, NavigationState } from '../runtime/navigation-memory';
import type { Captured } from '../runtime/runtime-object';
import type { HomePosition } from './navigation';
import type { HomePlace } from './page-places';

export type NavigationStateOptions = {
  /** What an airport page handed back, taken once when the page started. */
  saved: NavigationState | null;
  /** The navigation's live record: read for a capture, written by a restore. */
  position: HomePosition;
  pages: Record<HomePageName, HTMLElement>;
  detailPage: HTMLElement;
  isFlightDetail: () => boolean;
  isContextPage: (name: string) => boolean;
  /** Rewrites the address and shows the place. */
  show: (place: HomePlace) => void;
};

export type NavigationStateKeeper = { captureNavigation(): Captured; restoreSceneState(): void };

export function createNavigationState(_options: NavigationStateOptions): NavigationStateKeeper {
  return { captureNavigation: () => ({}), restoreSceneState() {} };
}
