import { type Camera, Group, type Object3D } from 'three';
import type { AircraftModel } from '../../aircraft/aircraft-model';
import { applyTailLivery } from '../../aircraft/livery/tail-livery';
import type { Footprint } from '../../aircraft/placement/footprints';
import type { StandPlacer } from '../../aircraft/placement/stand-placement';
import { aircraftFamilyOf, isDomesticFlight, resolveAircraftType } from '../../aircraft/types/families';
import type { SchedulePayload } from '../../flights/schedule-payload';
import {
  buildEstimatedAircraft,
  createEstimateLabel,
  isStandFor,
  placeAircraft,
  removeEstimatedAircraft,
} from '../../ground/kaohsiung/estimate-aircraft';
import { frameNowS } from '../../runtime/page/frame-time';
import { setText } from '../../runtime/page/page-utilities';
import type { EntitySource, SceneEntity, SelectEntity } from '../../scene/contracts/entity';
import type { FollowCandidate } from '../../scene/contracts/follow-candidate';
import type { AirportSceneData, SceneFeature } from '../../scene/contracts/scene-data';
import { createFlightLabels } from '../fleet/flight-labels';
import { apronEstimateCard } from './apron-estimate-card';
import { createEstimatePoses, type EstimatePose } from './apron-estimate-poses';
import { type ApronEstimateRow, apronEstimateRows, type DrawnFlight } from './apron-estimate-rows';

type PlannedAircraft = { key: string; row: ApronEstimateRow; model: string; pose: EstimatePose; stand: SceneFeature };
type ApronEstimate = PlannedAircraft & { object: AircraftModel; label: HTMLElement };
export type ScheduleApronEstimates = ReturnType<typeof createScheduleApronEstimates>;

type ScheduleApronEstimatesOptions = {
  data: AirportSceneData;
  group: Object3D;
  camera: Camera;
  getSchedule(): SchedulePayload | undefined;
  getObserved?(): readonly DrawnFlight[];
  getOccupied?(): readonly Footprint[];
  layout?: StandPlacer | null;
  /** Boarding bridges that determine where aircraft park, and then connect to them. */
  boardingBridges?: StandPlacer & {
    configure(data: AirportSceneData): void;
    sync(entries: readonly ApronEstimate[]): void;
  };
  terrainHeight?(x: number, z: number): number;
  selectEntity: SelectEntity;
  /** Unix seconds. */
  now?(): number;
};

const MAX_AIRCRAFT = 6;
const INTERVAL_S = { update: 1, plan: 30 };
const FLOOR_M = 0.055;
const LABEL_LIFT_M = 20;
const VIEW = { viewDistanceM: 250, locateDistanceM: 220 };

