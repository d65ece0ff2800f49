import { MathUtils, type Object3D } from 'three';
import { updateMatricesOnlyWhileVisible } from '../../../scene/contracts/frozen-matrices';
import { nearestTrackPoint } from '../../kit/track-path';
import { createTrackOccupancy } from '../../kit/trains/track-occupancy';
import type { StationRoute } from '../network/station-routes';
import { RAIL_SYSTEMS } from '../rail-data';
import type { NationalDepartureRow } from '../services/departures';
import type { ActiveNationalService } from '../services/tracker';
import { type NationalTrainType, nationalTrainLength } from './catalogue';
import { createNationalTrainModel, type NationalTrainModel } from './train-model';

export type NationalTrain = NationalTrainModel & {
  /** Empty while the train runs no service. */
  serviceKey: string;
  serviceRow?: NationalDepartureRow;
  lastRoute?: StationRoute;
  lastCenter?: number;
  lastSign?: number;
  /** Unix seconds. */
  lastDrawnAt?: number;
  /** The station at which the train stands when it runs no service. */
  stationId?: string;
  /**
   * The departure that this train acts out during a demonstration (see `createDepartureDemonstration`). Otherwise null
   * or undefined.
   */
  departureService?: NationalDepartureRow | null;
};
export type OnTrain = (train: NationalTrain, row: NationalDepartureRow | null) => void;
export type TrainPool = ReturnType<typeof createTrainPool>;

/** Two routes that are at most this far apart count as the same railway line. */
const SAME_LINE_M = 55;

/** Returns a train's last position as a distance along its new route. Undefined if it was elsewhere or turns round. */
function findLastCenterOnRoute(train: NationalTrain, { route, sign }: ActiveNationalService): number | undefined {
  const { lastRoute, lastCenter, lastSign } = train;
  if (!lastRoute || lastCenter === undefined) return undefined;
  const hasTurnedRound = lastRoute === route && lastSign !== sign;
  if (hasTurnedRound) return undefined;
  if (lastRoute === route) return lastCenter;
  const { distance, at } = nearestTrackPoint(route.path, lastRoute.path.sample(lastCenter));
  return distance > SAME_LINE_M ? undefined : at;
}

/**
 * Returns the position of a train's middle along its route. Usually, this is `center`, where its service places it. But
 * a train that had to wait for another one catches up at limited speed, and no train reverses.
 */
function limitToReachablePosition(train: NationalTrain, service: ActiveNationalService, now: number): number {
  const { route, center, sign } = service;
  const lastCenter = findLastCenterOnRoute(train, service);
  if (lastCenter === undefined || train.lastDrawnAt === undefined) return center;
  const maxM = RAIL_SYSTEMS[route.stop.system].maxMps * Math.max(0, now - train.lastDrawnAt);
  return lastCenter + sign * MathUtils.clamp((center - lastCenter) * sign, 0, maxM);
}

const isPlacedAt = (train: NationalTrain, center: number, { route, sign }: ActiveNationalService): boolean =>
  train.lastRoute === route && train.lastCenter === center && train.lastSign === sign;

