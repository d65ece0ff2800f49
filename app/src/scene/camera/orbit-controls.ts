import { EventDispatcher, MathUtils, MOUSE, type PerspectiveCamera, Spherical, TOUCH, Vector3 } from 'three';

type DragAction = 'rotate' | 'dolly' | 'pan' | 'dollyPan';

const MOUSE_ACTIONS: Record<MOUSE, DragAction> = {
  [MOUSE.ROTATE]: 'rotate',
  [MOUSE.DOLLY]: 'dolly',
  [MOUSE.PAN]: 'pan',
};
const MOUSE_BUTTONS = ['LEFT', 'MIDDLE', 'RIGHT'] as const;
const TOUCH_ACTIONS: Partial<Record<TOUCH, DragAction>> = {
  [TOUCH.ROTATE]: 'rotate',
  [TOUCH.PAN]: 'pan',
  [TOUCH.DOLLY_PAN]: 'dollyPan',
};

/** `dampingFactor` is the share of its remaining movement that the camera makes in a frame of this length. */
const FRAME_MS = 1000 / 60;
const ZOOM_PER_PIXEL = -Math.log(0.95) / 100; // one notch of the wheel, about 100 px, zooms by 5 %
const WHEEL_UNIT_PX = [1, 16, 100]; // by the event's unit: pixels, lines or pages
const PINCH = { maxPx: 50, gain: 10 }; // trackpads report a pinch as small wheel steps with the Control key
const MIN_MOVEMENT = 1e-5; // movements below this are invisible: radians, or metres per metre of distance
const ROUNDING = 1e-9;

/**
 * Rotates, moves and zooms a camera around a target point by mouse, fingers and wheel. The camera moves only in
 * `update`. At rest its position stays exactly the same, so that others can detect that the view has not changed.
 */
export class SceneControls extends EventDispatcher<{ start: object }> {
  enabled = true;
  readonly target = new Vector3();
  minDistance = 0;
  maxDistance = Infinity;
  /** Limits of the angle between the vertical and the direction to the camera, radians. */
  minPolarAngle = 0;
  maxPolarAngle = Math.PI;
  enableDamping = false;
  dampingFactor = 0.05;
  rotateSpeed = 1;
  zoomSpeed = 1;
  panSpeed = 1;
  mouseButtons = { LEFT: MOUSE.ROTATE, MIDDLE: MOUSE.DOLLY, RIGHT: MOUSE.PAN };
  touches = { ONE: TOUCH.ROTATE, TWO: TOUCH.DOLLY_PAN };

  readonly #camera: PerspectiveCamera;
  readonly #element: HTMLElement;
  readonly #clock: () => number;
  readonly #listening = new AbortController();

  readonly #pointers = new Map<number, { x: number; y: number }>();
  #drag: DragAction | undefined;
  #heightPx = 1; // of the element. Read once per gesture, because reading it forces a layout.

  // Movements that the user has made and the camera has not followed yet.
  #turn = 0;
  #tilt = 0;
  #zoom = 0; // logarithm of the zoom factor
  readonly #pan = new Vector3();
  #updatedAt: number;
  readonly #offset = new Spherical();
  readonly #step = new Vector3();

