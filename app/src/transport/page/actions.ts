import { MapPackages } from '../../runtime/packages/map-packages';
import { openAirportScene } from '../../runtime/page/navigation-memory';
import { currentRuntime } from '../../runtime/runtime-object';
import { guideItem, transportMapQuery as mapSearchText } from '../guide/access-guide';
import { externalMapURL } from '../guide/controls';
import type { TransportGuideItem } from '../guide/guide-types';
import { roadInfo, roadNavigationURL } from '../guide/road';
import type { PageChoices } from './choices';
import type { RoadCardRequest } from './parts';
import type { PageContext } from './session';
import type { TransportState } from './state';
import type { PageView } from './view';

type ActionContext = { state: TransportState; item: TransportGuideItem; button: HTMLElement };

/** Handles clicks on the buttons and links of the page. */
export function createPageActions({ elements, session, parts }: PageContext, view: PageView, choices: PageChoices) {
  const { showError, clearMessages } = elements;

  /**
   * Opens a link or an airport page. Does nothing while another one is being opened. `openTarget` can call `isCurrent`
   * to check whether the transport page is still open.
   */
  async function openOutsidePage(
    errorText: string,
    openTarget: (isCurrent: () => boolean) => Promise<unknown>,
  ): Promise<void> {
    if (session.busy) return;
    const { state } = session;
    const isCurrent = () => session.state === state;
    session.busy = true;
    clearMessages();
    try {
      await openTarget(isCurrent);
    } catch (cause) {
      console.warn(errorText, cause);
      if (isCurrent()) showError(errorText);
    }
    if (isCurrent()) session.busy = false;
  }

  const openExternal = (url: string) =>
    void openOutsidePage('目前無法開啟外部資訊，請確認網路與瀏覽器後再試。', () =>
      MapPackages.openTransportLink({ url }),
    );

  const openAirportPage = (icao: string) =>
    void openOutsidePage('暫時無法開啟機場地圖，請稍後再試。', async (isCurrent) => {
      const runtime = currentRuntime();
      if (!(await runtime?.prepareAirport?.(icao)) || !isCurrent()) return;
      await runtime
        ?.recordRecentAirport?.(icao)
        .catch((cause) => console.warn('The airport was not remembered', cause));
      if (isCurrent()) openAirportScene(icao);
    });

  function openRoadCard(request: RoadCardRequest): void {
    session.roadCardShown = true;
    parts.roadCard?.open(request);
  }

  const getDestination = (state: TransportState) =>
    view.destinationField()?.value.trim() || state.roadDestination.trim();

  function askForDestination(text: string): void {
    showError(text);
    view.destinationField()?.focus();
  }

  const ACTIONS: Readonly<Record<string, (press: ActionContext) => void>> = {
    'road-info': ({ state, item, button }) => parts.roadInfoDialog.open(roadInfo(item, state), button),
    'road-terminal': ({ state }) =>
      parts.choiceDialog.edit(state, (draft) => session.state === state && choices.applyDraft(draft), 'terminal'),
    'road-purpose': ({ button }) =>
      choices.applyAndSave({ drivePurpose: button.dataset.purpose === 'parking' ? 'parking' : 'hall', place: '' }),
    'road-place': ({ button }) => choices.applyAndSave({ place: button.dataset.place ?? '' }),
    'road-navigate'({ state, item }) {
      const url = roadNavigationURL(state, item, getDestination(state));
      if (url) openExternal(url);
      else if (state.mode === 'from') askForDestination('請輸入目的地。');
      else showError('請先選擇航廈與停車場。');
    },
    'road-preview': ({ item }) => openRoadCard({ travelMode: item.id === 'taxi' ? 'driving' : 'walking' }),
    'reselect-flight': () => parts.flightInput.reselect(),
    item({ state, button }) {
      const entry = guideItem(state.airport, button.dataset.item)?.id;
      if (!entry || entry === state.entry) return;
      parts.roadInfoDialog.close();
      parts.busCard?.pause();
      view.hideRoadCard();
      session.overviewScroll = parts.layout.scroll.scrollTop;
      choices.applyAndSave({ entry }, 0);
      const heading = [...elements.body.querySelectorAll<HTMLElement>('h2, h3')].find(
        (one) => !one.closest('[hidden]'),
      );
      heading?.setAttribute('tabindex', '-1');
      heading?.focus({ preventScroll: true });
    },
    place({ state, item }) {
      const query = mapSearchText(item, state.terminal, state.place);
      if (query) openExternal(externalMapURL('search', { query }));
    },
    route({ state, item }) {
      const query = mapSearchText(item, state.terminal, state.place);
      if (!query) return;
      const endpoints: Record<string, string> =
        state.mode === 'from' ? { origin: query, destination: getDestination(state) } : { destination: query };
      if (endpoints.destination)
        openExternal(externalMapURL('dir', { ...endpoints, travelmode: item.travel_mode ?? 'transit' }));
      else askForDestination('請輸入想前往的地址、車站或地點。');
    },
    scene: ({ state }) => openAirportPage(state.airport),
  };

  function onClick(event: MouseEvent): void {
    const target = event.target as Element;
    const link = target.closest<HTMLAnchorElement>('a[data-transport-external]');
    if (link) {
      event.preventDefault();
      openExternal(link.href);
      return;
    }
    const button = target.closest<HTMLElement>('[data-transport-action]');
    const { state } = session;
    const item = guideItem(state?.airport, state?.entry); // undefined until a flight or an airport is chosen
    if (!button || !state || !item || session.busy) return;
    clearMessages();
    ACTIONS[button.dataset.transportAction!]?.({ state, item, button });
  }

  return { onClick, openExternal, openRoadCard };
}
