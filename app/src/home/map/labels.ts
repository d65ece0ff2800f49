import { clamp } from '../../core/clamp';
import { MIN_WIDE_LAYOUT_PX, type Point } from './boxes';
import { findFreeShift, overlaps, type Rect } from './label-room';

// Sizes are in pixels on the screen, because labels keep their size while the map zooms. Everything else is in map
// units, so sizes are divided by `pxPerUnit`, the pixels per map unit.
const NARROW = { namePx: 14, codePx: 10, lineGapPx: 17, insetPx: 10, width: [110, 134], height: [56, 64] } as const;
const WIDE = { namePx: 16, codePx: 11, lineGapPx: 19, insetPx: 14, width: [140, 164], height: [56, 72] } as const;
const CORNER_RADIUS_PX = 8;
const ENTER_GAP_PX = 16;
const OUTLINE_WIDTH_PX = 2;
const LABEL_GAP_PX = 4;
const DOT_CLEARANCE_PX = 9;
const SCALE_TEXT = { size: 11, below: 14 };
/** Elements over the map. No label may be under them. */
const OVERLAYS = '#airport-map-tag, #map-hud, .map-clock';
const DOT_GAP_PX = 7; // Gap between the name of an upcoming airport and the dot below it.

type Size = { width: number; height: number };
type LabelStyle = typeof NARROW | typeof WIDE;
/**
 * Boxes in map units. `obstacles` grows during the layout: each label of an airport with a 3D page adds its box, so
 * that later labels avoid it.
 */
type LabelConstraints = { obstacles: Rect[]; visibleArea: Rect };
type Attributes = Record<string, number>;

const numberAttribute = (element: Element, name: string) => Number(element.getAttribute(name));

function setAttributes(element: Element | null, attributes: Attributes): void {
  if (!element) return;
  for (const name in attributes) element.setAttribute(name, String(attributes[name]));
}

/** Returns the point where the line from the box's centre to `point` leaves the box, or `point` if it is inside. */
function boxEdgeTowards(centre: Point, halfSize: Size, point: Point): Point {
  const dx = point.x - centre.x;
  const dy = point.y - centre.y;
  const share = Math.min(1, halfSize.width / Math.abs(dx), halfSize.height / Math.abs(dy));
  return { x: centre.x + dx * share, y: centre.y + dy * share };
}

const boxAround = ({ x, y }: Point, halfSize: Size): Rect => ({
  left: x - halfSize.width,
  top: y - halfSize.height,
  width: 2 * halfSize.width,
  height: 2 * halfSize.height,
});

/** Draws the line from an airport's dot only as far as the box around its name. */
function endLeaderAtBox(leader: Element, dot: Point, centre: Point, halfSize: Size): void {
  const end = boxEdgeTowards(centre, halfSize, dot);
  setAttributes(leader, { x2: end.x, y2: end.y });
}

/** Size of a text on the screen, and its centre relative to its anchor. */
type TextMeasure = { style: LabelStyle; centreFromAnchorPx: Point; halfSizePx: Size };

/**
 * Measures a text. One measurement for each style is enough, because the text has the same size on the screen at every
 * zoom.
 */
function createTextMeasure(textElement: SVGTextElement) {
  let lastMeasure: TextMeasure | undefined;

  function measureText(style: LabelStyle, pxPerUnit: number): TextMeasure {
    if (lastMeasure?.style === style) return lastMeasure;
    const { x, y, width, height } = textElement.getBBox();
    const measured = {
      style,
      centreFromAnchorPx: {
        x: (x + width / 2 - numberAttribute(textElement, 'x')) * pxPerUnit,
        y: (y + height / 2 - numberAttribute(textElement, 'y')) * pxPerUnit,
      },
      halfSizePx: { width: (width / 2) * pxPerUnit, height: (height / 2) * pxPerUnit },
    };
    const isHidden = width === 0;
    if (!isHidden) lastMeasure = measured; // a hidden text has no size, and is measured again later
    return measured;
  }

  return {
    reset() {
      lastMeasure = undefined;
    },
    /** Returns the text's centre relative to its anchor, and half of its size, in map units. */
    read(style: LabelStyle, pxPerUnit: number) {
      const { centreFromAnchorPx, halfSizePx } = measureText(style, pxPerUnit);
      return {
        centreFromAnchor: { x: centreFromAnchorPx.x / pxPerUnit, y: centreFromAnchorPx.y / pxPerUnit },
        halfSize: { width: halfSizePx.width / pxPerUnit, height: halfSizePx.height / pxPerUnit },
      };
    },
  };
}

