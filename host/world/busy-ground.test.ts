/*
 * Plays half an hour of traffic at two airports and watches the aircraft whose ground movements
 * are simulated. Every frame updates the apron watch and the record of running movements, while
 * collisions and paving are examined once every few frames. Findings gather in sets and counters
 * during the play and are judged only after it, so one run reports all faults together.
 */
import { expect, test, vi } from 'vitest';
import type { AircraftPose } from '../../app/src/aircraft/motion/aircraft-pose';
import { createTaxiGround } from '../../app/src/aircraft/motion/ground/taxi-ground';
import type { RunwayLifecycleState } from '../../app/src/aircraft/motion/runway/phases';
import { footprintsOverlap } from '../../app/src/aircraft/placement/ground-obstacles';
import { aircraftFootprintOf } from '../../app/src/aircraft/placement/model-placement';
import { createStandPlacer } from '../../app/src/aircraft/placement/stand-placement';
import { createApronWatch } from '../../tools/apron-day/apron-watch';
import { openTraffic } from './scene-traffic.fixture';
import { midnightOf } from './taipei';

const DAY = midnightOf('2026-03-20');
const PLAYED_S = 1800;
const STEP_S = 0.2;
/**
 * At 0.2 s a step, this is one look per simulated second, or 1800 looks in a run.
 */
const FRAMES_PER_LOOK = 5;

/**
 * A pose that merely repeats the last observation is left out, since no model is moving that
 * aircraft.
 */
const isModelledOnGround = (pose: AircraftPose | undefined): pose is AircraftPose =>
  Boolean(pose?.ground && !pose.lastObserved && (pose.modelLanding || pose.modelTakeoff || pose.inferredArrival));

/** Returns how a simulated movement has ended, judged by the pose that is drawn afterwards. */
function endingOf({ kind, phase, route }: RunwayLifecycleState, pose: AircraftPose | undefined): string {
  // The order decides: a pose that was handed back counts as such even if it also fits a later
  // case.
  if (pose?.landingHandoff || pose?.departureHandoff) return `${kind} handed back`;
  if (pose?.reanchored) return `${kind} seen again`;
  if (phase === 'wait' && route?.destinationKind === 'stand') return `${kind} at its stand`;
  // Remembered means that the aircraft is still drawn where it was last observed. Without any pose
  // the movement is lost.
  return `${kind} ${pose?.lastObserved ? 'remembered' : 'lost'}`;
}

// At hours with both landings and take-offs.
test.each([
  { icao: 'RCTP', hour: 15 },
  { icao: 'RCSS', hour: 17 },
])(
  '$icao: in half an hour of traffic, no simulated aircraft touches anything, and all movements are completed',
  async ({ icao, hour }) => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    // Picks the aircraft with an even hexadecimal id: one ending in 2 is chosen, one ending in 3
    // is not. A run thus has both sorts.
    const isLostOnGround = (id: string) => Number.parseInt(id, 16) % 2 === 0;
    const { data, layer, camera, play } = openTraffic(icao, { start: DAY + hour * 3600, isLostOnGround });
    const apron = createApronWatch({ data, layer, camera });
    const standLayout = createStandPlacer(data);
    const { isPaved } = createTaxiGround({ data, standLayout, staticPreparation: true });

    // Holds each aircraft's lifecycle from the previous frame. When a movement ends, the lifecycle
    // is gone from the flight, and its kind, phase and route can only be read from here.
    const running = new Map<string, RunwayLifecycleState>();
    const endings: Record<string, number> = {};
    const faults = new Set<string>();
    const labels = new Set<string>();

    function followModels(): void {
      for (const { id, runwayLifecycle, renderState } of layer.flights.values()) {
        const before = running.get(id);
        // A lifecycle that was there a frame ago and is missing now marks the end of a movement;
        // the pose of this very frame tells how it ended.
        if (before && !runwayLifecycle) {
          const ending = endingOf(before, renderState);
          endings[ending] = (endings[ending] ?? 0) + 1;
        }
        if (runwayLifecycle) running.set(id, runwayLifecycle);
        else running.delete(id);
      }
    }

    function lookForFaults(): void {
      const modelled = [...layer.flights.values()].flatMap(({ object, renderState, modelType, label }) => {
        if (!object.visible || !isModelledOnGround(renderState)) return [];
        labels.add(label.textContent ?? '');
        // The label's first part is enough to name the aircraft in a fault. As faults are a set of
        // texts, a contact that lasts many looks is reported once.
        const name = label.textContent?.split(' · ')[0];
        return [{ name, position: renderState.position, footprint: aircraftFootprintOf(object, modelType) }];
      });
      for (const [index, { name, position, footprint }] of modelled.entries()) {
        if (!standLayout.clear(footprint)) faults.add(`${name} touches a building`);
        // The ground plane is x and z; the middle coordinate is the height.
        if (!isPaved(position[0], position[2])) faults.add(`${name} leaves the paving`);
        // Starting after the current aircraft compares each pair once and none with itself.
        for (const other of modelled.slice(index + 1)) {
          if (footprintsOverlap(footprint, other.footprint)) faults.add(`${name} touches ${other.name}`);
        }
      }
    }

    let frames = 0;
    await play(PLAYED_S, STEP_S, (time) => {
      apron.check(time);
      followModels();
      frames += 1;
      if (frames % FRAMES_PER_LOOK === 0) lookForFaults();
    });
    console.info(icao, endings);
    expect([...faults]).toEqual([]);
    const { departuresAtGates, faults: apronFaults, hasPatrolCar } = apron.report();
    expect([apronFaults, hasPatrolCar]).toEqual([[], true]);
    expect(departuresAtGates.baggage).toBeGreaterThan(departuresAtGates.all / 2);
    // An arrival may end as remembered, but a departure may not, and nothing may be lost.
    expect(Object.keys(endings).filter((ending) => /lost|departure remembered/.test(ending))).toEqual([]);
    // Together with the next line, this keeps the run from passing when hardly any movement was
    // simulated.
    expect(endings['departure handed back']).toBeGreaterThan(2);
    expect(Object.keys(endings).some((ending) => ending.startsWith('arrival'))).toBe(true);
    expect([...labels].some((text) => text.includes(' · 模擬 · '))).toBe(true);
  },
);