  constructor(camera: PerspectiveCamera, element: HTMLElement, clock = () => performance.now()) {
    super();
    this.#camera = camera;
    this.#element = element;
    this.#clock = clock;
    this.#updatedAt = clock();
    element.style.touchAction = 'none';
    const { signal } = this.#listening;
    element.addEventListener('pointerdown', (event) => this.#onPointerDown(event), { signal });
    element.addEventListener('pointermove', (event) => this.#onPointerMove(event), { signal });
    element.addEventListener('pointerup', (event) => this.#onPointerUp(event), { signal });
    element.addEventListener('pointercancel', (event) => this.#onPointerUp(event), { signal });
    element.addEventListener('wheel', (event) => this.turnWheel(event), { signal, passive: false });
    const onContextMenu = (event: Event) => {
      if (this.enabled) event.preventDefault();
    };
    element.addEventListener('contextmenu', onContextMenu, { signal });
  }

  /**
   * Continues the pending movement by the time since the last call, keeps the camera within its limits and turns it to
   * the target.
   */
  update(): void {
    const now = this.#clock();
    const frames = (now - this.#updatedAt) / FRAME_MS;
    this.#updatedAt = now;
    const { position } = this.#camera;
    const offset = this.#offset.setFromVector3(this.#step.subVectors(position, this.target));
    const settled = this.#isSettled(offset.radius);
    if (!settled || this.#isOutside(offset)) {
      const share = this.enableDamping && !settled ? 1 - (1 - this.dampingFactor) ** frames : 1;
      offset.theta += this.#turn * share;
      offset.phi = MathUtils.clamp(offset.phi + this.#tilt * share, this.minPolarAngle, this.maxPolarAngle);
      offset.radius = MathUtils.clamp(offset.radius * Math.exp(this.#zoom * share), this.minDistance, this.maxDistance);
      this.target.addScaledVector(this.#pan, share);
      position.setFromSpherical(offset.makeSafe()).add(this.target);
      this.#scalePendingMovement(1 - share);
    }
    this.#camera.lookAt(this.target);
  }

  /** Returns the angle around the vertical axis from +z towards +x, radians. */
  getAzimuthalAngle(): number {
    return this.#offset.setFromVector3(this.#step.subVectors(this.#camera.position, this.target)).theta;
  }

  /** Ends the current gesture. Fingers that are still down are ignored until they are lifted. */
  cancelInteraction(): void {
    this.#pointers.clear();
    this.#drag = undefined;
  }

  /** Removes the movement that would follow the last gesture. */
  clearMotion(): void {
    this.#scalePendingMovement(0);
  }

  /** Updates a finger's stored position without moving the view. */
  rememberTouchPosition({ pointerId, clientX, clientY }: PointerEvent): void {
    const pointer = this.#pointers.get(pointerId);
    if (!pointer) return;
    pointer.x = clientX;
    pointer.y = clientY;
  }

  /**
   * Takes over a pointer that went down on another element. Returns false if the browser no longer knows the pointer.
   */
  adoptTouchPointer(event: PointerEvent): boolean {
    if (!this.enabled) return false;
    try {
      this.#onPointerDown(event);
      return true;
    } catch (cause) {
      console.warn('A finger could not join the gesture', cause);
      return false;
    }
  }

  /** Zooms. Also called for wheel events of elements that cover the canvas. */
  turnWheel(event: WheelEvent): void {
    if (!this.enabled) return;
    event.preventDefault();
    this.dispatchEvent({ type: 'start' });
    const pixels = event.deltaY * WHEEL_UNIT_PX[event.deltaMode]!;
    const isPinch = event.ctrlKey && Math.abs(pixels) < PINCH.maxPx;
    this.#zoom += pixels * (isPinch ? PINCH.gain : 1) * ZOOM_PER_PIXEL * this.zoomSpeed;
  }

  dispose(): void {
    this.#listening.abort();
    this.cancelInteraction();
  }

  #onPointerDown(event: PointerEvent): void {
    if (!this.enabled) return;
    this.#element.setPointerCapture(event.pointerId);
    if (this.#pointers.size === 0) this.#heightPx = Math.max(1, this.#element.clientHeight);
    this.#pointers.set(event.pointerId, { x: event.clientX, y: event.clientY });
    this.#drag = event.pointerType === 'touch' ? this.#chooseTouchAction() : this.#chooseMouseAction(event);
    if (this.#drag) this.dispatchEvent({ type: 'start' });
  }

  #chooseTouchAction(): DragAction | undefined {
    if (this.#pointers.size === 1) return TOUCH_ACTIONS[this.touches.ONE];
    return this.#pointers.size === 2 ? TOUCH_ACTIONS[this.touches.TWO] : undefined;
  }

  /** A modifier key swaps rotating and panning. */
  #chooseMouseAction({ button, ctrlKey, metaKey, shiftKey }: PointerEvent): DragAction | undefined {
    const name = MOUSE_BUTTONS[button];
    const drag = name && MOUSE_ACTIONS[this.mouseButtons[name]];
    if (!drag || drag === 'dolly' || !(ctrlKey || metaKey || shiftKey)) return drag;
    return drag === 'pan' ? 'rotate' : 'pan';
  }

  #onPointerMove(event: PointerEvent): void {
    const pointer = this.#pointers.get(event.pointerId);
    if (!pointer || !this.enabled) return;
    const x = (event.clientX - pointer.x) / this.#pointers.size; // the view follows the centre between the fingers
    const y = (event.clientY - pointer.y) / this.#pointers.size;
    const fingerDistance = this.#measureFingerDistance();
    this.rememberTouchPosition(event);
    if (this.#drag === 'rotate') this.#rotateBy(x, y);
    else if (this.#drag === 'dolly') this.#zoom += y * ZOOM_PER_PIXEL * this.zoomSpeed;
    else if (this.#drag) this.#panBy(x, y);
    if (this.#drag === 'dollyPan')
      this.#zoom += Math.log(fingerDistance / this.#measureFingerDistance()) * this.zoomSpeed;
  }

  #onPointerUp({ pointerId }: PointerEvent): void {
    if (this.#pointers.delete(pointerId)) this.#drag = this.#chooseTouchAction();
  }

  /** Distance between two fingers, pixels. */
  #measureFingerDistance(): number {
    const [first, second] = this.#pointers.values();
    return first && second ? Math.max(1, Math.hypot(first.x - second.x, first.y - second.y)) : 1;
  }

  /** Dragging across the height of the view is a full turn. */
  #rotateBy(x: number, y: number): void {
    const angle = (2 * Math.PI * this.rotateSpeed) / this.#heightPx;
    this.#turn -= x * angle;
    this.#tilt -= y * angle;
  }

  /** Moves camera and target parallel to the ground. */
  #panBy(x: number, y: number): void {
    const azimuth = this.getAzimuthalAngle();
    const halfView = Math.tan(MathUtils.degToRad(this.#camera.fov) / 2);
    const metres = (2 * this.#offset.radius * halfView * this.panSpeed) / this.#heightPx;
    this.#pan.x -= (Math.cos(azimuth) * x + Math.sin(azimuth) * y) * metres;
    this.#pan.z += (Math.sin(azimuth) * x - Math.cos(azimuth) * y) * metres;
  }

  #isSettled(distance: number): boolean {
    const turning = Math.abs(this.#turn) + Math.abs(this.#tilt) + Math.abs(this.#zoom);
    return turning < MIN_MOVEMENT && this.#pan.length() < MIN_MOVEMENT * distance;
  }

  #isOutside({ phi, radius }: Spherical): boolean {
    return (
      phi < this.minPolarAngle - ROUNDING ||
      phi > this.maxPolarAngle + ROUNDING ||
      radius < this.minDistance * (1 - ROUNDING) ||
      radius > this.maxDistance * (1 + ROUNDING)
    );
  }

  #scalePendingMovement(share: number): void {
    this.#turn *= share;
    this.#tilt *= share;
    this.#zoom *= share;
    this.#pan.multiplyScalar(share);
  }
}

export const createSceneControls = (camera: PerspectiveCamera, element: HTMLElement): SceneControls =>
  new SceneControls(camera, element);
