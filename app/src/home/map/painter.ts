import { clamp } from '../../core/clamp';
import type { ViewBox } from '../../runtime/page/navigation-memory';
import type { Point } from './boxes';
import type { CroppedPicture, CroppedPictures } from './pictures';
import type { MapTheme } from './theme';

const WEATHER_SHADE = '#152b3d';
const OCEAN_SATURATION = 0.85;
const EDGE_WIDTH = 1; // map units

/** The part of the map that is painted, and its resolution. */
export type PaintedArea = { region: ViewBox; pixelsPerUnit: number };

export type MapPainterOptions = {
  document: Document;
  area: PaintedArea;
  pictures: CroppedPictures;
  /** Outline of the land, for the even-odd fill rule, and its bounding box. */
  land: Path2D;
  landBox: ViewBox;
  /** Gradients for twilight, from the SVG map. */
  gradients: { sunrise: Element | null; sunset: Element | null };
};

/** Reads a number from 0 to 1, which may be written as a percentage. */
function parseFraction(text: string): number {
  const value = Number.parseFloat(text) || 0;
  return clamp(text.endsWith('%') ? value / 100 : value, 0, 1);
}

/**
 * Returns the end of a gradient that starts in the upper left corner of a box. It runs perpendicular to the line
 * between the lower left and the upper right corner, so that both get the middle colour, as in the SVG map.
 */
function endOfDiagonalGradient({ x, y, width, height }: ViewBox): Point {
  const lengthFactor = (2 * width * height) / (width * width + height * height);
  return { x: x + height * lengthFactor, y: y + width * lengthFactor };
}

const rgb = ([red, green, blue]: readonly number[]) => `rgb(${red} ${green} ${blue})`;

/**
 * Paints the sea floor, the land, night lights and weather on one canvas. It blends them with canvas operations,
 * because the colours change every few seconds at dusk, and a script would take too long for so many pixels.
 */
