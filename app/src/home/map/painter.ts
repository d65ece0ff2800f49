import type { ViewBox } from '../../runtime/page/navigation-memory';
import type { MapPiece, MapPieces } from './pictures';
import type { MapTheme } from './theme';

const WEATHER_SHADE = '#152b3d';
const OCEAN_SATURATION = 0.85;
const EDGE_WIDTH = 1; // map units

/** The part of the map that is painted, and how finely. */
export type MapStage = { region: ViewBox; pixelsPerUnit: number };

export type MapPainterOptions = {
  document: Document;
  stage: MapStage;
  pieces: MapPieces;
  /** The outline of the land (even-odd) and its bounds. */
  land: Path2D;
  landBox: ViewBox;
  /** The twilight gradients of the vector map. */
  gradients: { sunrise: Element | null; sunset: Element | null };
};

const hold = (value: number) => Math.min(1, Math.max(0, value || 0));
const rgb = ([red, green, blue]: readonly number[]) => `rgb(${red} ${green} ${blue})`;

/**
 * Paints sea floor, land, lights and weather into one picture, once for each theme. The canvas blends them itself: at
 * dusk the theme changes every few seconds, too often to walk over the pixels in script.
 */
export function createMapPainter({ document, stage, pieces, land, landBox, gradients }: MapPainterOptions) {
  if (!(landBox.width > 0 && landBox.height > 0)) throw new Error('Land mask unavailable');
  const { region, pixelsPerUnit } = stage;
  const context = makeLayer({ alpha: false });
  const { canvas } = context;
  const { inside, edge } = drawCoast();
  const ocean = mutedOcean();

  /** A canvas for the whole region that is drawn on in map units. */
  function makeLayer(settings?: CanvasRenderingContext2DSettings): CanvasRenderingContext2D {
    const layer = document.createElement('canvas');
    layer.width = Math.max(1, Math.round(region.width * pixelsPerUnit));
    layer.height = Math.max(1, Math.round(region.height * pixelsPerUnit));
    const target = layer.getContext('2d', settings);
    if (!target) throw new Error('No canvas to draw the map on');
    const across = layer.width / region.width;
    const down = layer.height / region.height;
    target.setTransform(across, 0, 0, down, -region.x * across, -region.y * down);
    return target;
  }

  /** The coast is long: it is drawn once, and later only coloured. */
  function drawCoast() {
    const area = makeLayer();
    area.fill(land, 'evenodd');
    const line = makeLayer();
    line.lineWidth = EDGE_WIDTH;
    line.stroke(land);
    return { inside: area.canvas, edge: line.canvas };
  }

  function mutedOcean(): HTMLCanvasElement {
    const target = makeLayer({ alpha: false });
    target.filter = `saturate(${OCEAN_SATURATION})`;
    drawPiece(target, pieces.ocean);
    return target.canvas;
  }

  function drawPiece(target: CanvasRenderingContext2D, { image, box }: MapPiece): void {
    target.drawImage(image, box.x, box.y, box.width, box.height);
  }
  function draw(target: CanvasRenderingContext2D, layer: HTMLCanvasElement): void {
    target.drawImage(layer, region.x, region.y, region.width, region.height);
  }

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
  function blendDimmed(target: CanvasRenderingContext2D, opacity: number, light: number, drawPicture: () => void) {
    fill(target, '#000', opacity);
    target.globalCompositeOperation = 'lighter';
    target.globalAlpha = opacity * light;
    drawPicture();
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
  function paintLand(theme: MapTheme): void {
    const layer = makeLayer();
    fill(layer, '#fff');
    blendDimmed(layer, theme.terrain, theme.brightness, () => drawPiece(layer, pieces.relief));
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
    fill(context, theme.sea);
    blendDimmed(context, theme.ocean, theme.brightness, () => draw(context, ocean));
    paintLand(theme);
    context.globalAlpha = theme.night;
    drawPiece(context, pieces.night);
    const glow = theme.twilight > 0 ? twilight(theme) : null;
    if (glow) fill(context, glow, theme.twilight);
    fill(context, WEATHER_SHADE, theme.weather);
  }

  /** Copies what is painted onto a context that measures in map units. */
  const copyTo = (target: CanvasRenderingContext2D) => draw(target, canvas);

  function dispose(): void {
    for (const used of [canvas, inside, edge, ocean]) used.width = used.height = 0;
    for (const { image } of Object.values(pieces)) image.close();
  }

  return { stage, paint, copyTo, dispose };
}
