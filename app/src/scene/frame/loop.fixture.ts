import { PerspectiveCamera, Vector3 } from 'three';
import { vi } from 'vitest';
import type { FrameLayers, FrameSession } from './layers';
import { createFrameLoop, type FrameLoop, type FrameLoopOptions } from './loop';

/** The real loop, around whatever layers a test gives it. */
export function openFrameLoop(layers: FrameLayers = {}, options: Partial<FrameLoopOptions> = {}) {
  const log: string[] = [];
  const note = (name: string) => () => void log.push(name);
  const camera = new PerspectiveCamera();
  const controls = { target: new Vector3(), update: note('controls') };
  const session: FrameSession = { cameraTween: null, selection: null, railBoard: null, labelsShown: true };
  const follow = { target: null as { kind: string; id: string } | null, movement: null as Vector3 | null };
  const canvas = { width: 100, height: 100 };
  const showToast = vi.fn();
  let now = 0;
  const loop = createFrameLoop({
    camera,
    controls: controls as never,
    model: {},
    layers,
    session,
    labelCategories: { bus: false },
    intro: { update: () => undefined },
    overview: { update: () => undefined },
    follow: {
      get target() {
        return follow.target;
      },
      update: () => follow.movement,
    },
    labelLayout: { prepare: note('prepare labels'), labels: note('present labels') },
    invalidateLabels: note('invalidate labels'),
    layoutMapLabels: note('labels'),
    entitySelection: { update() {} },
    updateFollowStatus: () => undefined,
    renderScene: note('render'),
    governor: { observe: note('observe') },
    canvas,
    asRuntimeChange: (action) => action(),
    showToast,
    clock: () => now,
    yieldControl: async () => {},
    ...options,
  });
  const frame = (at: number) => {
    now = at;
    loop.renderFrame(at);
  };
  return { camera, canvas, controls, follow, frame, log, loop, session, showToast };
}

export type Pace = {
  seconds: number;
  frameMs: number;
  /** Long tasks, one every `everyS` seconds, in turn. */
  haltsS?: readonly number[];
  everyS?: number;
};

/**
 * Plays the frames of a display, with fake timers. A frame that had to wait for a long task comes with the time before
 * that task, as browsers have it, and the next one with the present.
 */
export async function playFrames(
  { renderFrame }: Pick<FrameLoop, 'renderFrame'>,
  { seconds, frameMs, haltsS = [], everyS = 10 }: Pace,
): Promise<void> {
  const begun = performance.now();
  const passed = () => performance.now() - begun;
  let halts = 0;
  for (
    let frame = 1;
    frame * frameMs <= seconds * 1000 + 0.5;
    frame = Math.max(frame, Math.floor(passed() / frameMs)) + 1
  ) {
    const at = frame * frameMs;
    await vi.advanceTimersByTimeAsync(at - passed());
    if (haltsS.length > 0 && at >= (halts + 1) * everyS * 1000)
      await vi.advanceTimersByTimeAsync(1000 * haltsS[halts++ % haltsS.length]);
    renderFrame(begun + at);
  }
}
