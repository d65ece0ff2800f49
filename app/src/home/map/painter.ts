import { clamp } from '../../core/clamp';
import type { ViewBox } from '../../runtime/page/navigation-memory';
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
function readShare(text: string): number {
  const value = Number.parseFloat(text) || 0;
  return clamp(text.endsWith('%') ? value / 100 : value, 0, 1);
}

const rgb = ([red, green, blue]: readonly number[]) => `rgb(${red} ${green} ${blue})`;

/**
 * Paints the sea floor, the land, night lights and weather on one canvas. It blends them with canvas operations,
 * because the colours change every few seconds at dusk, and a script would take too long for so many pixels.
 */
export function createMapPainter({ document, area, pictures, land, landBox, gradients }: MapPainterOptions) {
  if (!(landBox.width > 0 && landBox.height > 0)) throw new Error('The outline of the land has no size');
  const { region, pixelsPerUnit } = area;
  const context = makeLayer({ alpha: false });
  const { canvas } = context;
  const { landMask, coastMask } = drawMasks();
  const ocean = drawMutedOcean();

  /** Creates a canvas for the whole region, with map units as its coordinates. */
  function makeLayer(settings?: CanvasRenderingContext2DSettings): CanvasRenderingContext2D {
    const layer = document.createElement('canvas');
    layer.width = Math.max(1, Math.round(region.width * pixelsPerUnit));
    layer.height = Math.max(1, Math.round(region.height * pixelsPerUnit));
    const target = layer.getContext('2d', settings);
    if (!target) throw new Error('The browser provides no canvas context');
    const pixelsPerUnitX = layer.width / region.width;
    const pixelsPerUnitY = layer.height / region.height;
    target.setTransform(pixelsPerUnitX, 0, 0, pixelsPerUnitY, -region.x * pixelsPerUnitX, -region.y * pixelsPerUnitY);
    return target;
  }

  /**
   * Draws the land and the coastline once, as masks to be filled with changing colours, because their outline has many
   * points.
   */
  function drawMasks() {
    const fillLayer = makeLayer();
    fillLayer.fill(land, 'evenodd');
    const outlineLayer = makeLayer();
    outlineLayer.lineWidth = EDGE_WIDTH;
    outlineLayer.stroke(land);
    return { landMask: fillLayer.canvas, coastMask: outlineLayer.canvas };
  }

  function drawMutedOcean(): HTMLCanvasElement {
    const target = makeLayer({ alpha: false });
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

  /**
   * Returns a gradient from the land's north-west to its south-east corner. The other two corners get the middle
   * colour, as in the SVG map.
   */
  function landGradient({ landStart, landEnd }: MapTheme): CanvasGradient {
    const { x, y, width, height } = landBox;
    // The direction (height, width) is perpendicular to the diagonal from the north-east to the south-west corner. The
    // gradient ends where the south-east corner is projected onto the line in this direction.
    const lengthFactor = (2 * width * height) / (width * width + height * height);
    const end = { x: x + height * lengthFactor, y: y + width * lengthFactor };
    const gradient = context.createLinearGradient(x, y, end.x, end.y);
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
    const layer = makeLayer();
    fillRegion(layer, '#fff');
    drawDarkened(layer, theme.terrain, theme.brightness, () => drawPicture(layer, pictures.relief));
    layer.globalCompositeOperation = 'multiply';
    fillRegion(layer, landGradient(theme));
    applyMask(layer, landMask);
    drawLayer(context, layer.canvas);

    fillRegion(layer, theme.edge);
    applyMask(layer, coastMask);
    drawLayer(context, layer.canvas);
    layer.canvas.width = layer.canvas.height = 0; // frees its memory at once
  }

  function createTwilightGradient({ sunrise }: MapTheme): CanvasGradient | null {
    const element = sunrise ? gradients.sunrise : gradients.sunset;
    if (!element) return null;
    const readCoordinate = (name: string) => Number(element.getAttribute(name));
    const gradient = context.createLinearGradient(
      readCoordinate('x1'),
      readCoordinate('y1'),
      readCoordinate('x2'),
      readCoordinate('y2'),
    );
    for (const stop of element.querySelectorAll('stop')) {
      const opacity = readShare(stop.getAttribute('stop-opacity') ?? '1');
      const alpha = Math.round(opacity * 255)
        .toString(16)
        .padStart(2, '0');
      const offset = readShare(stop.getAttribute('offset') ?? '0');
      gradient.addColorStop(offset, `${stop.getAttribute('stop-color')}${alpha}`);
    }
    return gradient;
  }

  function paint(theme: MapTheme): void {
    fillRegion(context, theme.sea);
    drawDarkened(context, theme.ocean, theme.brightness, () => drawLayer(context, ocean));
    paintLand(theme);
    context.globalAlpha = theme.night;
    drawPicture(context, pictures.night);
    const glow = theme.twilight > 0 ? createTwilightGradient(theme) : null;
    if (glow) fillRegion(context, glow, theme.twilight);
    fillRegion(context, WEATHER_SHADE, theme.weather);
  }

  /** Copies the painted map to a context whose coordinates are map units. */
  const copyTo = (target: CanvasRenderingContext2D) => drawLayer(target, canvas);

  function dispose(): void {
    for (const layer of [canvas, landMask, coastMask, ocean]) layer.width = layer.height = 0;
    for (const { image } of Object.values(pictures)) image.close();
  }

  return { area, paint, copyTo, dispose };
}
