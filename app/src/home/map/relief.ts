import type { ViewBox } from '../../runtime/page/navigation-memory';
import { isPageVisible, onVisibilityChange } from '../../runtime/page/page-visibility';
import { loadInTurn, untilNextTry } from '../../runtime/page/picture-turn';
import { containsBox, enlargeBox } from './boxes';
import { findIslandView } from './island-view';
import { createMapPainter, type MapStage } from './painter';
import { cutMapPictures, loadMapPictures, type MapPictures } from './pictures';
import { readMapTheme } from './theme';

const MAX_PIXELS = 2_000_000;
const MAX_PIXELS_PER_PX = 2;
/** The map starts a little farther away than where it rests; that much around it is painted, too. */
const MARGIN = 1.25;
/** Another size of the map is painted anew when it would look so much coarser or finer. */
const SHARPNESS = 1.2;
const READY_CLASS = 'app-home-relief-ready';

/** How many canvas pixels a layout pixel gets: sharp on a phone, never too many to copy in a frame. */
const reliefPixelRatio = (width: number, height: number, deviceRatio = 1): number =>
  Math.min(MAX_PIXELS_PER_PX, deviceRatio, Math.sqrt(MAX_PIXELS / (width * height)));

/** Their addresses wait in the markup, as the browser would load them before anything that one sees. */
function showVectorPictures(): void {
  for (const image of document.querySelectorAll<SVGImageElement>('image[data-href]'))
    image.setAttribute('href', image.dataset['href']!);
}

/**
 * Draws what lies under the island map's lines and names into a canvas. The vector map's own layers show until then,
 * and again when the canvas fails.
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
  let preparing = false;
  let painted = '';
  let frame = 0;
  let disposed = false;

  function setReady(ready: boolean): void {
    island.classList.toggle(READY_CLASS, ready);
    root.dataset['appHomeRelief'] = ready ? 'ready' : 'fallback';
  }

  /** What is painted will do while it covers the map at rest and is about as sharp as the screen. */
  function fits(stage: MapStage, rest: ViewBox, pixelsPerUnit: number): boolean {
    const change = stage.pixelsPerUnit / pixelsPerUnit;
    return containsBox(stage.region, rest) && change < SHARPNESS && change > 1 / SHARPNESS;
  }

  /** Makes a painter for the map's present size; until it is there the last one goes on. */
  async function prepare(rest: ViewBox, pixelsPerUnit: number): Promise<void> {
    if (preparing || !pictures) return;
    preparing = true;
    try {
      // Firefox measures only what it draws: the coastline is hidden once the map is painted.
      landBox ??= coastline!.getBBox();
      const stage = { region: enlargeBox(rest, MARGIN, extent), pixelsPerUnit };
      const pieces = await cutMapPictures(pictures, extent, stage.region);
      if (disposed) return;
      painter?.dispose();
      painter = createMapPainter({
        document,
        stage,
        pieces,
        land: new Path2D(outline!),
        landBox,
        gradients: {
          sunrise: document.getElementById('map-sunrise-fill'),
          sunset: document.getElementById('map-sunset-fill'),
        },
      });
      painted = '';
      request();
    } catch (cause) {
      giveUp(cause);
    } finally {
      preparing = false;
    }
  }

  const redraw = (): void => {
    cancelAnimationFrame(frame);
    frame = 0;
    if (disposed || !pictures || !isPageVisible() || root.dataset['homePage'] !== 'map') return;
    const { left, top, width, height } = island.getBoundingClientRect();
    const matrix = map.getScreenCTM();
    if (!(width > 0 && height > 0) || !matrix) return;
    const ratio = reliefPixelRatio(width, height, devicePixelRatio || 1);
    const across = Math.max(1, Math.round(width * ratio));
    const down = Math.max(1, Math.round(height * ratio));
    const rest = view.overview() ?? extent;
    if (!painter || !fits(painter.stage, rest, across / rest.width)) void prepare(rest, across / rest.width);
    if (!painter) return;
    try {
      if (canvas.width !== across) canvas.width = across;
      if (canvas.height !== down) canvas.height = down;

      const theme = readMapTheme(getComputedStyle(root));
      const wanted = JSON.stringify(theme);
      if (wanted !== painted) painter.paint(theme);
      painted = wanted;

      context.setTransform(1, 0, 0, 1, 0, 0);
      context.fillStyle = theme.sea;
      context.fillRect(0, 0, across, down);
      context.setTransform(
        new DOMMatrix()
          .scale(across / width, down / height)
          .translate(-left, -top)
          .multiply(matrix),
      );
      painter.copyTo(context);
      canvas.style.opacity = map.style.opacity || '1';
      setReady(true);
    } catch (cause) {
      console.error('The relief was not drawn', cause);
      setReady(false);
    }
  };
  function request(): void {
    frame ||= requestAnimationFrame(redraw);
  }

  const resized = new ResizeObserver(request);
  resized.observe(island);
  // The map moves inside a display frame, and its ground must move in the same one.
  const moved = new MutationObserver(redraw);
  moved.observe(map, { attributes: true, attributeFilter: ['viewBox', 'style'] });
  const themed = new MutationObserver(request);
  themed.observe(root, { attributes: true, attributeFilter: ['style', 'class'] });
  const leaving = new AbortController();
  const { signal } = leaving;
  onVisibilityChange(request, signal);
  document.addEventListener('airport-home-page-change', request, { signal });
  window.addEventListener('resize', request, { signal });
  document.fonts?.ready.then(request);

  function dispose(): void {
    disposed = true;
    cancelAnimationFrame(frame);
    for (const observer of [resized, moved, themed]) observer.disconnect();
    leaving.abort();
    canvas.remove();
    canvas.width = canvas.height = 0;
    island.classList.remove(READY_CLASS);
    painter?.dispose();
    painter = undefined;
  }
  window.addEventListener('pagehide', dispose, { once: true });

  function giveUp(cause: unknown): void {
    if (disposed) return;
    console.warn('The map keeps its vector layers', cause);
    dispose();
    showVectorPictures();
    root.dataset['appHomeRelief'] = 'fallback';
  }

  async function load(): Promise<void> {
    if (disposed || pictures) return;
    try {
      pictures = await loadMapPictures();
      if (root.dataset['homePage'] !== 'map') showVectorPictures(); // the first look finds them until all is painted
      request();
    } catch (cause) {
      if (disposed) return;
      console.warn('The map keeps its vector layers for now', cause);
      showVectorPictures();
      setReady(false);
      void untilNextTry().then(load);
    }
  }
  loadInTurn(load, 'map');
}
