import type { buildAppShell } from './app-shell';
import { FLIGHT_DETAIL_HASH, FLIGHT_DETAIL_TITLE } from './home-routes';

const DAILY_FLIGHTS = 'daily-flights';

/** A page that covers the selected tab's page, such as the list of daily flights or the transport page. */
export type ContextPage = {
  name: string;
  element: HTMLElement;
  title: string;
  /** Name of the tab that stays highlighted. It also begins the URL's fragment. */
  owner?: string;
  /** Returns true if it has handled the back button. */
  onBack?: () => boolean;
  onClose?: () => void;
  /** Returns the element to focus after the page has closed. */
  returnFocus?: () => HTMLElement | null | undefined;
};

type OverlaysOptions = {
  shell: ReturnType<typeof buildAppShell>;
  document: Document;
  /** Returns the name of the selected tab's page, also while another page covers it. */
  currentPage: () => string;
  hidePages: () => void;
  /** Highlights the tab of `page`, by default the selected one. */
  highlightTab: (page?: string) => void;
  updateNavigationLevel: () => void;
  replaceUrl: (url: string, name: string) => void;
  /** Shows the selected tab's page again, and restores its URL. Called when no other page covers it any more. */
  showTabPage: () => void;
};

/** Makes an element interactive or inert. The home page's CSS also hides inert tab pages, but keeps their layout. */
export function setInteractive(element: HTMLElement, interactive: boolean): void {
  element.inert = !interactive;
  if (interactive) element.removeAttribute('aria-hidden');
  else element.setAttribute('aria-hidden', 'true');
}

/** Shows or hides the flight details or a context page. */
function setShown(element: HTMLElement, shown: boolean): void {
  element.hidden = !shown;
  setInteractive(element, shown);
}

/**
 * Opens and closes the pages that cover the selected tab's page: the flight details, and one other page at a time,
 * which is called the context page. If that is the list of daily flights, the flight details can open on top of it.
 */
