import type { ViewBox } from '../../runtime/page/navigation-memory';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { loadAfterVisiblePictures, waitForRetry } from '../../runtime/page/picture-turn';
import { containsBox, enlargeBox } from './boxes';
import { findIslandView } from './island-view';
import { createMapPainter, type PaintedArea } from './painter';
import { cropMapPictures, loadMapPictures, type MapPictures } from './pictures';
import { readMapTheme } from './theme';

const MAX_CANVAS_PIXELS = 2_000_000;
const MAX_PIXEL_RATIO = 2;
/** Size of the painted area, relative to the map at rest: the start animation begins with a larger part of the map. */
const AREA_ENLARGEMENT = 1.25;
/** The map is painted again when its scale has changed by more than this factor. */
const MAX_SCALE_CHANGE = 1.2;
const READY_CLASS = 'app-home-relief-ready';

/** Canvas pixels per CSS pixel: enough for a sharp map on a phone, but few enough to copy the canvas in each frame. */
const reliefPixelRatio = (width: number, height: number, deviceRatio = 1): number =>
  Math.min(MAX_PIXEL_RATIO, deviceRatio, Math.sqrt(MAX_CANVAS_PIXELS / (width * height)));

/**
 * Loads the pictures of the SVG map. Their URLs are in `data-href`, because the browser would load an `href` before
 * more visible pictures.
 */
function showVectorPictures(): void {
  for (const image of document.querySelectorAll<SVGImageElement>('image[data-href]'))
    image.setAttribute('href', image.dataset['href']!);
}

/**
 * Draws the map below its lines and names on a canvas. The layers of the SVG map are visible until the canvas is ready,
 * and if it fails.
 */
