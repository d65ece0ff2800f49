import { MOUSE, TOUCH } from 'three';
import { onVisibilityChange } from '../../runtime/page/page-visibility';
import type { SceneControls } from './orbit-controls';

/**
 * A pointer that moves farther than `drag` drags the view. A click farther than `tap` from the release is not a tap.
 * Pixels.
 */
const SLACK_PX = {
  touch: { drag: 8, tap: 12 },
  pointer: { drag: 5, tap: 5 },
};
const TAP_CLICK_MS = 700;
/** Settings of the controls while a finger moves the view: it follows at once and stops with the finger. */
const TOUCH_FEEL = { enableDamping: false, rotateSpeed: 0.45, zoomSpeed: 0.85 };

export type GestureAdapter = {
  /** Whether dragging moves the view across the ground instead of rotating it. */
  readonly panMode: boolean;
  setPanMode(on: boolean): void;
  cancel(): void;
  /** Returns whether a click is the end of a tap. Each tap counts only once. */
  takeTap(click: MouseEvent): boolean;
  dispose(): void;
};

export type GestureAdapterOptions = {
  element: HTMLElement;
  controls: SceneControls;
  /** Container of the labels, which lie over the canvas. A gesture can begin on one of them. */
  labelRoot: HTMLElement | null;
  /** Called when the user begins to move the camera. */
  onManipulate(): void;
};

type Press = { x: number; y: number; touch: boolean };
type Gesture = { multi: boolean; dragged: boolean; button: number };
/** A pointer that went down on a label. It can still become a tap on the label, or a gesture. */
type Waiting = { down: PointerEvent; latest: PointerEvent };
/** `time` is the event's timestamp, because on a busy page the event is handled much later than it occurs. */
type Tap = { x: number; y: number; time: number; tolerance: number };

/**
 * Prepares pointer events for the orbit controls: applies the pan mode, adapts the settings to fingers and tells taps
 * from drags.
 */
