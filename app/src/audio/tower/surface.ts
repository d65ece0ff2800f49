import { DOCK_ID, dockMarkup } from './markup';
import { type ATCStream, watchUrl } from './streams';
import './tower.css';

export type ATCPlayerSurface = ReturnType<typeof createATCPlayerSurface>;
type Bounds = Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom'>;
type View = Pick<Window, 'innerWidth' | 'innerHeight'>;

const windowBounds = ({ innerWidth, innerHeight }: View): Bounds => ({
  left: 0,
  top: 0,
  right: innerWidth,
  bottom: innerHeight,
});
const cardBounds = (element: Element, view: View): Bounds =>
  element.closest('#detail')?.getBoundingClientRect() ?? windowBounds(view);

const intersection = (one: Bounds, other: Bounds): Bounds => ({
  left: Math.max(one.left, other.left),
  top: Math.max(one.top, other.top),
  right: Math.min(one.right, other.right),
  bottom: Math.min(one.bottom, other.bottom),
});
const areaOf = ({ left, top, right, bottom }: Bounds): number => Math.max(0, right - left) * Math.max(0, bottom - top);

/** Whether more than half of an element is visible, in the window and in the detail card that may contain it. */
export function isMostlyInView(element: Element, view: View): boolean {
  const bounds = element.getBoundingClientRect();
  const visibleBounds = intersection(intersection(bounds, cardBounds(element, view)), windowBounds(view));
  return areaOf(visibleBounds) > areaOf(bounds) / 2;
}

/** Lays the player over its target instead of moving it there, because a moved iframe reloads. */
export function createATCPlayerSurface({
  document: page = document,
  events: pageWindow = window,
  id = 'atc-live-player',
}: {
  document?: Document;
  events?: View;
  id?: string;
} = {}) {
  const root = Object.assign(page.createElement('div'), { id, className: 'atc-prepared-player', hidden: true });
  page.body.append(root);
  let dock: HTMLElement | undefined;

  function hideDock(): void {
    if (dock) dock.hidden = true;
  }

  function createDock(): HTMLElement {
    const element = Object.assign(page.createElement('aside'), {
      id: DOCK_ID,
      className: DOCK_ID,
      innerHTML: dockMarkup(),
    });
    element.setAttribute('aria-label', '跟隨中的塔台 ATC');
    return page.body.appendChild(element);
  }

  return {
    root,
    hide(): void {
      root.hidden = true;
    },
    hideDock,
    /** Hides the player, but not its sound: the style sheet shrinks it to nothing. */
    zero(): void {
      hideDock();
      root.dataset['atcZero'] = 'true';
      root.hidden = false;
    },
    remove(): void {
      root.remove();
      dock?.remove();
    },
    /** Opens the dock, a small window for the player. Returns the element over which to place the player. */
    dock(stream: ATCStream, onRestore: () => void, onStop: () => void): HTMLElement {
      dock ??= createDock();
      const findPart = (selector: string) => dock!.querySelector<HTMLElement>(selector)!;
      findPart('[data-atc-restore]').onclick = () => onRestore();
      findPart('[data-atc-stop]').onclick = () => onStop();
      findPart('.atc-credit').setAttribute('href', watchUrl(stream));
      dock.hidden = false;
      return findPart('[data-atc-dock-body]');
    },
    /** Shows the player over `target`. */
    place(target: Element): void {
      delete root.dataset['atcZero']; // gives the player its size back, which `zero` has reduced to nothing
      // Both are measured before any style is written. Otherwise the browser would have to lay out the page in between.
      const box = target.getBoundingClientRect();
      const card = cardBounds(target, pageWindow);
      for (const side of ['left', 'top', 'width', 'height'] as const) root.style[side] = `${box[side]}px`;
      // The card hides the parts of the target that are scrolled out of it. The same parts of the player are cut off.
      const cutOffPx = {
        top: Math.max(0, card.top - box.top),
        right: Math.max(0, box.right - card.right),
        bottom: Math.max(0, box.bottom - card.bottom),
        left: Math.max(0, card.left - box.left),
      };
      root.style.clipPath = `inset(${cutOffPx.top}px ${cutOffPx.right}px ${cutOffPx.bottom}px ${cutOffPx.left}px)`;
      root.hidden = false;
    },
  };
}
