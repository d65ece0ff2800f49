/*
 * Builds the city's metro layer and ties its parts together. The network is built first, then
 * labels, trains, panel and sound are attached to it. All of them share one clock, and one
 * `trains` map goes to the timetable trains, the demonstration, the panel and the drawing code. A
 * press on a label asks `selectEntity` for the selection, and the result comes back through an
 * entity's `onSelectionChange`, which sets the ids that labels, panel and sound depend on.
 * `update` moves the trains on each call but refreshes sound and panel about once a second. After
 * `destroy`, `update` does nothing.
 */
import { Box3, Vector3 } from 'three';
import { viewportSize } from '../../runtime/page/viewport-size';
import { appFetch } from '../../runtime/requests/app-fetch';
import { type PageClock, pageClock } from '../../runtime/requests/page-clock';
import { finishInSlices } from '../../scene/blocks/geometry/sliced-build';
import { type EntitySource, readUserData, type SceneEntity } from '../../scene/contracts/entity';
import type { SearchItem } from '../../scene/selection/search-dialog';
import { showViewName } from '../kit/cards/metro-panel';
import { stationTitle } from '../kit/cards/train-card';
import { createPlaceEntity, createStationEntity, createTrainEntity } from '../kit/metro-entities';
import type { MetroLayer, MetroLayerOptions } from '../kit/metro-layer';
import { createOverviewSwitch } from '../kit/network/track-parts';
import { createStationAudio, type StationAudio } from '../kit/sound/station-audio';
import { kaohsiungStationClips } from '../kit/sound/station-clips';
import { createTrainDisplay } from '../kit/trains/train-display';
import { ENDED_CARD, exitCard, exitTitle, stationCard, trainCard, trainTitle } from './cards';
import { createTrainDemonstration } from './demonstration';
import { createKaohsiungLabels, EXIT_LABEL_ID, isLabelledStation } from './labels';
import { buildKaohsiungMetroNetworkInSlices, WHOLE_NETWORK_NAME } from './network';
import { bindKaohsiungPanel } from './panel';
import { type KaohsiungMetroData, type KaohsiungStation, kaohsiungLineNames, linesOf } from './rail-data';
import { syncWithServerClock } from './server-clock';
import { listStationSoundRows } from './timetable';
import { createKaohsiungTimetableTrains, type KaohsiungTrain } from './timetable-trains';

type KaohsiungMetroOptions = MetroLayerOptions & {
  fetcher?: typeof fetch;
  clock?: PageClock;
  audio?: StationAudio;
};

/**
 * Distances in metres. An exit has two, 220 for viewing it and 200 for locating it.
 */
const VIEW_M = { station: 380, exit: 220, exitFocus: 200, train: 180 };
/**
 * Factors for the diagonal of the station area. A screen exactly 720 pixels wide already counts as
 * wide.
 */
const OVERVIEW = { narrowPx: 720, narrow: 3, wide: 1.8 };
const OVERVIEW_MIN_HEIGHT_M = 2000;
const ALL_LABELS = { stations: true, trains: true };

/**
 * Creates the layer of Kaohsiung's metro and light rail, with the tracks, the trains of the timetable, their cards and
 * the station announcements.
 */
