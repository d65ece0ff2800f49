import { type Camera, Group, type Object3D, type Scene, Vector3 } from 'three';
import { setText } from '../../runtime/page/page-utilities';
import type { SearchItem } from '../../scene/selection/search-dialog';
import { applyRailIdentity, serviceHeadline } from '../kit/cards/identity';
import { createTransitLabel, WHOLE_VIEW } from '../kit/cards/labels';
import { isCardShown, openTransitCard, renderTransitCard } from '../kit/cards/live-card';
import { syncFollowButton } from '../kit/cards/train-card';
import { batchStillMeshes } from '../kit/network/still-batches';
import type { TrackPoint } from '../kit/network-data';
import { createTrackPath } from '../kit/track-path';
import { createTrainDisplay } from '../kit/trains/train-display';
import { type ApmAnnouncer, createApmAnnouncer } from './announcer';
import { apmStopCard, apmTrainCard, destinationOf } from './cards';
import { buildApmGuideway } from './guideway';
import { setApmNight } from './materials';
import { createApmEstimate, estimateApmPosition } from './movement';
import { bindApmPanel } from './panel';
import { type ApmRoute, type ApmStop, apmRoutes, STOP_INSET_M } from './routes';
import { buildApmTrain, placeApmTrain } from './train';

type ApmStation = ApmStop & { route: string; terminal: 1 | 2; point: TrackPoint };

export type ApmLayer = {
  root: Object3D;
  /** Each train's user data holds its `label` and its `estimate`. */
  trains: Map<string, Object3D>;
  stations: Map<string, ApmStation>;
  readonly pickables: Object3D[];
  update(): void;
  updateLabels(show: boolean): void;
  selectTrain(id: string): void;
  selectStation(id: string): void;
  clearSelection(): void;
  syncFollow(trainId: string | null): void;
  search(): SearchItem[];
  destroy(): void;
};

type ApmLayerOptions = {
  scene: Scene;
  camera: Camera;
  moveCamera(point: readonly [number, number, number], distance?: number): void;
  isNight?(): boolean;
  onClose(): void;
  onSelect(kind: 'train' | 'station', id: string): void;
  onFollow(trainId: string): void;
  announcementAudio?: ApmAnnouncer;
  /** Milliseconds: the time of day, and a clock that nobody can set. */
  clock?(): number;
  stopwatch?(): number;
};

const VIEW_M = { train: 150, stop: 250, platform: 180, overview: 1200 };
const OVERVIEW = [370, 11, -40] as const;
const LABELS = { middle: new Vector3(370, 0, 0), withinM: 2400, aboveStopM: 15, aboveTrainM: 6 };
const PREVIEW_MS = 60_000;

