import { onVisibilityChange } from '../../runtime/page/page-visibility';

const MIN_DRAG_PX = 5;
const SCROLL = { px: 12, topPx: 50, bottomPx: 40 };

type RowDragOptions = {
  list: HTMLElement;
  /** Selector of the part of a row by which it is dragged. */
  handle: string;
  /** Returns the scrolling element. It scrolls when a row is dragged close to its edge. */
  scroller(): HTMLElement;
  isOpen(): boolean;
  /** Called when a row was dropped before another one. `before` is null at the end of the list. */
  onDrop(row: HTMLElement, before: HTMLElement | null): void;
};

/** Lets the user reorder the rows of a list by dragging their handles. Returns a function that cancels a drag. */
export function bindRowDrag({ list, handle, scroller, isOpen, onDrop }: RowDragOptions): () => void {
  let drag: { row: HTMLElement; y: number; scrolled: number; moved: boolean; listening: AbortController } | undefined;
  let dropBefore: HTMLElement | null = null;

  function markDropPosition(row: HTMLElement | null | undefined, name = ''): void {
    for (const other of list.children) {
      for (const mark of ['drop-before', 'drop-after']) other.classList.toggle(mark, other === row && mark === name);
    }
  }

  function cancelDrag(): void {
    if (!drag) return;
    const { row, listening } = drag;
    drag = undefined;
    listening.abort();
    row.classList.remove('dragging');
    row.style.transform = '';
    markDropPosition(null);
  }

  function onMove({ clientY }: PointerEvent): void {
    if (!drag) return;
    if (!isOpen()) {
      cancelDrag();
      return;
    }
    if (!drag.moved && Math.abs(clientY - drag.y) < MIN_DRAG_PX) return;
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
    markDropPosition(dropBefore ?? others.at(-1), dropBefore ? 'drop-before' : 'drop-after');
  }

  function finishDrag(): void {
    const dropped = drag?.moved && isOpen() ? drag.row : undefined;
    cancelDrag();
    if (dropped) onDrop(dropped, dropBefore);
  }

  list.addEventListener('pointerdown', (event) => {
    const pressedHandle = (event.target as Element).closest<HTMLElement>(handle);
    const row = pressedHandle?.closest('li');
    if (!pressedHandle || !row || event.button !== 0 || !event.isPrimary) return;
    cancelDrag();
    pressedHandle.setPointerCapture(event.pointerId);
    const listening = new AbortController();
    const { signal } = listening;
    drag = { row, y: event.clientY, scrolled: scroller().scrollTop, moved: false, listening };
    pressedHandle.addEventListener('pointermove', onMove, { signal });
    pressedHandle.addEventListener('pointerup', finishDrag, { signal });
    pressedHandle.addEventListener('pointercancel', cancelDrag, { signal });
    pressedHandle.addEventListener('lostpointercapture', cancelDrag, { signal });
    window.addEventListener('blur', cancelDrag, { signal });
    window.addEventListener('pagehide', cancelDrag, { signal });
    onVisibilityChange(cancelDrag, signal);
    const cancelOnEscape = (key: KeyboardEvent) => {
      if (key.key !== 'Escape') return;
      key.preventDefault();
      key.stopPropagation(); // otherwise Escape would also close the panel
      cancelDrag();
    };
    window.addEventListener('keydown', cancelOnEscape, { signal, capture: true });
  });
  return cancelDrag;
}