export async function createKaohsiungMetroLayer(options: KaohsiungMetroOptions) {
  const { scene, camera, moveCamera, isNight, roadObjects, onClose, selectEntity } = options;
  const { terrainHeight = () => 0, fetcher = appFetch, clock = pageClock } = options;
  const data = options.data as KaohsiungMetroData;
  const { stations, entrances: exits = [] } = data;
  // The build is awaited in slices, and everything below needs the finished network with its
  // station objects and timetable.
  const network = await finishInSlices(buildKaohsiungMetroNetworkInSlices(data, { roadObjects, terrainHeight }));
  scene.add(network.root);
  const audio = options.audio ?? createStationAudio({ config: kaohsiungStationClips });
  const { timetable } = network;
  const stationNames = Object.fromEntries(stations.map(({ id, name }) => [id, name]));
  // Shared by reference, so it must be changed in place and not replaced by a new map.
  const trains = new Map<string, KaohsiungTrain>();
  const labels = createKaohsiungLabels({ camera, network, isCrowded: data.regional !== undefined });
  const display = createTrainDisplay({ parent: network.root, xrayParent: network.ghostTrains, camera });
  const selectStation = (id: string) => selectEntity('metroStation', id);
  const selectEntrance = (id: string) => selectEntity('metroEntrance', id);
  const selectTrain = (id: string) => selectEntity('metro', id);
  const trainOptions = { network, trains, labels, isNight, onSelect: selectTrain };
  const timetableTrains = createKaohsiungTimetableTrains({ ...trainOptions, data, timetable, camera, terrainHeight });
  const demonstration = createTrainDemonstration(trainOptions);
  const clockSync = syncWithServerClock(fetcher, clock);
  const overviewSwitch = createOverviewSwitch(OVERVIEW_MIN_HEIGHT_M);
  // Holds the id of any selected station, exit or train, while `selectedStationId` is set for
  // stations alone and decides which arrivals are announced.
  let selectedId: string | undefined;
  let selectedStationId: string | undefined;
  let night = false;
  // Starting at 0 makes the first `update` refresh panel and sound at once, provided the clock
  // reads 1 or more.
  let lastUpdateAt = 0;
  let isDestroyed = false;

  const findStationRecord = (id: string) => stations.find((station) => station.id === id);
  // Prefers the place of the built station object, which can differ from the data because stations
  // are moved onto the aligned track. The data's position serves stations without an object.
  const stationPosition = ({ id, position }: KaohsiungStation) =>
    network.stationObjects.get(id)?.position.toArray() ?? position;

  // A station without a `line` is labelled as line R, and one without `underground` as above
  // ground.
  for (const station of stations.filter(isLabelledStation)) {
    const { id, name, line = 'R', underground = false } = station;
    labels.addPlace(
      { id, line, underground, position: new Vector3(...stationPosition(station)), onPress: () => selectStation(id) },
      `${id} ${name}`,
    );
  }
  // The exit labels share one id, so the press handler must carry the exit's own id.
  for (const exit of exits) {
    const position = new Vector3(...exit.position);
    labels.addPlace(
      { id: EXIT_LABEL_ID, line: 'R', underground: false, position, onPress: () => selectEntrance(exit.id) },
      exitTitle(exit),
    );
  }

  // The two switch callbacks call `renderPanel`, which has no value until this binding returns, so
  // they must not run during the binding itself.
  const renderPanel = bindKaohsiungPanel({
    data,
    network,
    trains,
    timetableTrains,
    demonstration,
    now: clock.nowS,
    selectStation,
    selectEntrance,
    selectTrain,
    onOpen: onClose,
    onRefresh: clockSync.refresh,
    onHidden() {
      if (selectedId) onClose();
    },
    onOverview: showOverview,
    // The extra train update applies the switch at once, so the panel is then drawn from the new
    // state and not from that of the last frame.
    onTimetableSwitch(on) {
      timetableTrains?.setEnabled(on);
      timetableTrains?.update(clock.nowS());
      renderPanel();
    },
    onDemonstrationSwitch(on) {
      demonstration.setOn(on);
      renderPanel();
    },
  });

  // Frames all stations of the data. The distance depends on the horizontal diagonal: an area of 6
  // by 8 km has a diagonal of 10,000 m, which gives 18,000 m on a wide screen and 30,000 m on a
  // narrow one. Heights are ignored, and the camera aims at height 0.
  function showOverview(): void {
    overviewSwitch.request();
    const { min, max } = new Box3().setFromArray(stations.flatMap(({ position }) => position));
    const distanceFactor = viewportSize.width < OVERVIEW.narrowPx ? OVERVIEW.narrow : OVERVIEW.wide;
    moveCamera(
      [(min.x + max.x) / 2, 0, (min.z + max.z) / 2],
      Math.hypot(max.x - min.x, max.z - min.z) * distanceFactor,
    );
    showViewName(data.regional ? WHOLE_NETWORK_NAME : '高雄捷運 · R3－R4A');
  }

  // Deselecting clears the id whatever `id` is passed, so the old entity has to be deselected
  // before the new one is selected.
  function markSelection(id: string, isSelected: boolean): void {
    selectedId = isSelected ? id : undefined;
    labels.markSelected(selectedId);
  }

  function findStationEntity(id: string): SceneEntity | undefined {
    const station = findStationRecord(id);
    if (!station) return undefined;
    // Line C takes no part in announcements. A station with no other line ends up with an empty
    // list, and selecting it cancels the sound like a deselection does.
    const lines = linesOf(station).filter((line) => line !== 'C');
    return createStationEntity(station, stationPosition(station), {
      viewDistanceM: VIEW_M.station,
      title: () => `${id} ${station.name}`,
      // Reads the clock whenever the card is made, so the arrivals match that moment and not the
      // time of selection.
      card: () => ({ markup: stationCard(station, timetable, clock.nowS(), stationNames) }),
      onSelectionChange(isSelected) {
        markSelection(id, isSelected);
        selectedStationId = isSelected ? id : undefined;
        if (isSelected && lines.length > 0) audio.selectStation(id, { lines });
        else audio.cancel();
      },
    });
  }

  // Accepts an exit id with or without prefix: `EXIT-2`, `R4-2` and `2` all find exit `2`. An
  // unknown id gives undefined.
  function findExitEntity(key: string): SceneEntity | undefined {
    const exitId = key.replace(/^(R4|EXIT)-/, ''); // the model's userData and the search results add a prefix
    const exit = exits.find(({ id }) => id === exitId);
    return (
      exit &&
      createPlaceEntity(exit.position, {
        kind: 'metroEntrance',
        id: exit.id,
        followName: () => exitTitle(exit),
        title: () => `${exitTitle(exit)} · ${exit.destination}`,
        viewDistanceM: VIEW_M.exit,
        locateDistanceM: VIEW_M.exitFocus,
        card: () => ({ markup: exitCard(exit) }),
        onSelectionChange: (isSelected) => markSelection(exit.id, isSelected),
      })
    );
  }

  /** Finds the entity for an id of the kind `metroStation`. Search results also use this kind for exits. */
  const findPlaceEntity = (id: string): SceneEntity | undefined => findStationEntity(id) ?? findExitEntity(id);

  const findTrainEntity = (id: string) =>
    createTrainEntity(trains, id, (latest) => ({
      viewDistanceM: VIEW_M.train,
      title: () => trainTitle(latest()),
      // A train can leave the map while its card is open. The card then changes to the one for an
      // ended trip.
      card: () => ({ markup: trains.has(id) ? trainCard(latest(), stationNames) : ENDED_CARD }),
      onSelectionChange: (isSelected) => markSelection(id, isSelected),
    }));

  // With no station selected or the timetable switched off, the sound still gets an update, but
  // with an empty list of arrivals. Arrivals of hidden lines are dropped too, so they are not
  // announced.
  function updateEachSecond(now: number): void {
    const announcedArrivals =
      selectedStationId && timetableTrains?.enabled ? listStationSoundRows(timetable, selectedStationId, now) : [];
    audio.update({
      station: selectedStationId,
      rows: announcedArrivals.filter(({ line }) => network.lineVisible(line)),
      time: now,
      visible: network.visible,
    });
    renderPanel();
  }

  // The trains move before the panel is refreshed, so the panel shows their state at the same
  // `now`.
  function update(dt: number): void {
    if (isDestroyed) return;
    const now = clock.nowS();
    timetableTrains?.update(now, dt);
    demonstration.update(dt);
    // The network is told about day or night when it changes, not on each frame. `night` starts as
    // false, so the first call comes with the first night.
    if (isNight() !== night) {
      night = !night;
      network.setNight(night);
    }
    network.setOverviewVisible(overviewSwitch.updateVisibility(camera.position.y));
    // The absolute difference also lets a clock that was set back through: from 100 to 40
    // refreshes at once, while 100 to 100.4 waits.
    if (Math.abs(now - lastUpdateAt) < 1) return;
    lastUpdateAt = now;
    updateEachSecond(now);
  }

  // Exits are listed under the kind `metroStation`, so their ids get the prefix `EXIT-`, which
  // `findExitEntity` removes again.
  const listSearchItems = (): SearchItem[] => [
    ...stations.map(
      ({ id, name, line = 'R' }): SearchItem => ({
        id,
        title: stationTitle(name),
        code: `${id} 高雄${kaohsiungLineNames[line]}`,
        type: 'metroStation',
      }),
    ),
    ...exits.map(
      (exit): SearchItem => ({
        id: `EXIT-${exit.id}`,
        title: `高捷 ${exitTitle(exit)} · ${exit.destination}`,
        code: `${exitTitle(exit)} ${exit.terminal ?? ''}`,
        type: 'metroStation',
      }),
    ),
  ];

  function destroy(): void {
    // The caller and the `pagehide` listener can both get here, and the second call must not
    // dispose anything twice.
    if (isDestroyed) return;
    isDestroyed = true;
    audio.dispose();
    clockSync.dispose();
    timetableTrains?.destroy();
    demonstration.destroy();
    display.dispose();
    labels.removeAll();
    network.root.removeFromParent();
  }
  window.addEventListener('pagehide', destroy, { once: true });

  const layer = {
    network,
    trains,
    // Collected anew at each read, because the set of trains changes. A stored result would miss
    // trains that were added later.
    get pickables() {
      return [...network.pickables, ...display.preparePickables(trains.values(), network.xray)];
    },
    search: listSearchItems,
    entitySources: [
      {
        kind: 'metro',
        // A hidden train counts as not found, even though it is still in the map.
        find: (id) => (trains.get(id)?.visible ? findTrainEntity(id) : undefined),
        idOf: readUserData('metroTrain'),
      },
      { kind: 'metroEntrance', find: findExitEntity, idOf: readUserData('metroEntrance') },
      { kind: 'metroStation', find: findPlaceEntity, idOf: readUserData('metroStation') },
    ] satisfies EntitySource[],
    update,
    resume: () => timetableTrains?.resume(),
    // Queues each train first and then draws the whole queue in one call.
    drawTrains(): void {
      trains.forEach(display.queueTrain);
      display.drawQueuedTrains();
    },
    // `show` overrides the categories: if it is false, both stations and trains are passed as
    // hidden.
    updateLabels: (show: boolean, categories = ALL_LABELS) =>
      labels.placeAll(show && categories.stations, show && categories.trains, selectedId),
    refresh: clockSync.refresh,
    destroy,
  };
  // `satisfies` checks the object against the contract but keeps its exact type for callers.
  return layer satisfies MetroLayer;
}
