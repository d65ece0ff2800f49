const SNAPS = ['expanded', 'half', 'peek'] as const; // the earlier one wins a tie
export type SheetSnap = (typeof SNAPS)[number];
type Offsets = Record<SheetSnap, number>;

export const PEEK_PX = 88;
const HALF_SHARE = 0.48;
const UNMEASURED: Record<SheetSnap, string> = { expanded: '0px', half: '48%', peek: `calc(100% - ${PEEK_PX}px)` };

const MOVED_PX = 5; // less is a tap
const DRAGGED_PX = 8;
const MORE_DOWN_THAN_ACROSS = 1.2;
const FLING = { restedMs: 120, maxPxPerMs: 2, carriesMs: 180 };

const CONTROLS =
  'button, a, input, select, textarea, label, summary, [data-horizontal-scroll], .app-transport-map-route-options';
const FIELDS = 'input, select, textarea, .app-select-trigger';

/** How far the sheet is shifted down in each of its resting places, in pixels. */
function sheetSnapOffsets(height: number, peekHeight = PEEK_PX): Offsets {
  const full = Math.max(0, height || 0);
  const peek = full - Math.min(full, peekHeight);
  return { expanded: 0, half: Math.min(peek, Math.round(HALF_SHARE * full)), peek };
}

const nearestSnap = (offset: number, offsets: Offsets): SheetSnap =>
  SNAPS.reduce((best, snap) => (Math.abs(offsets[snap] - offset) < Math.abs(offsets[best] - offset) ? snap : best));

const clamp = (value: number, min: number, max: number): number => Math.min(Math.max(value, min), max);

type Point = { clientX: number; clientY: number };
type Drag = {
  start: Point;
  startOffset: number;
  lastY: number;
  lastTime: number;
  /** Pixels a millisecond, downwards. */
  velocity: number;
  /** The pointer on the handle; none for a touch on the content. */
  pointer: number | undefined;
  /** The gesture moves the sheet. */
  taken: boolean;
  moved: boolean;
};

export type BottomSheetOptions = {
  sheet: HTMLElement;
  handle: HTMLElement;
  scroll: HTMLElement;
  /** After every settling, also on the same place. */
  onSnap?(snap: SheetSnap): void;
  initial?: SheetSnap;
  getPeekHeight?(): number;
};

