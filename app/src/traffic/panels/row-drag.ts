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

type Drag = {
  row: HTMLElement;
  startY: number;
  startScrollTop: number;
  /** Whether the pointer has moved so far that it is a drag, and not a tap. */
  hasMoved: boolean;
  listening: AbortController;
};

function centreYOf(element: HTMLElement): number {
  const { top, height } = element.getBoundingClientRect();
  return top + height / 2;
}

/** Lets the user reorder the rows of a list by dragging their handles. Returns a function that cancels a drag. */
export function bindRowDrag({ list, handle, scroller, isOpen, onDrop }: RowDragOptions): () => void {
  let drag: Drag | undefined;
  /** The row before which the dragged one would be dropped now. Null at the end of the list. */
  let dropBefore: HTMLElement | null = null;

  function unmarkDropPosition(): void {
    for (const row of list.children) row.classList.remove('drop-before', 'drop-after');
  }

  function cancelDrag(): void {
    if (!drag) return;
    const { row, listening } = drag;
    drag = undefined;
    listening.abort();
    row.classList.remove('dragging');
    row.style.transform = '';
    unmarkDropPosition();
  }

  function onMove({ clientY }: PointerEvent): void {
    if (!drag) return;
    if (!isOpen()) {
      cancelDrag();
      return;
    }
    if (!drag.hasMoved && Math.abs(clientY - drag.startY) < MIN_DRAG_PX) return;
    drag.hasMoved = true;
    const { row, startY, startScrollTop } = drag;
    const area = scroller();
    scrollNearEdge(area, clientY);
    row.classList.add('dragging');
    row.style.transform = `translateY(${clientY - startY + area.scrollTop - startScrollTop}px)`;
    updateDropPosition(row, clientY);
  }

  function scrollNearEdge(area: HTMLElement, pointerY: number): void {
    const { top, bottom } = area.getBoundingClientRect();
    if (pointerY < top + SCROLL.topPx) area.scrollTop -= SCROLL.px;
    else if (pointerY > bottom - SCROLL.bottomPx) area.scrollTop += SCROLL.px;
  }

  function updateDropPosition(draggedRow: HTMLElement, pointerY: number): void {
    const otherRows = [...list.children].filter((row): row is HTMLElement => row !== draggedRow);
    dropBefore = otherRows.find((row) => centreYOf(row) > pointerY) ?? null;
    unmarkDropPosition();
    if (dropBefore) dropBefore.classList.add('drop-before');
    else otherRows.at(-1)?.classList.add('drop-after');
  }

  function finishDrag(): void {
    const droppedRow = drag?.hasMoved && isOpen() ? drag.row : undefined;
    cancelDrag();
    if (droppedRow) onDrop(droppedRow, dropBefore);
  }

  list.addEventListener('pointerdown', (event) => {
    const pressedHandle = (event.target as Element).closest<HTMLElement>(handle);
    const row = pressedHandle?.closest('li');
    if (!pressedHandle || !row || event.button !== 0 || !event.isPrimary) return;
    cancelDrag();
    pressedHandle.setPointerCapture(event.pointerId);
    const listening = new AbortController();
    const { signal } = listening;
    drag = { row, startY: event.clientY, startScrollTop: scroller().scrollTop, hasMoved: false, listening };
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
