// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { installBackNavigation } from './back-navigation';

// Both dialogs start closed, but the camera panel, the operations panel and the detail card count
// as open from the start, because none is hidden and the toggle is expanded.
beforeEach(() => {
  document.body.innerHTML = `<a class="airport-back" href="/"><b>返回</b></a>
    <dialog id="first"></dialog><dialog id="last"></dialog>
    <section id="camera-panel"><header class="panel-heading"><button aria-label="關閉視角"></button></header></section>
    <button id="operations-toggle" aria-expanded="true"></button>
    <aside id="detail"><button id="close-detail"></button></aside>`;
});

async function install() {
  const events = new EventTarget();
  const leave = vi.fn();
  // The fake app hands its listener over here, so a test can press the phone's back button by a
  // plain call.
  let pressBack = () => undefined as unknown;
  const app = {
    addListener: async (_name: string, listener: () => void) => {
      pressBack = listener;
      return { remove: async () => undefined };
    },
  };
  await installBackNavigation({ events, leave, app: app as never });
  return { events, leave, pressBack: () => pressBack() };
}
const $ = <Kind extends HTMLElement>(selector: string) => document.querySelector<Kind>(selector)!;

test('each back press closes one layer, and leaves the page only if none is open', async () => {
  const { events, leave, pressBack } = await install();
  const [first, last] = [$<HTMLDialogElement>('#first'), $<HTMLDialogElement>('#last')];
  first.showModal();
  last.showModal();
  const panel = $('#camera-panel');
  // `closeTopLayer()` only clicks a close button, so the test has to supply the effect of that
  // click. Without it the panel would stay open and take every later press.
  panel.querySelector('button')!.addEventListener('click', () => {
    panel.hidden = true;
  });
  const toggle = $('#operations-toggle');
  toggle.addEventListener('click', () => toggle.setAttribute('aria-expanded', 'false'));
  const card = $('#detail');
  card.firstElementChild!.addEventListener('click', () => {
    card.hidden = true;
  });
  const isExpanded = () => toggle.getAttribute('aria-expanded') === 'true';
  // One digit for each layer. The card's digit comes last but turns to 0 before that of the
  // operations panel, which closes last.
  const open = () => [first.open, last.open, !panel.hidden, isExpanded(), !card.hidden].map(Number).join('');

  const seen = [open()];
  for (let press = 0; press < 5; press += 1) {
    pressBack();
    seen.push(open());
  }
  expect(seen).toEqual(['11111', '10111', '00111', '00011', '00010', '00000']);
  expect(leave).not.toHaveBeenCalled();
  // The click lands on the text inside the link, so this also covers the `closest()` look-up. No
  // layer is open any more, so it leaves.
  $('.airport-back b').click();
  expect(leave).toHaveBeenCalledTimes(1);
  // Removes the click listener from the document, which the tests share and which outlives the
  // replaced body.
  events.dispatchEvent(new Event('pagehide'));
});

test('does not leave the page if a dialog refuses to close', async () => {
  const { events, leave, pressBack } = await install();
  const dialog = $<HTMLDialogElement>('#last');
  // `closeTopLayer()` returns true for any open dialog, even one that stays open, so the press is
  // used up and does not leave the page.
  dialog.addEventListener('cancel', (event) => event.preventDefault());
  dialog.showModal();
  pressBack();
  expect(dialog.open).toBe(true);
  expect(leave).not.toHaveBeenCalled();
  events.dispatchEvent(new Event('pagehide'));
});
