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
import { createPathBuilder, type RailPath } from './network/paths';
import { createStationRoutes } from './network/station-routes';
import { buildNationalStation } from './network/stations';
import { addTracksInSlices, addViaductsInSlices, createRailMeshFactory } from './network/tracks';
import type { NationalRailData } from './rail-data';
import { addStandingTrainsInSlices, createDepartureDemonstration } from './trains/standing-trains';
import { createTrainPool } from './trains/train-pool';

export type NationalRailModel = ReturnType<typeof buildNationalRail>;

/**
 * Builds the tracks, stations and trains of Taiwan's railway and high-speed rail. Does not load departures itself: the
 * caller passes the running services to `drawServices`.
 */
export function* buildNationalRailInSlices(data: NationalRailData, terrainHeight: GroundHeight = () => 0) {
  /** Visible while the layer is switched on. */
  const root = Object.assign(new Group(), { name: '臺鐵與高鐵' });
  const network = new Group();
  root.add(network);
  /** Trains in tunnels. They are drawn over the finished frame, so that they show through the ground. */
  const overlay = new Scene().add(new HemisphereLight(0xffffff, 0x92979a, 1.6));

  const { buildPath, hasPortals } = createPathBuilder(data, terrainHeight);
  const paths = yield* mapInSlices([...data.tracks, ...(data.station_tracks ?? [])], (track) => buildPath(track));
  const createRailMesh = createRailMeshFactory();
  yield* addTracksInSlices(network, paths, createRailMesh);
  yield* addViaductsInSlices(network, paths, createRailMesh, terrainHeight);
  const stationGroups = yield* mapInSlices(data.stations, (station) =>
    buildNationalStation(station, paths[station.track], paths, createRailMesh),
  );
  for (const group of stationGroups) network.add(group);
  freezeMatrices(network);

  const boardingPaths: RailPath[] = data.tracks.map((track, index) =>
    track.boardingPoints ? buildPath(track, track.boardingPoints) : paths[index],
  );
  const stops = data.stations.map((station) => {
    const path = paths[station.track];
    const boarding = boardingPaths[station.track];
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
    const shown = [...activeTrains.values()].flatMap((train) =>
      train.cutawayRoot ? [train.root, train.cutawayRoot] : [train.root],
    );
    const pickIn = (parent: Object3D) =>
      raycaster.intersectObjects(shown.filter((part) => part.visible && part.parent === parent))[0];
    return pickIn(overlay) ?? pickIn(root) ?? null;
  }

  function render(renderer: WebGLRenderer, camera: Camera): void {
    if (root.visible && overlay.children.some(isVisibleTrain)) drawOverFrame(renderer, overlay, camera);
  }

  return {
    root,
    overlay,
    stations: new Map(data.stations.map(({ id }, index) => [id, stationGroups[index]])),
    routes,
    trains,
    activeTrains,
    /** Increases whenever a train ends its service or changes its destination. */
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

const isVisibleTrain = (part: Object3D) => part.visible && part instanceof Group;

function* mapInSlices<From, To>(items: readonly From[], convert: (item: From) => To): SlicedBuild<To[]> {
  const results: To[] = [];
  for (const item of items) {
    results.push(convert(item));
    yield;
  }
  return results;
}
