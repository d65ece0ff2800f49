// Replaces the page's clock with that of the host, which may show another hour or run faster. Runs before all other
// scripts.

type ClockStart = { real: number; host: number; speed: number };

/** `now` reads these values at each call, because test tools may change them while the page is open. */
const start = (window as unknown as { __hostClock: ClockStart }).__hostClock;
const RealDate = Date;
const realNow = Date.now;
const now = () => Math.floor(start.host + (realNow() - start.real) * start.speed);

RealDate.now = now;
window.Date = new Proxy(RealDate, {
  construct: (target, given, newTarget) => Reflect.construct(target, given.length ? given : [now()], newTarget),
  apply: () => new RealDate(now()).toString(),
});
// `new Date(0).constructor === Date` must stay true, because libraries rely on it.
RealDate.prototype.constructor = window.Date;
