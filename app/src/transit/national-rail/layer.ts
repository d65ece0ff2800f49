import {
  type Camera,
  Group,
  HemisphereLight,
  type Intersection,
  type Object3D,
  type Raycaster,
  Scene,
  type WebGLRenderer,
} from 'three';
import { type SlicedBuild, withoutPauses } from '../../scene/blocks/geometry/sliced-build';
import { freezeMatrices } from '../../scene/contracts/frozen-matrices';
import type { GroundHeight } from '../../scene/contracts/scene-model';
import { drawOverFrame } from '../kit/network/underground-view';
import { nearestTrackPoint } from '../kit/track-path';
import { createNationalTrainEntities } from './entities';
import { createPathMaker, type RailPath } from './network/paths';
import { createStationRoutes } from './network/station-routes';
import { buildNationalStation } from './network/stations';
import { addTracksInSlices, addViaductsInSlices, createRailLooks } from './network/tracks';
import type { NationalRailData } from './rail-data';
import { addStandingTrainsInSlices, createDepartureDemonstration } from './trains/standing-trains';
import { createTrainPool } from './trains/train-pool';

export type NationalRailModel = ReturnType<typeof buildNationalRail>;

/** Tracks, stations and trains of both railways. The layer fetches nothing: it draws the services that it is handed. */
export function* buildNationalRailInSlices(data: NationalRailData, terrainHeight: GroundHeight = () => 0) {
  /** Its visibility is the layer's switch. */
  const root = Object.assign(new Group(), { name: '臺鐵與高鐵' });
  const network = new Group();
  root.add(network);
  /** Trains in tunnels, drawn over the finished picture. */
  const overlay = new Scene().add(new HemisphereLight(0xffffff, 0x92979a, 1.6));

  const { pathOf, hasPortals } = createPathMaker(data, terrainHeight);
  const paths = yield* mapInSlices([...data.tracks, ...(data.station_tracks ?? [])], (track) => pathOf(track));
  const dress = createRailLooks();
  yield* addTracksInSlices(network, paths, dress);
  yield* addViaductsInSlices(network, paths, dress, terrainHeight);
  const groups = yield* mapInSlices(data.stations, (station) =>
    buildNationalStation(station, paths[station.track], paths, dress),
  );
  for (const group of groups) network.add(group);
  freezeMatrices(network);

  const boardingPaths: RailPath[] = data.tracks.map((track, index) =>
    track.boardingPoints ? pathOf(track, track.boardingPoints) : paths[index],
  );
  const stops = data.stations.map((station) => {
    const [path, boarding] = [paths[station.track], boardingPaths[station.track]];
    return path === boarding
      ? station
      : { ...station, distance: nearestTrackPoint(boarding, path.sample(station.distance)).at };
  });
  const routes = createStationRoutes({ ...data, stations: stops }, boardingPaths, paths.slice(data.tracks.length));
  yield;
  const pool = createTrainPool({ root, overlay, hasPortals });
  yield* addStandingTrainsInSlices(pool, data.stations, paths.slice(0, data.tracks.length));
  const { trains, activeTrains, drawServices, setNight, hide: hideTrain } = pool;
  const highSpeedTrain = trains.find(({ model }) => model === '700T');

  function pickTrain(raycaster: Raycaster): Intersection | null {
    if (!root.visible) return null;
    const shown = [...activeTrains.values()].flatMap((train) => [train.root, train.cutawayRoot ?? []].flat());
    const hitIn = (parent: Object3D) =>
      raycaster.intersectObjects(shown.filter((part) => part.visible && part.parent === parent))[0];
    return hitIn(overlay) ?? hitIn(root) ?? null;
  }

  function render(renderer: WebGLRenderer, camera: Camera): void {
    if (root.visible && overlay.children.some(isShownTrain)) drawOverFrame(renderer, overlay, camera);
  }

  return {
    root,
    overlay,
    stations: new Map(data.stations.map(({ id }, index) => [id, groups[index]])),
    routes,
    trains,
    activeTrains,
    /** Grows whenever a train leaves service or changes its destination. */
    get serviceRevision() {
      return pool.revision();
    },
    drawServices,
    hideTrain,
    pickTrain,
    setNight,
    render,
    ...createNationalTrainEntities(root, activeTrains),
    ...createDepartureDemonstration(highSpeedTrain, root, stops, boardingPaths),
  };
}

export const buildNationalRail = withoutPauses(buildNationalRailInSlices);

const isShownTrain = (part: Object3D) => part.visible && part.children.length > 0;

function* mapInSlices<From, To>(items: readonly From[], make: (item: From) => To): SlicedBuild<To[]> {
  const made: To[] = [];
  for (const item of items) {
    made.push(make(item));
    yield;
  }
  return made;
}
