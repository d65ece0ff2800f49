import { type Point, WIDE_PX } from './boxes';
import { overlaps, type Rect, stepAside } from './label-room';

// Everything in pixels of the screen: names and their boxes keep their size while the map zooms.
const NARROW = { title: 14, code: 10, lineGap: 17, inset: 10, width: [110, 134], height: [56, 64] } as const;
const WIDE = { title: 16, code: 11, lineGap: 19, inset: 14, width: [140, 164], height: [56, 72] } as const;
const CORNER_PX = 8;
const ENTER_GAP_PX = 16;
const HALO_PX = 2;
const ASIDE_PX = 4;
const DOT_ROOM_PX = 9;
const SCALE_FIGURES = { size: 11, below: 14 };
/** What lies over the map, and under which no name may stand. */
const COVERS = '#airport-map-tag, #map-hud, .map-clock';
const DOT_GAP_PX = 7; // between a text and the dot under it

type Half = { width: number; height: number };
type LabelStyle = typeof NARROW | typeof WIDE;
/** In map units. `taken` grows with each label that is placed. */
type Room = { taken: Rect[]; view: Rect };
type Attributes = Record<string, number>;

const hold = (value: number, [min, max]: readonly [number, number]) => Math.min(max, Math.max(min, value));
const numberOf = (element: Element, name: string) => Number(element.getAttribute(name));

function write(element: Element | null, attributes: Attributes): void {
  if (!element) return;
  for (const name in attributes) element.setAttribute(name, String(attributes[name]));
}

/** Where the line from the box's centre towards a point leaves the box; the point itself when it lies inside. */
function edgeTowards(centre: Point, { width, height }: Half, point: Point): Point {
  const dx = point.x - centre.x;
  const dy = point.y - centre.y;
  const share = Math.min(1, width / Math.abs(dx), height / Math.abs(dy));
  return { x: centre.x + dx * share, y: centre.y + dy * share };
}

type Measured = { style: LabelStyle; centre: Point; half: Half };

/** A text's box relative to its anchor, px. Text scales with the map, so it is measured once for each style. */
function createTextMeasure(text: SVGTextElement) {
  let measured: Measured | undefined;
  return {
    forget() {
      measured = undefined;
    },
    read(style: LabelStyle, scale: number): Measured {
      if (measured?.style === style) return measured;
      const { x, y, width, height } = text.getBBox();
      const found = {
        style,
        centre: {
          x: (x + width / 2 - numberOf(text, 'x')) * scale,
          y: (y + height / 2 - numberOf(text, 'y')) * scale,
        },
        half: { width: (width / 2) * scale, height: (height / 2) * scale },
      };
      if (width) measured = found; // a hidden text has no size yet
      return found;
    },
  };
}

/** The box with an open airport's name, and the line from its dot. */
function createOpenLabel(airport: Element) {
  const part = (name: string) => airport.querySelector(name)!;
  const box = part('.airport-label-bg');
  const text = part('.airport-label') as SVGTextElement;
  const code = part('.airport-label-code');
  const enter = part('.airport-label-enter');
  const leader = part('.airport-leader');
  const drawn = { width: numberOf(box, 'width'), height: numberOf(box, 'height') };
  const home = { x: numberOf(box, 'x') + drawn.width / 2, y: numberOf(box, 'y') + drawn.height / 2 };
  const dot = { x: numberOf(leader, 'x1'), y: numberOf(leader, 'y1') };
  const measure = createTextMeasure(text);

  function layOut(scale: number, style: LabelStyle, { taken, view }: Room): void {
    if (airport.classList.contains('is-card-current')) return; // its tag names it
    const width = hold(drawn.width * scale, style.width) / scale;
    const height = hold(drawn.height * scale, style.height) / scale;
    const wanted = { left: home.x - width / 2, top: home.y - height / 2, width, height };
    const aside = stepAside(wanted, taken, view, ASIDE_PX / scale);
    const centre = { x: home.x + aside.x, y: home.y + aside.y };
    const left = centre.x - width / 2;
    taken.push({ left, top: centre.y - height / 2, width, height });
    const x = left + style.inset / scale;
    write(box, { x: left, y: centre.y - height / 2, width, height, rx: CORNER_PX / scale });
    write(text, { x, 'font-size': style.title / scale });
    write(code, { x, dy: style.lineGap / scale, 'font-size': style.code / scale });
    write(enter, { dx: ENTER_GAP_PX / scale, 'font-size': style.code / scale });
    const end = edgeTowards(centre, { width: width / 2, height: height / 2 }, dot);
    write(leader, { x2: end.x, y2: end.y });
    write(text, { y: centre.y - measure.read(style, scale).centre.y / scale });
  }
  return { dot, layOut, forget: measure.forget };
}

