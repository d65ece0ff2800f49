/*
 * Checks how type designators map to profiles, how a reported speed and climb rate become a pitch,
 * and how that pitch changes from frame to frame. The frame tests feed poses to `applyAttitude`,
 * which keeps its state in `aircraft.visualAttitude`. Frames of one test must therefore share one
 * aircraft and run forward in time.
 */
import { MathUtils } from 'three';
import { expect, test } from 'vitest';
import { type AircraftPose, createAircraftPose, POSE_GROUND_Y } from '../aircraft-pose';
import { groundReport, observed, report } from '../flight-reports.fixture';
import { applyAttitude, observedPitch } from './attitude';
import { attitudeTypeOf } from './attitude-profiles';
import type { ObservedAircraft } from './observed-aircraft';

const FRAME_S = 1 / 60;
const degrees = (pose: AircraftPose) => MathUtils.radToDeg(pose.pitch);
const poseAt = (height: number, change: Partial<AircraftPose> = {}): AircraftPose => ({
  ...createAircraftPose(),
  position: [0, POSE_GROUND_Y + height, 0],
  ground: height === 0,
  speed: 250,
  ...change,
});

// Case, spaces and hyphens are ignored, and the first matching rule wins: '787-10' becomes 78710,
// which must meet the B78X rule before the B787 prefix. 'A3ST1' fails because the Beluga rule must
// match the whole text.
test.each([
  ['B39M', 'B739'],
  ['B38M', 'B737'],
  ['A21N', 'A321'],
  ['A359', 'A350'],
  ['A35K', 'A35K'],
  ['A346', 'A346'],
  ['A343', 'A340'],
  ['A3ST', 'BelugaST'],
  ['A3ST1', 'Unknown'],
  ['B773', 'B77W'],
  ['B772', 'B777'],
  ['787-10', 'B78X'],
  ['A306', 'A300'],
  ['dhc-6', 'DHC6'],
  ['B74 8', 'B748'],
  ['', 'Unknown'],
  [undefined, 'Unknown'],
])('%s has the attitude of %s', (designator, type) => {
  expect(attitudeTypeOf(designator)).toBe(type);
});

test('the pitch of a report follows its path within the limits of the type', () => {
  const pitch = (vertical_rate: number | null, speed_kmh = 250, on_ground = false) =>
    MathUtils.radToDeg(observedPitch({ on_ground, vertical_rate, speed_kmh }, 'A320'));
  expect(pitch(null, 0)).toBeCloseTo(2.5);
  // 700 ft/min is 3.56 m/s and 250 km/h is 69.4 m/s, so the path is -2.93°. The approach pitch of
  // 2.5° already assumes a path of -3°, hence the added 3.
  expect(pitch(-700)).toBeCloseTo(2.5 + 3 - 2.93, 1);
  // The path alone would be 23.7° here, so the type's climb limit of 15° applies.
  expect(pitch(6000)).toBeCloseTo(15);
  expect(pitch(-6000)).toBeCloseTo(-5);
  expect(pitch(2000, 250, true)).toBe(0);
});

test('on take-off the nose rises by 3° a second, and no further than the tail allows', () => {
  const aircraft = observed([groundReport(0, 0, 240)], { model: 'A320' });
  const rotating = (time: number, dt: number, height = 0) =>
    applyAttitude(aircraft, poseAt(height, { runwayControlled: true, runwayPhase: 'rotation' }), { time, dt });
  expect(degrees(applyAttitude(aircraft, poseAt(0), { time: 0 }))).toBe(0);
  expect(degrees(rotating(FRAME_S, FRAME_S))).toBeCloseTo(3 * FRAME_S);
  // With a `dt` of 0 the pitch stays as it is. The next five seconds would allow 15°, so only the
  // ground limit stops the nose.
  let pose = rotating(1, 0);
  for (let time = 1; time < 6; time += FRAME_S) pose = rotating(time, FRAME_S);
  expect(degrees(pose)).toBeCloseTo(7.5); // less than the 10° of the rotation
  // At 15 m the limit has risen to the climb pitch of 15°, so the nose can reach its 10°.
  for (let time = 6; time < 9; time += FRAME_S) pose = rotating(time, FRAME_S, 15);
  expect(degrees(pose)).toBeCloseTo(10);
});

/** Draws every frame from `from` to `until`, and gives the times at which the wheels touched. */
function draw(aircraft: ObservedAircraft, from: number, until: number, pose: (time: number) => AircraftPose): number[] {
  const touchdowns: number[] = [];
  for (let time = from; time < until; time += FRAME_S) {
    if (applyAttitude(aircraft, pose(time), { time, dt: FRAME_S }).touchdown) touchdowns.push(time);
  }
  return touchdowns;
}

test('an observed landing touches down once, and the nose comes down within seconds', () => {
  const aircraft = observed(
    [
      report(0, { position: [0, 40, 0], vertical_rate: -700 }),
      report(5, { position: [400, 20, 0], vertical_rate: -700 }),
      groundReport(10, 800, 230),
      groundReport(15, 1100, 200),
    ],
    { model: 'A320' },
  );
  const pose = (time: number) => poseAt(Math.max(0, 35 - 3.5 * time));
  draw(aircraft, 0, 10, pose);
  const flared = MathUtils.radToDeg(aircraft.visualAttitude!.pitch);
  // Leveling starts below 0.35 m, which lasts 0.1 s at 3.5 m/s. At 3° a second that removes only
  // about 0.3°.
  expect(flared).toBeGreaterThan(1);
  // The touchdown stays recent for many frames, but its remembered key lets only the first one
  // announce it.
  expect(draw(aircraft, 10, 30, () => poseAt(0))).toEqual([expect.closeTo(10, 1)]);
  expect(aircraft.visualAttitude).toMatchObject({ phase: 'ground', pitch: 0, touchdownAt: 10 });
});

test('a modelled landing touches down once, also if the model ends right after that', () => {
  const aircraft = observed([report(0, { vertical_rate: -700 }), report(5, { vertical_rate: -700 })]);
  const modelled = { modelLanding: true, runwayControlled: true, runwayTransition: true } as const;
  const touchdowns = draw(aircraft, 6, 20, (time) => {
    if (time < 10) return poseAt(10, { ...modelled, transitionKind: 'arrival', runwayPhase: 'flare' });
    if (time > 12) return poseAt(0);
    // The remembered touchdown keeps the key 'model:9.99' after the model ends at 12 s, so the
    // plain ground poses announce nothing new.
    return poseAt(0, { ...modelled, transitionKind: 'arrival', runwayPhase: 'touchdown', modelTouchdownAt: 9.99 });
  });
  expect(touchdowns).toEqual([expect.closeTo(10, 1)]);
});

test('an aircraft without reports keeps its pitch', () => {
  const aircraft = observed([report(0)]);
  applyAttitude(aircraft, poseAt(300), { time: 0 });
  // The pitch comes from the pose itself, while the state left by the first call is dropped.
  const pose = applyAttitude(aircraft, poseAt(300, { pitch: 0.1 }), { time: 1, lost: true });
  expect(pose).toMatchObject({ pitch: 0.1, attitudePhase: 'last-position' });
  expect(aircraft.visualAttitude).toBeUndefined();
  expect(applyAttitude(aircraft, null)).toBeNull();
});
