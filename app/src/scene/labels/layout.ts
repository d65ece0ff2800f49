import type { PerspectiveCamera, Vector3 } from 'three';
import { createLayoutReader } from '../../runtime/page/after-layout';
import { findFreeDetailRect, type LabelCandidate, pickVisibleLabels, type ScreenRect } from './room';

const PANELS = [
  '.topbar',
  '.scene-tools',
  '.scene-status',
  '#operations-bar',
  '.app-map-detail-shell',
  '#detail',
  '#boarding-announcement',
  '.map-footer',
];
/** Further elements that hide the labels under them. Only `PANELS` also shift the centre of the view. */
const OTHER_OBSTACLES = '.tool-panel, .scene-corner, #follow-status';
const EDGE_PX = 8;
const LABEL_CHECK_INTERVAL_MS = 150;
const EASING = { perFrame: 0.2, frameMs: 1000 / 60, snapsBelowPx: 0.25 };
const PRIORITIES: readonly [classNames: string[], priority: number][] = [
  [['building', 'runway'], 3],
  [['metro-station', 'apm-station', 'TRA', 'THSR'], 2],
];
/**
 * Maximum camera distances, metres. From farther away, there would be too many labels of these kinds. Selected ones
 * stay.
 */
const MAX_DISTANCES_M: readonly [classNames: string[], distance: number][] = [
  [['metro-train', 'wenhu-train', 'apm-train'], 4500],
  [['metro-station', 'wenhu-station'], 7000],
];

export type LabelLayout = {
  /** Shifts the view so that its centre is visible beside an open detail card. Call it before a frame is drawn. */
  prepare(nowMs: number): void;
  /** Hides labels that overlap others or lie under a panel. Call it after all labels have been placed. */
  labels(nowMs: number): void;
  /** Measures the panels again in the next frame. */
  invalidate(): void;
  dispose(): void;
};

export type LabelLayoutOptions = {
  camera: PerspectiveCamera;
  canvas: HTMLCanvasElement;
  /** Point that the camera looks at. */
  focus: Vector3;
  document?: Document;
  ResizeObserver?: typeof globalThis.ResizeObserver;
};

type Measurement = {
  canvas: { left: number; top: number };
  width: number;
  height: number;
  /** Areas in which labels are hidden. */
  obstacles: ScreenRect[];
  bounds: ScreenRect;
  /** The part of the canvas that the page's panels leave free. Only set while the detail card is open. */
  areaFreeOfPanels: ScreenRect | undefined;
};

