/**
 * Runs in a measured page before its own scripts. Records when each loading stage begins, and how long the page's
 * animation callbacks take in each frame.
 */
export type Meter = {
  stages: { name: string; ms: number }[];
  /** Long tasks, which block the main thread for 50 ms or more. */
  longTasks: { startTime: number; duration: number }[];
  /** Script time of each frame in milliseconds, recorded while `measuring` is true. */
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
        // All callbacks of one frame get the same timestamp, and their durations are added.
        if (time === frameTime) meter.frames[meter.frames.length - 1]! += spent;
        else meter.frames.push(spent);
        frameTime = time;
      }
    }
  });