/** Manages the trains of the layer. They are created when services need them, and reused later. */
export function createTrainPool({
  root,
  overlay,
  hasPortals,
}: {
  root: Object3D;
  overlay: Object3D;
  hasPortals: boolean;
}) {
  const trains: NationalTrain[] = [];
  const activeTrains = new Map<string, NationalTrain>();
  // One for each railway, because they share no tracks. Where their tunnels cross in the data, trains must not wait for
  // each other.
  const occupancies = { TRA: createTrackOccupancy(), THSR: createTrackOccupancy() };
  let serviceRevision = 0;
  let isNight = false;

  /** Lights the windows at night, and always in the overlay, which shows trains in tunnels. */
  const updateWindowLights = (train: NationalTrain) => train.night(isNight || train.root.parent === overlay);

  /**
   * Moves an underground train to the overlay, which is drawn on top of the ground. A train with a `cutawayRoot` stays
   * in the scene, because that part of it is in the overlay already.
   */
  function attachToScene(train: NationalTrain, isUnderground: boolean): void {
    const parent = isUnderground && !train.cutawayRoot ? overlay : root;
    if (train.root.parent !== parent) parent.add(train.root);
    updateWindowLights(train);
  }

  function addTrain(type: NationalTrainType, isUnderground = false): NationalTrain {
    const model = createNationalTrainModel(type, { hasCutawayRoot: hasPortals && type === '700T' });
    const train = { ...model, serviceKey: '' };
    updateMatricesOnlyWhileVisible(train.root);
    if (train.cutawayRoot) overlay.add(train.cutawayRoot);
    attachToScene(train, isUnderground);
    trains.push(train);
    return train;
  }

  function setServiceKey(train: NationalTrain, key: string): void {
    train.serviceKey = key;
    for (const part of [train.root, train.cutawayRoot]) {
      if (part && key) part.userData['nationalTrainKey'] = key;
      else delete part?.userData['nationalTrainKey'];
    }
  }

  function hide(train: NationalTrain): void {
    train.root.visible = false;
    if (train.cutawayRoot) train.cutawayRoot.visible = false;
  }

  function releaseTrain(train: NationalTrain): void {
    activeTrains.delete(train.serviceKey);
    if (train.lastRoute) occupancies[train.lastRoute.stop.system].release(train.serviceKey);
    hide(train);
    setServiceKey(train, '');
    train.serviceRow = train.lastRoute = train.lastCenter = train.lastSign = train.lastDrawnAt = undefined;
    serviceRevision++;
  }

  function assignTrain({ key, type }: ActiveNationalService): NationalTrain {
    const train = trains.find(({ model, serviceKey }) => model === type && !serviceKey) ?? addTrain(type);
    setServiceKey(train, key);
    activeTrains.set(key, train);
    return train;
  }

  function reserveTrackAt(center: number, { key, type, route, sign }: ActiveNationalService): boolean {
    const occupancy = occupancies[route.stop.system];
    return occupancy.reserve(key, route.path, center, nationalTrainLength(type), sign, route.parts);
  }

  /** Reserves the track to which a train moves. Returns its position there, or undefined if other trains block it. */
  function reserveNextPosition(reachablePosition: number, service: ActiveNationalService): number | undefined {
    if (reserveTrackAt(reachablePosition, service)) return reachablePosition;
    // The estimated position may already be past the blocking train, because the real train overtook it on a track that
    // the scene lacks. Then this train jumps there.
    const { center: estimatedPosition } = service;
    const canJumpToEstimate = reachablePosition !== estimatedPosition && reserveTrackAt(estimatedPosition, service);
    return canJumpToEstimate ? estimatedPosition : undefined;
  }

  function placeTrain(train: NationalTrain, center: number, { route, sign }: ActiveNationalService): void {
    train.lastRoute = route;
    train.lastCenter = center;
    train.lastSign = sign;
    attachToScene(train, route.isTunnelAt(center));
    const signTowardsRear = -sign;
    train.place(route.path, center, signTowardsRear, route.isTunnelAt);
  }

  function updateTrain(service: ActiveNationalService, onTrainUpdate: OnTrain, now: number): void {
    const { key, row } = service;
    let train = activeTrains.get(key);
    const reachablePosition = train ? limitToReachablePosition(train, service, now) : service.center;
    const isInPlace = train !== undefined && isPlacedAt(train, reachablePosition, service);
    if (!isInPlace) {
      const freePosition = reserveNextPosition(reachablePosition, service);
      if (freePosition !== undefined) {
        train ??= assignTrain(service);
        placeTrain(train, freePosition, service);
      }
    }
    if (!train) return; // a new train appears only when its track is free
    if (train.serviceRow?.destination !== row.destination) serviceRevision++;
    train.serviceRow = row;
    train.root.visible = true;
    train.lastDrawnAt = now;
    onTrainUpdate(train, row);
  }

  return {
    trains,
    activeTrains,
    addTrain,
    hide,
    revision: () => serviceRevision,
    /** `now` is in Unix seconds. */
    drawServices(services: ReadonlyMap<string, ActiveNationalService>, onTrainUpdate: OnTrain, now: number): void {
      for (const train of trains) {
        if (!train.serviceKey || services.get(train.serviceKey)?.type === train.model) continue;
        releaseTrain(train);
        onTrainUpdate(train, null);
      }
      for (const service of services.values()) updateTrain(service, onTrainUpdate, now);
    },
    setNight(on: boolean): void {
      if (on === isNight) return;
      isNight = on;
      trains.forEach(updateWindowLights);
    },
  };
}
