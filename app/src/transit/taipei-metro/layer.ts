/*
 * Builds the network and connects it with the feeds, trains, labels, cards, sounds and panel to
 * form the layer that the page drives. The city's trains and those of the airport line share one
 * map, held by `trainEntries`, which drawing, labels and cards read as well. In each frame,
 * `update` moves the trains, and about once a second it also removes expired ones and refreshes
 * cards and panel. `drawTrains` and `updateLabels` then use the state it leaves. When the page is
 * hidden for good, the feeds and players are disposed.
 */
import { appFetch } from '../../runtime/requests/app-fetch';
import { type PageClock, pageClock } from '../../runtime/requests/page-clock';
import { finishInSlices, type SlicedBuild } from '../../scene/blocks/geometry/sliced-build';
import { type EntitySource, readUserData } from '../../scene/contracts/entity';
import type { SearchItem } from '../../scene/selection/search-dialog';
import { prepareAirportMrtCarsInSlices } from '../kit/airport-line/train-models';
import { showViewName } from '../kit/cards/metro-panel';
import { stationTitle } from '../kit/cards/train-card';
import type { MetroLayer, MetroLayerOptions } from '../kit/metro-layer';
import { createOverviewSwitch } from '../kit/network/track-parts';
import { createStationAudio } from '../kit/sound/station-audio';
import { taipeiStationClips } from '../kit/sound/station-clips';
import { createTrainDisplay } from '../kit/trains/train-display';
import { createA1Feed } from './a1-feed';
import { createCityTrains } from './city-trains';
import { createTaipeiEntities, EXIT_PREFIX, type StationPlayers } from './entities';
import { startTaipeiFeeds } from './feeds';
import { buildHighCapacityTrain } from './high-capacity-model';
import { createTaipeiLabels, isLabelledStation } from './labels';
import { createTaipeiNetworkInSlices } from './network';
import { bindTaipeiPanel } from './panel';
import { exitTitle } from './place-cards';
import { identityOf, type TaipeiMetroData, WENHU } from './rail-data';
import { createTrainEntries } from './train-entries';
import { buildWenhuTrain } from './wenhu-model';

type WenhuMetroOptions = MetroLayerOptions & {
  fetcher?: typeof fetch;
  clock?: PageClock;
  players?: StationPlayers;
};

const OVERVIEW = { point: [400, 0, 1400], distance: 12_500, name: '臺北捷運與機場捷運A1' } as const;
const OVERVIEW_MIN_HEIGHT_M = 2500;
const ALL_LABELS = { stations: true, trains: true };

/** Builds one train of each kind in advance, because a kind's first train takes too long for one frame. */
function* prepareTrainsInSlices(): SlicedBuild<void> {
  // Each model is released as soon as it is built, and the `yield` after it lets the page draw a
  // frame before the next one.
  for (const build of [buildWenhuTrain, buildHighCapacityTrain]) yield build().dispose?.();
  yield* prepareAirportMrtCarsInSlices();
}

