/*
 * Turns clicks on the transport page into effects. The click handler looks for an external link
 * first, then for a button with an action name, and runs the matching entry of ACTIONS with the
 * session's current state and the chosen method. The entries save a choice, open a dialog or card,
 * or build a map URL. External links and the airport page open through one shared function, which
 * lets a single opening run at a time by a flag in the session and compares visit ids to notice
 * that the page has been closed meanwhile.
 */
import { MapPackages } from '../../runtime/packages/map-packages';
import { openAirportScene } from '../../runtime/page/navigation-memory';
import { currentRuntime } from '../../runtime/runtime-object';
import { findGuideMethod, isLeavingAirport, transportMapQuery } from '../guide/access-guide';
import { externalMapURL } from '../guide/controls';
import type { TransportGuideItem } from '../guide/guide-types';
import { roadInfo, roadNavigationURL } from '../guide/road';
import type { PageChoices } from './choices';
import type { RoadCardRequest } from './parts';
import type { PageContext } from './session';
import { chosenMethod, SCROLLED_TO_TOP, type TransportState } from './state';
import type { PageView } from './view';

/** What an action needs to know about the click. `method` is the chosen means of transport. */
type ActionContext = { state: TransportState; method: TransportGuideItem; button: HTMLElement };

export type PageActions = ReturnType<typeof createPageActions>;

