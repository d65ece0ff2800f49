// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { layoutToolPanels, wrapToolPanelBody } from './tool-panels';

type Box = [left: number, top: number, right: number, bottom: number];

const root = document.documentElement;
/**
 * The timer lets mutation observers report first. The frame requested after it then comes behind
 * the frames that were requested earlier.
 */
const frame = () => new Promise((done) => setTimeout(() => requestAnimationFrame(done), 5));
const lengths = () =>
  ['top', 'left', 'width', 'max-height'].map((name) => root.style.getPropertyValue(`--app-tool-panel-${name}`));

/** Calls back in the next frame. */
class Sizes {
  constructor(private tell: () => void) {}
  observe = () => requestAnimationFrame(this.tell);
  disconnect() {}
}

/**
 * Puts a fresh page in place and starts the layout. The stubs must be set before
 * `layoutToolPanels` runs, because it creates its observers and attaches its viewport listeners at
 * once.
 */
function openPage(width: number, boxes: Record<string, Box>): void {
  // The layout writes its variables to the root element, which outlives the body's content, so
  // values from the previous test have to be cleared.
  root.removeAttribute('style');
  document.body.innerHTML = `<nav class="scene-tools"><button aria-controls="layer-panel"></button></nav>
    <div class="scene-status"></div><div id="locate-me"></div><div id="operations-bar"></div>
    <section id="layer-panel" hidden><header class="panel-heading"></header><p>圖層</p></section>`;
  vi.stubGlobal(
    'visualViewport',
    Object.assign(new EventTarget(), { offsetLeft: 0, offsetTop: 0, width, height: 844 }),
  );
  vi.stubGlobal('ResizeObserver', Sizes);
  vi.spyOn(Element.prototype, 'getBoundingClientRect').mockImplementation(function (this: Element) {
    // Boxes are found by id, or by class for elements without an id. Anything not listed measures
    // zero and therefore counts as invisible.
    const [left, top, right, bottom] = boxes[this.id || this.className] ?? [0, 0, 0, 0];
    return new DOMRect(left, top, right - left, bottom - top);
  });
  layoutToolPanels();
}

afterEach(() => {
  // Makes the layout of this test disconnect its observers and listeners, which would otherwise go
  // on reacting to the next test's page. It comes before the stubs are removed, while the page is
  // still as the layout knew it.
  window.dispatchEvent(new Event('pagehide'));
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const BOXES: Record<string, Box> = {
  'scene-tools': [10, 68, 60, 400],
  'scene-status': [72, 0, 200, 36],
  'locate-me': [330, 500, 378, 548],
  'operations-bar': [10, 770, 380, 830],
  'layer-panel': [72, 68, 376, 300],
};

// The left edge is 60 + 12 = 72. At 390 px the width is 390 - 14 - 72 = 304, while at 1200 px the
// 1114 px available are capped at 330. The lowest usable point is 12 px above `locate-me`, at 488,
// so the height is 488 - 68 = 420.
test.each([
  { width: 390, expected: ['68px', '72px', '304px', '420px'] },
  { width: 1200, expected: ['68px', '72px', '330px', '420px'] },
])(
  'places panels next to the tool bar and above the controls at the bottom, $width px wide',
  async ({ width, expected }) => {
    openPage(width, BOXES);
    await frame();
    expect(lengths()).toEqual(expected);
    expect(root.hasAttribute('data-app-tool-panel-open')).toBe(false);
  },
);

test('leaves room for status messages below an open panel, and marks its button', async () => {
  openPage(390, BOXES);
  document.getElementById('layer-panel')!.hidden = false;
  await frame();
  expect(root.hasAttribute('data-app-tool-panel-open')).toBe(true);
  expect(lengths()[3]).toBe('360px'); // 36 px of messages, and a gap above and below
  // The open panel ends at 300, and the messages start one gap of 12 px below it.
  expect(root.style.getPropertyValue('--app-tool-status-top')).toBe('312px');
  expect(document.querySelector('button')!.getAttribute('aria-expanded')).toBe('true');
});

test('moves the focus into a panel that was opened by keyboard, and back to its button when the panel closes', async () => {
  openPage(1200, BOXES);
  const panel = document.getElementById('layer-panel')!;
  const button = document.querySelector('button')!;
  panel.firstElementChild!.innerHTML = '<button id="close-layers"></button>';
  // This listener sits on the button itself, so it opens the panel before the click bubbles up to
  // the tool bar, where the focus is moved only into a panel that is already open.
  button.addEventListener('click', () => panel.toggleAttribute('hidden'));
  button.focus();
  button.dispatchEvent(new MouseEvent('click', { detail: 0, bubbles: true })); // as the Enter key does
  expect(document.activeElement!.id).toBe('close-layers');
  panel.hidden = true;
  // Closing is noticed by a mutation observer, so the focus returns later, unlike the move into
  // the panel, which happens during the click.
  await frame();
  expect(document.activeElement).toBe(button);
  // The panel opens again, but a click count of 1 marks a pointer, so the focus must stay on the
  // button.
  button.dispatchEvent(new MouseEvent('click', { detail: 1, bubbles: true })); // a tap
  expect(document.activeElement).toBe(button);
});

test('lays out panels that are added or rendered again later', async () => {
  openPage(390, BOXES);
  const panel = document.createElement('section');
  panel.id = 'airport-music-panel';
  panel.innerHTML = '<header class="panel-heading"></header><p>一</p>';
  document.body.append(panel);
  await frame();
  // The first class comes from the layout and the second from the wrapper, so both have handled
  // the new panel.
  expect(panel.className).toBe('app-scene-tool-panel app-fixed-tool-panel');
  // The text lands beside the scrolling body at first, and the wrapper's observer then moves it
  // inside.
  panel.append('二');
  await frame();
  expect([...panel.children].map(({ className }) => className)).toEqual(['panel-heading', 'app-scene-tool-body']);
  expect(panel.lastElementChild!.textContent).toBe('一二');
});

// With no boxes the tool bar has a width of 0, and the layout returns before it writes any
// variable.
test('measures nothing while the tool bar is hidden', async () => {
  openPage(390, {});
  await frame();
  expect(lengths()).toEqual(['', '', '', '']);
});

test("moves added content into the panel's body, and drops the old content when the panel is rendered again", async () => {
  document.body.innerHTML = '<section><header class="panel-heading">捷運</header><p>列車</p></section>';
  const panel = document.querySelector('section')!;
  const { dispose } = wrapToolPanelBody(panel);
  panel.insertAdjacentHTML('beforeend', '<p>車站</p>');
  await new Promise((done) => setTimeout(done));
  expect(panel.lastElementChild!.textContent).toBe('列車車站');
  // This removes the wrapper's body element too. The wrapper empties that element before putting
  // it back, so the train entry does not return and two children remain: the heading and the body.
  panel.innerHTML = '<header class="panel-heading">公車</header><p>月台</p>';
  await new Promise((done) => setTimeout(done));
  expect([panel.children.length, panel.textContent]).toEqual([2, '公車月台']);
  dispose();
});
