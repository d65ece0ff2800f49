/*
 * Plays two seconds of flight in fixed steps before the picture is taken, because the airflow
 * effects build up from one update to the next. Each step first writes the position and ground
 * state of both aircraft, then updates the airflow once with the pair. The returned group holds
 * the runway, the aircraft and whatever the airflow adds to it.
 */
import { Group, Mesh, MeshStandardMaterial, PerspectiveCamera, PlaneGeometry } from 'three';
import { buildAircraftModel } from '../../app/src/aircraft/aircraft-model';
import { createAircraftPose } from '../../app/src/aircraft/motion/aircraft-pose';
import { createLandingAirflow } from '../../app/src/aircraft/motion/runway/landing-airflow';
import type { ObservedAircraft } from '../../app/src/aircraft/motion/track/observed-aircraft';
import type { StageScene } from '../model-picture/page';

// Two aircraft as the scene shows them: one on approach, and one a second after touchdown.
const SPEED_MPS = 70;
const STEP_S = 1 / 60;
const SIMULATED_S = 2;
const SINCE_TOUCHDOWN_S = 1; // time between touchdown and the picture
const APPROACH_HEIGHT_M = 30;

export default function landingStage({ query, night }: { query: URLSearchParams; night: boolean }): StageScene {
  const object = new Group();
  const runway = new Mesh(new PlaneGeometry(600, 60), new MeshStandardMaterial({ color: 0x5b6065 }));
  runway.rotation.x = -Math.PI / 2;
  object.add(runway);
  const airflow = createLandingAirflow({ group: object, camera: new PerspectiveCamera() });

  const type = query.get('type') ?? 'A321';
  const aircraft = ['approach', 'touchdown'].map((id): ObservedAircraft => {
    const model = buildAircraftModel(type);
    object.add(model);
    // Each aircraft gets a pose object of its own, which the loop below keeps changing. The factor
    // 3.6 turns metres per second into kilometres per hour: 70 becomes 252.
    const renderState = { ...createAircraftPose(), yaw: 0, speed: SPEED_MPS * 3.6, attitudePhase: 'flare' as const };
    return { id, observed_at: 0, position: [0, 0, 0], history: [], object: model, renderState };
  });
  for (let time = 0; time <= SIMULATED_S; time += STEP_S) {
    for (const { id, object: model, renderState: pose } of aircraft) {
      const isLanding = id === 'touchdown';
      // Falls from 1 to 0 during the first second and then stays at 0. It also serves as the
      // height in metres, so the landing aircraft sinks at 1 m/s.
      const untilTouchdownS = Math.max(0, SIMULATED_S - SINCE_TOUCHDOWN_S - time);
      const height = model!.userData.groundHeight + (isLanding ? untilTouchdownS : APPROACH_HEIGHT_M);
      // The landing aircraft starts at x = -100, touches down near -30 and ends near 40. The other
      // one ends near x = 0, beside the runway at z = -60.
      model!.position.set((time - SIMULATED_S) * SPEED_MPS + (isLanding ? 40 : 0), height, isLanding ? 0 : -60);
      const isOnGround = isLanding && untilTouchdownS === 0;
      // `pose.ground` still holds the value of the previous step here, so this is true in a single
      // step, the first one on the ground. Writing the new state before this line would lose the
      // touchdown.
      const touchesDown = isOnGround && !pose!.ground;
      pose!.position = model!.position.toArray();
      Object.assign(pose!, { touchdown: touchesDown, ground: isOnGround, touchdownAt: 1 });
    }
    airflow.update(aircraft, STEP_S, { night });
  }
  return {
    object,
    shadowReach: 80,
    views: [
      { name: 'approach', position: [-90, 45, 0], target: [-25, 28, -60] },
      { name: 'touchdown', position: [-60, 12, 70], target: [0, 4, 0] },
    ],
  };
}
