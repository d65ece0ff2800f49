// Not built yet: the page of one flight, and the sheet for a trip's purpose and reminder. Nothing is drawn.
import type { HomeNavigation } from '../home/navigation';
import type { AppConfig } from '../runtime/app-config';
import type { JourneyView } from './journey-state';

export type FlightDetailPageOptions = {
  config: AppConfig;
  navigation: HomeNavigation;
  view: JourneyView;
  /** The section inside the sheet's dialog that `renderSettings` fills. */
  settingsPanel: HTMLElement;
  isSettingsOpen(): boolean;
  /** Also forgets what was to be changed. */
  closeSettings(): void;
};

export type FlightDetailPage = {
  /** Redraws the page if it is open, and closes it when there is no flight to show. */
  render(): void;
  /** Fills the sheet, or closes it when there is nothing to change. */
  renderSettings(): void;
  /** The page closed: the next flight slides in again, and no route is drawn any more. */
  reset(): void;
  dispose(): void;
};

export function bindFlightDetailPage(_options: FlightDetailPageOptions): FlightDetailPage {
  return { render() {}, renderSettings() {}, reset() {}, dispose() {} };
}