/**
 * Draws aircraft at the stands for flights that depart soon or have just arrived, and of which no position is reported.
 */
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
  selectEntity,
  now = frameNowS,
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
  const estimatedAircraft = new Map<string, ApronEstimate>();
  let updatedAt = -Infinity;
  let plannedAt = -Infinity;
  let plannedSignature = '';

  const syncBridges = () => boardingBridges?.sync([...estimatedAircraft.values()]);

  /**
   * Assigns stands to the flights in the order of `rows`, until `MAX_AIRCRAFT` have one. An aircraft that is shown
   * already keeps its stand, if possible.
   */
  function assignStands(rows: readonly ApronEstimateRow[], occupied: readonly Footprint[]): PlannedAircraft[] {
    const planned: PlannedAircraft[] = [];
    for (const row of rows) {
      if (planned.length === MAX_AIRCRAFT) break;
      const aircraft = placeOnStand(row, planned, occupied);
      if (aircraft) planned.push(aircraft);
    }
    return planned;
  }

  function placeOnStand(
    row: ApronEstimateRow,
    planned: readonly PlannedAircraft[],
    occupied: readonly Footprint[],
  ): PlannedAircraft | null {
    const { apronKey: key } = row;
    const type = resolveAircraftType(row.model, row);
    const model = aircraftFamilyOf(type) === 'Unknown' ? 'A320' : type;
    const obstacles = [...occupied, ...planned.map(({ pose }) => pose)];
    for (const stand of findSuitableStands(row)) {
      if (planned.some((other) => other.stand === stand)) continue;
      const pose = poses.findPoses(model, stand).find((candidate) => poses.isClear(candidate, obstacles));
      if (pose) return { key, row, model, pose, stand };
    }
    return null;
  }

  /** Returns the stands for this kind of flight. If the aircraft is shown already, its present stand comes first. */
  function findSuitableStands(row: ApronEstimateRow): readonly SceneFeature[] {
    const hasSeparateStands = icao === 'RCKH'; // for domestic and for international flights
    const suitableStands = hasSeparateStands
      ? stands.filter((stand) => isStandFor(stand, isDomesticFlight(row)))
      : stands;
    const currentStand = estimatedAircraft.get(row.apronKey)?.stand;
    return currentStand && suitableStands.includes(currentStand) ? [currentStand, ...suitableStands] : suitableStands;
  }

  function showAircraft(planned: PlannedAircraft): void {
    const { key, row, model, pose } = planned;
    const { object, label } = estimatedAircraft.get(key) ?? {
      object: buildAircraft(model, key),
      label: createEstimateLabel('', () => selectEntity('scheduled-apron', key)),
    };
    estimatedAircraft.set(key, { ...planned, object, label });
    if (!object.parent) root.add(object);
    applyTailLivery(object, row);
    placeAircraft(object, pose.center, pose.yaw, terrainHeight(...pose.center) + FLOOR_M);
    object.visible = true;
    setText(label, `${row.code} · 機坪推估`);
  }

  function removeAircraft(aircraft: ApronEstimate): void {
    removeEstimatedAircraft(aircraft);
    estimatedAircraft.delete(aircraft.key);
  }

  function update(): void {
    const time = now();
    if (Math.abs(time - updatedAt) < INTERVAL_S.update) return;
    updatedAt = time;
    const rows = apronEstimateRows(getSchedule(), icao, time, getObserved());
    const occupied = getOccupied();
    updateVisibilityOrRemove(rows, occupied);
    syncBridges();

    const signature = rows.map(({ apronKey, model, gate }) => [apronKey, model, gate].join(':')).join('|');
    const isPlanCurrent = signature === plannedSignature && Math.abs(time - plannedAt) < INTERVAL_S.plan;
    if (isPlanCurrent) return;
    plannedSignature = signature;
    plannedAt = time;
    showPlannedAircraft(assignStands(rows, occupied));
    syncBridges();
  }

  /**
   * Removes the aircraft whose flights are not listed any more, and hides those whose stands are occupied by others.
   */
  function updateVisibilityOrRemove(rows: readonly ApronEstimateRow[], occupied: readonly Footprint[]): void {
    for (const aircraft of estimatedAircraft.values()) {
      const isListed = rows.some(({ apronKey }) => apronKey === aircraft.key);
      if (isListed) aircraft.object.visible = poses.isClear(aircraft.pose, occupied);
      else removeAircraft(aircraft);
    }
  }

  function showPlannedAircraft(planned: readonly PlannedAircraft[]): void {
    for (const aircraft of estimatedAircraft.values()) {
      const isPlanned = planned.some(({ key, model }) => key === aircraft.key && model === aircraft.model);
      if (!isPlanned) removeAircraft(aircraft);
    }
    for (const aircraft of planned) showAircraft(aircraft);
  }

  const isAircraftVisible = ({ object }: ApronEstimate) => object.visible && root.visible && group.visible;

  function findEntity(id: string): SceneEntity | undefined {
    const found = estimatedAircraft.get(id);
    if (!found?.object.visible) return undefined;
    const name = found.row.code || '航機';
    return {
      kind: 'scheduled-apron',
      id,
      ...VIEW,
      followName: () => name,
      position() {
        const aircraft = estimatedAircraft.get(id);
        return aircraft && isAircraftVisible(aircraft) ? aircraft.object.position : null;
      },
      isGone: () => !estimatedAircraft.has(id),
      aircraft: () => estimatedAircraft.get(id)?.object ?? null,
      card() {
        const aircraft = estimatedAircraft.get(id);
        if (!aircraft) return null;
        const { row, model, stand } = aircraft;
        return { markup: apronEstimateCard(row, model, stand.ref), className: 'flight-detail' };
      },
    };
  }

  const toFollowCandidate = (aircraft: ApronEstimate): FollowCandidate => ({
    kind: 'scheduled-apron',
    id: aircraft.key,
    label: `${aircraft.row.code || '航機'} · 機坪推估`,
    available: isAircraftVisible(aircraft),
    state: 'parked',
    ground: true,
    speed: 0,
    order: Math.hypot(aircraft.object.position.x, aircraft.object.position.z),
  });

  return {
    aircraft: estimatedAircraft,
    update,
    entitySources: [
      {
        kind: 'scheduled-apron',
        find: findEntity,
        idOf: ({ userData }) => (userData['scheduledApron'] ? userData['boardingKey'] : undefined),
      },
    ] satisfies EntitySource[],
    followCandidates: () => Array.from(estimatedAircraft.values(), toFollowCandidate),
    updateLabels: (show: boolean) => labels.update(estimatedAircraft.values(), show),
    dispose(): void {
      for (const aircraft of estimatedAircraft.values()) removeAircraft(aircraft);
      syncBridges();
      root.removeFromParent();
      poses.clearCache();
    },
  };
}

function buildAircraft(model: string, key: string): AircraftModel {
  const tags = { runtimeOverlay: true, scheduledApron: true, boardingKey: key, gate: null, stand: null };
  return buildEstimatedAircraft(model, tags);
}
