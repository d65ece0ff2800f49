import { Box3, Vector3 } from 'three';
import { viewportSize } from '../../runtime/page/viewport-size';
import { appFetch } from '../../runtime/requests/app-fetch';
import { type PageClock, pageClock } from '../../runtime/requests/page-clock';
import { finishInSlices } from '../../scene/blocks/geometry/build-steps';
import type { SearchItem } from '../../scene/selection/search-dialog';
import { isCardShown, openTransitCard, renderTransitCard } from '../kit/cards/live-card';
import { nameView } from '../kit/cards/metro-panel';
import { stationTitle } from '../kit/cards/train-card';
import type { MetroLayer, MetroLayerOptions, MetroSelectionKind } from '../kit/metro-layer';
import { createFarView } from '../kit/network/track-parts';
import { createStationAudio, type StationAudio } from '../kit/sound/station-audio';
import { kaohsiungStationClips } from '../kit/sound/station-clips';
import { createTrainDisplay } from '../kit/trains/train-display';
import { ENDED_CARD, exitCard, exitTitle, stationCard, trainCard, trainTitle } from './cards';
import { createDemonstration } from './demonstration';
import { createKaohsiungLabels, isLabelledStation } from './labels';
import { buildKaohsiungMetroNetworkSteps, WHOLE_NETWORK_NAME } from './network';
import { bindKaohsiungPanel } from './panel';
import { type KaohsiungMetroData, kaohsiungLineNames, linesOf } from './rail-data';
import { followServerClock } from './server-clock';
import { listStationSoundRows, readKaohsiungTimetable } from './timetable';
import { createKaohsiungTimetableTrains, type KaohsiungTrain } from './timetable-trains';

type KaohsiungMetroOptions = MetroLayerOptions & {
  fetcher?: typeof fetch;
  clock?: PageClock;
  audio?: StationAudio;
};

const VIEW_M = { station: 380, exit: 220, exitFocus: 200, train: 180 };
const OVERVIEW = { narrowPx: 720, narrow: 3, wide: 1.8 };
const FAR_ABOVE_M = 2000;
const TIMETABLE_TRAIN = 'KHH-TT-';
const ALL_LABELS = { stations: true, trains: true };

