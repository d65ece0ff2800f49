// @vitest-environment happy-dom
import { PerspectiveCamera, Vector3 } from 'three';
import { beforeEach, expect, test, vi } from 'vitest';
import { createLabelLayout, type LabelLayout } from './layout';
import { findFreeDetailRect, pickVisibleLabels } from './room';

const rect = (left: number, top: number, right: number, bottom: number) => ({ left, top, right, bottom });

test('the free area is above sheets and beside panels, and undefined if it would be too small', () => {
  const phone = { width: 400, height: 800 };
  const desktop = { width: 1400, height: 900 };
  const sheet = rect(10, 440, 390, 790);
  // A margin of 12 px is kept from the sheet (440 - 12 = 428) and from the sides, while the given
  // `top` of 40 is used as it is.
  expect(findFreeDetailRect({ ...phone, top: 40, obstacles: [sheet] })).toEqual(rect(12, 40, 388, 428));
  const panels = [rect(10, 70, 60, 410), rect(1050, 70, 1390, 500), rect(10, 10, 1390, 60)];
  // The panels at the sides narrow the area to 60 + 12 = 72 and 1050 - 12 = 1038. The bar along
  // the top does not lower its upper edge.
  expect(findFreeDetailRect({ ...desktop, obstacles: panels })).toEqual(rect(72, 12, 1038, 888));
  const announcement = rect(480, 650, 920, 790);
  expect(findFreeDetailRect({ ...desktop, obstacles: [...panels, announcement] })).toEqual(rect(72, 12, 1038, 638));
  expect(findFreeDetailRect({ ...phone, obstacles: [rect(0, 170, 400, 800)] })).toEqual(rect(12, 12, 388, 158));
  // 98 - 12 = 86 px of height would remain, which is too little; the 146 px of the case before are
  // enough.
  expect(findFreeDetailRect({ width: 400, height: 300, obstacles: [rect(0, 110, 400, 300)] })).toBeUndefined();
});

test('of overlapping labels, the selected one stays, then the more important one, then the first one', () => {
  const at = (element: string, left: number, priority: number, selected = false) => ({
    element,
    documentIndex: left,
    selected,
    priority,
    rect: rect(left, 100, left + 50, 120),
  });
  const labels = [at('gate', 100, 1), at('terminal', 130, 3), at('next', 186, 1), at('cut', 470, 1)];
  const room = { bounds: rect(8, 8, 492, 492), obstacles: [rect(300, 100, 330, 120)] };
  // The terminal outranks the gate it overlaps, "next" starts 6 px after the terminal ends, and
  // "cut" reaches 520, beyond the bounds at 492.
  expect([...pickVisibleLabels(labels, room)]).toEqual(['terminal', 'next']);
  labels[0]!.selected = true;
  // Selection beats the terminal's higher priority. The added label starts 4 px beside the
  // obstacle, and even priority 3 does not save it.
  expect([...pickVisibleLabels([...labels, at('under a panel', 334, 3)], room)]).toEqual(['gate', 'next']);
});

/** Callbacks of resize observers, which `draw` calls as the browser would after it has laid out the page. */
const pendingCallbacks = new Set<() => void>();
class FakeResizeObserver {
  constructor(private callback: () => void) {}
  /**
   * Queues the callback instead of calling it, as a real observer also reports a newly observed
   * element after the next layout.
   */
  observe = () => pendingCallbacks.add(this.callback);
  disconnect = () => pendingCallbacks.delete(this.callback);
  unobserve = () => {};
}
function draw(now: number): void {
  layout.prepare(now);
  layout.labels(now);
  for (const callback of pendingCallbacks) callback();
  pendingCallbacks.clear();
}

const rects = new Map<string, ReturnType<typeof rect>>();
let camera: PerspectiveCamera;
let layout: LabelLayout;