/** Creates the layer of Songshan's scene with all metro lines of Taipei, and the airport line at its terminus A1. */
export async function createWenhuMetroLayer(options: WenhuMetroOptions) {
  const { scene, camera, moveCamera, isNight, airportFeatures, onClose, selectEntity } = options;
  const { fetcher = appFetch, clock = pageClock } = options;
  const data: TaipeiMetroData = options.data;
  const network = await finishInSlices(createTaipeiNetworkInSlices(data));
  await finishInSlices(prepareTrainsInSlices());
  scene.add(network.root);
  const { stations } = network;
  const exits = data.entrances ?? [];
  for (const { id, existing_feature = '' } of exits) {
    const built = airportFeatures.get(existing_feature);
    if (!built) continue;
    // An exit that already exists among the airport's models gets no second one. The tag lets a
    // tap on it lead to the exit's id through `readUserData`, and the entry in `entrances`
    // replaces one with the same id from the concourse.
    built.userData['metroEntrance'] = id;
    network.entrances.set(id, built);
    network.pickables.push(built); // Otherwise, taps on this exit would select the concourse below.
  }

  // Players passed in belong to the layer from here on: `dispose` ends them just like its own.
  const players = options.players ?? {
    airportLine: createStationAudio(),
    taipei: createStationAudio({ config: taipeiStationClips }),
  };
  const labels = createTaipeiLabels(camera, network);
  const display = createTrainDisplay({ parent: network.root, xrayParent: network.ghostTrains, camera });
  const selectStation = (id: string) => selectEntity('metroStation', id);
  const selectEntrance = (id: string) => selectEntity('metroEntrance', id);
  const selectTrain = (id: string) => selectEntity('metro', id);
  const trainEntries = createTrainEntries({ camera, labels, onPress: selectTrain });
  const { trains } = trainEntries;
  const cityTrains = createCityTrains(network, trainEntries);
  const airportLineTrains = createA1Feed({ network, trainEntries, now: clock.nowS });
  let night = false;
  /** When the panel and the announcements were last updated. 0 updates them in the next frame. */
  let lastUpdateAt = 0;
  // Called after a poll, so that new data reach the panel and cards without waiting for the rest
  // of the second.
  const updateInNextFrame = () => {
    lastUpdateAt = 0;
  };
  const feeds = startTaipeiFeeds({
    cityTrains,
    airportLineTrains,
    fetcher,
    clock,
    onPolled: updateInNextFrame,
    onResume: resume,
  });
  const entitySources = createTaipeiEntities({
    selectEntity,
    stations,
    exits,
    trains,
    feeds,
    airportLineTrains,
    players,
  });

  // Stations without a line belong to the Wenhu line. Of these, only the airport's station and
  // transfer stations pass the filter, which keeps the map readable.
  for (const { id, name, line = WENHU, position, underground = false } of stations.filter(isLabelledStation)) {
    labels.addPlace({ text: `${id} ${name}`, line, position, underground, onPress: () => selectStation(id) });
  }
  for (const exit of exits) {
    labels.addPlace({
      text: exitTitle(exit),
      line: WENHU,
      position: exit.position,
      underground: false,
      onPress: () => selectEntrance(exit.id),
    });
  }

  /**
   * Moves all trains straight to their estimated positions in the next frame. Called when the page becomes visible
   * again.
   */
  function resume(): void {
    for (const train of trains.values()) train.motion = undefined;
  }

  const overviewSwitch = createOverviewSwitch(OVERVIEW_MIN_HEIGHT_M);
  const renderPanel = bindTaipeiPanel({
    network,
    stations,
    exits,
    feeds,
    airportLineTrains,
    cityTrains,
    selectStation,
    selectEntrance,
    selectTrain,
    onOpen: onClose,
    onRefresh: feeds.refresh,
    // Closes the card only if it shows something of this layer. A card about anything else stays
    // open.
    onHidden() {
      if (entitySources.selectedId) onClose();
    },
    onOverview() {
      overviewSwitch.request();
      moveCamera(OVERVIEW.point, OVERVIEW.distance);
      showViewName(OVERVIEW.name);
    },
  });

  function update(dt: number): void {
    // The materials change only when day and night switch. `night` starts as false, so a layer
    // opened at night is switched in its first frame.
    if (isNight() !== night) {
      night = !night;
      network.setNight(night);
    }
    network.overviewLines.visible = overviewSwitch.updateVisibility(camera.position.y);
    // Must precede both updates below, which fill in the trains for the frame it begins.
    trainEntries.beginFrame(night);
    airportLineTrains.update(dt);
    const now = clock.nowS();
    cityTrains.update(now, dt);
    // The rest runs about once a second: after an update at 100, a frame at 100.9 stops here and
    // one at 101 goes on. With `lastUpdateAt` at 0, the difference is large enough at once. The
    // absolute value keeps updates going if the clock is set back.
    if (Math.abs(now - lastUpdateAt) < 1) return;
    lastUpdateAt = now;
    // After a pause, the estimates may have expired although new ones are on their way. Removing
    // the trains now would close the card of a selected one.
    if (!feeds.isResuming) cityTrains.removeExpired(now);
    // Comes after the removal, so that cards and panel no longer count on trains that have just
    // expired.
    entitySources.updateEachSecond(network.visible);
    renderPanel();
  }

  // Stations and exits share the type `metroStation`, so the prefix is what tells an exit's id
  // from a station's. The exits come last.
  const listSearchItems = (): SearchItem[] => [
    ...stations.map(
      ({ id, name, line }): SearchItem => ({
        id,
        title: stationTitle(name),
        code: `${id} ${identityOf(line).title}`,
        type: 'metroStation',
      }),
    ),
    ...exits.map(
      (exit): SearchItem => ({
        id: EXIT_PREFIX + exit.id,
        title: `松山機場站 ${exit.ref}號出口 · ${exit.destination}`,
        code: exitTitle(exit),
        type: 'metroStation',
      }),
    ),
  ];

  function dispose(): void {
    feeds.dispose();
    players.airportLine.dispose();
    players.taipei.dispose();
  }
  // Runs once, since the feeds and players cannot be used again after `dispose`.
  window.addEventListener('pagehide', dispose, { once: true });

  const layer = {
    network,
    trains,
    // Put together on each access, because the trains and the x-ray view change while the
    // network's own objects mostly stay.
    get pickables() {
      return [...network.pickables, ...display.preparePickables(trains.values(), network.xray)];
    },
    search: listSearchItems,
    entitySources: [
      { kind: 'metro', find: entitySources.findTrainEntity, idOf: readUserData('metroTrain') },
      { kind: 'metroEntrance', find: entitySources.findExitEntity, idOf: readUserData('metroEntrance') },
      { kind: 'metroStation', find: entitySources.findPlaceEntity, idOf: readUserData('metroStation') },
    ] satisfies EntitySource[],
    update,
    resume,
    // All trains are queued before anything is drawn, so that the display can handle them
    // together.
    drawTrains(): void {
      trains.forEach(display.queueTrain);
      display.drawQueuedTrains();
    },
    // The selected id gives a selected train the first claim to label space. Hidden categories are
    // still placed, with false, so that labels shown earlier disappear.
    updateLabels(show: boolean, categories = ALL_LABELS): void {
      labels.placeStations(show && categories.stations);
      labels.placeTrains(show && categories.trains, trains, entitySources.selectedId);
    },
  };
  // `satisfies` checks the contract but keeps the more exact type, so callers can still reach
  // `network` and `trains`.
  return layer satisfies MetroLayer;
}
