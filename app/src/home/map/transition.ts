import { smoothstep } from '../../core/plan';
import type { ViewBox } from '../../runtime/page/navigation-memory';

const DURATION_MS = 600;
/** Opacity of the map at the end of the transition into an airport. */
const EXIT_OPACITY = 0.12;

export type TransitionPhase = 'entering' | 'ready' | 'leaving';

export type MapTransitionOptions = {
  picture: SVGElement;
  /** Returns the box that the map shows while no animation runs, or null while the map has no size. */
  calculateOverviewBox: () => ViewBox | null;
  onPhase: (phase: TransitionPhase) => void;
  reducedMotion?: () => boolean;
  requestFrame?: (callback: FrameRequestCallback) => number;
  cancelFrame?: (frame: number) => void;
};

type Transition = { from: ViewBox; to: ViewBox; isExit: boolean; onEnd?: (() => void) | undefined; start?: number };

/** Animates the island map: out of the airport that the user has left, and into the one that is opened. */
export function createMapTransition({
  picture,
  calculateOverviewBox,
  onPhase,
  reducedMotion = () => matchMedia('(prefers-reduced-motion: reduce)').matches,
  requestFrame = (callback) => requestAnimationFrame(callback),
  cancelFrame = (frame) => cancelAnimationFrame(frame),
}: MapTransitionOptions) {
  let runningTransition: Transition | undefined;
  let hasExitStarted = false;
  let frame = 0;

  function showView(box: ViewBox, opacity = 1): void {
    picture.setAttribute('viewBox', `${box.x} ${box.y} ${box.width} ${box.height}`);
    picture.style.opacity = String(opacity);
  }

  function stop(): void {
    cancelFrame(frame);
    runningTransition = undefined;
  }

  function startTransition(transition: Transition): void {
    stop();
    runningTransition = transition;
    hasExitStarted = transition.isExit;
    showView(transition.from);
    onPhase(transition.isExit ? 'leaving' : 'entering');
    if (reducedMotion()) finishTransition(transition);
    else frame = requestFrame(drawFrame);
  }

  function drawFrame(now: number): void {
    if (!runningTransition) return;
    const { from, to, isExit } = runningTransition;
    runningTransition.start ??= now; // counts from the first frame, which may be late while the page loads
    const elapsedMs = now - runningTransition.start;
    if (elapsedMs >= DURATION_MS) {
      finishTransition(runningTransition);
      return;
    }
    const eased = smoothstep(0, DURATION_MS, elapsedMs);
    const interpolate = (side: keyof ViewBox) => from[side] + (to[side] - from[side]) * eased;
    showView(
      { x: interpolate('x'), y: interpolate('y'), width: interpolate('width'), height: interpolate('height') },
      isExit ? 1 - (1 - EXIT_OPACITY) * eased : 1,
    );
    frame = requestFrame(drawFrame);
  }

  function finishTransition({ to, isExit, onEnd }: Transition): void {
    runningTransition = undefined;
    showView(to, isExit ? EXIT_OPACITY : 1);
    onPhase(isExit ? 'leaving' : 'ready');
    onEnd?.();
  }

  /** Fits the map to its new size, unless it is already zooming into an airport. */
  function resize(): void {
    if (hasExitStarted) return;
    const box = calculateOverviewBox();
    if (!box) return;
    if (runningTransition) runningTransition.to = box;
    else showView(box);
  }

  return {
    playEntrance: (from: ViewBox, to: ViewBox) => startTransition({ from, to, isExit: false }),
    playExit: (from: ViewBox, to: ViewBox, onEnd: () => void) => startTransition({ from, to, isExit: true, onEnd }),
    resize,
    stop,
    get isRunning() {
      return runningTransition !== undefined;
    },
  };
}
