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
