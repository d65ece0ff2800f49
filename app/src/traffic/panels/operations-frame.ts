import { ctaIcon, watchViewportResize } from '../../runtime/page/page-utilities';
import { hideAll, SMALL_WINDOW } from '../../runtime/page/panel-registry';
import { currentRuntime } from '../../runtime/runtime-object';
import './operations-bar.css';

export const OPERATION_KINDS = ['departure', 'arrival', 'boarding'] as const;
export type OperationKind = (typeof OPERATION_KINDS)[number];
type ByKind<Value> = Record<OperationKind, Value>;

export type OperationsFrame = {
  lists: ByKind<HTMLElement>;
  /**
   * Enables each of the two scroll buttons if there are more cards on its side. Call this when the cards have changed.
   */
  updateScrollButtons(): void;
};

type OperationsFrameOptions = {
  bar: HTMLElement;
  labels: ByKind<string>;
  /** Whether boarding calls can be announced. If they cannot, their sound settings are hidden. */
  hasAnnouncer: boolean;
};

const WIDE_WINDOW = '(min-width: 1200px)';
const PHONE_WINDOW = '(max-width: 720px)';
const SCROLL_STEP = { minPx: 200, share: 0.85 }; // `share` is a part of the visible width
const END_PX = { start: 1, end: 2 };
const GAP_PX = { below: 10, above: 12, follow: 18 };
const NATIVE_BOTTOM_OFFSET = 'calc(max(var(--safe-area-inset-bottom, 0px), env(safe-area-inset-bottom, 0px)) + 10px)';

/**
 * Manages the operations bar around its lists: collapsing, tabs, scrolling, and the space that the bar takes from the
 * page.
 */
