import type { AppConfig } from '../../runtime/app-config';
import { createAirportEntryArtwork } from '../../runtime/native/entry-artwork';
import { type EntryLoadingRequest, MapPackages } from '../../runtime/packages/map-packages';
import { onVisibilityChange } from '../../runtime/page/page-visibility';
import { type AirportEntry, type AirportEntryOptions, createAirportEntryController } from './airport-entry';

export type EntryConnections = Required<Pick<AirportEntryOptions, 'owner' | 'prepare'>> & {
  config: AppConfig;
  /**
   * Receives the AirportEntry as soon as it exists. connectAirportEntry() itself resolves later, when the app's native
   * events are connected.
   */
  publish: (entry: AirportEntry) => void;
  maps?: Pick<typeof MapPackages, 'addListener' | 'entryLoading'>;
  document?: Document;
  events?: EventTarget;
};

/**
 * Creates the AirportEntry, which prepares an airport's page for opening behind a loading screen. Cancels this when the
 * user goes back or opens another page, and when the page is hidden.
 */
export async function connectAirportEntry({
  config,
  owner,
  prepare,
  publish,
  maps = MapPackages,
  document = globalThis.document,
  events = window,
}: EntryConnections): Promise<AirportEntry> {
  const loadingScreen = createAirportEntryArtwork({ document, onBack: (token) => entry.cancel(token) });
  /** Shows or hides the title and back button of the native app. Browsers have none, so the call fails there. */
  const updateNativeOverlay = (request: EntryLoadingRequest) => maps.entryLoading(request).catch(() => undefined);

  const entry = createAirportEntryController({
    owner,
    prepare,
    show(icao, token) {
      loadingScreen.show(icao, token);
      const title = `正在開啟${config.airports[icao]?.short_name ?? '機場'}地圖`;
      return updateNativeOverlay({ visible: true, backOnly: true, token, title, dark: true });
    },
    hide(token) {
      loadingScreen.hide(token);
      return updateNativeOverlay({ visible: false, token });
    },
  });
  publish(entry);
  await maps.addListener('entryLoadingAction', ({ cancelled, token }) => {
    if (cancelled) entry.cancel(token);
  });
  document.addEventListener('airport-home-page-change', () => entry.checkOwner());
  onVisibilityChange((isVisible) => {
    if (!isVisible) entry.cancel();
  });
  events.addEventListener(
    'pagehide',
    () => {
      entry.cancel();
      loadingScreen.dispose();
    },
    { once: true },
  );
  return entry;
}