export function createMapPainter({ document, area, pictures, land, landBox, gradients }: MapPainterOptions) {
  if (!(landBox.width > 0 && landBox.height > 0)) throw new Error('The outline of the land has no size');
  const { region, pixelsPerUnit } = area;
  const context = createLayerContext({ alpha: false });
  const { canvas } = context;
  const { landMask, coastMask } = drawMasks();
  const seaFloor = drawMutedSeaFloor();

  /** Creates a canvas for the whole region, and returns its context, whose coordinates are map units. */
  function createLayerContext(settings?: CanvasRenderingContext2DSettings): CanvasRenderingContext2D {
    const layer = document.createElement('canvas');
    layer.width = Math.max(1, Math.round(region.width * pixelsPerUnit));
    layer.height = Math.max(1, Math.round(region.height * pixelsPerUnit));
    const layerContext = layer.getContext('2d', settings);
    if (!layerContext) throw new Error('The browser provides no canvas context');
    layerContext.scale(layer.width / region.width, layer.height / region.height);
    layerContext.translate(-region.x, -region.y);
    return layerContext;
  }

  /**
   * Draws the land and the coastline once, as masks to be filled with changing colours, because their outline has many
   * points.
   */
  function drawMasks() {
    const fillLayer = createLayerContext();
    fillLayer.fill(land, 'evenodd');
    const outlineLayer = createLayerContext();
    outlineLayer.lineWidth = EDGE_WIDTH;
    outlineLayer.stroke(land);
    return { landMask: fillLayer.canvas, coastMask: outlineLayer.canvas };
  }

  function drawMutedSeaFloor(): HTMLCanvasElement {
    const target = createLayerContext({ alpha: false });
    target.filter = `saturate(${OCEAN_SATURATION})`;
    drawPicture(target, pictures.ocean);
    return target.canvas;
  }

  function drawPicture(target: CanvasRenderingContext2D, { image, box }: CroppedPicture): void {
    target.drawImage(image, box.x, box.y, box.width, box.height);
  }
  function drawLayer(target: CanvasRenderingContext2D, layer: HTMLCanvasElement): void {
    target.drawImage(layer, region.x, region.y, region.width, region.height);
  }

  function fillRegion(target: CanvasRenderingContext2D, style: string | CanvasGradient, opacity = 1): void {
    target.globalAlpha = opacity;
    target.fillStyle = style;
    target.fillRect(region.x, region.y, region.width, region.height);
    target.globalAlpha = 1;
  }

  /** Returns a gradient from the land's north-west to its south-east corner. */
  function createLandGradient({ landStart, landEnd }: MapTheme): CanvasGradient {
    const end = endOfDiagonalGradient(landBox);
    const gradient = context.createLinearGradient(landBox.x, landBox.y, end.x, end.y);
    gradient.addColorStop(0, rgb(landStart));
    gradient.addColorStop(1, rgb(landEnd));
    return gradient;
  }

  /**
   * Draws content over the target with an opacity and a reduced brightness: the result is target × (1 − opacity) +
   * content × opacity × brightness. This is much faster than a brightness filter.
   */
  function drawDarkened(
    target: CanvasRenderingContext2D,
    opacity: number,
    brightness: number,
    drawContent: () => void,
  ) {
    fillRegion(target, '#000', opacity); // leaves target × (1 − opacity)
    target.globalCompositeOperation = 'lighter'; // adds the content's colours to it
    target.globalAlpha = opacity * brightness;
    drawContent();
    target.globalAlpha = 1;
    target.globalCompositeOperation = 'source-over';
  }

  /** Keeps only the part of the target that the mask covers. */
  function applyMask(target: CanvasRenderingContext2D, mask: HTMLCanvasElement): void {
    target.globalCompositeOperation = 'destination-in';
    drawLayer(target, mask);
    target.globalCompositeOperation = 'source-over';
  }

  /** Paints the relief, tinted with the colours of the land, and the coastline. */
  function paintLand(theme: MapTheme): void {
    const { terrain: reliefOpacity, brightness, edge: coastColour } = theme;
    const layer = createLayerContext();
    fillRegion(layer, '#fff');
    drawDarkened(layer, reliefOpacity, brightness, () => drawPicture(layer, pictures.relief));
    layer.globalCompositeOperation = 'multiply';
    fillRegion(layer, createLandGradient(theme));
    applyMask(layer, landMask);
    drawLayer(context, layer.canvas);

    fillRegion(layer, coastColour);
    applyMask(layer, coastMask);
    drawLayer(context, layer.canvas);
    layer.canvas.width = layer.canvas.height = 0; // frees its memory at once
  }

  function createTwilightGradient(isSunrise: boolean): CanvasGradient | null {
    const element = isSunrise ? gradients.sunrise : gradients.sunset;
    if (!element) return null;
    const readCoordinate = (name: string) => Number(element.getAttribute(name));
    const gradient = context.createLinearGradient(
      readCoordinate('x1'),
      readCoordinate('y1'),
      readCoordinate('x2'),
      readCoordinate('y2'),
    );
    for (const stop of element.querySelectorAll('stop')) {
      const opacity = parseFraction(stop.getAttribute('stop-opacity') ?? '1');
      const alpha = Math.round(opacity * 255)
        .toString(16)
        .padStart(2, '0');
      const offset = parseFraction(stop.getAttribute('offset') ?? '0');
      gradient.addColorStop(offset, `${stop.getAttribute('stop-color')}${alpha}`);
    }
    return gradient;
  }

  function paint(theme: MapTheme): void {
    const { sea: seaColour, ocean: seaFloorOpacity, brightness, night: nightLightsOpacity } = theme;
    const { twilight: glowOpacity, sunrise: isSunrise, weather: weatherOpacity } = theme;
    fillRegion(context, seaColour);
    drawDarkened(context, seaFloorOpacity, brightness, () => drawLayer(context, seaFloor));
    paintLand(theme);
    context.globalAlpha = nightLightsOpacity;
    drawPicture(context, pictures.night);
    const glow = glowOpacity > 0 ? createTwilightGradient(isSunrise) : null;
    if (glow) fillRegion(context, glow, glowOpacity);
    fillRegion(context, WEATHER_SHADE, weatherOpacity);
  }

  /** Copies the painted map to a context whose coordinates are map units. */
  const copyTo = (target: CanvasRenderingContext2D) => drawLayer(target, canvas);

  function dispose(): void {
    for (const layer of [canvas, landMask, coastMask, seaFloor]) layer.width = layer.height = 0;
    for (const { image } of Object.values(pictures)) image.close();
  }

  return { area, paint, copyTo, dispose };
}
