/** Place of a label on the screen, CSS pixels. */
export type LabelBox = { x: number; y: number; w: number; h: number };

const HEIGHT_PX = 24;
const SHIFTS_PX = [0, -28, 28, -56, 56];
const EDGE_PX = { side: 4, vertical: 14 };
const GAP_PX = { x: 5, y: 26 };

/**
 * Returns the free place nearest to (x, y), directly above or below it, for the label of a terminal. Undefined if there
 * is none.
 */
export function terminalLabelSlot(
  x: number,
  y: number,
  width: number,
  placed: readonly LabelBox[],
  view: { width: number; height: number },
): LabelBox | undefined {
  if (x - width / 2 < EDGE_PX.side || x + width / 2 > view.width - EDGE_PX.side) return undefined;
  const isFree = (centreY: number) =>
    centreY >= EDGE_PX.vertical &&
    centreY <= view.height - EDGE_PX.vertical &&
    !placed.some((box) => {
      const minDistanceX = (box.w + width) / 2 + GAP_PX.x;
      return Math.abs(box.x - x) < minDistanceX && Math.abs(box.y - centreY) < GAP_PX.y;
    });
  const shift = SHIFTS_PX.find((pixels) => isFree(y + pixels));
  return shift === undefined ? undefined : { x, y: y + shift, w: width, h: HEIGHT_PX };
}