export function createGestureAdapter({
  element,
  controls,
  labelRoot,
  onManipulate,
}: GestureAdapterOptions): GestureAdapter {
  const { enableDamping, rotateSpeed, zoomSpeed } = controls;
  const usualFeel = { enableDamping, rotateSpeed, zoomSpeed };
  const pointers = new Map<number, Press>();
  const waitingOnLabels = new Map<number, Waiting>();
  let panMode = false;
  let gesture: Gesture | null = null;
  let tap: Tap | null = null;
  let draggedAt = -Infinity;
  /**
   * True after one finger of several was lifted, or a third one added. The controls then only note the positions of the
   * fingers, so that the end of a pinch does not rotate the view.
   */
  let resting = false;

  const slackOf = ({ touch }: Press) => (touch ? SLACK_PX.touch : SLACK_PX.pointer);
  const pressOf = ({ clientX: x, clientY: y, pointerType }: PointerEvent): Press => {
    return { x, y, touch: pointerType === 'touch' };
  };
  const isDrag = ({ clientX, clientY }: PointerEvent, start: Press) =>
    Math.hypot(clientX - start.x, clientY - start.y) > slackOf(start).drag;

  function mapButtons(): void {
    controls.mouseButtons.LEFT = panMode ? MOUSE.PAN : MOUSE.ROTATE;
    controls.mouseButtons.RIGHT = panMode ? MOUSE.ROTATE : MOUSE.PAN;
    controls.touches.ONE = panMode ? TOUCH.PAN : TOUCH.ROTATE;
    controls.touches.TWO = TOUCH.DOLLY_PAN;
  }

  function press(event: PointerEvent): void {
    if (!controls.enabled) return;
    if (pointers.size === 0) {
      gesture = { multi: false, dragged: false, button: event.button || 0 };
      tap = null;
      resting = false;
    }
    const start = pressOf(event);
    if (start.touch) {
      controls.clearMotion();
      Object.assign(controls, TOUCH_FEEL);
    }
    pointers.set(event.pointerId, start);
    if (pointers.size > 1) {
      gesture!.multi = true;
      resting = pointers.size > 2;
    }
  }

  function noteDrag(event: PointerEvent, start: Press): void {
    if (!gesture || gesture.dragged || !isDrag(event, start)) return;
    gesture.dragged = true;
    onManipulate();
  }

  function move(event: PointerEvent): void {
    const start = pointers.get(event.pointerId);
    if (!start) return;
    noteDrag(event, start);
    if (!resting || !start.touch) return;
    controls.trackTouchPointer(event);
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  function release(event: PointerEvent): void {
    const start = pointers.get(event.pointerId);
    if (!start || !gesture) return;
    noteDrag(event, start);
    pointers.delete(event.pointerId);
    if (pointers.size > 0) {
      resting ||= gesture.multi;
      return;
    }
    if (gesture.dragged) draggedAt = event.timeStamp;
    if (!gesture.multi && !gesture.dragged && gesture.button === 0) {
      tap = { x: event.clientX, y: event.clientY, time: event.timeStamp, tolerance: slackOf(start).tap };
    }
    gesture = null;
    resting = false;
    Object.assign(controls, usualFeel);
  }

  function reset(): void {
    pointers.clear();
    waitingOnLabels.clear();
    gesture = null;
    tap = null;
    resting = false;
    controls.cancelInteraction();
    Object.assign(controls, usualFeel);
  }

  /**
   * Labels lie over the canvas and receive its events. A pointer that went down on a label joins the gesture when it is
   * dragged, or when a second finger touches the screen.
   */
  function waitOnLabels(event: PointerEvent): void {
    if (!controls.enabled) return;
    const onCanvas = event.target === element;
    if (labelRoot?.contains(event.target as Node)) {
      waitingOnLabels.set(event.pointerId, { down: event, latest: event });
      draggedAt = -Infinity;
    } else if (!onCanvas) return;
    const arriving = onCanvas && !pointers.has(event.pointerId) ? 1 : 0;
    if (pointers.size + waitingOnLabels.size + arriving < 2) return;
    for (const { latest } of waitingOnLabels.values()) {
      if (!join(latest)) return;
    }
  }

  function join(event: PointerEvent): boolean {
    waitingOnLabels.delete(event.pointerId);
    press(event);
    const joined = controls.adoptTouchPointer(event);
    if (!joined) reset(); // half a pinch would move the view unexpectedly
    return joined;
  }

  function followOnLabels(event: PointerEvent): void {
    const waiting = waitingOnLabels.get(event.pointerId);
    if (!waiting) return;
    waiting.latest = event;
    if (event.buttons === 0)
      waitingOnLabels.delete(event.pointerId); // was released outside the window
    else if (isDrag(event, pressOf(waiting.down)) && join(waiting.down)) move(event);
  }

  /** Some browsers send a click after a short drag, which would select the label. */
  function skipClickOfDrag(event: Event): void {
    if (event.timeStamp - draggedAt < TAP_CLICK_MS) event.stopPropagation();
  }

  function passWheelOn(event: WheelEvent): void {
    if (controls.enabled) onManipulate();
    controls.turnWheel(event);
  }

  const leaveLabels = (event: PointerEvent) => waitingOnLabels.delete(event.pointerId);
  const resetIfPressed = (event: PointerEvent) => pointers.has(event.pointerId) && reset();
  const keepPageStill = (event: Event) => event.preventDefault();

  // Listeners capture the events, so that they can change or stop them before the controls receive them.
  const listening = new AbortController();
  const first = { capture: true, passive: false, signal: listening.signal };
  element.addEventListener('pointerdown', press, first);
  element.addEventListener('pointermove', move, first);
  element.addEventListener('pointerup', release, first);
  element.addEventListener('pointercancel', reset, first);
  element.addEventListener('lostpointercapture', resetIfPressed, first);
  element.addEventListener('wheel', () => controls.enabled && onManipulate(), first);
  labelRoot?.addEventListener('wheel', passWheelOn, first);
  labelRoot?.addEventListener('click', skipClickOfDrag, first);
  labelRoot?.addEventListener('contextmenu', keepPageStill, first); // the right mouse button moves the view
  for (const type of ['gesturestart', 'gesturechange', 'gestureend']) {
    element.addEventListener(type, keepPageStill, first); // some browsers would zoom the page
  }
  document.addEventListener('pointerdown', waitOnLabels, first);
  document.addEventListener('pointermove', followOnLabels, first);
  document.addEventListener('pointerup', leaveLabels, first);
  document.addEventListener('pointercancel', leaveLabels, first);
  onVisibilityChange((seen) => seen || reset(), first.signal);
  for (const type of ['blur', 'orientationchange', 'pagehide']) {
    // without capture, because that would also report when an element loses the focus
    window.addEventListener(type, reset, { signal: listening.signal });
  }
  mapButtons();

  return {
    get panMode() {
      return panMode;
    },
    setPanMode(on) {
      reset();
      panMode = on;
      mapButtons();
    },
    cancel: reset,
    takeTap({ clientX, clientY, button, timeStamp }) {
      const ended = tap;
      tap = null;
      if (!ended || button || timeStamp - ended.time >= TAP_CLICK_MS) return false;
      return Math.hypot(clientX - ended.x, clientY - ended.y) <= ended.tolerance;
    },
    dispose() {
      reset();
      listening.abort();
    },
  };
}

const MOUSE_QUERY = '(any-hover: hover) and (any-pointer: fine)';

/** Returns the media query for devices with a mouse. */
export const queryMouse = (): MediaQueryList => matchMedia(MOUSE_QUERY);

const GESTURE_HINTS = {
  mouse: {
    rotate: '左鍵 360° 旋轉 · 右鍵平移 · 滾輪縮放 · 方向鍵平移',
    pan: '左鍵平移 · 右鍵 360° 旋轉 · 滾輪縮放 · 方向鍵平移',
  },
  touch: { rotate: '單指 360° 旋轉 · 雙指平移與縮放', pan: '單指平移 · 雙指平移與縮放' },
};

export function updateGestureHint(pan = false): void {
  const hint = document.getElementById('gesture-hint');
  const texts = GESTURE_HINTS[queryMouse().matches ? 'mouse' : 'touch'];
  if (hint) hint.textContent = texts[pan ? 'pan' : 'rotate'];
}
