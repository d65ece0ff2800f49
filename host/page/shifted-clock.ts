/** Lets the page live at the host's time: a picture at 21:00, or a day that passes faster. Runs before any other script. */
type ClockStart = { real: number; host: number; speed: number };

/** Read anew each time: a tool may let the clock leap while the page is open. */
const start = (window as unknown as { __hostClock: ClockStart }).__hostClock;
const RealDate = Date;
const realNow = Date.now;
const now = () => Math.floor(start.host + (realNow() - start.real) * start.speed);

RealDate.now = now;
window.Date = new Proxy(RealDate, {
  construct: (target, given, newTarget) => Reflect.construct(target, given.length ? given : [now()], newTarget),
  apply: () => new RealDate(now()).toString(),
});
// `new Date(0).constructor` and Date itself stay one and the same, as libraries expect
RealDate.prototype.constructor = window.Date;
