import { expect, test } from 'vitest';
import { aircraftFootprintOf } from '../../app/src/aircraft/placement/model-placement';
import { observedGroundModels } from '../../app/src/ground/kaohsiung/hand-over/observed-ground';
import { kaohsiungDepartureStands } from '../../app/src/ground/kaohsiung/routes/stand-joins';
import { createSceneResponse } from './responses/positions';
import { openTraffic } from './scene-traffic.fixture';
import { midnightOf, nextDate } from './taipei';
import { flightsOfTrafficDay } from './world';

const FIRST_DATE = '2026-12-28';
const MAX_DAYS = 40;
const STEP_S = 0.1;
const SILENT_S = 560;
const TAXI_KMH = [10, 29.8];
const PUSH_KMH = [4, 6.4];
const BESIDE_RUNWAY_Z = 175;

type Fix = { observed_at: number; on_ground: boolean; speed_kmh: number | null; position: number[] };
type Report = Fix & { id: string; model: string; samples: Fix[] };
type Snapshot = { aircraft?: Report[]; last_seen?: Report[]; snapshot_at: number };

/**
 * Ends an aircraft's reports with the first one of its pushback, or with the first of its taxiing in beside the runway.
 */
function createSilence() {
  const landed = new Set<string>();
  const silent = new Map<string, number>();
  function cutShort(report: Report): Report {
    const { id, model, samples, on_ground, speed_kmh } = report;
    const [min, max] = landed.has(id) ? TAXI_KMH : PUSH_KMH;
    const isLast = (fix: Fix) =>
      fix.on_ground && fix.position[2] > BESIDE_RUNWAY_Z && fix.speed_kmh! > min && fix.speed_kmh! < max;
    const last = observedGroundModels.includes(model) ? [...samples, report].find(isLast) : undefined;
    if (!on_ground) landed.add(id);
    else if (speed_kmh === 0 || last) landed.delete(id);
    if (!last) return report;
    silent.set(id, last.observed_at);
    return { ...report, ...last, samples: samples.filter(({ observed_at }) => observed_at < last.observed_at) };
  }
  return (answer: unknown): unknown => {
    const { aircraft, last_seen = [], snapshot_at: now } = answer as Snapshot;
    if (!aircraft) return answer;
    const isHeard = ({ id }: Report) => now - (silent.get(id) ?? -Infinity) > SILENT_S;
    return {
      ...(answer as object),
      aircraft: aircraft.filter(isHeard).map(cutShort),
      last_seen: last_seen.filter(isHeard),
    };
  };
}

/** Some transponders report no speed while the aircraft stands, so pages cannot know that a pushback begins there. */
const isHeardStanding = (address: string, now: number): boolean =>
  createSceneResponse('RCKH', now).aircraft.some(({ id, speed_kmh }) => id === address && speed_kmh === 0);

/**
 * Returns when the next jet that is reported at its stand leaves it with a departure plan. Turboprops stand too close
 * to their lane for a gentle transition.
 */
function nextPlannedPushback(): number {
  for (let day = 0, date = FIRST_DATE; day < MAX_DAYS; day++, date = nextDate(date)) {
    for (const { aircraft, departure } of flightsOfTrafficDay(date)) {
      if (departure?.airport !== 'RCKH' || aircraft.type === 'AT76') continue;
      const isPlanned = kaohsiungDepartureStands.some(
        ({ model, stand }) => model === aircraft.type && stand === departure.stand.ref,
      );
      if (isPlanned && isHeardStanding(aircraft.address, departure.blockTime)) return departure.blockTime;
    }
  }
  throw new Error('No jet that is heard standing leaves a stand with a departure plan');
}

/** Counts what has become of the aircraft without reports, by status or reason. */
async function playSilences(start: number, seconds: number) {
  const { layer, apron, play } = openTraffic('RCKH', { start, preview: true, spoil: createSilence() });
  const outcomes = new Map<string, string>();
  const drawn = new Map<string, [number, number]>();
  const faults = new Set<string>();

  await play(seconds, STEP_S, () => {
    const onGround = [...layer.flights.values()].filter(
      ({ object, renderState }) => object.visible && renderState?.ground,
    );
    for (const aircraft of onGround) {
      const { id, object, observed_at, groundContinuation: state } = aircraft;
      const { x, z } = object.position;
      const [fromX, fromZ] = drawn.get(id) ?? [x, z];
      drawn.set(id, [x, z]);
      if (!state || state.status === 'observed') continue;
      const key = `${id} ${observed_at}`;
      const outcome = state.override ? `${state.mode} ${state.status}` : `${state.reason}`;
      if (state.override || !outcomes.has(key) || state.reason === 'invalid-sampled-motion') outcomes.set(key, outcome);
      if (!state.override) continue;
      if (state.observedAt !== observed_at) faults.add(`${id} is not taken back by its new report`);
      if (Math.hypot(x - fromX, z - fromZ) > 8.4 * STEP_S) faults.add(`${id} jumps`);
      const others = onGround.filter((other) => other !== aircraft).map((other) => aircraftFootprintOf(other.object));
      if (!apron!.layout.clear(aircraftFootprintOf(object), others)) faults.add(`${id} touches something`);
    }
  });

  const counts: Record<string, number> = {};
  for (const outcome of outcomes.values()) counts[outcome] = (counts[outcome] ?? 0) + 1;
  console.log('Silent aircraft by what became of them', counts);
  return { counts, faults: [...faults] };
}

test('aircraft whose reports end while they taxi in are parked without a jump or a collision', async () => {
  const { counts, faults } = await playSilences(midnightOf(FIRST_DATE) + 9 * 3600, 1.5 * 3600);
  expect(faults).toEqual([]);
  expect(counts).toHaveProperty(['arrival parked']);
});

test('an aircraft whose reports end during its pushback moves to a holding point without a jump or a collision', async () => {
  const { counts, faults } = await playSilences(nextPlannedPushback() - 180, 800);
  expect(faults).toEqual([]);
  expect(counts).toHaveProperty(['departure holding']);
});
