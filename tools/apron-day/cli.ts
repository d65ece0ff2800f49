import { register } from 'node:module';
import { midnightOf, secondsAfterMidnight } from '../../host/world/taipei';
import { exitWithError, readArguments } from '../arguments';

// Usage: npm run apron-day -- [RCTP] [--date 2026-12-23] [--from 07:00] [--hours 3] [--step 0.1] [--away 10]
// Simulates the ground services of airports with the host's traffic, but without a browser. Prints what they did, and
// fails if it finds faults. `--step` is the time between two frames in seconds: 0.1 as on a slow phone, 0.033 as on a
// fast one. `--away` leaves out all frames for this many minutes after every half hour, as if the user had switched to
// another app.
const AIRPORTS = ['RCTP', 'RCSS', 'RCKH']; // Taichung has no ground services

const { values, positionals } = readArguments({
  allowPositionals: true,
  options: {
    date: { type: 'string', default: '2026-12-23' },
    from: { type: 'string', default: '07:00' },
    hours: { type: 'string', default: '3' },
    step: { type: 'string', default: '0.1' },
    away: { type: 'string', default: '0' },
  },
});
const unknown = positionals.find((icao) => !AIRPORTS.includes(icao));
if (unknown) exitWithError(`The airports with ground services are ${AIRPORTS.join(', ')}, not ${unknown}`);
const start = midnightOf(values.date) + secondsAfterMidnight(values.from);
if (Number.isNaN(start))
  exitWithError(`The start has the form --date 2026-12-23 --from 07:00, not ${values.date} ${values.from}`);

// The page's modules import style sheets, which Node cannot load.
const skipStylesHook = `export const load = (url, context, next) =>
  url.endsWith('.css') ? { format: 'module', source: '', shortCircuit: true } : next(url, context);`;
register(`data:text/javascript,${encodeURIComponent(skipStylesHook)}`);
const { openTraffic } = await import('../../host/world/scene-traffic.fixture');
const { createApronWatch, describeApronDay } = await import('./apron-watch');

const VISIBLE_S = 1800;
const playedS = Number(values.hours) * 3600;
const awayS = Number(values.away) * 60;

let hasFaults = false;
for (const icao of positionals.length ? positionals : AIRPORTS) {
  const traffic = openTraffic(icao, { start });
  const watch = createApronWatch(traffic);
  for (let played = 0; played < playedS; played += VISIBLE_S) {
    if (played > 0 && awayS > 0) await traffic.leave(awayS);
    // how long the page has been hidden so far; the watch counts only the time in which it was visible
    const hiddenS = (played / VISIBLE_S) * awayS;
    await traffic.play(Math.min(VISIBLE_S, playedS - played), Number(values.step), (time) =>
      watch.check(time - hiddenS),
    );
  }
  const day = watch.report();
  console.log(`${icao}, ${values.date} from ${values.from}\n${describeApronDay(day)}\n`);
  hasFaults ||= day.faults.length > 0;
}
process.exit(hasFaults ? 1 : 0);
