import type { buildAppShell } from './app-shell';
import { FLIGHT_DETAIL_HASH, FLIGHT_DETAIL_TITLE } from './home-routes';

const DAILY_FLIGHTS = 'daily-flights';

/** A full-screen page of another feature that opens over the tabs. */
export type ContextPage = {
  name: string;
  element: HTMLElement;
  title: string;
  /** Name of the tab that stays highlighted. It also begins the URL's fragment. */
  owner?: string;
  /** Returns true if it has handled the back button. */
  onBack?: () => boolean;
  onClose?: () => void;
  returnFocus?: () => HTMLElement | null | undefined;
};

type OverlaysOptions = {
  shell: ReturnType<typeof buildAppShell>;
  document: Document;
  /** Name of the tab page below. */
  currentPage: () => string;
  hidePages: () => void;
  /** Without a name, highlights the tab of the page below. */
  highlightTab: (page?: string) => void;
  updateNavigationLevel: () => void;
  replaceUrl: (url: string, name: string) => void;
  /** Shows the tab page below again, and its URL. */
  showPageBelow: () => void;
};

export function setInteractive(element: HTMLElement, interactive: boolean): void {
  element.inert = !interactive;
  if (interactive) element.removeAttribute('aria-hidden');
  else element.setAttribute('aria-hidden', 'true');
}

/** Pages over the tabs are hidden when they close. Tab pages only become inert, so that they keep their layout. */
function setShown(element: HTMLElement, shown: boolean): void {
  element.hidden = !shown;
  setInteractive(element, shown);
}

/**
 * Opens and closes the pages over the tabs: one context page, and the flight details, which can cover the list of daily
 * flights.
 */
export function createOverlays({
  shell,
  document,
  currentPage,
  hidePages,
  highlightTab,
  updateNavigationLevel,
  replaceUrl,
  showPageBelow,
}: OverlaysOptions) {
  const { pages, detail, header } = shell;
  const root = document.documentElement;
  let pageOverTabs: (ContextPage & { sourceTitle: string }) | null = null;
  let isFlightDetailOpen = false;
  let onDetailClose = () => {};
  let handleDetailBack = () => false;

  const isContextPage = (name: string) => pageOverTabs?.name === name;
  /** The flight details cover the list of daily flights. Any other page covers the flight details. */
  const isFlightDetailOnTop = () => isFlightDetailOpen && (!pageOverTabs || isContextPage(DAILY_FLIGHTS));
  const dispatch = (name: string, detail: object) => document.dispatchEvent(new CustomEvent(name, { detail }));

  function setTitle(title: string): void {
    header.title.textContent = title;
  }

  /** Shows the title and the URL of a page that has been opened over another one. */
  function setTitleAndUrl(title: string, url: string, name: string): void {
    setTitle(title);
    header.back.hidden = false;
    header.title.focus({ preventScroll: true }); // So that a screen reader announces the new page.
    replaceUrl(url, name);
  }

  function contextUrl({ name, owner }: ContextPage): string {
    return owner && owner in pages ? `#${owner}/${name}` : `#${name}`;
  }

  function openPageOverTabs(page: ContextPage): void {
    if (pageOverTabs?.element === page.element) {
      pageOverTabs.title = page.title;
      setTitle(page.title);
      return;
    }
    closePageOverTabs({ restore: false });
    pageOverTabs = { ...page, sourceTitle: header.title.textContent ?? '' };
    root.dataset['contextPage'] = page.name;
    hidePages();
    setInteractive(detail, false);
    setShown(page.element, true);
    updateNavigationLevel();
    if (page.owner && page.owner in pages) highlightTab(page.owner);
    setTitleAndUrl(page.title, contextUrl(page), page.name);
    dispatch('airport-context-page-visibility', { open: true });
  }

  function closePageOverTabs({ restore = true }: { restore?: boolean } = {}): void {
    const closedPage = pageOverTabs;
    if (!closedPage) return;
    pageOverTabs = null;
    delete root.dataset['contextPage'];
    setShown(closedPage.element, false);
    closedPage.onClose?.();
    updateNavigationLevel();
    if (!restore) return;
    highlightTab();
    if (isFlightDetailOpen) {
      setInteractive(detail, true);
      setTitleAndUrl(closedPage.sourceTitle, FLIGHT_DETAIL_HASH, 'flight-detail');
    } else showPageBelow();
    dispatch('airport-context-page-visibility', { open: false });
    requestAnimationFrame(() => {
      const target = closedPage.returnFocus?.();
      if (target?.isConnected && !target.closest('[inert]')) target.focus({ preventScroll: true });
    });
  }

  function openFlightDetail(): void {
    if (isFlightDetailOnTop()) {
      setTitle(FLIGHT_DETAIL_TITLE);
      return;
    }
    if (isFlightDetailOpen) {
      pageOverTabs!.sourceTitle = FLIGHT_DETAIL_TITLE; // shown when that page closes
      return;
    }
    if (isContextPage(DAILY_FLIGHTS)) setShown(pageOverTabs!.element, false);
    isFlightDetailOpen = true;
    root.dataset['flightDetail'] = 'true';
    setShown(detail, true);
    detail.scrollTop = 0;
    hidePages();
    updateNavigationLevel();
    setTitleAndUrl(FLIGHT_DETAIL_TITLE, FLIGHT_DETAIL_HASH, 'flight-detail');
    dispatch('airport-flight-detail-visibility', { open: true, page: currentPage() });
  }

  function closeFlightDetail({ selectSource: returnsToPageBelow = true }: { selectSource?: boolean } = {}): void {
    if (!isFlightDetailOpen) return;
    const dailyFlights = returnsToPageBelow && isContextPage(DAILY_FLIGHTS) ? pageOverTabs : null;
    if (!dailyFlights) closePageOverTabs({ restore: false });
    isFlightDetailOpen = false;
    delete root.dataset['flightDetail'];
    setShown(detail, false);
    onDetailClose();
    updateNavigationLevel();
    if (dailyFlights) {
      setShown(dailyFlights.element, true);
      setTitleAndUrl(dailyFlights.title, contextUrl(dailyFlights), dailyFlights.name);
    } else if (returnsToPageBelow) showPageBelow();
    dispatch('airport-flight-detail-visibility', { open: false });
  }

  /** Goes back in the topmost page. Returns false if none is open over the tabs. */
  function goBack(): boolean {
    if (isFlightDetailOnTop()) {
      if (!handleDetailBack()) closeFlightDetail();
      return true;
    }
    if (!pageOverTabs) return false;
    if (!pageOverTabs.onBack?.()) closePageOverTabs();
    return true;
  }

  return {
    openContextPage: openPageOverTabs,
    closeContextPage: closePageOverTabs,
    isContextPage,
    openFlightDetail,
    closeFlightDetail,
    isFlightDetail: () => isFlightDetailOpen,
    isOpen: () => pageOverTabs !== null || isFlightDetailOpen,
    goBack,
    onFlightDetailClose(callback: () => void): void {
      onDetailClose = callback;
    },
    onFlightDetailBack(callback: () => boolean): void {
      handleDetailBack = callback;
    },
  };
}
