import { morphHTML } from './morph-html';

/** The rows are drawn in parts, of which more are added as the user scrolls down. */
const ROWS_PER_PART = 30;
const MIN_SCREENS_BELOW = 1.5;

export type LongListContent<Row> = {
  /** Identifies what the list shows. When it changes, the list starts again with its first rows. */
  subject: string;
  rows: readonly Row[];
  markup: (row: Row) => string;
  /** Markup below the rows, or alone if there are none. */
  note?: string;
};

/**
 * A list for hundreds of rows. It adds the next rows when the user scrolls near its end, and an update changes only the
 * parts that differ.
 */
export function createLongList<Row>(list: HTMLElement, scroller: HTMLElement) {
  const note = document.createElement('div');
  const parts: HTMLElement[] = [];
  let content: LongListContent<Row> | undefined;
  let wantedPartCount = 1;

  note.className = 'long-list-part';
  list.replaceChildren(note);

  function drawPart(index: number, { rows, markup }: LongListContent<Row>): void {
    let part = parts[index];
    if (!part) {
      part = document.createElement('div');
      part.className = 'long-list-part';
      parts[index] = part;
      note.before(part);
    }
    const rowsOfPart = rows.slice(index * ROWS_PER_PART, (index + 1) * ROWS_PER_PART);
    morphHTML(part, rowsOfPart.map(markup).join(''));
  }

  function draw(newContent: LongListContent<Row>): void {
    if (newContent.subject !== content?.subject) wantedPartCount = 1;
    content = newContent;
    const partCount = Math.min(wantedPartCount, Math.ceil(newContent.rows.length / ROWS_PER_PART));
    for (let index = 0; index < partCount; index += 1) drawPart(index, newContent);
    for (const part of parts.splice(partCount)) part.remove();
    morphHTML(note, newContent.note ?? '');
  }

  function needsMoreRows(): boolean {
    if (!content || parts.length * ROWS_PER_PART >= content.rows.length || list.closest('[hidden]')) return false;
    const hiddenBelowPx = list.getBoundingClientRect().bottom - scroller.getBoundingClientRect().bottom;
    return hiddenBelowPx <= scroller.clientHeight * MIN_SCREENS_BELOW;
  }

  function addMoreRows(): void {
    if (!content || !needsMoreRows()) return;
    const nextIndex = parts.length;
    wantedPartCount = nextIndex + 1;
    drawPart(nextIndex, content);
  }
  // Captured, because scroll events do not bubble, and the element that scrolls may lie inside `scroller`.
  scroller.addEventListener('scroll', addMoreRows, { passive: true, capture: true });

  // In a tall window the first rows may not fill the window, so there is nothing to scroll. Measured only when the list
  // or the window changes its size.
  const sizes = new ResizeObserver(() => {
    // In the next frame, because a ResizeObserver must not change the size it observes.
    if (list.offsetHeight > 0 && needsMoreRows()) requestAnimationFrame(addMoreRows);
  });
  sizes.observe(list);
  sizes.observe(scroller);

  return draw;
}
