import { type Camera, Color, Group, type Object3D, Vector3 } from 'three';
import { startFeed } from '../../runtime/requests/feed';
import { type PageClock, pageClock } from '../../runtime/requests/page-clock';
import type { SliceOptions } from '../../scene/blocks/geometry/sliced-build';
import type { EntitySource, SceneEntity, SelectEntity } from '../../scene/contracts/entity';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { SceneModel } from '../../scene/contracts/scene-model';
import { isCardShown } from '../../scene/selection/detail-card';
import { refreshArrivalSections } from './arrivals';
import { coachCard } from './coach-card';
import { createCoachFleet } from './coach-fleet';
import { createCoachLabels } from './coach-labels';
import { REQUEST_INTERVAL_S } from './coach-playback';
import { createCoachTraffic, MAX_COACHES } from './coach-traffic';
import { type CoachPose, coachPoseAt, MAX_EXTRAPOLATION_S, type PreparedCoach } from './coaches';
import { type BusNetwork, isOffline, updateBusNetwork } from './network';
import { createRouteLine } from './route-line';

type CoachView = { night: boolean; lightingEnabled: boolean };

export type CoachLayer = {
  /**
   * Call it once, when all roads of the scene are built. Coaches appear only after that. Runs in time slices, and never
   * rejects.
   */
  openRoads(): Promise<void>;
  /** Moves and draws all coaches. The last call may be long ago, because the page was hidden. */
  update(view: CoachView): void;
  updateLabels(show: boolean): void;
  refresh(): Promise<void>;
  dispose(): void;
  readonly pickables: Object3D[];
  entitySources: readonly EntitySource[];
};

type CoachLayerOptions = {
  /** The airport's model. `groups.bus` must exist. */
  airport: Pick<SceneModel, 'groups'>;
  frame: AirportSceneData['meta'];
  camera: Camera;
  network: BusNetwork;
  features?: AirportSceneData['features'];
  fetcher: typeof fetch;
  labels: HTMLElement | null;
  selectEntity: SelectEntity;
  clock?: PageClock;
  slices?: SliceOptions;
};

/**
 * Delay before the next request after an offline response. Often, the server only took too long to fetch the live data.
 * It has cached them when the next request arrives, and responds at once.
 */
const OFFLINE_RETRY_MS = 10_000;
const TEXT_INTERVAL_S = 5;
const VIEW = { aboveM: 1.4, distanceM: 230 };
const BODY_COLORS: Partial<Record<CoachPose['state'], number>> = { arriving: 0x347d74, leaving: 0xb78a45 };
const DEFAULT_BODY_COLOR = 0x487a9e;
const OLD_REPORT_BRIGHTNESS = 0.72;

/**
 * Shows the coaches near the airport's bus stops. Between reports their positions are estimated. Each response also
 * updates `network`, the bus stops, routes and live reports that the whole page uses.
 */
