import { DRAWING } from './route-picture';

const ZOOM = { step: 1.3, min: 0.75, max: 5 };

export type ZoomAction = 'in' | 'out' | 'fit';

/** Lets the user zoom and move the simple drawing. It is shown while the street map is not available. */
export function createDrawingView(canvas: HTMLElement, host: HTMLElement, signal: AbortSignal) {
  let view = { x: 0, y: 0, zoom: 1 };
  /**
   * The pointer that drags the drawing. `clientX` and `clientY` are its position when the drag began, `x` and `y` the
   * offset of the view at that moment.
   */
  let pan: { pointer: number; clientX: number; clientY: number; x: number; y: number } | undefined;

  function applyView(): void {
    const centreX = DRAWING.width / 2;
    const centreY = DRAWING.height / 2;
    const transform = `translate(${centreX + view.x} ${centreY + view.y}) scale(${view.zoom}) translate(${-centreX} ${-centreY})`;
    host.querySelector('g')?.setAttribute('transform', transform);
  }

  function zoom(action: ZoomAction): void {
    if (action === 'fit') view = { x: 0, y: 0, zoom: 1 };
    else {
      const factor = action === 'in' ? ZOOM.step : 1 / ZOOM.step;
      view.zoom = Math.min(Math.max(view.zoom * factor, ZOOM.min), ZOOM.max);
    }
    applyView();
  }

  function startPan({ isPrimary, target, pointerId, clientX, clientY }: PointerEvent): void {
    const isDrawingShown = !host.hidden && host.firstChild !== null;
    const isOnButton = (target as Element).closest('button') !== null;
    if (!isPrimary || !isDrawingShown || isOnButton) return;
    pan = { pointer: pointerId, clientX, clientY, x: view.x, y: view.y };
    canvas.setPointerCapture?.(pointerId);
  }

  function continuePan({ pointerId, clientX, clientY }: PointerEvent): void {
    if (pan?.pointer !== pointerId) return;
    const unitsPerPixel = DRAWING.width / Math.max(1, host.clientWidth);
    view.x = pan.x + (clientX - pan.clientX) * unitsPerPixel;
    view.y = pan.y + (clientY - pan.clientY) * unitsPerPixel;
    applyView();
  }

  canvas.addEventListener('pointerdown', startPan, { signal });
  canvas.addEventListener('pointermove', continuePan, { signal });
  for (const name of ['pointerup', 'pointercancel']) canvas.addEventListener(name, () => (pan = undefined), { signal });

  return {
    zoom,
    show(drawing: string): void {
      host.innerHTML = drawing;
      applyView();
    },
  };
}
