import { onVisibilityChange } from '../../runtime/page/page-visibility';

const STARTS_PX = 5;
const SCROLL = { px: 12, topPx: 50, bottomPx: 40 };

type RowDragOptions = {
  list: HTMLElement;
  /** What a row is held by. */
  handle: string;
  /** What scrolls when a row is held near its edge. */
  scroller(): HTMLElement;
  isOpen(): boolean;
  /** `before` is none at the end of the list. */
  onDrop(row: HTMLElement, before: HTMLElement | null): void;
};

/** Lets the rows of a list be dragged to another place by their handles. Returns what gives up a drag. */
export function bindRowDrag({ list, handle, scroller, isOpen, onDrop }: RowDragOptions): () => void {
  let drag: { row: HTMLElement; y: number; scrolled: number; moved: boolean; listening: AbortController } | undefined;
  let dropBefore: HTMLElement | null = null;

  function mark(row: HTMLElement | null | undefined, name = ''): void {
    for (const other of list.children) {
      for (const mark of ['drop-before', 'drop-after']) other.classList.toggle(mark, other === row && mark === name);
    }
  }

  function abandon(): void {
    if (!drag) return;
    const { row, listening } = drag;
    drag = undefined;
    listening.abort();
    row.classList.remove('dragging');
    row.style.transform = '';
    mark(null);
  }

  function move({ clientY }: PointerEvent): void {
    if (!drag) return;
    if (!isOpen()) {
      abandon();
      return;
    }
    if (!drag.moved && Math.abs(clientY - drag.y) < STARTS_PX) return;
    drag.moved = true;
    const { row } = drag;
    const area = scroller();
    const { top, bottom } = area.getBoundingClientRect();
    if (clientY < top + SCROLL.topPx) area.scrollTop -= SCROLL.px;
    else if (clientY > bottom - SCROLL.bottomPx) area.scrollTop += SCROLL.px;
    row.classList.add('dragging');
    row.style.transform = `translateY(${clientY - drag.y + area.scrollTop - drag.scrolled}px)`;

    const others = [...list.children].filter((other): other is HTMLElement => other !== row);
    dropBefore =
      others.find((other) => {
        const box = other.getBoundingClientRect();
        return box.top + box.height / 2 > clientY;
      }) ?? null;
    mark(dropBefore ?? others.at(-1), dropBefore ? 'drop-before' : 'drop-after');
  }

  function drop(): void {
    const dropped = drag?.moved && isOpen() ? drag.row : undefined;
    abandon();
    if (dropped) onDrop(dropped, dropBefore);
  }

  list.addEventListener('pointerdown', (event) => {
    const held = (event.target as Element).closest<HTMLElement>(handle);
    const row = held?.closest('li');
    if (!held || !row || event.button !== 0 || !event.isPrimary) return;
    abandon();
    held.setPointerCapture(event.pointerId);
    const listening = new AbortController();
    const { signal } = listening;
    drag = { row, y: event.clientY, scrolled: scroller().scrollTop, moved: false, listening };
    held.addEventListener('pointermove', move, { signal });
    held.addEventListener('pointerup', drop, { signal });
    held.addEventListener('pointercancel', abandon, { signal });
    held.addEventListener('lostpointercapture', abandon, { signal });
    window.addEventListener('blur', abandon, { signal });
    window.addEventListener('pagehide', abandon, { signal });
    onVisibilityChange(abandon, signal);
    const giveUp = (key: KeyboardEvent) => {
      if (key.key !== 'Escape') return;
      key.preventDefault();
      key.stopPropagation(); // it ends the drag, not the panel
      abandon();
    };
    window.addEventListener('keydown', giveUp, { signal, capture: true });
  });
  return abandon;
}
