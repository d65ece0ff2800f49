import { type Camera, Group, type Object3D, type Vector3 } from 'three';
import type { AircraftModel } from '../../aircraft/aircraft-model';
import { applyTailLivery } from '../../aircraft/livery/tail-livery';
import type { Footprint } from '../../aircraft/placement/footprints';
import type { StandPlacer } from '../../aircraft/placement/stand-placement';
import { aircraftFamilyOf, isDomesticFlight, resolveAircraftType } from '../../aircraft/types/families';
import type { SchedulePayload } from '../../flights/schedule-payload';
import {
  buildEstimateAircraft,
  createEstimateLabel,
  isStandFor,
  type MoveCamera,
  removeEstimate,
  standAircraft,
} from '../../ground/kaohsiung/estimate-aircraft';
import { setText } from '../../runtime/page/page-utilities';
import { showDetail } from '../../runtime/page/panel-registry';
import type { AirportSceneData, SceneFeature } from '../../scene/contracts/scene-data';
import { fillDetail } from '../../scene/selection/detail-card';
import { createFlightLabels } from '../fleet/flight-labels';
import { apronEstimateCard } from './apron-estimate-card';
import { createEstimatePoses, type EstimatePose } from './apron-estimate-poses';
import { type ApronEstimateRow, apronEstimateRows, type RepresentedFlight } from './apron-estimate-rows';

type PlannedEstimate = { key: string; row: ApronEstimateRow; model: string; pose: EstimatePose; stand: SceneFeature };
type ApronEstimate = PlannedEstimate & { object: AircraftModel; label: HTMLElement };
export type ScheduleApronEstimates = ReturnType<typeof createScheduleApronEstimates>;

type ScheduleApronEstimatesOptions = {
  data: AirportSceneData;
  group: Object3D;
  camera: Camera;
  getSchedule(): SchedulePayload | undefined;
  getObserved?(): readonly RepresentedFlight[];
  getOccupied?(): readonly Footprint[];
  layout?: StandPlacer | null;
  /** Bridges that place the aircraft themselves, and dock to them. */
  boardingBridges?: StandPlacer & {
    configure(data: AirportSceneData): void;
    sync(entries: readonly ApronEstimate[]): void;
  };
  terrainHeight?(x: number, z: number): number;
  moveCamera?: MoveCamera;
  isFollowing?(key: string): boolean;
  onFollow?(key: string): void;
  onSelect?(key: string): void;
  onClose?(): void;
  /** The followed aircraft is gone. */
  onUnavailable?(key: string): void;
  /** Unix seconds. */
  now?(): number;
};

const MOST_AIRCRAFT = 6;
const EVERY_S = { update: 1, plan: 30 };
const FLOOR_M = 0.055;
const LABEL_LIFT_M = 20;
const CAMERA_M = { open: 250, focus: 220 };

const detailCard = () => document.getElementById('detail');

