const DOUBLE_TAP_MS = 500;
const DOUBLE_TAP_DISTANCE_PX = 30;

/**
 * Returns a function that checks whether a click is the second tap of a double tap. Call it for every click. The first
 * tap may have put another button under the finger, which the second tap must not press. Clicks by key never count.
 */
export function createDoubleTapCheck(): (click: MouseEvent) => boolean {
  let previous: MouseEvent | undefined;
  return (click) => {
    const first = previous;
    if (click.detail === 0) return false;
    previous = click;
    return (
      first !== undefined &&
      click.timeStamp - first.timeStamp < DOUBLE_TAP_MS &&
      Math.hypot(click.clientX - first.clientX, click.clientY - first.clientY) < DOUBLE_TAP_DISTANCE_PX
    );
  };
}
