/**
 * Runs in a measured page before its own scripts: notes when each load stage begins, and how long the page's own
 * callbacks take in every display frame.
 */
export type Meter = {
  stages: { name: string; ms: number }[];
  /** Tasks of 50 ms or more: meanwhile the page stood still. */
  longTasks: { startTime: number; duration: number }[];
  /** Script time of each display frame, in milliseconds; filled while `measuring`. */
  frames: number[];
  measuring: boolean;
};

const meter: Meter = { stages: [], longTasks: [], frames: [], measuring: false };
Object.assign(window, { __meter: meter });
const watch = new PerformanceObserver((list) => {
  for (const { startTime, duration } of list.getEntries()) meter.longTasks.push({ startTime, duration });
});
watch.observe({ type: 'longtask', buffered: true });

const note = (name: string) => meter.stages.push({ name, ms: performance.now() });
document.addEventListener('DOMContentLoaded', () => note('document parsed'));
window.addEventListener('load', () => note('window loaded'));
window.addEventListener('airport-scene-ready', () => note('scene ready'));
let lastStage = '';
window.addEventListener('airport-scene-load', (event) => {
  const { state, phase } = ((event as CustomEvent).detail ?? {}) as { state?: string; phase?: string };
  const name = `scene: ${phase ?? state}`;
  if (name !== lastStage) note(name);
  lastStage = name;
});

// Without a graphics card the drawing itself holds up the script, so only the calls are measured and nothing is drawn.
const DRAWS = ['drawElements', 'drawArrays', 'drawElementsInstanced', 'drawArraysInstanced'] as const;
const context = WebGL2RenderingContext.prototype as unknown as Record<string, (...args: unknown[]) => void>;
function swallow(owner: typeof context, names: readonly string[]): void {
  for (const name of names) {
    const draw = owner[name]!;
    owner[name] = function (this: unknown, ...args) {
      if (!meter.measuring) draw.apply(this, args);
    };
  }
}
swallow(context, DRAWS);

const getExtension = context['getExtension']! as (name: string) => Record<string, (...args: unknown[]) => void> | null;
context['getExtension'] = function (this: unknown, name) {
  const extension = getExtension.call(this, name as string);
  if (name === 'WEBGL_multi_draw' && extension) swallow(extension, ['multiDrawElementsWEBGL', 'multiDrawArraysWEBGL']);
  return extension;
};

const requestFrame = window.requestAnimationFrame.bind(window);
let frameTime = -1;
window.requestAnimationFrame = (callback) =>
  requestFrame((time) => {
    const started = performance.now();
    try {
      callback(time);
    } finally {
      if (meter.measuring) {
        const spent = performance.now() - started;
        // all callbacks of one display frame get the same time and count together
        if (time === frameTime) meter.frames[meter.frames.length - 1]! += spent;
        else meter.frames.push(spent);
        frameTime = time;
      }
    }
  });