/** Controls the existing label of an airport with a 3D page: a box with its name, and a line to its dot. */
function createAvailableAirportLabel(airport: Element) {
  const findPart = (name: string) => airport.querySelector(name)!;
  const boxElement = findPart('.airport-label-bg');
  const textElement = findPart('.airport-label') as SVGTextElement;
  const codeElement = findPart('.airport-label-code');
  const enterHintElement = findPart('.airport-label-enter');
  const leaderLine = findPart('.airport-leader');
  const drawnSize = { width: numberAttribute(boxElement, 'width'), height: numberAttribute(boxElement, 'height') };
  const preferredCentre = {
    x: numberAttribute(boxElement, 'x') + drawnSize.width / 2,
    y: numberAttribute(boxElement, 'y') + drawnSize.height / 2,
  };
  const dot = { x: numberAttribute(leaderLine, 'x1'), y: numberAttribute(leaderLine, 'y1') };
  const measure = createTextMeasure(textElement);

  function sizeOnMap(pxPerUnit: number, { width: [minWidth, maxWidth], height: [minHeight, maxHeight] }: LabelStyle) {
    return {
      width: clamp(drawnSize.width * pxPerUnit, minWidth, maxWidth) / pxPerUnit,
      height: clamp(drawnSize.height * pxPerUnit, minHeight, maxHeight) / pxPerUnit,
    };
  }

  /** Returns the label's preferred centre or, if an obstacle is there, the nearest free one. */
  function findFreeCentre(
    pxPerUnit: number,
    { width, height }: Size,
    { obstacles, visibleArea }: LabelConstraints,
  ): Point {
    const preferredBox = { left: preferredCentre.x - width / 2, top: preferredCentre.y - height / 2, width, height };
    const shift = findFreeShift(preferredBox, obstacles, visibleArea, LABEL_GAP_PX / pxPerUnit);
    return { x: preferredCentre.x + shift.x, y: preferredCentre.y + shift.y };
  }

  function layOutLabel(pxPerUnit: number, style: LabelStyle, constraints: LabelConstraints): void {
    const isNamedByCurrentAirportTag = airport.classList.contains('is-card-current');
    if (isNamedByCurrentAirportTag) return;
    const size = sizeOnMap(pxPerUnit, style);
    const centre = findFreeCentre(pxPerUnit, size, constraints);
    const halfSize = { width: size.width / 2, height: size.height / 2 };
    const labelBox = boxAround(centre, halfSize);
    constraints.obstacles.push(labelBox);

    const { left, top, width, height } = labelBox;
    setAttributes(boxElement, { x: left, y: top, width, height, rx: CORNER_RADIUS_PX / pxPerUnit });
    placeTexts(left + style.insetPx / pxPerUnit, centre.y, pxPerUnit, style);
    endLeaderAtBox(leaderLine, dot, centre, halfSize);
  }

  function placeTexts(left: number, centreY: number, pxPerUnit: number, style: LabelStyle): void {
    setAttributes(textElement, { x: left, 'font-size': style.namePx / pxPerUnit });
    setAttributes(codeElement, { x: left, dy: style.lineGapPx / pxPerUnit, 'font-size': style.codePx / pxPerUnit });
    setAttributes(enterHintElement, { dx: ENTER_GAP_PX / pxPerUnit, 'font-size': style.codePx / pxPerUnit });
    const { centreFromAnchor } = measure.read(style, pxPerUnit); // only now, because the text must have its new size
    setAttributes(textElement, { y: centreY - centreFromAnchor.y });
  }

  return { dot, layOutLabel, resetMeasure: measure.reset };
}

/** Returns how far a text must move up to be at least `gap` above the dot. 0 if it does not cover the dot. */
function upwardShiftToUncoverDot(dot: Point, textCentre: Point, halfSize: Size, gap: number): number {
  const clearance = halfSize.height + gap;
  const coversDot = Math.abs(dot.x - textCentre.x) < halfSize.width && Math.abs(dot.y - textCentre.y) < clearance;
  return coversDot ? textCentre.y + clearance - dot.y : 0;
}

/** Whether a text is covered by another label or an overlay, or reaches beyond the upper edge of the map. */
const isCovered = (textBox: Rect, { obstacles, visibleArea }: LabelConstraints): boolean =>
  textBox.top < visibleArea.top || obstacles.some((obstacle) => overlaps(textBox, obstacle));

/**
 * Controls the existing label of an airport that has no 3D page yet: its name, and a line to its dot. Moves the name up
 * if it would cover the dot.
 */
function createUpcomingAirportLabel(textElement: SVGTextElement) {
  const codeElement = textElement.querySelector('.upcoming-label-code');
  const leaderLine = textElement.parentElement!.querySelector('.upcoming-leader');
  const anchor = { x: numberAttribute(textElement, 'x'), y: numberAttribute(textElement, 'y') };
  const dot = leaderLine && { x: numberAttribute(leaderLine, 'x1'), y: numberAttribute(leaderLine, 'y1') };
  const measure = createTextMeasure(textElement);

  function layOutLabel(pxPerUnit: number, style: LabelStyle, constraints: LabelConstraints): void {
    setTextSizes(pxPerUnit, style);
    if (!leaderLine || !dot) return;
    const { centreFromAnchor, halfSize } = measure.read(style, pxPerUnit);
    const preferredCentre = { x: anchor.x + centreFromAnchor.x, y: anchor.y + centreFromAnchor.y };
    const shiftUp = upwardShiftToUncoverDot(dot, preferredCentre, halfSize, DOT_GAP_PX / pxPerUnit);
    const centre = { x: preferredCentre.x, y: preferredCentre.y - shiftUp };
    setAttributes(textElement, { y: anchor.y - shiftUp });
    endLeaderAtBox(leaderLine, dot, centre, halfSize);
    const isLabelCovered = isCovered(boxAround(centre, halfSize), constraints);
    textElement.parentElement!.classList.toggle('is-label-covered', isLabelCovered);
  }

  function setTextSizes(pxPerUnit: number, style: LabelStyle): void {
    setAttributes(textElement, { 'font-size': style.namePx / pxPerUnit, 'stroke-width': OUTLINE_WIDTH_PX / pxPerUnit });
    setAttributes(codeElement, { dy: style.lineGapPx / pxPerUnit, 'font-size': style.codePx / pxPerUnit });
  }

  return { layOutLabel, resetMeasure: measure.reset };
}

