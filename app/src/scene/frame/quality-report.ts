import type { QualityStatus } from './quality-governor';

/** Publishes how the scene is rendered: to the page as an event, and to the app for its diagnostics. */
export function reportQualityStatus(
  status: QualityStatus,
  { canvas, events = window }: { canvas: HTMLCanvasElement; events?: EventTarget },
): void {
  events.dispatchEvent(new CustomEvent('airport-quality-status', { detail: status }));
  const load = globalThis.airportDeviceLoad;
  globalThis.airportQualityDiagnostic?.({
    mode: status.mode,
    ratio: status.pixelRatio,
    dpr: globalThis.devicePixelRatio,
    canvas: [canvas.width, canvas.height],
    css: [Math.round(canvas.clientWidth), Math.round(canvas.clientHeight)],
    ...(load && { thermal: load.level, lowPower: load.lowPower }),
  });
}
