// Not built yet: pulling the flights page down to refresh it.
import type { RefreshOutcome } from './flight-board';

export type PullRefreshOptions = {
  refreshBoard: () => Promise<RefreshOutcome>;
  refreshSearch: () => Promise<RefreshOutcome>;
};

export function bindFlightPullRefresh(_options: PullRefreshOptions): void {}
