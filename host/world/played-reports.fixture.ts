import { Vector3 } from 'three';
import type { RunwayPhase } from '../../app/src/aircraft/motion/runway/phases';
import type { AirportCode } from '../../app/src/core/capabilities';
import { airfieldOf } from './movement/airfield';
import { openTraffic } from './scene-traffic.fixture';
import { midnightOf } from './taipei';

/**
 * Position of an aircraft relative to the start of the runway, metres: `along` the runway, to its `right`, and `height`
 * above it.
 */
export type RunwayPlace = { along: number; right?: number; height?: number };
/**
 * A position report for a test. `time` is in seconds of the simulated movement. Directions are relative to the
 * runway's, in degrees. A value of null means that the field is missing in the report.
 */
export type PlayedFix = RunwayPlace & {
  time: number;
  onGround: boolean;
  kmh: number | null;
  track: number | null;
  heading?: number | null;
  fpm: number | null;
};
export type PlayedAircraft = {
  model?: string;
  /** Whether the flight is an arrival or a departure on the airport's board. Undefined if it is not on the board. */
  scheduled?: 'arrival' | 'departure';
  /** Whether the board contains the flight at a time. Used to test boards that arrive late or fail to load. */
  isListed?(time: number): boolean;
  fixes: readonly PlayedFix[];
  truth(time: number): RunwayPlace;
};

const STEP_S = 0.1;
const DELAY_S = 30;
const HEARD_S = 120;
const GROUND_Y = 5.2;

/**
 * Opens a page's traffic layer with a real runway, for tests. The returned function feeds it with invented position
 * reports, and records what the layer draws.
 */
export function openRunway(icao: AirportCode, endName: string) {
  const { runways, toScene } = airfieldOf(icao);
  const end = runways.flat().find(({ name }) => name === endName)!;
  const [from, to] = [toScene(end.start), toScene(end.farEnd)];
  const length = Math.hypot(to[0] - from[0], to[1] - from[1]);
  const [ux, uz] = [(to[0] - from[0]) / length, (to[1] - from[1]) / length];
  const inScene = ({ along, right = 0, height = 0 }: RunwayPlace) => [
    from[0] + ux * along - uz * right,
    GROUND_Y + Math.max(0, height),
    from[1] + uz * along + ux * right,
  ];

  let now = midnightOf('2026-03-20');
  let answer = (_now: number): object[] => [];
  const { data, layer, play } = openTraffic(icao, {
    start: now,
    answers: (path, at) =>
      path.endsWith('/flights')
        ? { airport: icao, server_time: new Date(at * 1000).toISOString(), aircraft: answer(at), last_seen: [] }
        : {},
  });
  const course = data.meta.bearing + (Math.atan2(uz, ux) * 180) / Math.PI;
  let addresses = 0x899000;

  /**
   * Feeds the reports to the page, from the first one until the time `until` in seconds. Returns a result for each
   * aircraft.
   */
  return async function playAircraft(aircraft: readonly PlayedAircraft[], until: number) {
    const first = Math.min(...aircraft.map(({ fixes }) => fixes[0].time));
    const zero = now - first;
    const played = aircraft.map((one) => ({
      ...one,
      id: (addresses++).toString(16),
      last: null as Vector3 | null,
      velocity: null as Vector3 | null,
      looks: [] as { time: number; offM: number; ground: boolean; speed: number; yaw: number; place: Vector3 }[],
      phases: [] as RunwayPhase[],
      faults: new Set<string>(),
    }));
    const degrees = (turn: number | null | undefined) => (turn == null ? null : (course + turn + 720) % 360);
    answer = (at) =>
      played.flatMap(({ id, model = 'B738', fixes }) => {
        const heard = fixes
          .filter(({ time }) => zero + time <= at && zero + time > at - HEARD_S)
          .map((fix) => ({
            position: inScene(fix),
            observed_at: zero + fix.time,
            on_ground: fix.onGround,
            speed_kmh: fix.kmh,
            track: degrees(fix.track),
            heading: degrees(fix.heading),
            vertical_rate: fix.fpm,
            source: 'ADS-B',
          }));
        return heard.length ? [{ id, model, callsign: `TST${id}`, ...heard.pop(), samples: heard }] : [];
      });

    const seconds = Math.ceil((until - first + DELAY_S) / 15) * 15;
    await play(seconds, STEP_S, () => {
      now += STEP_S;
      const time = now - DELAY_S - zero;
      for (const one of played) {
        const drawn = layer.flights.get(one.id);
        const isListed = one.isListed?.(time) ?? true;
        const date = one.isListed && '2026-03-20';
        const known = isListed && one.scheduled ? { direction: one.scheduled, date } : undefined;
        if (drawn) Object.assign(drawn, { board_match: known });
        if (!drawn?.renderState || time <= one.fixes[0].time + 1 || time > until) continue;
        const { position, yaw, ground, runwayPhase, runwayControlled } = drawn.renderState;
        const place = new Vector3(...position);
        const velocity = one.last && place.clone().sub(one.last).divideScalar(STEP_S);
        const [x, , z] = inScene(one.truth(time));
        const offM = Math.hypot(x - place.x, z - place.z);
        one.looks.push({ time, offM, ground, speed: velocity?.length() ?? 0, yaw: yaw ?? 0, place });
        if (runwayControlled && runwayPhase !== one.phases.at(-1)) one.phases.push(runwayPhase!);
        const note = (fault: string) => one.faults.size < 3 && one.faults.add(`${fault} at ${Math.round(time)} s`);
        if (velocity && velocity.x * Math.cos(yaw ?? 0) - velocity.z * Math.sin(yaw ?? 0) < -0.5) note('tail first');
        if (velocity && one.velocity && velocity.distanceTo(one.velocity) > 12) note('jumps');
        if (drawn.relocatedAt !== undefined) note('fades');
        [one.last, one.velocity] = [place, velocity];
      }
    });
    // Let the aircraft of this run disappear, so that they are not in the scene of the next run.
    answer = () => [];
    for (const { id } of played) {
      const drawn = layer.flights.get(id);
      if (drawn) Object.assign(drawn, { observed_at: 0, runwayLifecycle: undefined, continuationEndedAt: undefined });
    }
    return played.map(({ looks, phases, faults }) => ({ looks, phases, faults: [...faults] }));
  };
}
