import { clamp } from '../../core/clamp';

// The three positions of the sheet. After a drag it moves to the nearest one. If two are equally near, the first in
// this list is used.
const SNAPS = ['expanded', 'half', 'peek'] as const;
export type SheetSnap = (typeof SNAPS)[number];
type Offsets = Record<SheetSnap, number>;

export const PEEK_PX = 88;
const HALF_HIDDEN_SHARE = 0.48;
const UNMEASURED_OFFSETS: Record<SheetSnap, string> = {
  expanded: '0px',
  half: '48%',
  peek: `calc(100% - ${PEEK_PX}px)`,
};

const MAX_TAP_PX = 5; // a shorter movement counts as a tap
const MIN_DRAG_PX = 8;
/** Content counts as wider than its element only if the difference exceeds this, because browsers round widths. */
const MAX_ROUNDING_ERROR_PX = 2;
const MIN_VERTICAL_RATIO = 1.2; // of vertical to horizontal movement, so that swipes to the side are ignored
const FLING = { maxPauseMs: 120, maxPxPerMs: 2, projectionMs: 180 };

const UNDRAGGABLE_SELECTOR =
  'button, a, input, select, textarea, label, summary, [data-horizontal-scroll], .app-transport-map-route-options';
const FIELD_SELECTOR = 'input, select, textarea, .app-select-trigger';

/** How far the sheet is shifted down in each position, in pixels. */
function sheetSnapOffsets(height: number, peekHeight = PEEK_PX): Offsets {
  const sheetHeight = Math.max(0, height || 0);
  const peek = sheetHeight - Math.min(sheetHeight, peekHeight);
  return { expanded: 0, half: Math.min(peek, Math.round(HALF_HIDDEN_SHARE * sheetHeight)), peek };
}

function nearestSnap(offset: number, offsets: Offsets): SheetSnap {
  const distanceTo = (snap: SheetSnap) => Math.abs(offsets[snap] - offset);
  return SNAPS.reduce((nearest, snap) => (distanceTo(snap) < distanceTo(nearest) ? snap : nearest));
}

/**
 * Returns the position to which the sheet moves after a drag. Usually this is `nearest`, which takes the speed of the
 * finger into account. But a drag down never ends at "expanded", and a drag up never at "peek". If the drag began at
 * that position, the sheet moves to "half". Otherwise it returns to where the drag began.
 */
function snapAfterDrag(nearest: SheetSnap, previous: SheetSnap, draggedDownPx: number): SheetSnap {
  const isDraggedDown = draggedDownPx > MIN_DRAG_PX;
  const isDraggedUp = draggedDownPx < -MIN_DRAG_PX;
  const isNearestAgainstDrag = (isDraggedDown && nearest === 'expanded') || (isDraggedUp && nearest === 'peek');
  if (!isNearestAgainstDrag) return nearest;
  const wouldStayInPlace = nearest === previous;
  return wouldStayInPlace ? 'half' : previous;
}

/**
 * Returns what the user wants to move by dragging the content. Undecided as long as the finger has hardly moved, or
 * mainly to the side.
 */
function targetOfContentDrag(rightPx: number, downPx: number, snap: SheetSnap): 'undecided' | 'sheet' | 'content' {
  const isVertical = Math.abs(downPx) >= Math.max(MIN_DRAG_PX, MIN_VERTICAL_RATIO * Math.abs(rightPx));
  if (!isVertical) return 'undecided';
  const canSheetMove = snap !== 'expanded' || downPx >= 0;
  return canSheetMove ? 'sheet' : 'content';
}

type Point = { clientX: number; clientY: number };
type Drag = {
  start: Point;
  startOffset: number;
  lastY: number;
  lastTime: number;
  /** Speed of the finger in pixels per millisecond. Positive if it moves down. */
  velocity: number;
  /** Id of the pointer that drags the sheet by its handle. Undefined if the user drags the content. */
  handlePointerId: number | undefined;
  /** False until it is clear that the user wants to move the sheet and not to scroll its content. */
  isMovingSheet: boolean;
  hasMoved: boolean;
};

function trackFinger(drag: Drag, clientY: number, time: number): void {
  if (Math.abs(clientY - drag.start.clientY) > MAX_TAP_PX) drag.hasMoved = true;
  if (time > drag.lastTime) drag.velocity = (clientY - drag.lastY) / (time - drag.lastTime);
  drag.lastY = clientY;
  drag.lastTime = time;
}

export type BottomSheetOptions = {
  sheet: HTMLElement;
  handle: HTMLElement;
  scroll: HTMLElement;
  /** Called each time the sheet has settled in one of the three positions, even if it is the same one as before. */
  onSnap?(snap: SheetSnap): void;
  initial?: SheetSnap;
  getPeekHeight?(): number;
};