export function createOverlays({
  shell,
  document,
  currentPage,
  hidePages,
  highlightTab,
  updateNavigationLevel,
  replaceUrl,
  showTabPage,
}: OverlaysOptions) {
  const { pages, detail, header } = shell;
  const root = document.documentElement;
  /** The open context page. `sourceTitle` is the title of the page below it. */
  let contextPage: (ContextPage & { sourceTitle: string }) | null = null;
  let isFlightDetailOpen = false;
  let onDetailClose = () => {};
  let goBackInsideDetail = () => false;

  const isContextPage = (name: string) => contextPage?.name === name;

  /**
   * Returns which page is on top. From bottom to top, they are: the selected tab's page, the list of daily flights, the
   * flight details, and any other context page.
   */
  function topPage(): 'flight detail' | 'context page' | 'tab page' {
    const isFlightDetailCovered = contextPage !== null && !isContextPage(DAILY_FLIGHTS);
    if (isFlightDetailOpen && !isFlightDetailCovered) return 'flight detail';
    return contextPage ? 'context page' : 'tab page';
  }

  const dispatch = (name: string, detail: object) => document.dispatchEvent(new CustomEvent(name, { detail }));

  function setTitle(title: string): void {
    header.title.textContent = title;
  }

  /** Shows the title, the back button and the URL of a page that covers another one, and focuses the title. */
  function showPageHeaderAndUrl(title: string, url: string, pageName: string): void {
    setTitle(title);
    header.back.hidden = false;
    header.title.focus({ preventScroll: true }); // So that a screen reader announces the new page.
    replaceUrl(url, pageName);
  }

  /** Returns the name of the tab that stays highlighted while a context page is open, if any. */
  const tabOfContextPage = ({ owner }: ContextPage) => (owner && owner in pages ? owner : undefined);

  function contextPageHash(page: ContextPage): string {
    const tab = tabOfContextPage(page);
    return tab ? `#${tab}/${page.name}` : `#${page.name}`;
  }

  function openContextPage(page: ContextPage): void {
    if (contextPage?.element === page.element) {
      contextPage.title = page.title;
      setTitle(page.title);
      return;
    }
    hideContextPage();
    contextPage = { ...page, sourceTitle: header.title.textContent ?? '' };
    root.dataset['contextPage'] = page.name;
    hidePages();
    setInteractive(detail, false);
    setShown(page.element, true);
    updateNavigationLevel();
    const tab = tabOfContextPage(page);
    if (tab) highlightTab(tab);
    showPageHeaderAndUrl(page.title, contextPageHash(page), page.name);
    dispatch('airport-context-page-visibility', { open: true });
  }

  /** Hides the context page without showing the page below it. The caller must then show a page. */
  function hideContextPage(): void {
    const closedPage = contextPage;
    if (!closedPage) return;
    contextPage = null;
    delete root.dataset['contextPage'];
    setShown(closedPage.element, false);
    closedPage.onClose?.();
    updateNavigationLevel();
  }

  /** Closes the context page that covers the tab's page, if any. By default, shows the page below it again. */
  function closeContextPage({ showsPageBelow = true } = {}): void {
    const closedPage = contextPage;
    if (!closedPage) return;
    hideContextPage();
    if (!showsPageBelow) return;
    highlightTab();
    if (isFlightDetailOpen) {
      setInteractive(detail, true);
      const { sourceTitle: titleOfPageBelow } = closedPage;
      showPageHeaderAndUrl(titleOfPageBelow, FLIGHT_DETAIL_HASH, 'flight-detail');
    } else showTabPage();
    dispatch('airport-context-page-visibility', { open: false });
    requestAnimationFrame(() => {
      const elementToFocus = closedPage.returnFocus?.();
      if (elementToFocus?.isConnected && !elementToFocus.closest('[inert]'))
        elementToFocus.focus({ preventScroll: true });
    });
  }

  function openFlightDetail(): void {
    if (isFlightDetailOpen) {
      if (topPage() === 'flight detail') setTitle(FLIGHT_DETAIL_TITLE);
      else contextPage!.sourceTitle = FLIGHT_DETAIL_TITLE; // shown when the context page closes
      return;
    }
    if (isContextPage(DAILY_FLIGHTS)) setShown(contextPage!.element, false);
    isFlightDetailOpen = true;
    root.dataset['flightDetail'] = 'true';
    setShown(detail, true);
    detail.scrollTop = 0;
    hidePages();
    updateNavigationLevel();
    showPageHeaderAndUrl(FLIGHT_DETAIL_TITLE, FLIGHT_DETAIL_HASH, 'flight-detail');
    dispatch('airport-flight-detail-visibility', { open: true, page: currentPage() });
  }

  /** Closes the flight details. By default, shows the page below them again: the daily flights or the tab page. */
  function closeFlightDetail({ showsPageBelow = true } = {}): void {
    if (!isFlightDetailOpen) return;
    const returnsToDailyFlights = showsPageBelow && isContextPage(DAILY_FLIGHTS);
    if (!returnsToDailyFlights) hideContextPage();
    isFlightDetailOpen = false;
    delete root.dataset['flightDetail'];
    setShown(detail, false);
    onDetailClose();
    updateNavigationLevel();
    if (returnsToDailyFlights) showContextPageAgain();
    else if (showsPageBelow) showTabPage();
    dispatch('airport-flight-detail-visibility', { open: false });
  }

  function showContextPageAgain(): void {
    if (!contextPage) return;
    setShown(contextPage.element, true);
    showPageHeaderAndUrl(contextPage.title, contextPageHash(contextPage), contextPage.name);
  }

  /** Goes back within the page on top, or closes it. Returns false if only the selected tab's page is open. */
  function goBack(): boolean {
    switch (topPage()) {
      case 'flight detail':
        if (!goBackInsideDetail()) closeFlightDetail();
        return true;
      case 'context page':
        if (!contextPage!.onBack?.()) closeContextPage();
        return true;
      case 'tab page':
        return false;
    }
  }

  return {
    openContextPage,
    closeContextPage,
    isContextPage,
    openFlightDetail,
    closeFlightDetail,
    isFlightDetail: () => isFlightDetailOpen,
    isOpen: () => contextPage !== null || isFlightDetailOpen,
    goBack,
    onFlightDetailClose(callback: () => void): void {
      onDetailClose = callback;
    },
    onFlightDetailBack(callback: () => boolean): void {
      goBackInsideDetail = callback;
    },
  };
}