export function bindHomeRelief(): void {
  const root = document.documentElement;
  const view = findIslandView(document);
  const outline = document.getElementById('regional-land')?.getAttribute('d');
  const coastline = document.querySelector<SVGGraphicsElement>('.coastline');
  const canvas = document.createElement('canvas');
  canvas.id = 'app-home-relief';
  canvas.setAttribute('aria-hidden', 'true');
  const context = canvas.getContext('2d', { alpha: false });
  if (!view || !outline || !coastline || !context || typeof Path2D === 'undefined') {
    showVectorPictures();
    return;
  }
  const { island, picture: map, extent } = view;

  island.prepend(canvas);
  let painter: ReturnType<typeof createMapPainter> | undefined;
  let landBox: ViewBox | undefined;
  let pictures: MapPictures | undefined;
  let isPreparing = false;
  let paintedTheme = '';
  let frame = 0;
  let disposed = false;

  function setReady(ready: boolean): void {
    island.classList.toggle(READY_CLASS, ready);
    root.dataset['appHomeRelief'] = ready ? 'ready' : 'fallback';
  }

  /** Whether the painted area still covers the map at rest, and has about the resolution of the screen. */
  function isAreaUsable(area: PaintedArea, restBox: ViewBox, pixelsPerUnit: number): boolean {
    const scaleChange = area.pixelsPerUnit / pixelsPerUnit;
    return containsBox(area.region, restBox) && scaleChange < MAX_SCALE_CHANGE && scaleChange > 1 / MAX_SCALE_CHANGE;
  }

  /** Creates a painter for the current size of the map. The previous one stays in use until the new one is ready. */
  async function createPainter(restBox: ViewBox, pixelsPerUnit: number): Promise<void> {
    if (isPreparing || !pictures) return;
    isPreparing = true;
    try {
      // Firefox only measures visible elements, and the coastline is hidden once the canvas is ready.
      landBox ??= coastline!.getBBox();
      const area = { region: enlargeBox(restBox, AREA_ENLARGEMENT, extent), pixelsPerUnit };
      const croppedPictures = await cropMapPictures(pictures, extent, area.region);
      if (disposed) return;
      painter?.dispose();
      painter = createMapPainter({
        document,
        area,
        pictures: croppedPictures,
        land: new Path2D(outline!),
        landBox,
        gradients: {
          sunrise: document.getElementById('map-sunrise-fill'),
          sunset: document.getElementById('map-sunset-fill'),
        },
      });
      paintedTheme = '';
      scheduleDraw();
    } catch (cause) {
      useVectorMap(cause);
    } finally {
      isPreparing = false;
    }
  }

  const draw = (): void => {
    cancelAnimationFrame(frame);
    frame = 0;
    if (disposed || !pictures || !isPageVisible() || root.dataset['homePage'] !== 'map') return;
    const { left, top, width, height } = island.getBoundingClientRect();
    const matrix = map.getScreenCTM();
    if (!(width > 0 && height > 0) || !matrix) return;
    const ratio = reliefPixelRatio(width, height, devicePixelRatio || 1);
    const canvasWidth = Math.max(1, Math.round(width * ratio));
    const canvasHeight = Math.max(1, Math.round(height * ratio));
    const restBox = view.overview() ?? extent;
    if (!painter || !isAreaUsable(painter.area, restBox, canvasWidth / restBox.width))
      void createPainter(restBox, canvasWidth / restBox.width);
    if (!painter) return;
    try {
      if (canvas.width !== canvasWidth) canvas.width = canvasWidth;
      if (canvas.height !== canvasHeight) canvas.height = canvasHeight;

      const theme = readMapTheme(getComputedStyle(root));
      const themeKey = JSON.stringify(theme);
      if (themeKey !== paintedTheme) painter.paint(theme);
      paintedTheme = themeKey;

      context.setTransform(1, 0, 0, 1, 0, 0);
      context.fillStyle = theme.sea;
      context.fillRect(0, 0, canvasWidth, canvasHeight);
      context.setTransform(
        new DOMMatrix()
          .scale(canvasWidth / width, canvasHeight / height)
          .translate(-left, -top)
          .multiply(matrix),
      );
      painter.copyTo(context);
      canvas.style.opacity = map.style.opacity || '1';
      setReady(true);
    } catch (cause) {
      console.error('The map could not be drawn', cause);
      setReady(false);
    }
  };
  function scheduleDraw(): void {
    frame ||= requestAnimationFrame(draw);
  }

  const sizeObserver = new ResizeObserver(scheduleDraw);
  sizeObserver.observe(island);
  // Runs at once instead of in the next frame, so that the canvas moves together with the map.
  const mapObserver = new MutationObserver(draw);
  mapObserver.observe(map, { attributes: true, attributeFilter: ['viewBox', 'style'] });
  const themeObserver = new MutationObserver(scheduleDraw);
  themeObserver.observe(root, { attributes: true, attributeFilter: ['style', 'class'] });
  const listeners = new AbortController();
  const { signal } = listeners;
  onVisibilityChange(scheduleDraw, signal);
  document.addEventListener('airport-home-page-change', scheduleDraw, { signal });
  window.addEventListener('resize', scheduleDraw, { signal });
  document.fonts?.ready.then(scheduleDraw);

  function dispose(): void {
    disposed = true;
    cancelAnimationFrame(frame);
    for (const observer of [sizeObserver, mapObserver, themeObserver]) observer.disconnect();
    listeners.abort();
    canvas.remove();
    canvas.width = canvas.height = 0;
    island.classList.remove(READY_CLASS);
    painter?.dispose();
    painter = undefined;
  }
  window.addEventListener('pagehide', dispose, { once: true });

  function useVectorMap(cause: unknown): void {
    if (disposed) return;
    console.warn('The map canvas has failed, so the layers of the SVG map stay visible', cause);
    dispose();
    showVectorPictures();
    root.dataset['appHomeRelief'] = 'fallback';
  }

  async function loadPictures(): Promise<void> {
    if (disposed || pictures) return;
    try {
      pictures = await loadMapPictures();
      if (root.dataset['homePage'] !== 'map') showVectorPictures(); // shown until the canvas is ready
      scheduleDraw();
    } catch (cause) {
      if (disposed) return;
      console.warn('The pictures for the map canvas could not be loaded. Another attempt follows', cause);
      showVectorPictures();
      setReady(false);
      void waitForRetry().then(loadPictures);
    }
  }
  loadAfterVisiblePictures(loadPictures, 'map');
}
