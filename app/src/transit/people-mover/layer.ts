/*
 * Puts the people mover into the scene: one guideway, train and label per route, plus a label for
 * each stop. Every update computes the trains' places from the clock and poses them, while texts,
 * announcements and the panel follow only when the second changes. Each train has one estimate
 * object that is overwritten in place, so cards, panel rows and userData read current values
 * without being passed new ones. Presses on labels and panel rows go through selectEntity, and the
 * entity sources turn the ids back into objects to follow. Labels use the positions that the last
 * update wrote.
 */
import { type Camera, Group, type Object3D, type Scene, Vector3 } from 'three';
import { setText } from '../../runtime/page/page-utilities';
import { pageNow } from '../../runtime/requests/page-clock';
import { type EntitySource, readUserData, type SceneEntity, type SelectEntity } from '../../scene/contracts/entity';
import type { SearchItem } from '../../scene/selection/search-dialog';
import { applyRailIdentity, serviceHeadline } from '../kit/cards/identity';
import { createTransitLabel, NO_MARGINS } from '../kit/cards/labels';
import { mergeStaticMeshes } from '../kit/network/still-batches';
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
  /** The userData of each train holds its `label` and `estimate`. */
  trains: Map<string, Object3D>;
  stations: Map<string, ApmStation>;
  readonly pickables: Object3D[];
  update(): void;
  updateLabels(show: boolean): void;
  entitySources: readonly EntitySource[];
  search(): SearchItem[];
  destroy(): void;
};

type ApmLayerOptions = {
  scene: Scene;
  camera: Camera;
  moveCamera(point: readonly [number, number, number], distance?: number): void;
  isNight?(): boolean;
  onClose(): void;
  selectEntity: SelectEntity;
  announcementAudio?: ApmAnnouncer;
  /** Returns the current date and time, milliseconds since 1970. */
  clock?(): number;
  /** Returns the time of a clock that never jumps, milliseconds. */
  stopwatch?(): number;
};

const VIEW_M = { train: 150, stop: 250, platform: 180, overview: 1200 };
const OVERVIEW = [370, 11, -40] as const;
const LABELS = { middle: new Vector3(370, 0, 0), withinM: 2400, aboveStopM: 15, aboveTrainM: 6 };
/** Duration of the preview that a button of the panel starts. Meanwhile, the trains run even at night. */
const PREVIEW_MS = 60_000;

/**
 * Creates the layer of the people mover between Taoyuan's terminals. There is no live data: all positions are computed
 * from the time of day.
 */