/** The people mover between Taoyuan's terminals. It has no feed: everything follows from the clock. */
export function createApmLayer({
  scene,
  camera,
  moveCamera,
  isNight = () => false,
  onClose,
  onSelect,
  onFollow,
  announcementAudio: announcer = createApmAnnouncer(),
  clock = () => Date.now(),
  stopwatch = () => performance.now(),
}: ApmLayerOptions): ApmLayer {
  const structure = new Group();
  const root = new Group().add(structure);
  root.name = 'Taoyuan airside APM · estimated movement';
  scene.add(root);
  const display = createTrainDisplay({ parent: root, camera });
  const timing = { preview: false };
  /** Writes the selected thing's card. */
  let selection: { id: string; render(): void } | undefined;
  let followed: string | null = null;
  let night: boolean | undefined;
  let previewEnd = -Infinity;
  let lastSecond = Number.NaN;

  function addLabel(className: string, text: string, { line }: ApmRoute, onPress: () => void) {
    const label = createTransitLabel({ className, camera, margins: WHOLE_VIEW, onPress });
    applyRailIdentity(label.element, 'apm', line).textContent = text;
    return label;
  }

  const lines = apmRoutes.map((route) => {
    const path = createTrackPath(route);
    structure.add(buildApmGuideway(path));
    const model = buildApmTrain();
    const estimate = createApmEstimate();
    const label = addLabel('metro-train', 'APM · 推估', route, () => selectTrain(route.id));
    model.root.name = `${route.name} APM`;
    model.root.userData = { apmTrain: route.id, label: label.element, estimate };
    return { route, path, model, estimate, label, title: '', cabinLit: false };
  });
  const stops = lines.flatMap(({ route, path }) =>
    route.stops.map((stop, end) => {
      const point = path.sample(end === 0 ? STOP_INSET_M : path.length - STOP_INSET_M);
      const station: ApmStation = { ...stop, route: route.id, terminal: end === 0 ? 1 : 2, point };
      const label = addLabel('metro-station', stop.name.replace('航廈', '航廈 APM'), route, () =>
        selectStation(stop.id),
      );
      return { station, label, anchor: new Vector3(...point) };
    }),
  );
  const stations = new Map(stops.map(({ station }) => [station.id, station]));
  const platforms = structure.children.flatMap(({ children }) =>
    children.filter(({ userData }) => userData['apmStation']),
  );
  batchStillMeshes(structure);

  function show(id: string, render: () => void): void {
    selection = { id, render };
    openTransitCard();
    render();
  }

  function selectTrain(id: string): void {
    const line = lines.find(({ route }) => route.id === id);
    if (!line || !root.visible) return;
    const focus = () => moveCamera(line.model.root.position.toArray(), VIEW_M.train);
    const buttons = { 'close-detail': onClose, 'apm-focus': focus, 'apm-follow': () => onFollow(id) };
    onSelect('train', id);
    announcer.select({ kind: 'train', routeId: id });
    show(id, () => renderTransitCard(apmTrainCard(line.route, line.estimate, followed === id, announcer), buttons));
    focus();
  }

  function selectStation(id: string): void {
    const station = stations.get(id);
    if (!station || !root.visible) return;
    const buttons = { 'close-detail': onClose, 'apm-focus': () => moveCamera(station.point, VIEW_M.platform) };
    onSelect('station', id);
    announcer.select({ kind: 'station', routeId: station.route, terminal: station.terminal });
    show(id, () => renderTransitCard(apmStopCard(station, announcer), buttons));
    moveCamera(station.point, VIEW_M.stop);
  }

  const renderPanel = bindApmPanel({
    onOpen: onClose,
    onOverview: () => moveCamera(OVERVIEW, VIEW_M.overview),
    onPreview() {
      previewEnd = stopwatch() < previewEnd ? -Infinity : stopwatch() + PREVIEW_MS;
      lastSecond = Number.NaN;
    },
    setVisible(on) {
      root.visible = on;
      if (!on && selection) onClose();
    },
    selectStation,
    selectTrain,
  });

  function eachSecond(now: number): void {
    for (const line of lines) {
      const { route, estimate, label } = line;
      line.title = serviceHeadline(destinationOf(estimate));
      setText(label.element, line.title);
      announcer.update({
        now,
        routeId: route.id,
        offset: route.offset,
        preview: timing.preview,
        visible: root.visible,
      });
    }
    renderPanel(lines);
    if (isCardShown()) selection?.render();
  }

  function update(): void {
    if (night !== isNight()) {
      night = isNight();
      setApmNight(night);
    }
    const now = clock();
    timing.preview = stopwatch() < previewEnd;
    for (let i = 0; i < lines.length; i++) {
      const line = lines[i];
      const { fraction } = estimateApmPosition(now, line.route.offset, timing, line.estimate);
      placeApmTrain(line.model, line.path, STOP_INSET_M + fraction * (line.path.length - 2 * STOP_INSET_M));
      line.cabinLit = night;
      display.show(line);
    }
    display.commit();
    if (Math.floor(now / 1000) === lastSecond) return;
    lastSecond = Math.floor(now / 1000);
    eachSecond(now);
  }

  function updateLabels(wanted: boolean): void {
    const shown = wanted && root.visible && camera.position.distanceTo(LABELS.middle) < LABELS.withinM;
    for (let i = 0; i < stops.length; i++) stops[i].label.place(stops[i].anchor, shown, LABELS.aboveStopM);
    for (let i = 0; i < lines.length; i++)
      lines[i].label.place(lines[i].model.root.position, shown, LABELS.aboveTrainM);
  }

  update();
  return {
    root,
    trains: new Map(lines.map(({ route, model }) => [route.id, model.root])),
    stations,
    get pickables() {
      return [...platforms, ...display.pickablesOf(lines, false)];
    },
    update,
    updateLabels,
    selectTrain,
    selectStation,
    clearSelection() {
      selection = undefined;
      announcer.cancel();
    },
    syncFollow(id) {
      followed = id;
      if (selection) syncFollowButton('apm-follow', id === selection.id);
    },
    search: () => stops.map(({ station: { id, name } }) => ({ id, title: name, code: id, type: 'apm' })),
    destroy: announcer.dispose,
  };
}