/** Keeps the map's labels at a constant size on the screen, and the CSS variable `--home-header-height` up to date. */
export function bindHomeLayout(): void {
  bindHeaderHeight();
  const picture = document.getElementById('island-picture') as SVGSVGElement | null;
  if (!picture) return;
  const availableLabels = [...picture.querySelectorAll('.map-airport')].map(createAvailableAirportLabel);
  const upcomingLabels = [...picture.querySelectorAll<SVGTextElement>('.upcoming-label')].map(
    createUpcomingAirportLabel,
  );
  const labels = [...availableLabels, ...upcomingLabels];
  const upcomingDots = picture.querySelectorAll('.upcoming-dot');
  const scaleFigures = picture.querySelectorAll('.map-scale text');
  const overlays = [...document.querySelectorAll(OVERLAYS)];
  let frame = 0;

  function layOutAllLabels(): void {
    cancelAnimationFrame(frame);
    frame = 0;
    const matrix = picture!.getScreenCTM();
    const pxPerUnit = matrix ? Math.hypot(matrix.a, matrix.b) : 0;
    if (!matrix || !pxPerUnit) return;
    const style = window.innerWidth >= MIN_WIDE_LAYOUT_PX ? WIDE : NARROW;
    const rectOnMap = (element: Element): Rect => {
      const { left, top, width, height } = element.getBoundingClientRect();
      return {
        left: (left - matrix.e) / pxPerUnit,
        top: (top - matrix.f) / pxPerUnit,
        width: width / pxPerUnit,
        height: height / pxPerUnit,
      };
    };
    const clearance = DOT_CLEARANCE_PX / pxPerUnit;
    const dotAreas = availableLabels.map(({ dot }) => boxAround(dot, { width: clearance, height: clearance }));
    const constraints = { obstacles: [...dotAreas, ...overlays.map(rectOnMap)], visibleArea: rectOnMap(picture!) };
    for (const label of labels) label.layOutLabel(pxPerUnit, style, constraints);
    const labelBoxes = constraints.obstacles.slice(dotAreas.length + overlays.length); // added by layOutLabel()
    for (const dot of upcomingDots) {
      const dotPoint = { left: numberAttribute(dot, 'cx'), top: numberAttribute(dot, 'cy'), width: 0, height: 0 };
      const isUnderLabel = labelBoxes.some((labelBox) => overlaps(dotPoint, labelBox));
      dot.classList.toggle('is-under-label', isUnderLabel);
    }
    for (const figure of scaleFigures)
      setAttributes(figure, { 'font-size': SCALE_TEXT.size / pxPerUnit, y: SCALE_TEXT.below / pxPerUnit });
  }
  function scheduleLayout(): void {
    if (!frame) frame = requestAnimationFrame(layOutAllLabels);
  }

  const sizeObserver = new ResizeObserver(scheduleLayout);
  // Runs at once instead of in the next frame, so that the labels move together with the map.
  const moveObserver = new MutationObserver(layOutAllLabels);
  function startObserving(): void {
    sizeObserver.observe(picture!);
    moveObserver.observe(picture!, { attributes: true, attributeFilter: ['viewBox'] });
    for (const overlay of overlays) moveObserver.observe(overlay, { attributes: true, attributeFilter: ['style'] });
    scheduleLayout();
  }

  window.addEventListener('pagehide', () => {
    sizeObserver.disconnect();
    moveObserver.disconnect();
    cancelAnimationFrame(frame);
    frame = 0;
  });
  window.addEventListener('pageshow', startObserving);
  document.fonts?.ready.then(() => {
    for (const label of labels) label.resetMeasure();
    scheduleLayout();
  });
  startObserving();
}

function bindHeaderHeight(): void {
  const header = document.getElementById('home-header');
  if (!header) return;
  const update = () =>
    document.documentElement.style.setProperty('--home-header-height', `${header.getBoundingClientRect().height}px`);
  const observer = new ResizeObserver(update);
  const startObserving = () => {
    observer.observe(header);
    update();
  };
  window.addEventListener('pagehide', () => observer.disconnect());
  window.addEventListener('pageshow', startObserving);
  startObserving();
}