/**
 * Creates a sheet that the user can drag to one of three positions. The sheet is moved by CSS variables, which page.css
 * uses.
 */
export function createBottomSheet({
  sheet,
  handle,
  scroll,
  onSnap,
  initial = 'half',
  getPeekHeight = () => PEEK_PX,
}: BottomSheetOptions) {
  const listeners = new AbortController();
  const { signal } = listeners;
  let currentSnap = initial;
  let offsets: Offsets | undefined; // undefined until the sheet has a height
  let offset = 0;
  let sheetTop = 0; // cached, because reading it during a drag would force a layout
  let drag: Drag | undefined;
  let ignoreNextClick = false;

  function setOffset(wantedOffset: number): void {
    if (!offsets) {
      sheet.style.setProperty('--transport-sheet-y', UNMEASURED_OFFSETS[currentSnap]);
      return;
    }
    offset = clamp(wantedOffset, 0, offsets.peek);
    sheet.style.setProperty('--transport-sheet-y', `${offset}px`);
    sheet.parentElement?.style.setProperty('--transport-map-visible-bottom', `${sheetTop + offset}px`);
  }

  function measureAndReposition(): void {
    const height = sheet.clientHeight || sheet.getBoundingClientRect().height;
    if (!(height > 0)) return;
    offsets = sheetSnapOffsets(height, getPeekHeight());
    sheetTop = sheet.offsetTop;
    setOffset(offsets[currentSnap]);
  }

  function setDragging(dragging: boolean): void {
    if (dragging) sheet.dataset.sheetDragging = 'true';
    else delete sheet.dataset.sheetDragging;
    sheet.style.willChange = dragging ? 'transform' : '';
  }

  function snapTo(next: SheetSnap): void {
    if (!SNAPS.includes(next)) return;
    currentSnap = next;
    sheet.dataset.sheetSnap = currentSnap;
    setDragging(false);
    setOffset(offsets?.[currentSnap] ?? 0);
    handle.setAttribute('aria-expanded', String(currentSnap === 'expanded'));
    handle.setAttribute('aria-label', currentSnap === 'expanded' ? '收合交通卡片' : '展開交通卡片');
    scroll.inert = currentSnap === 'peek';
    onSnap?.(currentSnap);
  }

  /**
   * Adapts the sheet to a new size of the page. Does nothing during a drag, because the sheet would jump away from the
   * finger.
   */
  function refresh(): void {
    if (signal.aborted || drag) return;
    measureAndReposition();
    snapTo(currentSnap);
  }

  function startDrag({ clientX, clientY }: Point, time: number, handlePointerId?: number): void {
    measureAndReposition();
    const startsOnHandle = handlePointerId !== undefined;
    drag = {
      start: { clientX, clientY },
      startOffset: offset,
      lastY: clientY,
      lastTime: time,
      velocity: 0,
      handlePointerId,
      isMovingSheet: startsOnHandle,
      hasMoved: false,
    };
    // Usually, the click after a drag has already reset this. But after a drag by touch, browsers send no click.
    ignoreNextClick = false;
    if (startsOnHandle) setDragging(true);
  }

  /** Starts to move the sheet, or lets the browser scroll the content. Waits if the direction is not clear yet. */
  function startMovingSheetOrScrolling(contentDrag: Drag, { clientX, clientY }: Point): void {
    const { start } = contentDrag;
    const target = targetOfContentDrag(clientX - start.clientX, clientY - start.clientY, currentSnap);
    if (target === 'content') drag = undefined; // the browser scrolls the content until the finger is lifted
    if (target === 'sheet') {
      contentDrag.isMovingSheet = true;
      setDragging(true);
    }
  }

  /** Moves the sheet with the finger. Returns false if the drag does not move the sheet, but may scroll the content. */
  function dragSheet(finger: Point, time: number): boolean {
    const currentDrag = drag;
    if (!currentDrag) return false;
    if (!currentDrag.isMovingSheet) startMovingSheetOrScrolling(currentDrag, finger);
    if (!currentDrag.isMovingSheet) return false;
    trackFinger(currentDrag, finger.clientY, time);
    const draggedDownPx = finger.clientY - currentDrag.start.clientY;
    setOffset(currentDrag.startOffset + draggedDownPx);
    return true;
  }

  function endDrag(cancelled: boolean, time: number): void {
    if (!drag) return;
    const { start, lastY, lastTime, velocity, handlePointerId, hasMoved } = drag;
    drag = undefined;
    const startedOnHandle = handlePointerId !== undefined;
    ignoreNextClick = startedOnHandle && hasMoved && !cancelled;
    if (cancelled) {
      snapTo(currentSnap);
      return;
    }
    const hasPaused = time - lastTime > FLING.maxPauseMs;
    const flingPx = hasPaused ? 0 : clamp(velocity, -FLING.maxPxPerMs, FLING.maxPxPerMs) * FLING.projectionMs;
    const nearest = offsets ? nearestSnap(offset + flingPx, offsets) : currentSnap;
    const draggedDownPx = lastY - start.clientY;
    snapTo(snapAfterDrag(nearest, currentSnap, draggedDownPx));
  }

  function isInHorizontalScroller(touched: Element): boolean {
    for (let element: Element | null = touched; element && element !== sheet; element = element.parentElement)
      if (element.scrollWidth - element.clientWidth > MAX_ROUNDING_ERROR_PX) return true;
    return false;
  }

  const listen = <Name extends keyof HTMLElementEventMap>(
    element: HTMLElement,
    name: Name,
    listener: (event: HTMLElementEventMap[Name]) => void,
    passive = false,
  ) => element.addEventListener(name, listener, { signal, passive });

  listen(handle, 'pointerdown', (event) => {
    if (!event.isPrimary || event.button !== 0) return;
    startDrag(event, event.timeStamp, event.pointerId);
    handle.setPointerCapture?.(event.pointerId);
  });
  const isDraggedBy = ({ pointerId }: PointerEvent) => drag?.handlePointerId === pointerId;
  listen(handle, 'pointermove', (event) => {
    if (!isDraggedBy(event)) return;
    const hasMovedSheet = dragSheet(event, event.timeStamp);
    if (hasMovedSheet) event.preventDefault();
  });
  for (const name of ['pointerup', 'pointercancel'] as const)
    listen(handle, name, (event) => {
      if (isDraggedBy(event)) endDrag(name === 'pointercancel', event.timeStamp);
    });
  listen(handle, 'click', () => {
    if (!ignoreNextClick) snapTo(currentSnap === 'expanded' ? 'half' : 'expanded');
    ignoreNextClick = false;
  });
  listen(handle, 'keydown', (event) => {
    ignoreNextClick = false;
    const index = SNAPS.indexOf(currentSnap);
    const lastIndex = SNAPS.length - 1;
    const nextIndex = { Home: 0, End: lastIndex, ArrowUp: index - 1, ArrowDown: index + 1 }[event.key];
    if (nextIndex === undefined) return;
    event.preventDefault();
    snapTo(SNAPS[clamp(nextIndex, 0, lastIndex)]!);
  });

  const isContentDrag = () => drag !== undefined && drag.handlePointerId === undefined;
  const onTouchStart = ({ touches, target, timeStamp }: TouchEvent) => {
    const touched = target as Element;
    const isAtTop = scroll.scrollTop <= 0; // otherwise, dragging scrolls the content
    if (touches.length !== 1 || !isAtTop) return;
    const hasOwnGesture = touched.closest(UNDRAGGABLE_SELECTOR) !== null || isInHorizontalScroller(touched);
    if (!hasOwnGesture) startDrag(touches[0]!, timeStamp);
  };
  listen(scroll, 'touchstart', onTouchStart, true);
  listen(scroll, 'touchmove', (event) => {
    if (!isContentDrag() || event.touches.length !== 1) return;
    const hasMovedSheet = dragSheet(event.touches[0]!, event.timeStamp);
    if (hasMovedSheet && event.cancelable) event.preventDefault(); // otherwise the browser would scroll the content, too
  });
  for (const name of ['touchend', 'touchcancel'] as const)
    listen(scroll, name, (event) => {
      if (isContentDrag()) endDrag(name === 'touchcancel', event.timeStamp);
    });
  listen(scroll, 'focusin', ({ target, relatedTarget }) => {
    // Open the sheet when a field gets the focus. If the focus only returns from the field's own dialog, the sheet
    // stays where it is.
    const returnsFromDialog = (relatedTarget as Element | null)?.closest('dialog');
    if ((target as Element).matches(FIELD_SELECTOR) && !returnsFromDialog) snapTo('expanded');
  });

  const observer = globalThis.ResizeObserver && new ResizeObserver(refresh);
  observer?.observe(sheet);
  window.addEventListener('resize', refresh, { signal });
  document.addEventListener('airport-context-page-visibility', refresh, { signal });
  snapTo(initial);
  measureAndReposition();

  return {
    get snap() {
      return currentSnap;
    },
    set: snapTo,
    refresh,
    dispose(): void {
      listeners.abort();
      observer?.disconnect();
    },
  };
}