/** Handles clicks on the buttons and links of the page. */
export function createPageActions({ elements, session, parts }: PageContext, view: PageView, choices: PageChoices) {
  const { showError, clearMessages } = elements;

  /**
   * Calls `openTarget`, which opens a link or a page, and shows `errorText` if this fails. `openTarget` can call
   * `isPageStillOpen` to check that the user has not closed the transport page since the click.
   */
  async function openOrShowError(
    openTarget: (isPageStillOpen: () => boolean) => Promise<unknown>,
    errorText: string,
  ): Promise<void> {
    // Drops a second request while one is pending, so a double tap opens its target once. Links
    // depend on this check, because the click handler tests the flag only for buttons.
    if (session.isLinkOpening) return;
    // Copied now, because the session's own id is read again after each wait. If the two differ,
    // the visit in which the user clicked is over.
    const { visitId } = session;
    const isPageStillOpen = () => session.visitId === visitId;
    session.isLinkOpening = true;
    clearMessages();
    try {
      await openTarget(isPageStillOpen);
    } catch (cause) {
      console.warn(errorText, cause);
      // A failure that arrives after the visit has ended goes only to the console, so that it
      // can't show up in a later visit.
      if (isPageStillOpen()) showError(errorText);
    }
    // If the user has closed and reopened the page since the click, the flag may belong to another link.
    if (isPageStillOpen()) session.isLinkOpening = false;
  }

  const openExternalLink = (url: string) =>
    void openOrShowError(
      () => MapPackages.openTransportLink({ url }),
      '目前無法開啟外部資訊，請確認網路與瀏覽器後再試。',
    );

  const prepareAndOpenAirportPage = (icao: string) =>
    void openOrShowError(async (isPageStillOpen) => {
      const runtime = currentRuntime();
      // Without a runtime or this method the result is undefined, which ends the action without a
      // message. Only a rejection reaches the catch of openOrShowError and shows the error text.
      const isSceneReady = await runtime?.prepareAirport?.(icao);
      if (!isSceneReady || !isPageStillOpen()) return;
      // Has its own catch, because a failure to remember the airport must not keep it from
      // opening.
      await runtime
        ?.recordRecentAirport?.(icao)
        .catch((cause) => console.warn('The airport was not remembered', cause));
      // Checked a second time, because the user can also close the page while the airport is being
      // recorded.
      if (isPageStillOpen()) openAirportScene(icao);
    }, '暫時無法開啟機場地圖，請稍後再試。');

  function openRoadCard(request: RoadCardRequest): void {
    session.roadCardShown = true;
    parts.roadCard?.open(request);
  }

  // The field takes precedence over the state, so text counts as soon as it is typed. A field that
  // is missing, empty or holds only spaces falls back to the saved destination, and the result is
  // an empty string if that is blank too.
  const getDestination = (state: TransportState) =>
    view.findDestinationField()?.value.trim() || state.roadDestination.trim();

  function askForDestination(text: string): void {
    showError(text);
    view.findDestinationField()?.focus();
  }

  function focusFirstHeading(): void {
    const headings = [...elements.body.querySelectorAll<HTMLElement>('h2, h3')];
    // Skips headings that are hidden themselves or lie within a hidden part, because they can't
    // take the focus.
    const heading = headings.find((one) => !one.closest('[hidden]'));
    // A heading is not focusable by default. The value -1 lets a script focus it without adding it
    // to the tab order.
    heading?.setAttribute('tabindex', '-1');
    heading?.focus({ preventScroll: true });
  }

  /** The actions of the page's buttons, by the value of their `data-transport-action` attribute. */
  const ACTIONS: Readonly<Record<string, (press: ActionContext) => void>> = {
    'road-info': ({ state, method, button }) => parts.roadInfoDialog.open(roadInfo(method, state), button),
    'road-terminal'({ state }) {
      // The dialog may confirm long after the click, so the choices are applied only if the same
      // visit is still going on.
      const { visitId } = session;
      const applyIfStillOpen = (confirmed: TransportState) => {
        if (session.visitId === visitId) choices.applyDialogChoices(confirmed);
      };
      parts.choiceDialog.edit(state, applyIfStillOpen, 'terminal');
    },
    'road-purpose': ({ button }) =>
      choices.applyAndSave({ drivePurpose: button.dataset.purpose === 'parking' ? 'parking' : 'hall', place: '' }),
    'road-place': ({ button }) => choices.applyAndSave({ place: button.dataset.place ?? '' }),
    'road-navigate'({ state, method }) {
      const url = roadNavigationURL(state, method, getDestination(state));
      if (url) openExternalLink(url);
      else if (isLeavingAirport(state)) askForDestination('請輸入目的地。');
      else showError('請先選擇航廈與停車場。');
    },
    'road-preview': ({ method }) => openRoadCard({ travelMode: method.id === 'taxi' ? 'driving' : 'walking' }),
    'reselect-flight': () => parts.flightInput.reselect(),
    item({ state, button }) {
      const pressedMethod = findGuideMethod(state.airport, button.dataset.item);
      // Ignores an unknown item and the one already chosen. Otherwise, a repeated press would
      // overwrite the remembered scroll position of the overview.
      if (!pressedMethod || pressedMethod.id === state.entry) return;
      parts.roadInfoDialog.close();
      // Must be read before the choice is applied, because that call is passed the position at the
      // top.
      session.overviewScroll = parts.layout.scroll.scrollTop;
      choices.applyAndSave({ entry: pressedMethod.id }, SCROLLED_TO_TOP);
      focusFirstHeading();
    },
    place({ state, method }) {
      const query = transportMapQuery(method, state.terminal, state.place);
      if (query) openExternalLink(externalMapURL('search', { query }));
    },
    // The place at the airport is one end of the route, and the direction decides which. On the
    // way to the airport it is the destination, and no origin is passed. On the way out it is the
    // origin, and the user must have named a destination.
    route({ state, method }) {
      const placeAtAirport = transportMapQuery(method, state.terminal, state.place);
      if (!placeAtAirport) return;
      const travelmode = method.travel_mode ?? 'transit';
      if (!isLeavingAirport(state)) {
        openExternalLink(externalMapURL('dir', { destination: placeAtAirport, travelmode }));
        return;
      }
      const destination = getDestination(state);
      if (destination) openExternalLink(externalMapURL('dir', { origin: placeAtAirport, destination, travelmode }));
      else askForDestination('請輸入想前往的地址、車站或地點。');
    },
    scene: ({ state }) => prepareAndOpenAirportPage(state.airport),
  };

  function onClick(event: MouseEvent): void {
    const target = event.target as Element;
    // The click may land on an element inside the link, so the search goes upwards. Links need no
    // state and therefore come before the checks for buttons.
    const link = target.closest<HTMLAnchorElement>('a[data-transport-external]');
    if (link) {
      // Keeps the browser from following the link itself, so that it opens through
      // openExternalLink, with its error message.
      event.preventDefault();
      openExternalLink(link.href);
      return;
    }
    const button = target.closest<HTMLElement>('[data-transport-action]');
    const { state } = session;
    if (!button || !state || session.isLinkOpening) return;
    const method = chosenMethod(state);
    if (!method) return; // can't happen: the buttons appear only after a flight or an airport has been chosen
    // Must come before the action, or it would erase a message that the action shows, such as the
    // request for a destination.
    clearMessages();
    ACTIONS[button.dataset.transportAction!]?.({ state, method, button });
  }

  return { onClick, openExternalLink, openRoadCard };
}