export function createApmLayer({
  scene,
  camera,
  moveCamera,
  isNight = () => false,
  onClose,
  selectEntity,
  announcementAudio: announcer = createApmAnnouncer(),
  clock = pageNow,
  stopwatch = () => performance.now(),
}: ApmLayerOptions): ApmLayer {
  const structure = new Group();
  const root = new Group().add(structure);
  root.name = 'Taoyuan airside APM · estimated movement';
  scene.add(root);
  const display = createTrainDisplay({ parent: root, camera });
  // One object for all trains, refreshed at the start of each update, so that frames need no new
  // options object.
  const timing = { preview: false };
  let hasSelection = false;
  // Undefined differs from both true and false, so the first update always sets the window
  // materials.
  let night: boolean | undefined;
  // Minus infinity means that no preview runs, as no stopwatch reading is below it.
  let previewEndsAt = -Infinity;
  // NaN equals no number, so setting it forces the texts to refresh at the next update.
  let lastSecond = Number.NaN;

  function addLabel(className: string, text: string, { line }: ApmRoute, onPress: () => void) {
    const label = createTransitLabel({ className, camera, margins: NO_MARGINS, onPress });
    applyRailIdentity(label.element, 'apm', line);
    label.element.textContent = text;
    return label;
  }

  // These records live as long as the layer. Updates change their estimate, title and cabinLit,
  // and the panel receives the same records as its rows.
  const trains = apmRoutes.map((route) => {
    const path = createTrackPath(route);
    structure.add(buildApmGuideway(path));
    const model = buildApmTrain();
    const estimate = createApmEstimate();
    const label = addLabel('metro-train', 'APM · 推估', route, () => selectEntity('apm', route.id));
    model.root.name = `${route.name} APM`;
    // Holds the estimate itself, not a copy, so it stays current only while updates write into
    // this object rather than replace it.
    model.root.userData = { apmTrain: route.id, label: label.element, estimate };
    return { route, path, model, estimate, label, title: '', cabinLit: false };
  });
  const stops = trains.flatMap(({ route, path }) =>
    route.stops.map((stop, end) => {
      // Uses the same inset as the train placement in update, so a train with fraction 0 or 1
      // stands exactly at a stop.
      const point = path.sample(end === 0 ? STOP_INSET_M : path.length - STOP_INSET_M);
      const station: ApmStation = { ...stop, route: route.id, terminal: end === 0 ? 1 : 2, point };
      // Turns "第一航廈 A 站" into "第一航廈 APM A 站", which tells the stop apart from other labels at the
      // terminal.
      const label = addLabel('metro-station', stop.name.replace('航廈', '航廈 APM'), route, () =>
        selectEntity('apmStation', stop.id),
      );
      return { station, label, anchor: new Vector3(...point) };
    }),
  );
  const stations = new Map(stops.map(({ station }) => [station.id, station]));
  // Looks two levels down, at the direct children of each route's guideway. A platform nested
  // deeper would not be found.
  const platforms = structure.children.flatMap(({ children }) =>
    children.filter(({ userData }) => userData['apmStation']),
  );
  // Runs once both guideways are in the group. The trains stay out of this group because they
  // move.
  mergeStaticMeshes(structure);

  function selectAnnouncements(subject: Parameters<ApmAnnouncer['select']>[0] | null): void {
    // Remembered so that hiding the layer closes a selection only if it belongs to this layer.
    hasSelection = subject !== null;
    if (subject) announcer.select(subject);
    else announcer.cancel();
  }

  function findTrainEntity(id: string): SceneEntity | undefined {
    const train = trains.find(({ route }) => route.id === id);
    // A hidden layer yields no entity, so it must be made visible before one of its trains or
    // stops is selected.
    if (!train || !root.visible) return undefined;
    const { route, model, estimate, label } = train;
    return {
      kind: 'apm',
      id,
      viewDistanceM: VIEW_M.train,
      followName: () => label.element.textContent || '桃園機場 航廈電車',
      // Returns the live vector that placeApmTrain rewrites, so a follower sees the movement
      // without a new lookup.
      position: () => (model.root.visible && root.visible ? model.root.position : null),
      isGone: () => false,
      card: () => ({ markup: apmTrainCard(route, estimate, announcer) }),
      onSelectionChange: (isSelected) => selectAnnouncements(isSelected ? { kind: 'train', routeId: id } : null),
    };
  }

  function findStopEntity(id: string): SceneEntity | undefined {
    const station = stations.get(id);
    if (!station || !root.visible) return undefined;
    const { route: routeId, terminal, name, point } = station;
    const place = new Vector3(...point);
    return {
      kind: 'apmStation',
      id,
      viewDistanceM: VIEW_M.stop,
      locateDistanceM: VIEW_M.platform,
      followName: () => name,
      position: () => (root.visible ? place : null),
      isGone: () => false,
      card: () => ({ markup: apmStopCard(station, announcer) }),
      onSelectionChange: (isSelected) =>
        selectAnnouncements(isSelected ? { kind: 'station', routeId, terminal } : null),
    };
  }

  const renderPanel = bindApmPanel({
    onOpen: onClose,
    onOverview: () => moveCamera(OVERVIEW, VIEW_M.overview),
    onPreview() {
      // The button toggles: pressed at stopwatch 10,000 it sets the end to 70,000, and pressed
      // again at 30,000 it ends the preview at once. The stopwatch is used because a jump of the
      // clock would stretch or cut the preview.
      previewEndsAt = stopwatch() < previewEndsAt ? -Infinity : stopwatch() + PREVIEW_MS;
      // Lets the panel show the changed mode at the next update instead of waiting for the next
      // full second.
      lastSecond = Number.NaN;
    },
    setVisible(on) {
      root.visible = on;
      if (!on && hasSelection) onClose();
    },
    selectStation: (id) => selectEntity('apmStation', id),
    selectTrain: (id) => selectEntity('apm', id),
  });

  // Runs after the estimates of this update are written, since the headlines and panel rows are
  // made from them. The announcer is also told about hidden trains, with visible set to false.
  function updateEachSecond(now: number): void {
    for (const train of trains) {
      const { route, estimate, label } = train;
      train.title = serviceHeadline(destinationOf(estimate));
      setText(label.element, train.title);
      announcer.update({
        now,
        routeId: route.id,
        offset: route.offset,
        preview: timing.preview,
        visible: root.visible,
      });
    }
    renderPanel(trains);
  }

  function update(): void {
    // The materials are shared by all trains and stops, so they are touched only when day and
    // night change.
    if (night !== isNight()) {
      night = isNight();
      setApmNight(night);
    }
    const now = clock();
    // Must come before the loop, because every estimate below reads this flag.
    timing.preview = stopwatch() < previewEndsAt;
    for (let i = 0; i < trains.length; i++) {
      const train = trains[i];
      const { fraction } = estimateApmPosition(now, train.route.offset, timing, train.estimate);
      // Maps the fraction to the stretch between the two stops. On a path of 400 m, 0 gives 13 m,
      // 0.5 gives 200 m and 1 gives 387 m.
      placeApmTrain(train.model, train.path, STOP_INSET_M + fraction * (train.path.length - 2 * STOP_INSET_M));
      train.cabinLit = night;
      display.queueTrain(train);
    }
    display.drawQueuedTrains();
    // Times from 12,000 to 12,999 ms all give 12, so the slower text work runs once for them.
    if (Math.floor(now / 1000) === lastSecond) return;
    lastSecond = Math.floor(now / 1000);
    updateEachSecond(now);
  }

  function updateLabels(isWanted: boolean): void {
    // Measured from the middle of the line, not from each label, so all labels appear and vanish
    // together.
    const isShown = isWanted && root.visible && camera.position.distanceTo(LABELS.middle) < LABELS.withinM;
    for (let i = 0; i < stops.length; i++) stops[i].label.place(stops[i].anchor, isShown, LABELS.aboveStopM);
    for (let i = 0; i < trains.length; i++)
      trains[i].label.place(trains[i].model.root.position, isShown, LABELS.aboveTrainM);
  }

  // Gives the trains valid places and texts before the caller can read them or place labels.
  update();
  return {
    root,
    trains: new Map(trains.map(({ route, model }) => [route.id, model.root])),
    stations,
    // A getter, so each read prepares the trains' pickable objects anew, while the platforms stay
    // the same list.
    get pickables() {
      return [...platforms, ...display.preparePickables(trains, false)];
    },
    update,
    updateLabels,
    entitySources: [
      { kind: 'apm', find: findTrainEntity, idOf: readUserData('apmTrain') },
      { kind: 'apmStation', find: findStopEntity, idOf: readUserData('apmStation') },
    ],
    search: () => stops.map(({ station: { id, name } }) => ({ id, title: name, code: id, type: 'apmStation' })),
    destroy: announcer.dispose,
  };
}
