// Runs in a measured page before its own scripts. Records when each loading stage begins, and how long the page's
// animation callbacks take in each frame.

/** The recorded measurements. `stages` have the time since the page began to load, in milliseconds. */
export type Meter = {
  stages: { name: string; ms: number }[];
  /** Long tasks, which block the main thread for 50 ms or more. */
  longTasks: { startTime: number; duration: number }[];
  /** Script time of each frame in milliseconds, recorded while `isMeasuring` is true. */
  frames: number[];
  isMeasuring: boolean;
};

const meter: Meter = { stages: [], longTasks: [], frames: [], isMeasuring: false };
Object.assign(window, { __meter: meter });
const longTaskObserver = new PerformanceObserver((list) => {
  for (const { startTime, duration } of list.getEntries()) meter.longTasks.push({ startTime, duration });
});
longTaskObserver.observe({ type: 'longtask', buffered: true });

const recordStage = (name: string) => meter.stages.push({ name, ms: performance.now() });
document.addEventListener('DOMContentLoaded', () => recordStage('document parsed'));
window.addEventListener('load', () => recordStage('window loaded'));
window.addEventListener('airport-scene-ready', () => recordStage('scene ready'));
let lastStage = '';
window.addEventListener('airport-scene-load', (event) => {
  const { state, phase } = ((event as CustomEvent).detail ?? {}) as { state?: string; phase?: string };
  const name = `scene: ${phase ?? state}`;
  if (name !== lastStage) recordStage(name);
  lastStage = name;
});

const requestFrame = window.requestAnimationFrame.bind(window);
let lastFrameTime = -1;
window.requestAnimationFrame = (callback) =>
  requestFrame((time) => {
    const startedAt = performance.now();
    try {
      callback(time);
    } finally {
      if (meter.isMeasuring) {
        const durationMs = performance.now() - startedAt;
        // All callbacks of one frame get the same timestamp, and their durations are added.
        if (time === lastFrameTime) meter.frames[meter.frames.length - 1]! += durationMs;
        else meter.frames.push(durationMs);
        lastFrameTime = time;
      }
    }
  });
