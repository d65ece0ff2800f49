import { escapeHtml } from '../../core/text';
import { appFetch } from '../../runtime/requests/app-fetch';
import { type PageClock, pageClock } from '../../runtime/requests/page-clock';
import { finishInSlices } from '../../scene/blocks/geometry/sliced-build';
import { readUserData, type SceneEntity } from '../../scene/contracts/entity';
import { prepareAirportMrtCarsInSlices } from '../kit/airport-line/train-models';
import { applyRailIdentity, railIdentity } from '../kit/cards/identity';
import { createTransitLabel } from '../kit/cards/labels';
import { showViewName } from '../kit/cards/metro-panel';
import { stationTitle } from '../kit/cards/train-card';
import { createStationEntity, createTrainEntity } from '../kit/metro-entities';
import type { MetroLayer, MetroLayerOptions } from '../kit/metro-layer';
import { buildMetroNetworkInSlices } from '../kit/network/metro-network';
import { buildOverviewLine, createOverviewSwitch } from '../kit/network/track-parts';
import { createStationAudio, type StationAudio } from '../kit/sound/station-audio';
import { stationCard, trainCard, trainTitle } from './cards';
import { startMetroFeed } from './feed';
import { bindMetroPanel } from './panel';
import { createTrainSet, type TrainFrame } from './trains';

type TaoyuanMetroOptions = MetroLayerOptions & {
  fetcher?: typeof fetch;
  clock?: PageClock;
  audio?: StationAudio;
};

const VIEW_M = { station: 380, train: 200, trainFocus: 190, wholeLine: 17_500 };
const WHOLE_LINE = { point: [1100, 0, 2800], name: '機場捷運 · 往臺北圖界至桃園體育園區' } as const;
const OVERVIEW_MIN_HEIGHT_M = 2500;
const STATION_LABEL = { aboveM: 10, offsetY: 18 };
const ALL_LABELS = { stations: true, trains: true };

/**
 * Creates the layer of the Airport MRT in Taoyuan's scene, with the line, the trains at their estimated positions,
 * their cards and the station announcements.
 */
