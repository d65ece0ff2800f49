// Replaces the page's clock with that of the host, which may show another hour or run faster. Runs before all other
// scripts.

/**
 * At the real time `real`, the host's clock showed the time `host`, both in milliseconds since 1970. Since then, it has
 * run `speed` times as fast as the real one.
 */
type ClockStart = { real: number; host: number; speed: number };

const { __hostClock: clockStart } = window as unknown as { __hostClock: ClockStart };
const RealDate = Date;
const realNow = Date.now;

/** Reads `clockStart` at each call, because test tools may change its values while the page is open. */
function hostNow(): number {
  const realElapsedMs = realNow() - clockStart.real;
  return Math.floor(clockStart.host + realElapsedMs * clockStart.speed);
}

RealDate.now = hostNow;
window.Date = new Proxy(RealDate, {
  construct: (target, given, newTarget) => Reflect.construct(target, given.length ? given : [hostNow()], newTarget),
  apply: () => new RealDate(hostNow()).toString(),
});
// `new Date(0).constructor === Date` must stay true, because libraries rely on it.
RealDate.prototype.constructor = window.Date;
