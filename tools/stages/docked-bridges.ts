/*
 * Loads the airport, places an aircraft at each requested gate and lets the boarding bridges and
 * floodlights run for a few simulated seconds before the picture. The bridges find their aircraft
 * through `getAircraft`, so the list must be complete before their first update. The views are
 * defined relative to each aircraft and converted to scene positions, so they fit any gate and
 * heading.
 */
import { Vector3 } from 'three';
import { buildAircraftModel } from '../../app/src/aircraft/aircraft-model';
import { aircraftDoorsFor } from '../../app/src/aircraft/airframe/doors-windows';
import { settleAircraftOnGround } from '../../app/src/aircraft/placement/model-placement';
import { createStandPlacer } from '../../app/src/aircraft/placement/stand-placement';
import { buildTaoyuan } from '../../app/src/airports/taoyuan/build-taoyuan';
import { createBoardingBridges, type DockableAircraft } from '../../app/src/scene/blocks/airfield/boarding-bridges';
import { mergeFixedBridges } from '../../app/src/scene/blocks/airfield/joined-bridges';
import { createApronFloodlights } from '../../app/src/scene/blocks/lights/apron-floodlights';
import type { AirportSceneData } from '../../app/src/scene/contracts/scene-data';
import type { StageScene } from '../model-picture/page';

// Aircraft at gates of Taoyuan with their boarding bridges. Settings of `npm run model`:
// - `--set gates=C5:A321,C6:B77W`: the type of aircraft at each gate
// - `--night`: the apron's floodlights are on
const DEFAULT_GATES = 'C5:A321,C6:B77W,C7:A333,C8:A388';

export default async function dockedBridgesStage({
  night,
  query,
}: {
  night: boolean;
  query: URLSearchParams;
}): Promise<StageScene> {
  const data = (await (await fetch('/build/packages/RCTP/airport.json')).json()) as AirportSceneData;
  // Only the copy for the model has an empty `context`. The placer below works with the data as
  // loaded.
  const model = buildTaoyuan({ ...data, context: [] });
  const placer = createStandPlacer(data);
  // `C5:A321` becomes the gate C5 and the type A321. An aircraft for which the placer finds no
  // position is left out, together with its views.
  const aircraft = (query.get('gates') ?? DEFAULT_GATES).split(',').flatMap((entry): DockableAircraft[] => {
    const [ref, type] = entry.split(':');
    const gate = data.features.find((feature) => feature.kind === 'gate' && feature.ref === ref)!;
    const placement = placer.place(type, gate);
    if (!placement) return [];
    const object = buildAircraftModel(type);
    object.position.set(placement.center[0], 0, placement.center[1]);
    object.rotation.y = placement.yaw;
    settleAircraftOnGround(object);
    model.root.add(object);
    return [{ object, model: type, gateId: gate.id, ground: true, speed: 0 }];
  });
  const bridges = createBoardingBridges({ data, group: model.groups.gates, getAircraft: () => aircraft });
  mergeFixedBridges(model);
  // No frames run here, so the time passes in steps of 0.1 s. With fewer steps the bridges could
  // still be on their way.
  for (let seconds = 0; seconds < 6; seconds += 0.1) bridges.update(0.1);
  model.night(night);

  const views = aircraft.flatMap(({ object, model: type }) => {
    // `localToWorld` changes the vector it gets. The clones keep `besideDoor` intact, which
    // several views use.
    const createView = (name: string, from: Vector3, at: Vector3) => ({
      name,
      position: object.localToWorld(from.clone()).toArray(),
      target: object.localToWorld(at.clone()).toArray(),
    });
    const { profile, family } = object.userData;
    const [door] = aircraftDoorsFor(profile, family);
    // A point 1 m outside the body on the side of negative z. A body 4 m wide gives z -3.
    const besideDoor = new Vector3(door.x, door.y, -profile.width / 2 - 1);
    return [
      createView(type, new Vector3(30, 16, -45), new Vector3(18, 0, 0)),
      createView(`${type}-door`, besideDoor.clone().add(new Vector3(-9, 3, -3)), besideDoor),
      createView(`${type}-nose`, besideDoor.clone().add(new Vector3(10, -1, -1)), besideDoor),
    ];
  });
  // The floodlights are centred on the first aircraft, so at least one must have been placed.
  const focus = aircraft[0].object.position;
  // Supplies only a position. The cast is needed because this is not a complete camera.
  const camera = { position: focus } as never;
  const lights = createApronFloodlights({ airport: model, camera, focus });
  // Lets the lights settle in the same way as the bridges, after everything is in place.
  for (let seconds = 0; seconds < 2; seconds += 0.1) lights.update(0.1, { night });
  return { object: model.root, views, shadowReach: 120 };
}
