import { MOUSE, TOUCH } from 'three';
import { onVisibilityChange } from '../../runtime/page/page-visibility';
import type { SceneControls } from './orbit-controls';

/**
 * A pointer that moves farther than `drag` moves the view. A click event belongs to a tap, and selects something, only
 * if it is at most `tap` away from where the pointer was released.
 */
const MAX_MOVE_PX = {
  touch: { drag: 8, tap: 12 },
  pointer: { drag: 5, tap: 5 },
};
const TAP_CLICK_MS = 700;
/** Settings of the controls while a finger moves the view: it follows at once and stops with the finger. */
const TOUCH_SETTINGS = { enableDamping: false, rotateSpeed: 0.45, zoomSpeed: 0.85 };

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
type Gesture = { hasManyPointers: boolean; isDrag: boolean; button: number };
/** A pointer that went down on a label. It can still become a tap on the label, or a gesture. */
type WaitingPointer = { down: PointerEvent; latest: PointerEvent };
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
  const usualSettings = { enableDamping, rotateSpeed, zoomSpeed };
  const pointers = new Map<number, Press>();
  const pointersOnLabels = new Map<number, WaitingPointer>();
  let panMode = false;
  let gesture: Gesture | null = null;
  let tap: Tap | null = null;
  let draggedAt = -Infinity;
  /**
   * True after one finger of several was lifted, or a third one added. The controls then only note the positions of the
   * fingers, so that the end of a pinch does not rotate the view.
   */
  let isViewFrozen = false;

  const maxMoveOf = ({ touch }: Press) => (touch ? MAX_MOVE_PX.touch : MAX_MOVE_PX.pointer);
  const toPress = ({ clientX: x, clientY: y, pointerType }: PointerEvent): Press => {
    return { x, y, touch: pointerType === 'touch' };
  };
  const isDrag = ({ clientX, clientY }: PointerEvent, start: Press) =>
    Math.hypot(clientX - start.x, clientY - start.y) > maxMoveOf(start).drag;

  /** Sets what the mouse buttons and the fingers do. */
  function assignPointerActions(): void {
    controls.mouseButtons.LEFT = panMode ? MOUSE.PAN : MOUSE.ROTATE;
    controls.mouseButtons.RIGHT = panMode ? MOUSE.ROTATE : MOUSE.PAN;
    controls.touches.ONE = panMode ? TOUCH.PAN : TOUCH.ROTATE;
    controls.touches.TWO = TOUCH.DOLLY_PAN;
  }

  function onPointerDown(event: PointerEvent): void {
    if (!controls.enabled) return;
    if (pointers.size === 0) {
      gesture = { hasManyPointers: false, isDrag: false, button: event.button || 0 };
      tap = null;
      isViewFrozen = false;
    }
    const start = toPress(event);
    if (start.touch) {
      controls.clearMotion();
      Object.assign(controls, TOUCH_SETTINGS);
    }
    pointers.set(event.pointerId, start);
    if (pointers.size > 1) {
      gesture!.hasManyPointers = true;
      const isPinch = pointers.size === 2;
      isViewFrozen = !isPinch;
    }
  }

  function detectDrag(event: PointerEvent, start: Press): void {
    if (!gesture || gesture.isDrag || !isDrag(event, start)) return;
    gesture.isDrag = true;
    onManipulate();
  }

  function onPointerMove(event: PointerEvent): void {
    const start = pointers.get(event.pointerId);
    if (!start) return;
    detectDrag(event, start);
    const mustNotMoveView = isViewFrozen && start.touch;
    if (!mustNotMoveView) return;
    controls.rememberTouchPosition(event);
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  function onPointerUp(event: PointerEvent): void {
    const start = pointers.get(event.pointerId);
    if (!start || !gesture) return;
    detectDrag(event, start);
    pointers.delete(event.pointerId);
    if (pointers.size > 0) {
      isViewFrozen = true;
      return;
    }
    if (gesture.isDrag) draggedAt = event.timeStamp;
    if (!gesture.hasManyPointers && !gesture.isDrag && gesture.button === 0) {
      tap = { x: event.clientX, y: event.clientY, time: event.timeStamp, tolerance: maxMoveOf(start).tap };
    }
    gesture = null;
    isViewFrozen = false;
    Object.assign(controls, usualSettings);
  }

  function resetGesture(): void {
    pointers.clear();
    pointersOnLabels.clear();
    gesture = null;
    tap = null;
    isViewFrozen = false;
    controls.cancelInteraction();
    Object.assign(controls, usualSettings);
  }

  /**
   * Labels lie over the canvas and receive its events. A pointer that went down on a label joins the gesture when it is
   * dragged, or when a second finger touches the screen.
   */
  function onDocumentPointerDown(event: PointerEvent): void {
    if (!controls.enabled) return;
    const isOnCanvas = event.target === element;
    const isOnLabel = labelRoot?.contains(event.target as Node);
    if (!isOnCanvas && !isOnLabel) return;
    if (isOnLabel) {
      pointersOnLabels.set(event.pointerId, { down: event, latest: event });
      draggedAt = -Infinity;
    }
    const pressedPointers = [...pointers.keys(), ...pointersOnLabels.keys()];
    const isAnotherPressed = pressedPointers.some((id) => id !== event.pointerId);
    if (isAnotherPressed) addLabelPointersToGesture();
  }

  function addLabelPointersToGesture(): void {
    for (const { latest } of pointersOnLabels.values()) {
      if (!handToControls(latest)) return;
    }
  }

  /**
   * Lets a pointer that went down on a label move the view. Returns false if the browser no longer knows the pointer.
   */
  function handToControls(event: PointerEvent): boolean {
    pointersOnLabels.delete(event.pointerId);
    onPointerDown(event);
    const isAccepted = controls.adoptTouchPointer(event);
    if (!isAccepted) resetGesture(); // if the controls knew only one of two fingers, the view would jump
    return isAccepted;
  }

  function onDocumentPointerMove(event: PointerEvent): void {
    const pointerOnLabel = pointersOnLabels.get(event.pointerId);
    if (!pointerOnLabel) return;
    pointerOnLabel.latest = event;
    const wasReleasedOutsideWindow = event.buttons === 0;
    if (wasReleasedOutsideWindow) {
      pointersOnLabels.delete(event.pointerId);
      return;
    }
    if (!isDrag(event, toPress(pointerOnLabel.down))) return;
    const isAccepted = handToControls(pointerOnLabel.down);
    if (isAccepted) onPointerMove(event);
  }

  /** Some browsers send a click after a short drag, which would select the label. */
  function stopClickAfterDrag(event: Event): void {
    if (event.timeStamp - draggedAt < TAP_CLICK_MS) event.stopPropagation();
  }

  function onWheel(): void {
    if (controls.enabled) onManipulate();
  }

  function onLabelWheel(event: WheelEvent): void {
    onWheel();
    controls.turnWheel(event);
  }

  function onLostPointerCapture(event: PointerEvent): void {
    if (pointers.has(event.pointerId)) resetGesture();
  }

  const forgetPointerOnLabel = (event: PointerEvent) => pointersOnLabels.delete(event.pointerId);
  const preventDefault = (event: Event) => event.preventDefault();

  // Listeners capture the events, so that they can change or stop them before the controls receive them.
  const abortController = new AbortController();
  const listenerOptions = { capture: true, passive: false, signal: abortController.signal };
  element.addEventListener('pointerdown', onPointerDown, listenerOptions);
  element.addEventListener('pointermove', onPointerMove, listenerOptions);
  element.addEventListener('pointerup', onPointerUp, listenerOptions);
  element.addEventListener('pointercancel', resetGesture, listenerOptions);
  element.addEventListener('lostpointercapture', onLostPointerCapture, listenerOptions);
  element.addEventListener('wheel', onWheel, listenerOptions);
  labelRoot?.addEventListener('wheel', onLabelWheel, listenerOptions);
  labelRoot?.addEventListener('click', stopClickAfterDrag, listenerOptions);
  labelRoot?.addEventListener('contextmenu', preventDefault, listenerOptions); // the right mouse button moves the view
  for (const type of ['gesturestart', 'gesturechange', 'gestureend']) {
    element.addEventListener(type, preventDefault, listenerOptions); // some browsers would zoom the page
  }
  document.addEventListener('pointerdown', onDocumentPointerDown, listenerOptions);
  document.addEventListener('pointermove', onDocumentPointerMove, listenerOptions);
  document.addEventListener('pointerup', forgetPointerOnLabel, listenerOptions);
  document.addEventListener('pointercancel', forgetPointerOnLabel, listenerOptions);
  onVisibilityChange((isVisible) => {
    if (!isVisible) resetGesture();
  }, listenerOptions.signal);
  for (const type of ['blur', 'orientationchange', 'pagehide']) {
    // without capture, because that would also report when an element loses the focus
    window.addEventListener(type, resetGesture, { signal: abortController.signal });
  }
  assignPointerActions();

  return {
    get panMode() {
      return panMode;
    },
    setPanMode(on) {
      resetGesture();
      panMode = on;
      assignPointerActions();
    },
    cancel: resetGesture,
    takeTap({ clientX, clientY, button, timeStamp }) {
      const lastTap = tap;
      tap = null;
      if (!lastTap || button || timeStamp - lastTap.time >= TAP_CLICK_MS) return false;
      return Math.hypot(clientX - lastTap.x, clientY - lastTap.y) <= lastTap.tolerance;
    },
    dispose() {
      resetGesture();
      abortController.abort();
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