/** A sheet that follows the finger and rests in three places. It only writes offsets; the style sheet moves it. */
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
  let snap = initial;
  let offsets: Offsets | undefined; // none until the sheet has had a height
  let offset = 0;
  let top = 0; // kept, so that no move has to ask for the layout
  let drag: Drag | undefined;
  let ignoresClick = false;

  function shift(wanted: number): void {
    offset = clamp(wanted, 0, offsets?.peek ?? 0);
    sheet.style.setProperty('--transport-sheet-y', offsets ? `${offset}px` : UNMEASURED[snap]);
    if (offsets) sheet.parentElement?.style.setProperty('--transport-map-visible-bottom', `${top + offset}px`);
  }

  function measure(): void {
    const height = sheet.clientHeight || sheet.getBoundingClientRect().height;
    if (!(height > 0)) return;
    offsets = sheetSnapOffsets(height, getPeekHeight());
    top = sheet.offsetTop;
    shift(offsets[snap]);
  }

  function markDragging(dragging: boolean): void {
    if (dragging) sheet.dataset.sheetDragging = 'true';
    else delete sheet.dataset.sheetDragging;
    sheet.style.willChange = dragging ? 'transform' : '';
  }

  function settle(next: SheetSnap): void {
    if (!SNAPS.includes(next)) return;
    snap = next;
    sheet.dataset.sheetSnap = snap;
    markDragging(false);
    shift(offsets?.[snap] ?? 0);
    handle.setAttribute('aria-expanded', String(snap === 'expanded'));
    handle.setAttribute('aria-label', snap === 'expanded' ? '收合交通卡片' : '展開交通卡片');
    scroll.inert = snap === 'peek';
    onSnap?.(snap);
  }

  function refresh(): void {
    if (signal.aborted || drag) return;
    measure();
    settle(snap);
  }

  function begin({ clientX, clientY }: Point, time: number, pointer?: number): void {
    measure();
    const taken = pointer !== undefined;
    drag = {
      start: { clientX, clientY },
      startOffset: offset,
      lastY: clientY,
      lastTime: time,
      velocity: 0,
      pointer,
      taken,
      moved: false,
    };
    ignoresClick = false; // a finger that dragged sends no click of its own
    if (taken) markDragging(true);
  }

  /** Whether the move belongs to the sheet. */
  function move({ clientX, clientY }: Point, time: number): boolean {
    if (!drag) return false;
    const [dx, dy] = [clientX - drag.start.clientX, clientY - drag.start.clientY];
    if (!drag.taken) {
      if (Math.abs(dy) < Math.max(DRAGGED_PX, MORE_DOWN_THAN_ACROSS * Math.abs(dx))) return false;
      if (snap === 'expanded' && dy < 0) {
        drag = undefined; // the content scrolls
        return false;
      }
      drag.taken = true;
      markDragging(true);
    }
    drag.moved ||= Math.abs(dy) > MOVED_PX;
    if (time > drag.lastTime) drag.velocity = (clientY - drag.lastY) / (time - drag.lastTime);
    drag.lastY = clientY;
    drag.lastTime = time;
    shift(drag.startOffset + dy);
    return true;
  }

  function end(cancelled: boolean, time: number): void {
    if (!drag) return;
    const { start, lastY, lastTime, velocity, pointer, moved } = drag;
    drag = undefined;
    ignoresClick = pointer !== undefined && moved && !cancelled;
    const fling =
      time - lastTime > FLING.restedMs ? 0 : clamp(velocity, -FLING.maxPxPerMs, FLING.maxPxPerMs) * FLING.carriesMs;
    const target = offsets && !cancelled ? nearestSnap(offset + fling, offsets) : snap;
    const travel = cancelled ? 0 : lastY - start.clientY;
    // A short pull does not fall back to the end from which it came.
    if (travel < -DRAGGED_PX && target === 'peek') settle(snap === 'expanded' ? snap : 'half');
    else if (travel > DRAGGED_PX && target === 'expanded') settle(snap === 'peek' ? snap : 'half');
    else settle(target);
  }

  function scrollsSideways(touched: Element): boolean {
    for (let element: Element | null = touched; element && element !== sheet; element = element.parentElement)
      if (element.scrollWidth - element.clientWidth > 2) return true;
    return false;
  }

  const on = <Name extends keyof HTMLElementEventMap>(
    element: HTMLElement,
    name: Name,
    listener: (event: HTMLElementEventMap[Name]) => void,
    passive = false,
  ) => element.addEventListener(name, listener, { signal, passive });

  on(handle, 'pointerdown', (event) => {
    if (!event.isPrimary || event.button !== 0) return;
    begin(event, event.timeStamp, event.pointerId);
    handle.setPointerCapture?.(event.pointerId);
  });
  on(handle, 'pointermove', (event) => {
    if (drag?.pointer === event.pointerId && move(event, event.timeStamp)) event.preventDefault();
  });
  for (const name of ['pointerup', 'pointercancel'] as const)
    on(handle, name, (event) => drag?.pointer === event.pointerId && end(name === 'pointercancel', event.timeStamp));
  on(handle, 'click', () => {
    if (!ignoresClick) settle(snap === 'expanded' ? 'half' : 'expanded');
    ignoresClick = false;
  });
  on(handle, 'keydown', (event) => {
    ignoresClick = false;
    const place = SNAPS.indexOf(snap);
    const next = { Home: 0, End: 2, ArrowUp: place - 1, ArrowDown: place + 1 }[event.key];
    if (next === undefined) return;
    event.preventDefault();
    settle(SNAPS[clamp(next, 0, 2)]!);
  });

  const isContentDrag = () => drag !== undefined && drag.pointer === undefined;
  const onTouchStart = ({ touches, target, timeStamp }: TouchEvent) => {
    const touched = target as Element;
    if (touches.length === 1 && scroll.scrollTop <= 0 && !touched.closest(CONTROLS) && !scrollsSideways(touched))
      begin(touches[0]!, timeStamp);
  };
  on(scroll, 'touchstart', onTouchStart, true);
  on(scroll, 'touchmove', (event) => {
    if (isContentDrag() && event.touches.length === 1 && move(event.touches[0]!, event.timeStamp) && event.cancelable)
      event.preventDefault();
  });
  for (const name of ['touchend', 'touchcancel'] as const)
    on(scroll, name, (event) => isContentDrag() && end(name === 'touchcancel', event.timeStamp));
  on(scroll, 'focusin', ({ target, relatedTarget }) => {
    const comesBack = (relatedTarget as Element | null)?.closest('dialog'); // from the field's own list or calendar
    if ((target as Element).matches(FIELDS) && !comesBack) settle('expanded');
  });

  const observer = globalThis.ResizeObserver && new ResizeObserver(refresh);
  observer?.observe(sheet);
  window.addEventListener('resize', refresh, { signal });
  document.addEventListener('airport-context-page-visibility', refresh, { signal });
  settle(initial);
  measure();

  return {
    get snap() {
      return snap;
    },
    set: settle,
    refresh,
    dispose(): void {
      listeners.abort();
      observer?.disconnect();
    },
  };
}