export async function createTaoyuanMetroLayer({
  data,
  scene,
  camera,
  moveCamera,
  isNight,
  terrainHeight,
  onClose,
  selectEntity,
  fetcher = appFetch,
  clock = pageClock,
  audio = createStationAudio(),
}: TaoyuanMetroOptions): Promise<MetroLayer> {
  const network = await finishInSlices(buildMetroNetworkInSlices(data, terrainHeight));
  await finishInSlices(prepareAirportMrtCarsInSlices());
  const overviewLine = buildOverviewLine(network.paths.get('S')!, railIdentity('taoyuan', 'A').color, terrainHeight);
  const overviewSwitch = createOverviewSwitch(OVERVIEW_MIN_HEIGHT_M);
  scene.add(network.root.add(overviewLine));
  let selectedStationId: string | undefined;
  let selectedTrainId: string | undefined;
  /** When the panel and the announcements were last updated. 0 updates them in the next frame. */
  let lastUpdateAt = 0;
  const updateInNextFrame = () => {
    lastUpdateAt = 0;
  };

  const stations = data.stations.map((record) => {
    const { id, name, operational } = record;
    const label = createTransitLabel({
      className: 'metro-station',
      camera,
      offsetY: STATION_LABEL.offsetY,
      onPress: () => selectEntity('metroStation', id),
    });
    applyRailIdentity(label.element, 'taoyuan', 'A');
    label.element.innerHTML = `<b>${escapeHtml(id)}</b>${escapeHtml(name)}${operational === false ? ' · 示意' : ''}`;
    return { record, label, position: network.stationObjects.get(id)!.position };
  });
  const findStationEntry = (id: string) => stations.find(({ record }) => record.id === id);

  const trainSet = createTrainSet({
    network,
    camera,
    onPress: (id) => selectEntity('metro', id),
  });
  const { trains } = trainSet;
  const feed = startMetroFeed({
    stations: data.stations,
    fetcher,
    clock,
    onReport(report, now, isFirstSinceHidden) {
      trainSet.applyReport(report, now);
      if (isFirstSinceHidden) trainSet.resume();
    },
    onChange: updateInNextFrame,
  });
  const frame: TrainFrame = { feed, now: 0, dt: 0, night: false, filter: 'all' };

  const renderPanel = bindMetroPanel({
    network,
    stations: data.stations,
    feed,
    trains,
    selectStation: (id) => selectEntity('metroStation', id),
    selectTrain: (id) => selectEntity('metro', id),
    onOpen: onClose,
    onRefresh: feed.refresh,
    onHidden() {
      if (selectedStationId ?? selectedTrainId) onClose();
    },
    onOverview() {
      overviewSwitch.request();
      moveCamera(WHOLE_LINE.point, VIEW_M.wholeLine);
      showViewName(WHOLE_LINE.name);
    },
    onFilter(filter) {
      frame.filter = filter;
      updateInNextFrame();
    },
  });

  function findStationEntity(id: string): SceneEntity | undefined {
    const station = findStationEntry(id);
    if (!station) return undefined;
    const { record, label, position } = station;
    return createStationEntity(record, position.toArray(), {
      viewDistanceM: VIEW_M.station,
      title: () => `${id} ${feed.stationName(id)}`,
      card: () => ({ markup: stationCard(record, feed, audio.markup()) }),
      onSelectionChange(isSelected) {
        selectedStationId = isSelected ? id : undefined;
        label.element.classList.toggle('selected', isSelected);
        if (isSelected) audio.selectStation(id);
        else audio.cancel();
      },
    });
  }

  const findTrainEntity = (id: string) =>
    createTrainEntity(trains, id, (latest) => ({
      viewDistanceM: VIEW_M.train,
      locateDistanceM: VIEW_M.trainFocus,
      title: () => trainTitle(latest()),
      card: () => (trains.has(id) ? { markup: trainCard(latest(), feed) } : null),
      onSelectionChange(isSelected) {
        selectedTrainId = isSelected ? id : undefined;
        latest().label.classList.toggle('selected', isSelected);
      },
    }));

  function update(dt: number): void {
    frame.now = feed.now();
    frame.dt = dt;
    feed.expire(frame.now);
    if (isNight() !== frame.night) {
      frame.night = !frame.night;
      network.setNight(frame.night);
    }
    trainSet.update(frame);
    overviewLine.visible = overviewSwitch.updateVisibility(camera.position.y);

    if (Math.abs(frame.now - lastUpdateAt) < 1) return;
    lastUpdateAt = frame.now;
    const rows = selectedStationId ? feed.report.arrivals[selectedStationId] : undefined;
    audio.update({ station: selectedStationId, rows, time: frame.now, visible: network.visible });
    renderPanel();
  }

  function updateLabels(show: boolean, categories = ALL_LABELS): void {
    const showsStations = show && categories.stations && network.visible;
    for (let i = 0; i < stations.length; i++) {
      const { record, label, position } = stations[i];
      label.place(position, showsStations && (!record.underground || network.xray), STATION_LABEL.aboveM);
    }
    trainSet.placeLabels(show && categories.trains);
  }

  function dispose(): void {
    feed.dispose();
    audio.dispose();
  }
  window.addEventListener('pagehide', dispose, { once: true });

  return {
    network,
    trains,
    get pickables() {
      return [...network.pickables, ...trainSet.pickables()];
    },
    search: () =>
      data.stations.map(({ id, name }) => ({
        id,
        title: stationTitle(name),
        code: `${id} 機場捷運`,
        type: 'metroStation',
      })),
    entitySources: [
      {
        kind: 'metro',
        find: (id) => (trains.get(id)?.visible ? findTrainEntity(id) : undefined),
        idOf: readUserData('metroTrain'),
      },
      { kind: 'metroStation', find: findStationEntity, idOf: readUserData('metroStation') },
    ],
    update,
    resume: trainSet.resume,
    drawTrains: trainSet.draw,
    updateLabels,
  };
}
