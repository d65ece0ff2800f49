import type { Object3D } from 'three';
import { restWhileHidden } from '../../../scene/render/resting-matrices';
import { createTrackOccupancy } from '../../kit/trains/track-occupancy';
import type { StationRoute } from '../network/station-routes';
import type { NationalDepartureRow } from '../services/departures';
import type { ActiveNationalService } from '../services/tracker';
import { type NationalTrainType, nationalTrainLength } from './catalogue';
import { createNationalTrainModel, type NationalTrainModel } from './train-model';

export type NationalTrain = NationalTrainModel & {
  /** Empty while it shows no service. */
  serviceKey: string;
  serviceRow?: NationalDepartureRow;
  lastRoute?: StationRoute;
  lastCenter?: number;
  lastSign?: number;
  /** Where a standing train stands. */
  stationId?: string;
  /** The row of the departure demonstration. */
  departureService?: NationalDepartureRow | null;
};
export type OnTrain = (train: NationalTrain, row: NationalDepartureRow | null) => void;
export type TrainPool = ReturnType<typeof createTrainPool>;

function isTunnelAt({ parts }: StationRoute, distance: number): boolean {
  for (const part of parts) if (part.end >= distance) return part.level === 'tunnel';
  return false;
}

/** The trains of the layer: made as services need them, used again, and never given up. */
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
  // The two railways share no track. Where the map lets their tunnels cross, neither waits for the other.
  const occupancies = { TRA: createTrackOccupancy(), THSR: createTrackOccupancy() };
  let serviceRevision = 0;
  let isNight = false;
  let placedOn: StationRoute;
  const inTunnel = (distance: number) => isTunnelAt(placedOn, distance);

  function putIn(train: NationalTrain, underground: boolean): void {
    const parent = underground && !train.cutawayRoot ? overlay : root;
    if (train.root.parent !== parent) parent.add(train.root);
    train.night(isNight || parent === overlay);
  }

  function add(type: NationalTrainType, underground: boolean): NationalTrain {
    const model = createNationalTrainModel(type, { splitCutaway: hasPortals && type === '700T' });
    const train = { ...model, serviceKey: '' };
    restWhileHidden(train.root);
    if (train.cutawayRoot) overlay.add(train.cutawayRoot);
    putIn(train, underground);
    trains.push(train);
    return train;
  }

  function name(train: NationalTrain, key: string): void {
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

  function retire(train: NationalTrain): void {
    activeTrains.delete(train.serviceKey);
    if (train.lastRoute) occupancies[train.lastRoute.stop.system].release(train.serviceKey);
    hide(train);
    name(train, '');
    train.serviceRow = train.lastRoute = train.lastCenter = train.lastSign = undefined;
    serviceRevision++;
  }

  function engage({ key, type }: ActiveNationalService): NationalTrain {
    const train = trains.find(({ model, serviceKey }) => model === type && !serviceKey) ?? add(type, false);
    name(train, key);
    activeTrains.set(key, train);
    return train;
  }

  function draw(service: ActiveNationalService, onTrain: OnTrain): void {
    const { key, type, route, center, sign, row } = service;
    const known = activeTrains.get(key);
    const hasMoved = known?.lastRoute !== route || known.lastCenter !== center || known.lastSign !== sign;
    const occupancy = occupancies[route.stop.system];
    const moves = hasMoved && occupancy.reserve(key, route.path, center, nationalTrainLength(type), sign, route.parts);
    if (!known && !moves) return;
    const train = known ?? engage(service);
    if (train.serviceRow?.destination !== row.destination) serviceRevision++;
    train.serviceRow = row;
    train.root.visible = true;
    if (moves) {
      train.lastRoute = placedOn = route;
      train.lastCenter = center;
      train.lastSign = sign;
      putIn(train, inTunnel(center));
      train.place(route.path, center, -sign, inTunnel);
    }
    onTrain(train, row);
  }

  return {
    trains,
    activeTrains,
    add,
    hide,
    revision: () => serviceRevision,
    drawServices(services: ReadonlyMap<string, ActiveNationalService>, onTrain: OnTrain): void {
      for (const train of trains) {
        if (!train.serviceKey || services.get(train.serviceKey)?.type === train.model) continue;
        retire(train);
        onTrain(train, null);
      }
      for (const service of services.values()) draw(service, onTrain);
    },
    setNight(on: boolean): void {
      if (on === isNight) return;
      isNight = on;
      for (const train of trains) train.night(on || train.root.parent === overlay);
    },
  };
}
