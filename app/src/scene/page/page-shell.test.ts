// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { wrapDetailShell } from './page-shell';

/**
 * Waits for one timer turn, so that the observer callbacks queued by a change can run before the
 * checks.
 */
const changes = () => new Promise((done) => setTimeout(done));

/**
 * Builds a fresh page for each case. The airport attribute is required: without it wrapDetailShell
 * returns undefined and the spread would yield no shell.
 */
function openPage() {
  document.body.dataset['airport'] = 'RCTP';
  document.body.innerHTML = '<nav></nav><section id="detail" class="detail" hidden></section><footer></footer>';
  const detail = document.getElementById('detail')!;
  return { detail, ...wrapDetailShell()! };
}

test('the frame of the detail card copies its heading and closes the card', async () => {
  const { detail, shell, header, dispose } = openPage();
  expect(shell.hidden).toBe(true);
  const close = vi.fn();
  detail.innerHTML = '<button class="detail-close"></button><h2 class="detail-heading">T1 <b id="tag">營運</b></h2>';
  detail.querySelector('button')!.addEventListener('click', close);
  // The card is scrolled while still hidden, so the later value of 0 shows that opening it resets
  // the position.
  detail.scrollTop = 80;
  detail.hidden = false;
  await changes();
  expect(shell.hidden).toBe(false);
  expect(detail.scrollTop).toBe(0);
  // The copy loses the id "tag"; otherwise the page would contain it twice.
  expect(header.querySelector('.app-map-detail-title')!.innerHTML).toBe('T1 <b>營運</b>');
  header.querySelector('button')!.click();
  expect(close).toHaveBeenCalledOnce();

  // New content without a heading must hide the header and also clear the text copied earlier.
  detail.innerHTML = '<p>讀取中</p>';
  await changes();
  expect(header.hidden).toBe(true);
  expect(header.textContent).toBe('');

  dispose();
  // Disposing puts the very same card element back between its old neighbours, not a copy.
  expect([...document.body.children].map(({ localName }) => localName)).toEqual(['nav', 'section', 'footer']);
  expect(document.body.children[1]).toBe(detail);
});

// The last row guards against matching "TRA" inside a longer word. No match leaves the data
// attribute undefined and the description null.
test.each([
  ['New Taipei Metro · 淡海輕軌', 'NTMC', '新北捷運'],
  ['taipei metro', 'TRTC', '臺北捷運'],
  ['Taiwan High Speed Rail', 'THSR', '台灣高鐵'],
  ['TRA · 車站', 'TRA', '臺鐵'],
  ['TRAIN', undefined, null],
])('a card with the heading "%s" belongs to %s', async (eyebrow, code, name) => {
  const { detail, shell } = openPage();
  detail.innerHTML = `<p class="eyebrow">${eyebrow}</p>`;
  // The card stays hidden in this test, so the operator is updated even before the card opens.
  await changes();
  expect(shell.dataset['appDetailOperator']).toBe(code);
  expect(shell.getAttribute('aria-description')).toBe(name);
});
