import type { ViewBox } from '../../runtime/page/navigation-memory';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { loadAfterVisiblePictures, waitForRetry } from '../../runtime/page/picture-turn';
import { containsBox, enlargeBox, type MapSize } from './boxes';
import { createIslandView } from './island-view';
import { createMapPainter, type PaintedArea } from './painter';
import { cropMapPictures, loadMapPictures, type MapPictures } from './pictures';
import { type MapTheme, readMapTheme } from './theme';

const MAX_CANVAS_PIXELS = 2_000_000;
const MAX_PIXEL_RATIO = 2;
/**
 * Size of the painted area, relative to the overview. It is larger, because the start animation shows more of the map.
 */
const AREA_ENLARGEMENT = 1.25;
/** The map is painted again when its scale has changed by more than this factor. */
const MAX_SCALE_CHANGE = 1.2;
type MapPainter = ReturnType<typeof createMapPainter>;

const READY_CLASS = 'app-home-relief-ready';

/** Returns the canvas size: enough pixels for a sharp map on a phone, but few enough to copy them in each frame. */
function canvasSizeFor({ width, height }: DOMRect): MapSize {
  const largestRatio = Math.sqrt(MAX_CANVAS_PIXELS / (width * height));
  const pixelRatio = Math.min(MAX_PIXEL_RATIO, devicePixelRatio || 1, largestRatio);
  return { width: Math.max(1, Math.round(width * pixelRatio)), height: Math.max(1, Math.round(height * pixelRatio)) };
}

/**
 * Loads the background pictures of the SVG map. Until then, their URLs are in `data-href`, because the browser would
 * load an `href` at once, and so delay the pictures that the user sees first.
 */
function showSvgBackground(): void {
  for (const image of document.querySelectorAll<SVGImageElement>('image[data-href]'))
    image.setAttribute('href', image.dataset['href']!);
}

/**
 * Draws the background of the map on a canvas: sea, land and light. Lines and names remain in the SVG map above it. The
 * SVG map has such a background too, which is visible until the canvas is ready, and if the canvas fails.
 */
export function bindHomeRelief(): void {
  const root = document.documentElement;
  const view = createIslandView(document);
  const outline = document.getElementById('regional-land')?.getAttribute('d');
  const coastline = document.querySelector<SVGGraphicsElement>('.coastline');
  const canvas = document.createElement('canvas');
  canvas.id = 'app-home-relief';
  canvas.setAttribute('aria-hidden', 'true');
  const context = canvas.getContext('2d', { alpha: false });
  if (!view || !outline || !coastline || !context || typeof Path2D === 'undefined') {
    showSvgBackground();
    return;
  }
  const { island, picture: map, extent } = view;

  island.prepend(canvas);
  let painter: MapPainter | undefined;
  let landBox: ViewBox | undefined;
  let canvasPictures: MapPictures | undefined;
  let isPreparing = false;
  /** The theme of the painted map as JSON. Empty before the painter has painted it. */
  let paintedTheme = '';
  let frame = 0;
  let disposed = false;

  function setReady(ready: boolean): void {
    island.classList.toggle(READY_CLASS, ready);
    root.dataset['appHomeRelief'] = ready ? 'ready' : 'fallback';
  }

  /** Whether the painted area still covers the overview (the map without zoom), at about the screen's resolution. */
  function isAreaUsable(area: PaintedArea, overview: ViewBox, pixelsPerUnit: number): boolean {
    const scaleChange = area.pixelsPerUnit / pixelsPerUnit;
    return containsBox(area.region, overview) && scaleChange < MAX_SCALE_CHANGE && scaleChange > 1 / MAX_SCALE_CHANGE;
  }

  /** Creates a painter for the current size of the map. The previous one stays in use until the new one is ready. */
  async function createPainter(overview: ViewBox, pixelsPerUnit: number): Promise<void> {
    if (isPreparing || !canvasPictures) return;
    isPreparing = true;
    try {
      // Measured once, before the canvas is ready. Afterwards the coastline is hidden, so Firefox cannot measure it.
      landBox ??= coastline!.getBBox();
      const area = { region: enlargeBox(overview, AREA_ENLARGEMENT, extent), pixelsPerUnit };
      const croppedPictures = await cropMapPictures(canvasPictures, extent, area.region);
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
      useSvgMap(cause);
    } finally {
      isPreparing = false;
    }
  }

  const draw = (): void => {
    cancelAnimationFrame(frame);
    frame = 0;
    if (disposed || !canvasPictures || !isPageVisible() || root.dataset['homePage'] !== 'map') return;
    const islandRect = island.getBoundingClientRect();
    const mapMatrix = map.getScreenCTM();
    if (!(islandRect.width > 0 && islandRect.height > 0) || !mapMatrix) return;

    const { width, height } = canvasSizeFor(islandRect);
    const overview = view.calculateOverviewBox() ?? extent;
    const pixelsPerUnit = width / overview.width;
    if (!painter || !isAreaUsable(painter.area, overview, pixelsPerUnit)) void createPainter(overview, pixelsPerUnit);
    if (!painter) return;
    try {
      if (canvas.width !== width) canvas.width = width;
      if (canvas.height !== height) canvas.height = height;
      drawMap(painter, islandRect, mapMatrix);
      setReady(true);
    } catch (cause) {
      console.error('The map could not be drawn', cause);
      setReady(false);
    }
  };
  /**
   * Copies the painted map to the canvas, aligned with the SVG map in front of it. `mapMatrix` converts map units to
   * pixels of the window.
   */
  function drawMap(mapPainter: MapPainter, islandRect: DOMRect, mapMatrix: DOMMatrix): void {
    const { width, height } = canvas;
    const theme = readMapTheme(getComputedStyle(root));
    paintIfChanged(mapPainter, theme);
    context!.setTransform(1, 0, 0, 1, 0, 0);
    context!.fillStyle = theme.sea;
    context!.fillRect(0, 0, width, height);
    const mapToCanvas = new DOMMatrix()
      .scale(width / islandRect.width, height / islandRect.height)
      .translate(-islandRect.left, -islandRect.top)
      .multiply(mapMatrix);
    context!.setTransform(mapToCanvas);
    mapPainter.copyTo(context!);
    canvas.style.opacity = map.style.opacity || '1';
  }
  function paintIfChanged({ paint }: MapPainter, theme: MapTheme): void {
    const themeKey = JSON.stringify(theme);
    if (themeKey !== paintedTheme) paint(theme);
    paintedTheme = themeKey;
  }
  function scheduleDraw(): void {
    if (!frame) frame = requestAnimationFrame(draw);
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

  function useSvgMap(cause: unknown): void {
    if (disposed) return;
    console.warn('The map canvas has failed, so the layers of the SVG map stay visible', cause);
    dispose();
    showSvgBackground();
    root.dataset['appHomeRelief'] = 'fallback';
  }

  async function loadCanvasPictures(): Promise<void> {
    if (disposed || canvasPictures) return;
    try {
      canvasPictures = await loadMapPictures();
      const isMapHidden = root.dataset['homePage'] !== 'map';
      // The canvas is drawn only while the map is shown. When the map opens, the user first sees the SVG background.
      if (isMapHidden) showSvgBackground();
      scheduleDraw();
    } catch (cause) {
      if (disposed) return;
      console.warn('The pictures for the map canvas could not be loaded. Another attempt follows', cause);
      showSvgBackground();
      setReady(false);
      void waitForRetry().then(loadCanvasPictures);
    }
  }
  loadAfterVisiblePictures(loadCanvasPictures, 'map');
}
