/** Converts icons and images for the native app. */

const MAX_COORDINATE = 10_000;
const FLIGHT_IMAGE = { width: 100, height: 80 };

const isCoordinate = (value: number): boolean => Math.abs(value) < MAX_COORDINATE;

/**
 * Returns a function that converts an SVG shape to a path. It reads the attributes `names` and passes their values to
 * `outline`. The path is empty if a value is invalid.
 */
const outlineFromAttributes =
  (names: string[], outline: (...values: number[]) => string) =>
  (shape: Element): string => {
    const values = names.map((name) => Number(shape.getAttribute(name) ?? 0));
    return values.every(isCoordinate) ? outline(...values) : '';
  };

const ellipsePath = (cx: number, cy: number, rx: number, ry = rx): string =>
  rx > 0 && ry > 0 ? `M${cx - rx} ${cy}a${rx} ${ry} 0 1 0 ${2 * rx} 0a${rx} ${ry} 0 1 0 ${-2 * rx} 0` : '';

function polylinePath(shape: Element, closingCommand: string): string {
  const values = (shape.getAttribute('points') ?? '')
    .split(/[\s,]+/)
    .filter(Boolean)
    .map(Number);
  const hasCompletePoints = values.length >= 4 && values.length % 2 === 0;
  if (!hasCompletePoints || !values.every(isCoordinate)) return '';
  return `M${values[0]} ${values[1]}L${values.slice(2).join(' ')}${closingCommand}`;
}

const OUTLINES: Readonly<Record<string, (shape: Element) => string>> = {
  path: (shape) => shape.getAttribute('d') ?? '',
  circle: outlineFromAttributes(['cx', 'cy', 'r'], ellipsePath),
  ellipse: outlineFromAttributes(['cx', 'cy', 'rx', 'ry'], ellipsePath),
  line: outlineFromAttributes(['x1', 'y1', 'x2', 'y2'], (x1, y1, x2, y2) => `M${x1} ${y1}L${x2} ${y2}`),
  rect: outlineFromAttributes(['x', 'y', 'width', 'height'], (x, y, width, height) =>
    width > 0 && height > 0 ? `M${x} ${y}h${width}v${height}h${-width}Z` : '',
  ),
  polyline: (shape) => polylinePath(shape, ''),
  polygon: (shape) => polylinePath(shape, 'Z'),
};

/** Returns the paths of all shapes in the element's first icon. */
export function svgShapePaths(element: Element): string[] {
  const svg = element.matches('svg') ? element : element.querySelector('svg');
  return [...(svg?.querySelectorAll(Object.keys(OUTLINES).join()) ?? [])]
    .filter((shape) => !shape.closest('defs, clipPath, mask'))
    .map((shape) => OUTLINES[shape.localName]!(shape))
    .filter(Boolean);
}

const encodedImages = new WeakMap<HTMLImageElement, { address: string; data: string }>();

/** Returns the element's first image as a PNG data URL. Empty if the image has not been loaded or can't be read. */
export function encodeFlightImage(element: Element): string {
  const image = element.querySelector('img');
  if (!image?.complete || !image.naturalWidth) return '';
  const address = image.currentSrc || image.src;
  const cached = encodedImages.get(image);
  if (cached?.address === address) return cached.data;
  try {
    const canvas = Object.assign(document.createElement('canvas'), FLIGHT_IMAGE);
    canvas.getContext('2d')!.drawImage(image, 0, 0, canvas.width, canvas.height);
    const data = canvas.toDataURL('image/png');
    encodedImages.set(image, { address, data });
    return data;
  } catch {
    return ''; // images of other origins can't be read
  }
}