/** Keeps the centre of the view and the labels clear of the page's panels. */
export function createLabelLayout({
  camera,
  canvas,
  focus,
  document = globalThis.document,
  ResizeObserver = globalThis.ResizeObserver,
}: LabelLayoutOptions): LabelLayout {
  const root = document.documentElement;
  const window = document.defaultView!;
  const labelRoot = document.getElementById('labels');
  const detail = document.getElementById('detail');
  const panels = PANELS.map((selector) => document.querySelector<HTMLElement>(selector)).filter(
    (panel) => panel !== null && (panel !== detail || !panel.closest('.app-map-detail-shell')),
  ) as HTMLElement[];
  const otherObstacles = [...document.querySelectorAll<HTMLElement>(OTHER_OBSTACLES)];
  const reducedMotion = window.matchMedia('(prefers-reduced-motion: reduce)');

  let measurement: Measurement | undefined;
  let arePanelsStale = false;
  const offset = { x: 0, y: 0 };
  const appliedOffset = { x: 0, y: 0, width: 0, height: 0 };
  let lastPreparedAt = 0;
  let lastLabelCheckAt = -Infinity;
  let isLabelCheckDue = false;
  let isDisposed = false;

  const invalidate = () => {
    arePanelsStale = true;
  };
  const resizeObserver = new ResizeObserver(invalidate);
  for (const element of [canvas, ...panels, ...otherObstacles]) resizeObserver.observe(element);
  const mutationObserver = new window.MutationObserver(invalidate);
  for (const element of [...panels, ...otherObstacles])
    mutationObserver.observe(element, { attributeFilter: ['hidden', 'class', 'style'] });
  mutationObserver.observe(root, { attributeFilter: ['style', 'class'] });
  const layoutReader = createLayoutReader(updateAfterLayout, document, ResizeObserver);
  const abortController = new AbortController();
  for (const type of ['resize', 'orientationchange']) {
    window.addEventListener(type, invalidate, { signal: abortController.signal });
  }

  function readSafeTopPx(): number {
    const style = window.getComputedStyle(root);
    const pixels = (name: string) => Number.parseFloat(style.getPropertyValue(name)) || 0;
    return Math.max(pixels('--safe-area-inset-top'), pixels('--android-status-top')) + EDGE_PX;
  }

  function measurePanels(): Measurement {
    const { left, top, width, height } = canvas.getBoundingClientRect();
    const safeTopPx = readSafeTopPx();
    const rectsOf = (elements: HTMLElement[]) =>
      elements
        .filter(({ hidden }) => !hidden)
        .map((element) => relativeRect(element, { left, top }))
        .filter(hasArea);
    const panelRects = rectsOf(panels);
    const isDetailOpen = detail?.hidden === false;
    const panelSituation = { width, height, top: safeTopPx, obstacles: panelRects };
    return {
      canvas: { left, top },
      width,
      height,
      obstacles: [...panelRects, ...rectsOf(otherObstacles)],
      bounds: { left: EDGE_PX, top: Math.max(EDGE_PX, safeTopPx), right: width - EDGE_PX, bottom: height - EDGE_PX },
      areaFreeOfPanels: isDetailOpen ? findFreeDetailRect(panelSituation) : undefined,
    };
  }

  function easeTowards(current: number, wanted: number, frames: number): number {
    const remaining = wanted - current;
    const isFinished = reducedMotion.matches || Math.abs(remaining) < EASING.snapsBelowPx;
    return isFinished ? wanted : wanted - remaining * (1 - EASING.perFrame) ** frames;
  }

  function shiftView({ width, height }: Measurement): void {
    const isAlreadyApplied =
      appliedOffset.width === width &&
      appliedOffset.height === height &&
      Math.abs(appliedOffset.x - offset.x) < 0.01 &&
      Math.abs(appliedOffset.y - offset.y) < 0.01;
    if (isAlreadyApplied) return;
    Object.assign(appliedOffset, offset, { width, height });
    if (offset.x === 0 && offset.y === 0) clearShift();
    else camera.setViewOffset(width, height, offset.x, offset.y, width, height);
  }

  function clearShift(): void {
    if (camera.view?.enabled) camera.clearViewOffset();
  }

  /** Shifts the view a little more towards the area that the open detail card leaves free. */
  function makeRoomForDetail(now: number): void {
    if (isDisposed) return;
    // Counted in frames of normal length, so that the view shifts equally fast at a low frame rate.
    const frames = Math.max(1, (now - lastPreparedAt) / EASING.frameMs);
    lastPreparedAt = now;
    measurement ??= measurePanels();
    const { width, height, areaFreeOfPanels: freeArea } = measurement;
    if (width === 0 || height === 0) return;
    offset.x = easeTowards(offset.x, freeArea ? (width - freeArea.left - freeArea.right) / 2 : 0, frames);
    offset.y = easeTowards(offset.y, freeArea ? (height - freeArea.top - freeArea.bottom) / 2 : 0, frames);
    shiftView(measurement);
  }

  /** Requests the work that is due: measuring changed panels, and the regular check of the labels. */
  function requestLayoutUpdate(now: number): void {
    if (isDisposed || !measurement) return;
    isLabelCheckDue = now - lastLabelCheckAt >= LABEL_CHECK_INTERVAL_MS;
    if (!isLabelCheckDue && !arePanelsStale) return;
    if (isLabelCheckDue) lastLabelCheckAt = now;
    layoutReader.scheduleRead();
  }

  function updateAfterLayout(): void {
    if (arePanelsStale) measurement = measurePanels();
    arePanelsStale = false;
    if (isLabelCheckDue) updateLabelVisibility();
  }

  /** Hides labels that are too far away, overlap more important ones or lie under a panel. Shows all others. */
  function updateLabelVisibility(): void {
    if (!measurement || !labelRoot) return;
    const distance = camera.position.distanceTo(focus);
    const displayed: HTMLElement[] = [];
    const candidates: LabelCandidate<HTMLElement>[] = [];
    for (const element of labelRoot.querySelectorAll<HTMLElement>('.map-label')) {
      if (element.hidden || element.style.display === 'none') continue;
      const rect = relativeRect(element, measurement.canvas);
      if (!hasArea(rect)) continue;
      displayed.push(element);
      const selected = element.classList.contains('selected');
      const maxDistance = findValueByClass(element, MAX_DISTANCES_M) ?? Infinity;
      if (!selected && distance > maxDistance) continue;
      const priority = findValueByClass(element, PRIORITIES) ?? 1;
      candidates.push({ element, documentIndex: displayed.length, selected, priority, rect });
    }
    const visibleLabels = pickVisibleLabels(candidates, measurement);
    for (const element of displayed) {
      const mustBeHidden = !visibleLabels.has(element);
      if (element.hasAttribute('data-map-obscured') !== mustBeHidden) {
        element.toggleAttribute('data-map-obscured', mustBeHidden);
      }
    }
  }

  return {
    prepare: makeRoomForDetail,
    labels: requestLayoutUpdate,
    invalidate,
    dispose() {
      isDisposed = true;
      resizeObserver.disconnect();
      layoutReader.dispose();
      mutationObserver.disconnect();
      abortController.abort();
      clearShift();
    },
  };
}

function relativeRect(element: Element, origin: { left: number; top: number }): ScreenRect {
  const { left, top, right, bottom } = element.getBoundingClientRect();
  return {
    left: left - origin.left,
    top: top - origin.top,
    right: right - origin.left,
    bottom: bottom - origin.top,
  };
}

const hasArea = ({ left, top, right, bottom }: ScreenRect) => right > left && bottom > top;

/** Returns the value of the first row that names one of the element's classes. */
const findValueByClass = (element: Element, rows: readonly [classNames: string[], value: number][]) =>
  rows.find(([classNames]) => classNames.some((name) => element.classList.contains(name)))?.[1];