/** The name of a coming airport. It leaves the dot free, and its line ends where the text begins. */
function createComingLabel(text: SVGTextElement) {
  const code = text.querySelector('.upcoming-label-code');
  const leader = text.parentElement!.querySelector('.upcoming-leader');
  const anchor = { x: numberOf(text, 'x'), y: numberOf(text, 'y') };
  const dot = leader && { x: numberOf(leader, 'x1'), y: numberOf(leader, 'y1') };
  const measure = createTextMeasure(text);

  function layOut(scale: number, style: LabelStyle, { taken, view }: Room): void {
    write(text, { 'font-size': style.title / scale, 'stroke-width': HALO_PX / scale });
    write(code, { dy: style.lineGap / scale, 'font-size': style.code / scale });
    if (!leader || !dot) return;
    const { centre, half } = measure.read(style, scale);
    const box = { width: half.width / scale, height: half.height / scale };
    const middle = { x: anchor.x + centre.x / scale, y: anchor.y + centre.y / scale };
    const clearance = box.height + DOT_GAP_PX / scale;
    const covers = Math.abs(dot.x - middle.x) < box.width && Math.abs(dot.y - middle.y) < clearance;
    const lift = covers ? middle.y + clearance - dot.y : 0;
    write(text, { y: anchor.y - lift });
    middle.y -= lift;
    const place = {
      left: middle.x - box.width,
      top: middle.y - box.height,
      width: 2 * box.width,
      height: 2 * box.height,
    };
    const isCovered = place.top < view.top || taken.some((other) => overlaps(place, other));
    text.parentElement!.classList.toggle('is-label-covered', isCovered);
    const end = edgeTowards(middle, box, dot);
    write(leader, { x2: end.x, y2: end.y });
  }
  return { layOut, forget: measure.forget };
}

/** Keeps the map's labels at one size on screen, and the header's height known to the styles. */
export function bindHomeLayout(): void {
  bindHeaderHeight();
  const picture = document.getElementById('island-picture') as SVGSVGElement | null;
  if (!picture) return;
  const open = [...picture.querySelectorAll('.map-airport')].map(createOpenLabel);
  const labels = [...open, ...[...picture.querySelectorAll<SVGTextElement>('.upcoming-label')].map(createComingLabel)];
  const comingDots = picture.querySelectorAll('.upcoming-dot');
  const scaleFigures = picture.querySelectorAll('.map-scale text');
  const covers = [...document.querySelectorAll(COVERS)];
  let frame = 0;

  function layOut(): void {
    cancelAnimationFrame(frame);
    frame = 0;
    const matrix = picture!.getScreenCTM();
    const scale = matrix ? Math.hypot(matrix.a, matrix.b) : 0;
    if (!matrix || !scale) return;
    const style = window.innerWidth >= WIDE_PX ? WIDE : NARROW;
    const onMap = (element: Element): Rect => {
      const { left, top, width, height } = element.getBoundingClientRect();
      return {
        left: (left - matrix.e) / scale,
        top: (top - matrix.f) / scale,
        width: width / scale,
        height: height / scale,
      };
    };
    const reach = DOT_ROOM_PX / scale;
    const dots = open.map(({ dot }) => ({
      left: dot.x - reach,
      top: dot.y - reach,
      width: 2 * reach,
      height: 2 * reach,
    }));
    const room = { taken: [...dots, ...covers.map(onMap)], view: onMap(picture!) };
    for (const label of labels) label.layOut(scale, style, room);
    const boxes = room.taken.slice(dots.length + covers.length);
    for (const dot of comingDots) {
      const spot = { left: numberOf(dot, 'cx'), top: numberOf(dot, 'cy'), width: 0, height: 0 };
      dot.classList.toggle(
        'is-under-label',
        boxes.some((box) => overlaps(spot, box)),
      );
    }
    for (const figure of scaleFigures)
      write(figure, { 'font-size': SCALE_FIGURES.size / scale, y: SCALE_FIGURES.below / scale });
  }
  function request(): void {
    frame ||= requestAnimationFrame(layOut);
  }

  const resized = new ResizeObserver(request);
  // The map moves inside a display frame, and the labels must follow within the same one.
  const moved = new MutationObserver(layOut);
  function watch(): void {
    resized.observe(picture!);
    moved.observe(picture!, { attributes: true, attributeFilter: ['viewBox'] });
    for (const cover of covers) moved.observe(cover, { attributes: true, attributeFilter: ['style'] });
    request();
  }

  window.addEventListener('pagehide', () => {
    resized.disconnect();
    moved.disconnect();
    cancelAnimationFrame(frame);
    frame = 0;
  });
  window.addEventListener('pageshow', watch);
  document.fonts?.ready.then(() => {
    for (const label of labels) label.forget();
    request();
  });
  watch();
}

function bindHeaderHeight(): void {
  const header = document.getElementById('home-header');
  if (!header) return;
  const update = () =>
    document.documentElement.style.setProperty('--home-header-height', `${header.getBoundingClientRect().height}px`);
  const observer = new ResizeObserver(update);
  const watch = () => {
    observer.observe(header);
    update();
  };
  window.addEventListener('pagehide', () => observer.disconnect());
  window.addEventListener('pageshow', watch);
  watch();
}
