import { type Object3D, type PerspectiveCamera, Vector3 } from 'three';
import { flightLabel } from '../../flights/flight-identity';
import type { SceneThing, ThingKind, ThingSource } from '../contracts/thing';
import type { StandingScene } from '../start/scene-context';
import type { SceneControls } from './orbit-controls';

export type RememberedView = { position: Vector3; target: Vector3; topView: boolean };

export type FollowController = {
  readonly target: SceneThing | null;
  isFollowing(kind: string, id: string): boolean;
  start(thing: SceneThing): void;
  /** Keeps a view of the followed thing for `restoreView`; the first one stays unless `replace` is set. */
  rememberView(position: Vector3, target: Vector3, topView?: boolean, replace?: boolean): void;
  restoreView(): RememberedView | null;
  stop(): void;
  /** The movement that camera and target made with what they follow; valid until the next one. */
  update(): Vector3 | null;
};

export type FollowControllerOptions = {
  camera: PerspectiveCamera;
  controls: SceneControls;
  /** The camera follows something else, or nothing any more. */
  onChange(): void;
};

/** Carries the camera along with one moving or standing thing. While that is out of sight, the camera stays. */
export function createFollowController({ camera, controls, onChange }: FollowControllerOptions): FollowController {
  let target: SceneThing | null = null;
  let isPlaced = false;
  const place = new Vector3(); // where the target was last seen
  const movement = new Vector3();
  /** The camera's place as seen from the target. */
  let view: { offset: Vector3; topView: boolean; remembered: boolean } | null = null;

  function update(): Vector3 | null {
    const current = target?.position();
    if (!current) return null;
    movement.copy(current).sub(isPlaced ? place : controls.target);
    place.copy(current);
    isPlaced = true;
    camera.position.add(movement);
    controls.target.add(movement);
    return movement;
  }

  return {
    get target() {
      return target;
    },
    isFollowing: (kind, id) => target?.kind === kind && target.id === id,
    start(thing) {
      onChange();
      target = thing;
      isPlaced = false;
      view = { offset: camera.position.clone().sub(controls.target), topView: false, remembered: false };
      update();
    },
    rememberView(position, viewed, topView = false, replace = false) {
      if (!target || (view?.remembered && !replace)) return;
      view = { offset: position.clone().sub(viewed), topView, remembered: true };
    },
    restoreView() {
      if (!view || !update()) return null;
      return { position: place.clone().add(view.offset), target: place.clone(), topView: view.topView };
    },
    stop() {
      onChange();
      target = null;
      isPlaced = false;
      view = null;
    },
    update,
  };
}

type Finder<Found> = (context: StandingScene, id: string) => Found | null | undefined;

const shownPosition = (object: Object3D | null | undefined, isShown: boolean | undefined) =>
  object && isShown ? object.position : null;

type TabledKind = Exclude<
  ThingKind,
  | 'bus'
  | 'metroStation'
  | 'metroEntrance'
  | 'metro'
  | 'apmStation'
  | 'apm'
  | 'nationalTrain'
  | 'feature'
  | 'observation'
  | 'taichung-simulation'
>;

const POSITIONS: Record<TabledKind, Finder<Vector3>> = {
  flight: ({ layers, aircraftGroup }, id) => (aircraftGroup.visible ? layers.traffic?.followPosition(id) : null),
  parked({ layers, aircraftGroup }, id) {
    const aircraft = layers.traffic?.parked.get(id)?.object;
    return shownPosition(aircraft, aircraftGroup.visible && aircraft?.parent?.visible);
  },
  'scheduled-apron': ({ layers }, id) => layers.apronEstimates?.followPosition(id),
  'runway-demo': contextAircraftPosition,
  'context-aircraft': contextAircraftPosition,
};

const AIRCRAFT: Partial<Record<TabledKind, Finder<Object3D>>> = {
  flight: ({ layers }, id) => layers.traffic?.flights.get(id)?.object,
  parked: ({ layers }, id) => layers.traffic?.parked.get(id)?.object,
  'scheduled-apron': ({ layers }, id) => layers.apronEstimates?.aircraft.get(id)?.object,
  'runway-demo': contextAircraft,
  'context-aircraft': contextAircraft,
};

function contextAircraft({ layers }: StandingScene, id: string): Object3D | null | undefined {
  return layers.apronContext?.followPosition?.(id);
}

function contextAircraftPosition(context: StandingScene, id: string): Vector3 | null {
  const aircraft = contextAircraft(context, id);
  return shownPosition(aircraft, context.aircraftGroup.visible && aircraft?.visible);
}

const NAMES: Record<TabledKind, (context: StandingScene, id: string) => string | null | undefined> = {
  'scheduled-apron': ({ layers }, id) => layers.apronEstimates?.followName(id),
  'runway-demo': contextAircraftName,
  'context-aircraft': contextAircraftName,
  parked: ({ layers }, id) => `${layers.traffic?.parked.get(id)?.flight?.code || id} · 推估模型`,
  flight({ layers }, id) {
    const flight = layers.traffic?.flights.get(id);
    return flight && flightLabel(flight);
  },
};

function contextAircraftName({ layers }: StandingScene, id: string): string | undefined {
  return layers.apronContext?.followName?.(id);
}

/** The things of layers that have not named theirs yet. */
export const tabledThings = (context: StandingScene): ThingSource[] =>
  (Object.keys(POSITIONS) as TabledKind[]).map((kind) => ({
    kind,
    find: (id) => ({
      kind,
      id,
      name: () => NAMES[kind](context, id) || id,
      position: () => POSITIONS[kind](context, id) ?? null,
      aircraft: () => AIRCRAFT[kind]?.(context, id) ?? null,
      isGone: () => false,
      card: () => null,
      viewM: 350,
    }),
  }));
