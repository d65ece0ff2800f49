import { type Object3D, type PerspectiveCamera, Vector3 } from 'three';
import { flightLabel } from '../../flights/flight-identity';
import type { SceneFeature } from '../contracts/scene-data';
import { featureDisplayName } from '../contracts/scene-model';
import type { SceneThing, ThingKind, ThingSource } from '../contracts/thing';
import { nationalTrainName } from '../selection/national-train';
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

const place = new Vector3();
const HEIGHTS_M: Record<string, number> = { tower: 27, landmark: 9 }; // where to look at one that does not say

/** Where the camera looks at a feature; valid until the next question. */
export const focusPoint = ({ center: [x, z], focus_height, kind }: SceneFeature) =>
  place.set(x, focus_height ?? HEIGHTS_M[kind] ?? 0, z);

const shownPosition = (object: Object3D | null | undefined, isShown: boolean | undefined) =>
  object && isShown ? object.position : null;

type TabledKind = Exclude<ThingKind, 'bus'>;

const POSITIONS: Record<TabledKind, Finder<Vector3>> = {
  flight: ({ layers, aircraftGroup }, id) => (aircraftGroup.visible ? layers.traffic?.followPosition(id) : null),
  parked({ layers, aircraftGroup }, id) {
    const aircraft = layers.traffic?.parked.get(id)?.object;
    return shownPosition(aircraft, aircraftGroup.visible && aircraft?.parent?.visible);
  },
  'scheduled-apron': ({ layers }, id) => layers.apronEstimates?.followPosition(id),
  observation: ({ layers }, id) => layers.observations?.followPosition(id),
  'taichung-simulation': ({ layers }) => layers.simulation?.followPosition(),
  'runway-demo': contextAircraftPosition,
  'context-aircraft': contextAircraftPosition,
  feature({ featureIndex }, id) {
    const feature = featureIndex.get(id);
    return feature && focusPoint(feature);
  },
  metroStation({ airport, layers, metroData }, id) {
    const station = airport === 'RCTP' ? layers.metro?.network.stationObjects?.get(id) : undefined;
    const mapped = withId(metroData.stations, id)?.position;
    if (station) place.copy(station.position);
    else if (mapped) place.set(...mapped);
    else return null;
    return place.setY(Math.max(0, place.y));
  },
  metroEntrance({ layers, metroData }, id) {
    const entrance = layers.metro?.network.visible ? withId(metroData.entrances, id) : undefined;
    return entrance && place.set(...entrance.position);
  },
  apmStation({ layers }, id) {
    const station = layers.apm?.root.visible ? layers.apm.stations.get(id) : undefined;
    return station && place.set(...station.point);
  },
  apm({ layers }, id) {
    const train = layers.apm?.trains.get(id);
    return shownPosition(train, train?.visible && layers.apm?.root.visible);
  },
  metro({ layers }, id) {
    const train = layers.metro?.trains.get(id);
    return train?.visible ? train.position : null;
  },
  nationalTrain: ({ layers: { nationalRail } }, id) =>
    nationalRail?.root.visible ? nationalRail.activeTrains.get(id)?.labelPosition : null,
};

const AIRCRAFT: Partial<Record<TabledKind, Finder<Object3D>>> = {
  flight: ({ layers }, id) => layers.traffic?.flights.get(id)?.object,
  parked: ({ layers }, id) => layers.traffic?.parked.get(id)?.object,
  'scheduled-apron': ({ layers }, id) => layers.apronEstimates?.aircraft.get(id)?.object,
  observation: ({ layers }, id) => layers.observations?.airframes?.models.get(id),
  'taichung-simulation': ({ layers }) => layers.simulation?.model,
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

/** Asked every frame, so it makes no function for a search. */
export function withId<Item extends { id: string }>(items: readonly Item[] | undefined, id: string): Item | undefined {
  for (const item of items ?? []) if (item.id === id) return item;
  return undefined;
}

const NAMES: Record<TabledKind, (context: StandingScene, id: string) => string | null | undefined> = {
  'scheduled-apron': ({ layers }, id) => layers.apronEstimates?.followName(id),
  feature({ featureIndex, model }, id) {
    const feature = featureIndex.get(id);
    return feature && featureDisplayName(model, feature);
  },
  metroStation({ metroData }, id) {
    const name = withId(metroData.stations, id)?.name ?? id;
    return name.endsWith('站') ? name : `${name}站`;
  },
  metroEntrance({ metroData }, id) {
    const entrance = withId(metroData.entrances, id);
    return `${entrance?.station || 'R4'} 出口 ${entrance?.ref || id}`;
  },
  apmStation: ({ layers }, id) => layers.apm?.stations.get(id)?.name,
  'runway-demo': contextAircraftName,
  'context-aircraft': contextAircraftName,
  parked: ({ layers }, id) => `${layers.traffic?.parked.get(id)?.flight?.code || id} · 推估模型`,
  apm({ layers }, id) {
    const label = layers.apm?.trains.get(id)?.userData['label'] as HTMLElement | undefined;
    return label?.textContent || '桃園機場 航廈電車';
  },
  'taichung-simulation': ({ layers }) => layers.simulation?.name(),
  observation: ({ layers }, id) => layers.observations?.name(id),
  flight({ layers }, id) {
    const flight = layers.traffic?.flights.get(id);
    return flight && flightLabel(flight);
  },
  nationalTrain: ({ layers: { nationalRail } }, id) =>
    nationalTrainName(nationalRail?.root.visible ? nationalRail.activeTrains.get(id) : undefined),
  metro({ layers }, id) {
    const train = layers.metro?.trains.get(id);
    return train?.label?.textContent || train?.report?.vehicle_no;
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