/** Model aircraft at the stands, for flights that are about to leave or have just come and that nobody observes. */
export function createScheduleApronEstimates({
  data,
  group,
  camera,
  getSchedule,
  getObserved = () => [],
  getOccupied = () => [],
  layout = null,
  boardingBridges,
  terrainHeight = () => 0,
  moveCamera,
  isFollowing = () => false,
  onFollow,
  onSelect,
  onClose = () => detailCard()?.setAttribute('hidden', ''),
  onUnavailable,
  now = () => Date.now() / 1000,
}: ScheduleApronEstimatesOptions) {
  const root = new Group();
  root.name = 'Schedule apron estimates';
  root.userData['runtimeOverlay'] = true;
  group.add(root);
  boardingBridges?.configure(data);
  const { icao } = data.meta;
  const stands = data.features.filter(({ kind }) => kind === 'stand');
  const poses = createEstimatePoses(data, boardingBridges ?? layout);
  const labels = createFlightLabels({ camera, group, liftM: LABEL_LIFT_M });
  const aircraft = new Map<string, ApronEstimate>();
  let updatedAt = -Infinity;
  let plannedAt = -Infinity;
  let plannedFor = '';

  const syncBridges = () => boardingBridges?.sync([...aircraft.values()]);

  function plan(rows: readonly ApronEstimateRow[], occupied: readonly Footprint[]): PlannedEstimate[] {
    const planned: PlannedEstimate[] = [];
    const taken = [...occupied];
    for (const row of rows) {
      if (planned.length === MOST_AIRCRAFT) break;
      const { apronKey: key } = row;
      const type = resolveAircraftType(row.model, row);
      const model = aircraftFamilyOf(type) === 'Unknown' ? 'A320' : type;
      const own = aircraft.get(key)?.stand;
      const suited = stands.filter((stand) => icao !== 'RCKH' || isStandFor(stand, isDomesticFlight(row)));
      for (const stand of own && suited.includes(own) ? [own, ...suited] : suited) {
        if (planned.some((other) => other.stand === stand)) continue;
        const pose = poses.at(model, stand).find((candidate) => poses.isClear(candidate, taken));
        if (!pose) continue;
        planned.push({ key, row, model, pose, stand });
        taken.push(pose);
        break;
      }
    }
    return planned;
  }

  function show(planned: PlannedEstimate): void {
    const { key, row, model, pose } = planned;
    const { object, label } = aircraft.get(key) ?? {
      object: buildAircraft(model, key),
      label: createEstimateLabel('', () => select(key)),
    };
    aircraft.set(key, { ...planned, object, label });
    if (!object.parent) root.add(object);
    applyTailLivery(object, row);
    standAircraft(object, pose.center, pose.yaw, terrainHeight(...pose.center) + FLOOR_M);
    object.visible = true;
    setText(label, `${row.code} · 機坪推估`);
  }

  /** The key of the estimate whose card is on the page. */
  const cardKey = () => (document.getElementById('follow-apron') ? detailCard()?.dataset['scheduledApron'] : undefined);

  function remove(estimate: ApronEstimate): void {
    const { key } = estimate;
    if (cardKey() === key) {
      delete detailCard()!.dataset['scheduledApron'];
      onClose();
    }
    if (isFollowing(key)) onUnavailable?.(key);
    removeEstimate(estimate);
    aircraft.delete(key);
  }

  function update(): void {
    const time = now();
    if (Math.abs(time - updatedAt) < EVERY_S.update) return;
    updatedAt = time;
    const rows = apronEstimateRows(getSchedule(), icao, time, getObserved());
    const occupied = getOccupied();
    for (const estimate of aircraft.values()) {
      if (rows.some(({ apronKey }) => apronKey === estimate.key)) {
        estimate.object.visible = poses.isClear(estimate.pose, occupied);
      } else remove(estimate);
    }
    syncBridges();

    const signature = rows.map(({ apronKey, model, gate }) => [apronKey, model, gate].join(':')).join('|');
    if (signature === plannedFor && Math.abs(time - plannedAt) < EVERY_S.plan) return;
    plannedFor = signature;
    plannedAt = time;
    const planned = plan(rows, occupied);
    for (const estimate of aircraft.values()) {
      if (!planned.some(({ key, model }) => key === estimate.key && model === estimate.model)) remove(estimate);
    }
    for (const estimate of planned) show(estimate);
    syncBridges();
  }

  function syncFollow(): void {
    const key = cardKey();
    if (key === undefined) return;
    const button = document.getElementById('follow-apron')!;
    const following = isFollowing(key);
    if (button.getAttribute('aria-pressed') !== String(following))
      button.setAttribute('aria-pressed', String(following));
    setText(button, following ? '停止跟隨' : '跟隨航機');
  }

  function select(which: ApronEstimate | string): void {
    const estimate = typeof which === 'string' ? aircraft.get(which) : which;
    const card = detailCard();
    if (!estimate?.object.visible || !card) return;
    const { key, row, model, stand, object } = estimate;
    const look = (distance: number) => moveCamera?.(object.position.toArray(), distance, true);
    onSelect?.(key);
    showDetail();
    fillDetail(apronEstimateCard(row, model, stand.ref), {
      'close-detail': onClose,
      'focus-apron': () => look(CAMERA_M.focus),
      'follow-apron'() {
        onFollow?.(key);
        syncFollow();
      },
    });
    card.dataset['scheduledApron'] = key;
    card.classList.add('flight-detail');
    look(CAMERA_M.open);
    syncFollow();
  }

  return {
    aircraft,
    update,
    select,
    syncFollow,
    updateLabels: (show: boolean) => labels.update(aircraft.values(), show),
    followPosition(key: string): Vector3 | null {
      const object = aircraft.get(key)?.object;
      return object?.visible && root.visible && group.visible ? object.position : null;
    },
    followName: (key: string): string => aircraft.get(key)?.row.code || '航機',
    dispose(): void {
      for (const estimate of aircraft.values()) remove(estimate);
      syncBridges();
      root.removeFromParent();
      poses.forget();
    },
  };
}

function buildAircraft(model: string, key: string): AircraftModel {
  const tags = { runtimeOverlay: true, scheduledApron: true, boardingKey: key, gate: null, stand: null };
  return buildEstimateAircraft(model, tags);
}