beforeEach(() => {
  // The layout looks up its panels once, when it is created, so the page must exist before that.
  // The card starts closed and the bar open.
  document.body.innerHTML = `<canvas id="viewport"></canvas><section id="detail" hidden></section>
    <div id="operations-bar"></div><div id="labels"><button id="gate" class="map-label gate"></button>
    <button id="train" class="map-label metro-train"></button></div>`;
  rects.clear();
  rects.set('viewport', rect(0, 0, 400, 800)).set('detail', rect(10, 440, 390, 790));
  rects.set('operations-bar', rect(10, 700, 390, 790));
  rects.set('gate', rect(100, 710, 150, 730)).set('train', rect(200, 300, 250, 320));
  // The test page has no real layout, so rectangles come from the map by id. Elements not listed
  // get an empty one, which the layout ignores. It must be a `function`, because `this` is the
  // measured element.
  vi.spyOn(Element.prototype, 'getBoundingClientRect').mockImplementation(function (this: Element) {
    const { left, top, right, bottom } = rects.get(this.id) ?? rect(0, 0, 0, 0);
    return new DOMRect(left, top, right - left, bottom - top);
  });
  camera = new PerspectiveCamera(38, 0.5, 5, 22_000);
  camera.position.z = 1000;
  layout = createLabelLayout({
    camera,
    canvas: document.querySelector('canvas')!,
    focus: new Vector3(),
    ResizeObserver: FakeResizeObserver as never,
  });
});

/** Where on the screen the camera's target is drawn. */
function targetY(): number {
  // Also refreshes the inverse matrix that `project` uses. The projected y runs from -1 at the
  // bottom to 1 at the top, hence the flip before scaling to 800 px.
  camera.updateMatrixWorld();
  return (0.5 - new Vector3().project(camera).y / 2) * 800;
}

test('an open card shifts the view until its centre is in the free area, and closing it undoes that', () => {
  draw(0);
  expect(camera.view?.enabled ?? false).toBe(false);

  document.getElementById('detail')!.hidden = false;
  layout.invalidate();
  // `prepare` still uses the old measurement here; the open card is measured at the end of this
  // call.
  draw(0); // triggers a layout
  draw(0);
  const wanted = (12 + 428) / 2;
  // No time has passed, which counts as one frame and covers 20% of the way: from 400 to 364, with
  // 220 as the goal.
  expect(targetY()).toBeCloseTo(400 + (wanted - 400) * 0.2);
  for (let frame = 0; frame < 60; frame += 1) layout.prepare(0);
  expect(targetY()).toBeCloseTo(wanted);

  document.getElementById('detail')!.hidden = true;
  layout.invalidate();
  for (let frame = 0; frame < 60; frame += 1) draw(0);
  // Once the remainder is below 0.25 px, the offset snaps to exactly 0, and the view offset is
  // removed altogether.
  expect(camera.view!.enabled).toBe(false);
  expect(targetY()).toBeCloseTo(400);
});

test('the view shifts as fast on a slow page as on a fast one', () => {
  draw(1000);
  document.getElementById('detail')!.hidden = false;
  layout.invalidate();
  draw(1250);
  // 500 ms count as 30 frames, which leave 0.8 ** 30 of the 180 px, about 0.2 px.
  draw(1750);
  expect(targetY()).toBeCloseTo((12 + 428) / 2, 0);
});

test('a label under a panel is hidden until the panel closes; after `dispose` nothing changes', async () => {
  const isObscured = (id: string) => document.getElementById(id)!.hasAttribute('data-map-obscured');
  draw(0);
  // The gate's label at 710 to 730 lies within the bar, which covers 700 to 790.
  expect([isObscured('gate'), isObscured('train')]).toEqual([true, false]);

  document.getElementById('operations-bar')!.hidden = true;
  await Promise.resolve(); // observers are called after the script
  draw(100);
  // The panels have been measured again, but labels are checked at intervals of 150 ms, and the
  // last check was at 0.
  expect(isObscured('gate')).toBe(true);
  camera.position.z = 4600; // trains have no labels from this distance
  draw(150);
  expect([isObscured('gate'), isObscured('train')]).toEqual([false, true]);

  document.getElementById('detail')!.hidden = false;
  layout.invalidate();
  draw(200);
  draw(216);
  expect(camera.view!.enabled).toBe(true);
  layout.dispose();
  camera.position.z = 1000;
  // The camera is near enough for train labels again and a check would be due, yet the label stays
  // hidden because `dispose` has ended the updates.
  draw(900);
  expect(camera.view!.enabled).toBe(false);
  expect(isObscured('train')).toBe(true);
});