export function createCoachLayer({
  airport,
  frame,
  camera,
  network,
  features,
  fetcher,
  labels: labelRoot,
  selectEntity,
  clock = pageClock,
  slices,
}: CoachLayerOptions): CoachLayer {
  const busGroup = airport.groups.bus!;
  const group = new Group();
  group.name = 'TDX coaches within 1km of airport bus stops';
  busGroup.add(group);
  const fleet = createCoachFleet({ parent: group, capacity: MAX_COACHES });
  const routeLine = createRouteLine(group);
  const labels = createCoachLabels(labelRoot, camera, (id) => selectEntity('bus', id));
  const traffic = createCoachTraffic({ network, frame, features, slices });
  /** The drawn coaches. Each has the same index here as in `fleet`. */
  let drawnCoaches: readonly PreparedCoach[] = [];
  const bodyColor = new Color();
  const followPoint = new Vector3();
  let selectedId: string | undefined;
  let textsUpdatedAt = -Infinity;
  let isDisposed = false;

  const feed = startFeed({
    url: `/api/bus?airport=${encodeURIComponent(frame.icao)}`,
    intervalMs: REQUEST_INTERVAL_S * 1000,
    fetcher,
    clock,
    read: (payload) => updateBusNetwork(payload, network),
    onRequest: () => traffic.recordRequest(clock.nowS()),
    nextRequestDelayMs: () => (isOffline(network) ? OFFLINE_RETRY_MS : undefined),
    onChange({ hasFailed }) {
      if (!hasFailed && !isOffline(network)) void traffic.onNetworkChange();
    },
  });

  function findCoach(id: string): PreparedCoach | undefined {
    const { coaches } = traffic;
    for (let i = 0; i < coaches.length; i++) if (coaches[i].id === id) return coaches[i];
    return undefined;
  }

  const isAwaitingData = (): boolean => feed.isResuming || traffic.isAwaitingResponse(clock.nowS());

  function findPose(id: string): CoachPose | undefined {
    const now = clock.nowS();
    const coach = traffic.isAwaitingResponse(now) ? undefined : findCoach(id);
    return coach && coachPoseAt(coach, traffic.airportStops, now);
  }

  function followPosition(id: string): Vector3 | null {
    const pose = busGroup.visible ? findPose(id) : undefined;
    return pose ? followPoint.set(pose.x, pose.y + VIEW.aboveM, pose.z) : null;
  }

  function createCoachEntity(id: string): SceneEntity | undefined {
    const coach = findCoach(id);
    if (!coach || !findPose(id)) return undefined;
    /** Kept because the card stays open after the coach has left. */
    let lastRecord = coach;
    function latest(): PreparedCoach {
      lastRecord = findCoach(id) ?? lastRecord;
      return lastRecord;
    }
    return {
      kind: 'bus',
      id,
      viewDistanceM: VIEW.distanceM,
      followName: () => latest().route || '公路客運',
      position: () => followPosition(id),
      isGone: () => !isAwaitingData() && !findPose(id),
      card: () => ({ markup: coachCard(latest(), findPose(id)) }),
      onSelectionChange(isSelected) {
        selectedId = isSelected ? id : undefined;
      },
    };
  }

  function updateTexts(now: number): void {
    const unplacedCount = traffic.coaches.filter(({ path, roadPosition }) => !path && !roadPosition).length;
    const note =
      unplacedCount > 0 ? `<p class="bus-accuracy">${unplacedCount} 輛車尚無可確認的場景道路，暫不顯示模型。</p>` : '';
    refreshArrivalSections(network, now, note, requestTextUpdate);
  }
  function requestTextUpdate(): void {
    textsUpdatedAt = -Infinity;
  }

  function update({ night, lightingEnabled }: CoachView): void {
    if (isDisposed) return;
    const now = clock.nowS();
    drawnCoaches = traffic.update(now);
    let selectedPath: PreparedCoach['path'];
    for (let i = 0; i < drawnCoaches.length; i++) {
      const coach = drawnCoaches[i];
      const { pose } = coach;
      const isSelected = coach.id === selectedId;
      if (isSelected) selectedPath = coach.path;
      bodyColor
        .setHex(BODY_COLORS[pose.state] ?? DEFAULT_BODY_COLOR)
        .multiplyScalar(pose.age >= MAX_EXTRAPOLATION_S ? OLD_REPORT_BRIGHTNESS : 1);
      fleet.set(i, pose, bodyColor, isSelected);
    }
    fleet.commit(drawnCoaches.length, night && lightingEnabled);
    routeLine.show(selectedPath && isCardShown() ? selectedPath : undefined, traffic.airportStops);

    if (Math.abs(now - textsUpdatedAt) <= TEXT_INTERVAL_S) return;
    textsUpdatedAt = now;
    updateTexts(now);
  }

  function updateLabels(show: boolean): void {
    if (isDisposed) return;
    for (let i = 0; i < drawnCoaches.length; i++)
      labels.update(drawnCoaches[i], show && busGroup.visible, drawnCoaches[i].id === selectedId);
    labels.removeUnused();
  }

  function dispose(): void {
    if (isDisposed) return;
    isDisposed = true;
    feed.dispose();
    labels.removeAll();
    fleet.dispose();
    routeLine.dispose();
    group.removeFromParent();
  }
  window.addEventListener('pagehide', ({ persisted }) => {
    if (!persisted) dispose();
  });

  return {
    openRoads: () => traffic.openRoads(airport.groups.roads),
    update,
    updateLabels,
    refresh: feed.refresh,
    dispose,
    get pickables() {
      return busGroup.visible ? fleet.pickables : [];
    },
    entitySources: [
      {
        kind: 'bus',
        find: createCoachEntity,
        idOf: ({ userData }, { instanceId = 0 }) =>
          userData['busVehicle'] && drawnCoaches[userData['lodInstanceIndices']?.[instanceId] ?? instanceId]?.id,
      },
    ],
  };
}
