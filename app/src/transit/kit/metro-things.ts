import { Vector3 } from 'three';
import type { SceneThing } from '../../scene/contracts/thing';
import { stationTitle } from './cards/train-card';
import type { MetroTrain } from './metro-layer';
import type { TrackPoint } from './network-data';

type Told = Pick<SceneThing, 'card' | 'viewM'> & Partial<SceneThing>;

/**
 * Makes a train selectable. `tell` returns its card and view distance. The function passed to it returns the train's
 * latest record, even after the train has left the layer.
 */
export function trainThing<Train extends MetroTrain>(
  trains: ReadonlyMap<string, Train>,
  id: string,
  tell: (latest: () => Train) => Told,
): SceneThing | undefined {
  let train = trains.get(id);
  if (!train) return undefined;
  const latest = () => (train = trains.get(id) ?? train!);
  return {
    kind: 'metro',
    id,
    followName: () => latest().label?.textContent || '列車',
    position: () => (trains.has(id) && latest().visible ? latest().position : null),
    isGone: () => !trains.has(id),
    ...tell(latest),
  };
}

/** Makes a station or an exit selectable. For underground ones, the camera looks at the ground above them. */
export function placeThing(
  [x, y, z]: TrackPoint,
  told: Told & Pick<SceneThing, 'kind' | 'id' | 'followName'>,
): SceneThing {
  const place = new Vector3(x, Math.max(0, y), z);
  return { position: () => place, isGone: () => false, ...told };
}

export const stationThing = ({ id, name }: { id: string; name: string }, point: TrackPoint, told: Told): SceneThing =>
  placeThing(point, { kind: 'metroStation', id, followName: () => stationTitle(name), ...told });
