import { morphHTML } from './morph-html';

const PART_ROWS = 30;
const AHEAD_SCREENS = 1.5;

export type LongListContent<Row> = {
  /** What the rows are about. When it changes, the list starts short again. */
  subject: string;
  rows: readonly Row[];
  markup: (row: Row) => string;
  /** Stands after the rows, or alone when there are none. */
  note?: string;
};

/**
 * A list of hundreds of rows that costs only what is looked at: it is drawn in parts, the next one when the reader comes
 * near, and a refresh touches only the parts that changed.
 */
export function createLongList<Row>(list: HTMLElement, scroller: HTMLElement) {
  const note = document.createElement('div');
  const parts: HTMLElement[] = [];
  let content: LongListContent<Row> | undefined;
  let shown = 1;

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
    const own = rows.slice(index * PART_ROWS, (index + 1) * PART_ROWS);
    morphHTML(part, own.map(markup).join(''));
  }

  function draw(next: LongListContent<Row>): void {
    if (next.subject !== content?.subject) shown = 1;
    content = next;
    const wanted = Math.min(shown, Math.ceil(next.rows.length / PART_ROWS));
    for (let index = 0; index < wanted; index += 1) drawPart(index, next);
    for (const part of parts.splice(wanted)) part.remove();
    morphHTML(note, next.note ?? '');
  }

  function isShort(): boolean {
    if (!content || parts.length * PART_ROWS >= content.rows.length || list.closest('[hidden]')) return false;
    const below = list.getBoundingClientRect().bottom - scroller.getBoundingClientRect().bottom;
    return below <= scroller.clientHeight * AHEAD_SCREENS;
  }

  function grow(): void {
    if (!content || !isShort()) return;
    shown = parts.length + 1;
    drawPart(parts.length, content);
  }
  // Captured, because the frame of a panel may put what scrolls between the scroller and the list.
  scroller.addEventListener('scroll', grow, { passive: true, capture: true });

  // In a tall window the first rows leave nothing to scroll. Measured only when the list or the window has another size.
  const sizes = new ResizeObserver(() => {
    if (list.offsetHeight > 0 && isShort()) requestAnimationFrame(grow); // a size may not change while it is observed
  });
  sizes.observe(list);
  sizes.observe(scroller);

  return draw;
}
