import type { HomeNavigation } from '../home/navigation';
import type { AppConfig } from '../runtime/app-config';
import type { MemberClient } from '../runtime/member-client';
import { readMemberProfile } from '../runtime/member-profile';
import { morphHTML } from '../runtime/morph-html';
import { currentRuntime } from '../runtime/runtime-object';
import { createAirportAreaWatcher } from './airport-area-watcher';
import { dashboardMarkup } from './dashboard';
import { upcomingTracks } from './flight-keys';
import type { JourneyView } from './journey-state';
import './dashboard.css';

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

type NamedMember = { name?: string };

/** Fills the pages of the trips, whose frames the home navigation has built. */
export function bindJourneyPages({ config, navigation, view, members }: JourneyPagesOptions): JourneyPages {
  const { airports } = config;
  const dashboard = document.getElementById('app-dashboard')!;

  const watcher = createAirportAreaWatcher({
    runtime: currentRuntime(),
    isVisible: () =>
      navigation.context().page === 'home' && !navigation.isFlightDetail() && !dashboard.closest('[hidden], [inert]'),
    onChange: renderDashboard,
  });

  function greetingName(): string {
    const { member } = members.state;
    return member ? readMemberProfile().name || (member as NamedMember).name || '旅人' : '';
  }

  function presentAirport(): string {
    const airport = airports[watcher.current?.airport ?? ''];
    return airport?.name || airport?.short_name || '';
  }

  function renderDashboard(): void {
    const { state, ready, mapUpdates } = view;
    morphHTML(
      dashboard,
      dashboardMarkup({
        airports,
        ready,
        next: upcomingTracks(state.tracks, Date.now())[0],
        mapUpdates,
        greetingName: greetingName(),
        presentAirport: presentAirport(),
      }),
    );
  }

  return {
    render() {
      renderDashboard();
    },
    dispose() {
      watcher.dispose();
    },
  };
}