export function bindOperationsFrame({ bar, labels, hasAnnouncer }: OperationsFrameOptions): OperationsFrame {
  const findForEachKind = <Found extends Element>(selector: (kind: OperationKind) => string): ByKind<Found> =>
    Object.fromEntries(
      OPERATION_KINDS.map((kind) => [kind, bar.querySelector<Found>(selector(kind))]),
    ) as ByKind<Found>;
  const findPart = <Found extends HTMLElement>(selector: string) => bar.querySelector<Found>(selector)!;

  const content = findPart('#operations-content');
  const toggle = findPart('#operations-toggle');
  const navigation = findPart('.operations-navigation');
  const previousButton = findPart<HTMLButtonElement>('#operation-previous');
  const nextButton = findPart<HTMLButtonElement>('#operation-next');
  const tabs = findForEachKind<HTMLElement>((kind) => `[data-operation-tab="${kind}"]`);
  const panels = findForEachKind<HTMLElement>((kind) => `[data-operation-panel="${kind}"]`);
  const lists = findForEachKind<HTMLElement>((kind) => `#${kind}-events`);
  const audio = document.getElementById('operations-audio');
  const wideWindow = matchMedia(WIDE_WINDOW);
  const smallWindow = matchMedia(SMALL_WINDOW);
  let current: OperationKind = 'departure';

  // ── Folding the bar ──

  function setCollapsed(collapsed: boolean): void {
    bar.classList.toggle('collapsed', collapsed);
    content.hidden = collapsed;
    toggle.setAttribute('aria-expanded', String(!collapsed));
    toggle.innerHTML = collapsed ? `展開${ctaIcon('up')}` : `收合${ctaIcon('down')}`;
    updateScrollButtons();
    updateSpaceAroundBar();
  }

  // ── Tabs. Wide windows have none and show all three lists ──

  /** Shows the list of the tab, or all lists in a wide window. */
  function selectTab(selected: OperationKind, focusTab = false): void {
    const focused = document.activeElement; // read now, because hiding the element could remove the focus
    current = selected;
    navigation.hidden = wideWindow.matches;
    for (const kind of OPERATION_KINDS) {
      const isSelected = kind === selected;
      tabs[kind].setAttribute('aria-selected', String(isSelected));
      tabs[kind].tabIndex = isSelected ? 0 : -1;
      panels[kind].hidden = !wideWindow.matches && !isSelected;
      panels[kind].setAttribute('role', wideWindow.matches ? 'region' : 'tabpanel');
      panels[kind].setAttribute('aria-labelledby', `operation-${kind}-${wideWindow.matches ? 'heading' : 'tab'}`);
    }
    if (focusTab && !wideWindow.matches) tabs[selected].focus();
    else moveFocusOutOfHiddenPart(focused);
    updateScrollButtons();
    updateSpaceAroundBar();
  }

  /** If the focused element was just hidden, moves the focus to the selected tab or, in a wide window, to its list. */
  function moveFocusOutOfHiddenPart(focused: Element | null): void {
    const areTabsHidden = wideWindow.matches;
    if (areTabsHidden) {
      if (navigation.contains(focused)) lists[current].focus();
    } else if (focused?.closest('[data-operation-panel][hidden], #operations-audio[hidden]')) {
      tabs[current].focus();
    }
  }

  const tabForKey = (key: string): OperationKind | undefined => {
    const index = OPERATION_KINDS.indexOf(current);
    const count = OPERATION_KINDS.length;
    if (key === 'ArrowLeft') return OPERATION_KINDS[(index + count - 1) % count];
    if (key === 'ArrowRight') return OPERATION_KINDS[(index + 1) % count];
    if (key === 'Home') return OPERATION_KINDS[0];
    return key === 'End' ? OPERATION_KINDS[count - 1] : undefined;
  };

  // ── Scrolling ──

  function scrollList(list: HTMLElement, direction: -1 | 1): void {
    const hasReducedMotion = matchMedia('(prefers-reduced-motion: reduce)').matches;
    const distance = Math.max(SCROLL_STEP.minPx, SCROLL_STEP.share * list.clientWidth);
    list.scrollBy({ left: direction * distance, behavior: hasReducedMotion ? 'instant' : 'smooth' });
  }

  /** Scrolls the list of the selected tab. Wide windows have no tabs, so it does nothing there. */
  function scrollCurrentList(direction: -1 | 1): void {
    if (!wideWindow.matches) scrollList(lists[current], direction);
  }

  function updateScrollButtons(): void {
    // While the bar is collapsed, nothing is measured, because that would force the browser to lay out the page.
    // Expanding the bar measures again.
    if (content.hidden) return;
    const { id, scrollLeft, clientWidth, scrollWidth } = lists[current];
    const isAtStart = scrollLeft <= END_PX.start;
    const isAtEnd = scrollLeft + clientWidth >= scrollWidth - END_PX.end;
    updateScrollButton(previousButton, id, isAtStart);
    updateScrollButton(nextButton, id, isAtEnd);
  }

  function updateScrollButton(button: HTMLButtonElement, listId: string, disabled: boolean): void {
    if (button.disabled !== disabled) button.disabled = disabled;
    if (button.getAttribute('aria-controls') !== listId) button.setAttribute('aria-controls', listId);
  }

  // ── Space between the bar and other parts of the page ──

  const footer = document.querySelector('.map-footer') ?? document.querySelector('.attribution');
  const followStatus = document.getElementById('follow-status');

  /** Returns the distance from the element's upper edge to the lower edge of the window. */
  const heightAboveWindowBottom = (element: Element | null): number =>
    element ? innerHeight - element.getBoundingClientRect().top : 0;

  function spaceForFollowStatus(): number {
    const isShownOnPhone = followStatus && !followStatus.hidden && matchMedia(PHONE_WINDOW).matches;
    return isShownOnPhone ? followStatus.getBoundingClientRect().height + GAP_PX.follow : 0;
  }

  function updateSpaceAroundBar(): void {
    const toPixels = (length: number) => `${Math.ceil(length)}px`;
    const followHeight = spaceForFollowStatus(); // measured before the properties change the layout
    setStyleProperty('--operations-clearance', toPixels(heightAboveWindowBottom(bar) + GAP_PX.above));
    setStyleProperty('--follow-clearance', toPixels(followHeight));
    setStyleProperty('--credit-height', toPixels(footer?.getBoundingClientRect().height ?? 0));
    const isNative = currentRuntime()?.native;
    const bottomOffset = isNative ? NATIVE_BOTTOM_OFFSET : toPixels(heightAboveWindowBottom(footer) + GAP_PX.below);
    setStyleProperty('--operations-bottom', bottomOffset);
  }

  function setStyleProperty(name: string, value: string): void {
    const { style } = document.documentElement;
    if (style.getPropertyValue(name) !== value) style.setProperty(name, value);
  }

  // ── Events ──

  toggle.addEventListener('click', () => {
    const opens = bar.classList.contains('collapsed');
    if (opens && smallWindow.matches) hideAll();
    setCollapsed(!opens);
  });
  smallWindow.addEventListener('change', () => {
    if (smallWindow.matches) setCollapsed(true);
  });
  previousButton.addEventListener('click', () => scrollCurrentList(-1));
  nextButton.addEventListener('click', () => scrollCurrentList(1));
  if (audio) audio.hidden = !hasAnnouncer;
  for (const kind of OPERATION_KINDS) {
    lists[kind].setAttribute('aria-label', `${labels[kind]}航班，可左右滑動查看`);
    tabs[kind].addEventListener('click', () => selectTab(kind));
    tabs[kind].addEventListener('keydown', (event) => {
      const target = tabForKey(event.key);
      if (!target) return;
      event.preventDefault();
      selectTab(target, true);
    });
    const list = lists[kind];
    list.addEventListener('scroll', updateScrollButtons, { passive: true });
    list.addEventListener('keydown', (event) => {
      if (event.target !== list || !['ArrowLeft', 'ArrowRight'].includes(event.key)) return;
      event.preventDefault();
      scrollList(list, event.key === 'ArrowLeft' ? -1 : 1);
    });
  }
  wideWindow.addEventListener('change', () => selectTab(current));
  selectTab('departure');
  setCollapsed(true);
  for (const element of [bar, footer, followStatus, ...Object.values(lists)]) {
    if (element) {
      watchViewportResize(element, () => {
        updateScrollButtons();
        updateSpaceAroundBar();
      });
    }
  }

  return { lists, updateScrollButtons };
}
