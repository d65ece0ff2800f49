// Not built yet: home dashboard, trips, reminders and notification settings. Their pages stay empty.
import type { HomeNavigation } from '../home/navigation';
import type { AppConfig } from '../runtime/app-config';
import type { MemberClient } from '../runtime/member-client';
import type { JourneyView } from './journey-state';

export type JourneyPagesOptions = {
  config: AppConfig;
  navigation: HomeNavigation;
  view: JourneyView;
  members: Pick<MemberClient, 'state'>;
};

export type JourneyPages = {
  /** Redraws everything but the flight detail page. Called after every change, and each minute. */
  render(): void;
  dispose(): void;
};

export function bindJourneyPages(_options: JourneyPagesOptions): JourneyPages {
  return { render() {}, dispose() {} };
}
