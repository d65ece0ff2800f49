import { Vector3 } from 'three';
import type { SceneEntity } from '../../scene/contracts/entity';
import { stationTitle } from './cards/train-card';
import type { MetroTrain } from './metro-layer';
import type { TrackPoint } from './network-data';

type Told = Pick<SceneEntity, 'card' | 'viewDistanceM'> & Partial<SceneEntity>;

/** A train for as long as the layer has it. `tell` is given its latest record, also when it is gone. */
export function createTrainEntity<Train extends MetroTrain>(
  trains: ReadonlyMap<string, Train>,
  id: string,
  tell: (latest: () => Train) => Told,
): SceneEntity | undefined {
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

/** A station or an exit. One below ground is looked at from above. */
export function createPlaceEntity(
  [x, y, z]: TrackPoint,
  told: Told & Pick<SceneEntity, 'kind' | 'id' | 'followName'>,
): SceneEntity {
  const place = new Vector3(x, Math.max(0, y), z);
  return { position: () => place, isGone: () => false, ...told };
}

export const createStationEntity = (
  { id, name }: { id: string; name: string },
  point: TrackPoint,
  told: Told,
): SceneEntity => createPlaceEntity(point, { kind: 'metroStation', id, followName: () => stationTitle(name), ...told });
