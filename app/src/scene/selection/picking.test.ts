// @vitest-environment happy-dom
import { BoxGeometry, Group, Mesh } from 'three';
import { expect, test, vi } from 'vitest';
import { TAP_LAYER } from '../blocks/geometry/mesh-batch';
import { readUserData } from '../contracts/entity';
import type { SceneContext } from '../start/scene-context';
import { openTestScene } from '../start/scene-context.fixture';
import { bindScenePicking } from './picking';

/** A box in the middle of the view, at `distance` in front of the origin. */
function boxAt(z: number, marks: Record<string, unknown> = {}, y = 0): Mesh {
  // The box is 30 wide and high but only 2 deep, so its hit point lies within 1 of `z`. The matrix
  // is updated by hand because the raycaster reads `matrixWorld`, not `position`.
  const box = new Mesh(new BoxGeometry(30, 30, 2));
  box.position.set(0, y, z);
  box.userData = marks;
  box.updateMatrixWorld();
  return box;
}

/**
 * Makes the click count as a tap by mocking `takeTap`, which picking asks first. The default point
 * is the middle of the view.
 */
function tap(context: SceneContext, x = 600, y = 400): void {
  vi.spyOn(context.gestures, 'takeTap').mockReturnValue(true);
  context.renderer.domElement.dispatchEvent(new MouseEvent('click', { clientX: x, clientY: y }));
}

function openPickableScene(): SceneContext {
  const context = openTestScene([{ id: 'T1', kind: 'terminal', name: '第一航廈', center: [0, 0] }]);
  bindScenePicking(context);
  return context;
}

const detail = () => document.getElementById('detail')!;

test('selects the nearest visible entity that a tap hits, and closes the card after a tap on the sky', () => {
  const context = openPickableScene();
  // The box itself is visible and nearer than the terminal. It must be skipped because of its
  // hidden parent.
  const hidden = new Group().add(boxAt(300, { flightId: 'GHOST' }));
  hidden.visible = false;
  context.aircraftGroup.add(hidden);
  tap(context);
  expect(context.session.selection).toEqual({ kind: 'feature', id: 'T1' });

  // This box is now the nearest hit, but neither it nor a parent yields an id. Nothing new is
  // selected, yet the card stays open, because only a tap without any hit closes it.
  context.model.selectables.push(boxAt(200)); // has no id
  tap(context);
  expect(detail().hidden).toBe(false);
  tap(context, 10, 10);
  expect(detail().hidden).toBe(true);
});

test('selects a building that is drawn as part of a merged mesh', () => {
  const context = openPickableScene();
  const choose = vi.spyOn(context.entitySelection, 'selectEntity');
  const house = boxAt(400, { featureId: 'HANGAR' }); // in front of the terminal
  // `set` replaces the default layer, so the raycaster finds this house only because picking
  // enables `TAP_LAYER`.
  house.layers.set(TAP_LAYER);
  context.model.selectables.push(house);
  tap(context);
  expect(choose).toHaveBeenCalledWith('feature', 'HANGAR');
});

test('selects nothing after a drag', () => {
  const context = openPickableScene();
  // Dispatched without `tap`, so the real `takeTap` decides. No press came before this click, and
  // it must be ignored.
  context.renderer.domElement.dispatchEvent(new MouseEvent('click', { clientX: 600, clientY: 400 }));
  expect(context.session.selection).toBeNull();
});

const SLIGHTLY_DOWN = [600, 410] as const; // hits the ground far behind the terminal

test('selects trains in tunnels first, then the metro in the underground view, then whatever is nearest', () => {
  const context = openPickableScene();
  const choose = vi.spyOn(context.entitySelection, 'selectEntity');
  const find = () => undefined;
  // Sources are asked in order, so these come before the scene's own. The metro box carries both
  // ids, and the entrance wins because its source precedes that of the station.
  context.entitySources.unshift(
    { kind: 'nationalTrain', find, idOf: readUserData('nationalTrainKey') },
    { kind: 'metroEntrance', find, idOf: readUserData('metroEntrance') },
    { kind: 'metroStation', find, idOf: readUserData('metroStation') },
  );
  const network = { visible: true, xray: true };
  // The box is centred at y = -20 and 30 high, so it spans -35 to -5, entirely below ground. It
  // also lies behind the terminal, so it can win only through the priority of the underground
  // view.
  context.layers.metro = {
    network,
    pickables: [boxAt(-300, { metroEntrance: 'E1', metroStation: 'A12' }, -20)],
  } as never;
  tap(context, ...SLIGHTLY_DOWN);
  expect(choose).toHaveBeenLastCalledWith('metroEntrance', 'E1');

  // Without the underground view, metro hits with y below 0 are dropped, which leaves the
  // terminal.
  network.xray = false;
  tap(context, ...SLIGHTLY_DOWN);
  expect(context.session.selection?.id).toBe('T1');

  network.xray = true;
  const overlay = new Group();
  const car = boxAt(-900, { nationalTrainKey: 'TRA/1' });
  // Picking recognises a train in a tunnel by its grandparent being the overlay, hence the group
  // in between.
  overlay.add(new Group().add(car));
  context.layers.nationalRail = {
    overlay,
    root: new Group(),
    activeTrains: new Map(),
    // The stub returns this hit for any ray. The car is behind the metro box, so it is chosen for
    // its place in the overlay and not for its distance.
    pickTrain: () => ({ object: car, distance: 1900 }),
  } as never;
  tap(context, ...SLIGHTLY_DOWN);
  expect(choose).toHaveBeenLastCalledWith('nationalTrain', 'TRA/1');
});

test('finds the entity by the parents of the object that was hit', () => {
  const context = openPickableScene();
  const choose = vi.spyOn(context.entitySelection, 'selectEntity');
  const find = () => undefined;
  context.entitySources.unshift(
    { kind: 'parked', find, idOf: readUserData('boardingKey') },
    { kind: 'flight', find, idOf: readUserData('flightId') },
  );
  // The ids are on the group, while the ray hits the child, which has just a note. The search
  // therefore climbs one level, where `parked` is asked before `flight`.
  const aircraft = new Group();
  aircraft.userData = { boardingKey: 'BR 871', flightId: 'NOT-ASKED' };
  aircraft.add(boxAt(400, { note: 'fuselage' }));
  context.aircraftGroup.add(aircraft);
  tap(context);
  expect(choose).toHaveBeenLastCalledWith('parked', 'BR 871');

  context.entitySources.unshift({
    kind: 'bus',
    find,
    // Gives undefined for objects without the mark, so the search moves on to the next source. A
    // plain mesh has no `instanceId`, so its id becomes 'one'.
    idOf: ({ userData }, { instanceId }) => userData['busVehicle'] && `${instanceId ?? 'one'}`,
  });
  // At z = 500 the bus is in front of the aircraft at 400. It also has a `featureId`, but the bus
  // source is asked first.
  context.layers.coaches = { pickables: [boxAt(500, { busVehicle: true, featureId: 'T1' })] } as never;
  tap(context);
  expect(choose).toHaveBeenLastCalledWith('bus', 'one');
});