/** Kaohsiung's metro and light rail: the lines, the timetable's trains, their cards and the stations' sounds. */
export async function createKaohsiungMetroLayer(options: KaohsiungMetroOptions) {
  const { scene, camera, moveCamera, isNight, roadObjects, onClose, onSelect, onFollow } = options;
  const { terrainHeight = () => 0, fetcher = appFetch, clock = pageClock } = options;
  const data = options.data as KaohsiungMetroData;
  const { stations, entrances: exits = [] } = data;
  const network = await finishInSlices(buildKaohsiungMetroNetworkSteps(data, { roadObjects, terrainHeight }));
  scene.add(network.root);
  const audio = options.audio ?? createStationAudio({ config: kaohsiungStationClips });
  const timetable = readKaohsiungTimetable(data.timetable);
  const names = Object.fromEntries(stations.map(({ id, name }) => [id, name]));
  const trains = new Map<string, KaohsiungTrain>();
  const labels = createKaohsiungLabels({ camera, network, isCrowded: data.regional !== undefined });
  const display = createTrainDisplay({ parent: network.root, ghostParent: network.ghostTrains, camera });
  const trainOptions = { network, trains, labels, isNight, onSelect: selectTrain };
  const timetableTrains = createKaohsiungTimetableTrains({ ...trainOptions, data, timetable, camera, terrainHeight });
  const demonstration = createDemonstration(trainOptions);
  const server = followServerClock(fetcher, clock);
  const farView = createFarView(FAR_ABOVE_M);
  let selection: { type: MetroSelectionKind; id: string } | undefined;
  let followed: string | null = null;
  let night = false;
  let lastTick = 0;
  let isDestroyed = false;

  const stationOf = (id: string) => stations.find((station) => station.id === id);
  const exitOf = (id: string) => exits.find((exit) => exit.id === id);
  const placeOf = (id: string) => network.stationObjects.get(id)?.position ?? new Vector3(...stationOf(id)!.position);

  for (const station of stations.filter(isLabelledStation)) {
    const { id, name, line = 'R', underground = false } = station;
    labels.addPlace(
      { id, line, underground, position: placeOf(id), onPress: () => selectStation(id) },
      `${id} ${name}`,
    );
  }
  for (const exit of exits) {
    const position = new Vector3(...exit.position);
    labels.addPlace(
      { id: '', line: 'R', underground: false, position, onPress: () => selectEntrance(exit.id) },
      exitTitle(exit),
    );
  }

  const renderPanel = bindKaohsiungPanel({
    data,
    network,
    trains,
    timetableTrains,
    demonstration,
    now: clock.now,
    selectStation,
    selectEntrance,
    selectTrain,
    onOpen: onClose,
    onRefresh: server.refresh,
    onHidden: () => selection && onClose(),
    onOverview: showOverview,
    onTimetableSwitch(on) {
      if (!on && followed?.startsWith(TIMETABLE_TRAIN)) endFollow(followed);
      timetableTrains?.setEnabled(on);
      timetableTrains?.update(clock.now());
      render();
    },
    onDemonstrationSwitch(on) {
      demonstration.setOn(on);
      render();
    },
  });

  function showOverview(): void {
    farView.ask();
    const { min, max } = new Box3().setFromArray(stations.flatMap(({ position }) => position));
    const reach = viewportSize.width < OVERVIEW.narrowPx ? OVERVIEW.narrow : OVERVIEW.wide;
    moveCamera([(min.x + max.x) / 2, 0, (min.z + max.z) / 2], Math.hypot(max.x - min.x, max.z - min.z) * reach);
    nameView(data.regional ? WHOLE_NETWORK_NAME : '高雄捷運 · R3－R4A');
  }

  function endFollow(id: string): void {
    followed = null; // at once: asking twice would start the follow again
    onFollow(id);
  }

  function flyToStation(id: string): void {
    const { x, y, z } = placeOf(id);
    moveCamera([x, Math.max(0, y), z], VIEW_M.station);
  }

  function renderCard(): void {
    if (!selection || !isCardShown()) return;
    const { type, id } = selection;
    const show = (markup: string, buttons = {}) => renderTransitCard(markup, { 'close-detail': onClose, ...buttons });
    const train = trains.get(id);
    if (type === 'station') {
      show(stationCard(stationOf(id)!, timetable, clock.now(), names), { 'khh-metro-focus': () => flyToStation(id) });
    } else if (type === 'entrance') {
      show(exitCard(exitOf(id)!), { 'khh-metro-focus': () => moveCamera(exitOf(id)!.position, VIEW_M.exitFocus) });
    } else if (train) {
      show(trainCard(train, followed === id, names), {
        'khh-follow-train': () => onFollow(id),
        'khh-train-focus': () => moveCamera(train.position.toArray(), VIEW_M.train),
      });
    } else show(ENDED_CARD);
  }

  function render(): void {
    renderPanel();
    renderCard();
  }

  function clearSelection(): void {
    audio.cancel();
    selection = undefined;
    labels.mark(undefined);
  }

  function select(type: MetroSelectionKind, id: string): void {
    onSelect(type, id); // first: it takes back every selection, this layer's too
    audio.cancel();
    selection = { type, id };
    labels.mark(id);
    openTransitCard();
    renderCard();
  }

  function selectStation(id: string): void {
    const station = stationOf(id);
    if (trains.has(id)) selectTrain(id);
    else if (id.startsWith('EXIT-')) selectEntrance(id);
    if (!station) return;
    select('station', id);
    const lines = linesOf(station).filter((line) => line !== 'C');
    if (lines.length > 0) audio.selectStation(id, { lines });
    flyToStation(id);
    nameView(`${id} ${station.name}`);
  }

  function selectEntrance(key: string): void {
    const exit = exitOf(key.replace(/^(R4|EXIT)-/, ''));
    if (!exit) return;
    select('entrance', exit.id);
    moveCamera(exit.position, VIEW_M.exit);
    nameView(`${exitTitle(exit)} · ${exit.destination}`);
  }

  function selectTrain(id: string): void {
    const train = trains.get(id);
    if (!train?.visible) return;
    select('train', id);
    moveCamera(train.position.toArray(), VIEW_M.train);
    nameView(trainTitle(train));
  }

  function tick(now: number): void {
    const station = selection?.type === 'station' ? selection.id : null;
    const rows = station && timetableTrains?.enabled ? listStationSoundRows(timetable, station, now) : [];
    audio.update({
      station,
      rows: rows.filter(({ line }) => network.lineVisible(line)),
      time: now,
      visible: network.visible,
    });
    render();
  }

  function update(dt: number): void {
    if (isDestroyed) return;
    const now = clock.now();
    timetableTrains?.update(now, dt);
    if (followed?.startsWith(TIMETABLE_TRAIN) && !trains.has(followed)) endFollow(followed);
    demonstration.update(dt);
    if (isNight() !== night) {
      night = !night;
      network.setNight(night);
    }
    network.setFar(farView.isShown(camera.position.y));
    if (Math.abs(now - lastTick) < 1) return;
    lastTick = now;
    tick(now);
  }

  const search = (): SearchItem[] => [
    ...stations.map(
      ({ id, name, line = 'R' }): SearchItem => ({
        id,
        title: stationTitle(name),
        code: `${id} 高雄${kaohsiungLineNames[line]}`,
        type: 'metro',
      }),
    ),
    ...exits.map(
      (exit): SearchItem => ({
        id: `EXIT-${exit.id}`,
        title: `高捷 ${exitTitle(exit)} · ${exit.destination}`,
        code: `${exitTitle(exit)} ${exit.terminal ?? ''}`,
        type: 'metro',
      }),
    ),
  ];

  function destroy(): void {
    if (isDestroyed) return;
    isDestroyed = true;
    audio.dispose();
    server.dispose();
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
    get pickables() {
      return [...network.pickables, ...display.pickablesOf(trains.values(), network.xray)];
    },
    search,
    syncFollow(id: string | null): void {
      if (id === followed) return;
      followed = id;
      if (selection?.type === 'train') renderCard();
    },
    clearSelection,
    selectStation,
    selectEntrance,
    selectTrain,
    update,
    resume: () => timetableTrains?.resume(),
    drawTrains(): void {
      trains.forEach(display.show);
      display.commit();
    },
    updateLabels: (show: boolean, categories = ALL_LABELS) =>
      labels.layOut(show && categories.stations, show && categories.trains, selection?.id, followed),
    refresh: server.refresh,
    destroy,
  };
  return layer satisfies MetroLayer;
}
