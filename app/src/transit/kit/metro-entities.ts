import { Vector3 } from 'three';
import type { SceneEntity } from '../../scene/contracts/entity';
import { stationTitle } from './cards/train-card';
import type { MetroTrain } from './metro-layer';
import type { TrackPoint } from './network-data';

type EntityDetails = Pick<SceneEntity, 'card' | 'viewDistanceM'> & Partial<SceneEntity>;

/**
 * Makes a train selectable. `describe` returns the train's card and view distance. `latest()` returns the train's last
 * record, even after the train has left the layer.
 */
export function createTrainEntity<Train extends MetroTrain>(
  trains: ReadonlyMap<string, Train>,
  id: string,
  describe: (latest: () => Train) => EntityDetails,
): SceneEntity | undefined {
  const selectedTrain = trains.get(id);
  if (!selectedTrain) return undefined;
  let lastRecord = selectedTrain;
  function latest(): Train {
    lastRecord = trains.get(id) ?? lastRecord;
    return lastRecord;
  }
  return {
    kind: 'metro',
    id,
    followName: () => latest().label?.textContent || '列車',
    position: () => (trains.has(id) && latest().visible ? latest().position : null),
    isGone: () => !trains.has(id),
    ...describe(latest),
  };
}

/**
 * Returns the entity that represents a station or an exit when it is selected. If the place is underground, the camera
 * looks at the ground above it.
 */
export function createPlaceEntity(
  [x, y, z]: TrackPoint,
  details: EntityDetails & Pick<SceneEntity, 'kind' | 'id' | 'followName'>,
): SceneEntity {
  const point = new Vector3(x, Math.max(0, y), z);
  return { position: () => point, isGone: () => false, ...details };
}

export const createStationEntity = (
  { id, name }: { id: string; name: string },
  point: TrackPoint,
  details: EntityDetails,
): SceneEntity =>
  createPlaceEntity(point, { kind: 'metroStation', id, followName: () => stationTitle(name), ...details });
