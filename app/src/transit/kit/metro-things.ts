import { Vector3 } from 'three';
import type { SceneThing } from '../../scene/contracts/thing';
import { stationTitle } from './cards/train-card';
import type { MetroTrain } from './metro-layer';
import type { TrackPoint } from './network-data';

type ThingDetails = Pick<SceneThing, 'card' | 'viewM'> & Partial<SceneThing>;

/**
 * Makes a train selectable. `describe` returns the train's card and view distance. `latest()` returns the train's last
 * record, even after the train has left the layer.
 */
export function trainThing<Train extends MetroTrain>(
  trains: ReadonlyMap<string, Train>,
  id: string,
  describe: (latest: () => Train) => ThingDetails,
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
    ...describe(latest),
  };
}

/** Makes a station or an exit selectable. For underground ones, the camera looks at the ground above them. */
export function placeThing(
  [x, y, z]: TrackPoint,
  details: ThingDetails & Pick<SceneThing, 'kind' | 'id' | 'followName'>,
): SceneThing {
  const point = new Vector3(x, Math.max(0, y), z);
  return { position: () => point, isGone: () => false, ...details };
}

export const stationThing = (
  { id, name }: { id: string; name: string },
  point: TrackPoint,
  details: ThingDetails,
): SceneThing => placeThing(point, { kind: 'metroStation', id, followName: () => stationTitle(name), ...details });
