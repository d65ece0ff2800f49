import type { ViewBox } from '../../runtime/page/navigation-memory';

const DURATION_MS = 600;
/** What is left of the map when an airport takes over. */
const LEFT_OPACITY = 0.12;

export type MapPhaseName = 'entering' | 'ready' | 'leaving';

export type MapTransitionOptions = {
  picture: SVGElement;
  /** The box that fits the screen now; none while the map has no size. */
  overview: () => ViewBox | null;
  onPhase: (phase: MapPhaseName) => void;
  reducedMotion?: () => boolean;
  requestFrame?: (callback: FrameRequestCallback) => number;
  cancelFrame?: (frame: number) => void;
};

type Transition = { from: ViewBox; to: ViewBox; exit: boolean; onEnd?: (() => void) | undefined; start?: number };

/** Moves the island map out of the airport that was left and into the one that is entered. */
export function createMapTransition({
  picture,
  overview,
  onPhase,
  reducedMotion = () => matchMedia('(prefers-reduced-motion: reduce)').matches,
  requestFrame = (callback) => requestAnimationFrame(callback),
  cancelFrame = (frame) => cancelAnimationFrame(frame),
}: MapTransitionOptions) {
  let running: Transition | undefined;
  let left = false;
  let frame = 0;

  function show(box: ViewBox, opacity: number): void {
    picture.setAttribute('viewBox', `${box.x} ${box.y} ${box.width} ${box.height}`);
    picture.style.opacity = String(opacity);
  }

  function stop(): void {
    cancelFrame(frame);
    running = undefined;
  }

  function begin(transition: Transition): void {
    stop();
    running = transition;
    left = transition.exit;
    show(transition.from, 1);
    onPhase(transition.exit ? 'leaving' : 'entering');
    if (reducedMotion()) finish(transition);
    else frame = requestFrame(step);
  }

  function step(now: number): void {
    if (!running) return;
    const { from, to, exit } = running;
    running.start ??= now; // the first frame may come late, while the page still starts
    const progress = Math.min(1, Math.max(0, (now - running.start) / DURATION_MS));
    if (progress === 1) {
      finish(running);
      return;
    }
    const eased = progress * progress * (3 - 2 * progress);
    const between = (side: keyof ViewBox) => from[side] + (to[side] - from[side]) * eased;
    show(
      { x: between('x'), y: between('y'), width: between('width'), height: between('height') },
      exit ? 1 - (1 - LEFT_OPACITY) * eased : 1,
    );
    frame = requestFrame(step);
  }

  function finish({ to, exit, onEnd }: Transition): void {
    running = undefined;
    show(to, exit ? LEFT_OPACITY : 1);
    onPhase(exit ? 'leaving' : 'ready');
    onEnd?.();
  }

  /** The map got another size. On the way into an airport that no longer matters. */
  function resize(): void {
    if (left) return;
    const box = overview();
    if (!box) return;
    if (running) running.to = box;
    else show(box, 1);
  }

  return {
    enter: (from: ViewBox, to: ViewBox) => begin({ from, to, exit: false }),
    leave: (from: ViewBox, to: ViewBox, onEnd: () => void) => begin({ from, to, exit: true, onEnd }),
    resize,
    stop,
    get busy() {
      return running !== undefined;
    },
  };
}
