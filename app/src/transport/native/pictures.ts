/** Converts icons and images for the native app. */

const MAX_COORDINATE = 10_000;
const FLIGHT_IMAGE_SIZE = { width: 100, height: 80 };

const isWithinLimit = (coordinate: number): boolean => Math.abs(coordinate) < MAX_COORDINATE;

/** Reads the shape's attributes `names` and passes them to `toPath`. Returns an empty path if a value is invalid. */
function pathFromAttributes(shape: Element, names: string[], toPath: (...values: number[]) => string): string {
  const values = names.map((name) => Number(shape.getAttribute(name) ?? 0));
  return values.every(isWithinLimit) ? toPath(...values) : '';
}

const ellipsePath = (cx: number, cy: number, rx: number, ry = rx): string =>
  rx > 0 && ry > 0 ? `M${cx - rx} ${cy}a${rx} ${ry} 0 1 0 ${2 * rx} 0a${rx} ${ry} 0 1 0 ${-2 * rx} 0` : '';

function polylinePath(shape: Element, closingCommand: string): string {
  const values = (shape.getAttribute('points') ?? '')
    .split(/[\s,]+/)
    .filter(Boolean)
    .map(Number);
  const hasCompletePoints = values.length >= 4 && values.length % 2 === 0;
  if (!hasCompletePoints || !values.every(isWithinLimit)) return '';
  return `M${values[0]} ${values[1]}L${values.slice(2).join(' ')}${closingCommand}`;
}

const linePath = (x1: number, y1: number, x2: number, y2: number): string => `M${x1} ${y1}L${x2} ${y2}`;
const rectPath = (x: number, y: number, width: number, height: number): string =>
  width > 0 && height > 0 ? `M${x} ${y}h${width}v${height}h${-width}Z` : '';

/** Functions that convert the shapes of an SVG to paths, by the shapes' tag names. */
const PATH_CONVERTERS: Readonly<Record<string, (shape: Element) => string>> = {
  path: (shape) => shape.getAttribute('d') ?? '',
  circle: (shape) => pathFromAttributes(shape, ['cx', 'cy', 'r'], ellipsePath),
  ellipse: (shape) => pathFromAttributes(shape, ['cx', 'cy', 'rx', 'ry'], ellipsePath),
  line: (shape) => pathFromAttributes(shape, ['x1', 'y1', 'x2', 'y2'], linePath),
  rect: (shape) => pathFromAttributes(shape, ['x', 'y', 'width', 'height'], rectPath),
  polyline: (shape) => polylinePath(shape, ''),
  polygon: (shape) => polylinePath(shape, 'Z'),
};

/** Returns the paths of all shapes in the element's first icon. */
export function svgShapePaths(element: Element): string[] {
  const svg = element.matches('svg') ? element : element.querySelector('svg');
  return [...(svg?.querySelectorAll(Object.keys(PATH_CONVERTERS).join()) ?? [])]
    .filter((shape) => !shape.closest('defs, clipPath, mask'))
    .map((shape) => PATH_CONVERTERS[shape.localName]!(shape))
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
    const canvas = document.createElement('canvas');
    const { width, height } = FLIGHT_IMAGE_SIZE;
    canvas.width = width;
    canvas.height = height;
    canvas.getContext('2d')!.drawImage(image, 0, 0, width, height);
    const data = canvas.toDataURL('image/png');
    encodedImages.set(image, { address, data });
    return data;
  } catch {
    return ''; // images of other origins can't be read
  }
}
