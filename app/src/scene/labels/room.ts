/** A rectangle in CSS pixels, relative to the canvas. */
export type ScreenRect = { left: number; top: number; right: number; bottom: number };

const EDGE_PX = 12;
/**
 * A panel counts as a bottom sheet if it begins below `minTop`, and is at least `minWidth` wide or covers the middle of
 * the canvas. Both limits are shares of the canvas's size.
 */
const BOTTOM_SHEET = { minWidth: 0.55, minTop: 0.2 };
/**
 * A panel narrower than `BOTTOM_SHEET.minWidth` counts as a side panel if it is at least `minHeight` high. It is at the
 * right if its left edge is right of `startsRightOf`, and at the left if its right edge is left of `endsLeftOf`.
 */
const SIDE_PANEL = { minHeight: 0.3, startsRightOf: 0.5, endsLeftOf: 0.35 };
const MIN_PX = { width: 80, height: 100 };
const LABEL_MARGIN_PX = 5;

/** Returns the area of the canvas that the page's panels leave free, or undefined if it is too small. */
export function findFreeDetailRect({
  width,
  height,
  top = 0,
  obstacles,
}: {
  width: number;
  height: number;
  top?: number;
  obstacles: readonly ScreenRect[];
}): ScreenRect | undefined {
  const free = { left: EDGE_PX, top: Math.max(EDGE_PX, top), right: width - EDGE_PX, bottom: height - EDGE_PX };
  for (const box of obstacles) {
    const isWide = box.right - box.left >= width * BOTTOM_SHEET.minWidth;
    const coversCentre = isWide || (box.left < width / 2 && box.right > width / 2);
    const isBottomSheet = coversCentre && box.top > height * BOTTOM_SHEET.minTop;
    const isSidePanel = !isWide && box.bottom - box.top >= height * SIDE_PANEL.minHeight;
    const isAtRight = box.left >= width * SIDE_PANEL.startsRightOf;
    const isAtLeft = box.right <= width * SIDE_PANEL.endsLeftOf;
    if (isBottomSheet) free.bottom = Math.min(free.bottom, box.top - EDGE_PX);
    else if (isSidePanel && isAtRight) free.right = Math.min(free.right, box.left - EDGE_PX);
    else if (isSidePanel && isAtLeft) free.left = Math.max(free.left, box.right + EDGE_PX);
  }
  const hasRoom = free.right - free.left >= MIN_PX.width && free.bottom - free.top >= MIN_PX.height;
  return hasRoom ? free : undefined;
}

const rectsOverlap = (a: ScreenRect, b: ScreenRect, margin = 0): boolean =>
  a.left < b.right + margin && a.right > b.left - margin && a.top < b.bottom + margin && a.bottom > b.top - margin;

const isInside = (inner: ScreenRect, outer: ScreenRect) =>
  inner.left >= outer.left && inner.top >= outer.top && inner.right <= outer.right && inner.bottom <= outer.bottom;

export type LabelCandidate<Label> = {
  element: Label;
  /** Position among all labels in the document. */
  documentIndex: number;
  selected: boolean;
  priority: number;
  rect: ScreenRect;
};

/**
 * Returns the labels that overlap neither panels nor more important labels. The selected label is the most important
 * one, then `priority` decides, then the order in the document.
 */
export function pickVisibleLabels<Label>(
  candidates: readonly LabelCandidate<Label>[],
  { bounds, obstacles }: { bounds: ScreenRect; obstacles: readonly ScreenRect[] },
): Set<Label> {
  const ranked = [...candidates].sort(
    (a, b) => Number(b.selected) - Number(a.selected) || b.priority - a.priority || a.documentIndex - b.documentIndex,
  );
  const occupied = [...obstacles];
  const visible = new Set<Label>();
  for (const { element, rect } of ranked) {
    if (!isInside(rect, bounds) || occupied.some((other) => rectsOverlap(rect, other, LABEL_MARGIN_PX))) continue;
    occupied.push(rect);
    visible.add(element);
  }
  return visible;
}
