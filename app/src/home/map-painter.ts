import type { ViewBox } from '../runtime/navigation-memory';
import type { MapTheme } from './map-theme';

const WEATHER_SHADE = '#152b3d';
const OCEAN_SATURATION = 0.85;
const EDGE_WIDTH = 1; // map units

/** Each covers the whole extent. */
export type MapPictures = Record<'ocean' | 'relief' | 'night', HTMLImageElement>;

export type MapPainterOptions = {
  document: Document;
  pictures: MapPictures;
  extent: ViewBox;
  /** The outline of the land (even-odd) and its bounds. */
  land: Path2D;
  landBox: ViewBox;
  /** The twilight gradients of the vector map. */
  gradients: { sunrise: Element | null; sunset: Element | null };
};

/** The part of the map that is painted, and how finely. */
export type MapStage = { region: ViewBox; pixelsPerUnit: number };

const hold = (value: number) => Math.min(1, Math.max(0, value || 0));
const rgb = ([red, green, blue]: readonly number[]) => `rgb(${red} ${green} ${blue})`;

/**
 * Paints sea floor, land, lights and weather into one picture, once for each theme. The canvas blends them itself: at
 * dusk the theme changes every few seconds, too often to walk over the pixels in script.
 */
export function createMapPainter({ document, pictures, extent, land, landBox, gradients }: MapPainterOptions) {
  if (!(landBox.width > 0 && landBox.height > 0)) throw new Error('Land mask unavailable');
  const canvas = document.createElement('canvas');
  const context = contextOf(canvas, { alpha: false });
  let region = extent;
  let parts: ReturnType<typeof prepare> | undefined;

  function contextOf(target: HTMLCanvasElement, settings?: CanvasRenderingContext2DSettings) {
    const found = target.getContext('2d', settings);
    if (!found) throw new Error('No canvas to draw the map on');
    return found;
  }

  /** From here on the context draws in map units. */
  function useMapUnits(target: CanvasRenderingContext2D): void {
    const across = target.canvas.width / region.width;
    const down = target.canvas.height / region.height;
    target.setTransform(across, 0, 0, down, -region.x * across, -region.y * down);
  }

  function makeLayer(width: number, height: number): CanvasRenderingContext2D {
    const layer = document.createElement('canvas');
    layer.width = Math.max(1, Math.round(width));
    layer.height = Math.max(1, Math.round(height));
    const target = contextOf(layer);
    useMapUnits(target);
    return target;
  }

  /** The pictures are large, and the screen shows a small part of them: the rest need not stay in memory. */
  function cutOut(picture: HTMLImageElement, filter = 'none'): HTMLCanvasElement {
    const across = picture.naturalWidth / extent.width;
    const down = picture.naturalHeight / extent.height;
    const target = makeLayer(region.width * across, region.height * down);
    target.filter = filter;
    target.drawImage(picture, extent.x, extent.y, extent.width, extent.height);
    return target.canvas;
  }

  /** What stays the same in every light. The coast is long: it is drawn here, and later only coloured. */
  function prepare() {
    const inside = makeLayer(canvas.width, canvas.height);
    inside.fill(land, 'evenodd');
    const edge = makeLayer(canvas.width, canvas.height);
    edge.lineWidth = EDGE_WIDTH;
    edge.stroke(land);
    return {
      ocean: cutOut(pictures.ocean, `saturate(${OCEAN_SATURATION})`),
      relief: cutOut(pictures.relief),
      night: cutOut(pictures.night),
      inside: inside.canvas,
      edge: edge.canvas,
    };
  }

  /** To be called before the first painting. */
  function setStage(stage: MapStage): void {
    region = stage.region;
    canvas.width = Math.max(1, Math.round(region.width * stage.pixelsPerUnit));
    canvas.height = Math.max(1, Math.round(region.height * stage.pixelsPerUnit));
    parts = prepare();
  }

  const draw = (target: CanvasRenderingContext2D, layer: HTMLCanvasElement) =>
    target.drawImage(layer, region.x, region.y, region.width, region.height);

  function fill(target: CanvasRenderingContext2D, style: string | CanvasGradient, opacity = 1): void {
    target.globalAlpha = opacity;
    target.fillStyle = style;
    target.fillRect(region.x, region.y, region.width, region.height);
    target.globalAlpha = 1;
  }

  /** From the land's north-west corner to its south-east one. */
  function landGradient({ landStart, landEnd }: MapTheme): CanvasGradient {
    // The colour follows the mean of the shares across and down, so lines of one colour run along the other diagonal.
    const { x, y, width, height } = landBox;
    const length = (2 * width * width * height * height) / (width * width + height * height);
    const gradient = context.createLinearGradient(x, y, x + length / width, y + length / height);
    gradient.addColorStop(0, rgb(landStart));
    gradient.addColorStop(1, rgb(landEnd));
    return gradient;
  }

  /** Blends a picture over the target, darkened: what a brightness filter would do, at a fraction of its price. */
  function drawDimmed(target: CanvasRenderingContext2D, picture: HTMLCanvasElement, opacity: number, light: number) {
    fill(target, '#000', opacity);
    target.globalCompositeOperation = 'lighter';
    target.globalAlpha = opacity * light;
    draw(target, picture);
    target.globalAlpha = 1;
    target.globalCompositeOperation = 'source-over';
  }

  /** Keeps of the target only what lies under the shape. */
  function cutTo(target: CanvasRenderingContext2D, shape: HTMLCanvasElement): void {
    target.globalCompositeOperation = 'destination-in';
    draw(target, shape);
    target.globalCompositeOperation = 'source-over';
  }

  /** The relief in the land's colours, and the line of the coast. */
  function paintLand(theme: MapTheme, { relief, inside, edge }: ReturnType<typeof prepare>): void {
    const layer = makeLayer(canvas.width, canvas.height);
    fill(layer, '#fff');
    drawDimmed(layer, relief, theme.terrain, theme.brightness);
    layer.globalCompositeOperation = 'multiply';
    fill(layer, landGradient(theme));
    cutTo(layer, inside);
    draw(context, layer.canvas);

    fill(layer, theme.edge);
    cutTo(layer, edge);
    draw(context, layer.canvas);
    layer.canvas.width = layer.canvas.height = 0; // gives its memory back at once
  }

  function twilight({ sunrise }: MapTheme): CanvasGradient | null {
    const element = sunrise ? gradients.sunrise : gradients.sunset;
    if (!element) return null;
    const end = (name: string) => Number(element.getAttribute(name));
    const gradient = context.createLinearGradient(end('x1'), end('y1'), end('x2'), end('y2'));
    for (const stop of element.querySelectorAll('stop')) {
      const offset = stop.getAttribute('offset') ?? '0';
      const opacity = hold(Number.parseFloat(stop.getAttribute('stop-opacity') ?? '1'));
      const alpha = Math.round(opacity * 255)
        .toString(16)
        .padStart(2, '0');
      const place = hold(Number.parseFloat(offset) / (offset.endsWith('%') ? 100 : 1));
      gradient.addColorStop(place, `${stop.getAttribute('stop-color')}${alpha}`);
    }
    return gradient;
  }

  function paint(theme: MapTheme): void {
    if (!parts) throw new Error('No part of the map to paint');
    useMapUnits(context);
    fill(context, theme.sea);
    drawDimmed(context, parts.ocean, theme.ocean, theme.brightness);
    paintLand(theme, parts);
    context.globalAlpha = theme.night;
    draw(context, parts.night);
    const glow = theme.twilight > 0 ? twilight(theme) : null;
    if (glow) fill(context, glow, theme.twilight);
    fill(context, WEATHER_SHADE, theme.weather);
  }

  /** Copies what is painted onto a context that measures in map units. */
  const copyTo = (target: CanvasRenderingContext2D) => draw(target, canvas);

  function dispose(): void {
    for (const used of [canvas, ...Object.values(parts ?? {})]) used.width = used.height = 0;
    parts = undefined;
  }

  return { setStage, paint, copyTo, dispose };
}
