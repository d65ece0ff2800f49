import { Spherical, Vector3 } from 'three';
import { type EntityKind, findEntity, type SceneEntity } from '../contracts/entity';
import { AIRPORT_OVERVIEW_CANDIDATES, type FollowCandidate } from '../contracts/follow-candidate';
import type { EntitySelection } from '../selection/entity-selection';
import type { SelectionOperations } from '../selection/selection';
import type { SceneBeforeMotion, SceneSession } from '../start/scene-context';
import { createFollowStatus } from './follow-status';
import { fitCameraDistance } from './framing';
import type { OverviewMode } from './overview';

export type CameraView = {
  position: readonly [number, number, number];
  target: readonly [number, number, number];
  /** Vertical, degrees. */
  fov: number;
  name?: string;
  /** Taichung only: how near the camera may come, metres. */
  minDistance?: number;
};

/** Every movement of the camera that is no direct drag. */
export type CameraMotion = {
  /** Ends a follow of something that is not at the point, unless `keepFollow` is set. */
  moveCamera(
    point: readonly [number, number, number],
    distance?: number,
    keepFollow?: boolean,
    keepLocationFollow?: boolean,
    /** From the point towards the camera, which else keeps its bearing. */
    seenFrom?: readonly [number, number, number],
  ): void;
  applyCameraView(view: CameraView): void;
  applyAircraftView(): void;
  showAirportOverview(mode: OverviewMode, animate?: boolean): void;
  readonly followed: SceneEntity | null;
  /** Without a thing it only ends the current follow and its movements. */
  beginFollow(thing?: SceneEntity): void;
  stopFollow(): void;
  restoreFollowView(): void;
  /** After an aircraft that flew away with the camera. */
  leaveEmptySky(): void;
  updateFollowStatus(): void;
  /** In the page's top bar; without a name, the airport's. */
  nameView(name?: string): void;
  listFollowCandidates(): FollowCandidate[];
  selectCarouselCandidate(candidate: FollowCandidate): boolean;
  /** Marks what the action changes as the program's doing, so that the flight tour goes on. */
  asRuntimeChange<Result>(action: () => Result): Result;
};

const AT_TARGET_M = 5; // nearer than this to the followed thing, a point means that thing
const AIRCRAFT_FILL = 0.5; // of the view's shorter side
const AIRCRAFT_DISTANCE_M = 350; // where its size is unknown
const AIRCRAFT_TURN_MS = 1200;
const SAVED_VIEW_MS = 600;
const LOW_VIEW = { below: 0.3, raisedTo: 0.55 }; // the share of height in the direction towards the camera
const REACH = { maxDistance: 1.8, far: 2.5, minMaxDistanceM: 12_000 }; // of a view's distance
const SKY_FROM_M = 500; // higher up there is nothing but aircraft
const MIN_DISTANCE_M = { usual: 90, closest: 12 };

export function setTopView(session: SceneSession, on: boolean): void {
  session.topView = on;
  document.getElementById('top-view')?.classList.toggle('active', on);
}

/** What the camera does also changes what is chosen. It is created later, and looked up when it is needed. */
type Choosing = { selection: SelectionOperations; entitySelection: EntitySelection };

export function createCameraMotion(context: SceneBeforeMotion, choosing: () => Choosing): CameraMotion {
  const { traits, data, model, camera, controls, viewport, layers, session, gestures, intro, overview } = context;
  const { follow, entitySources } = context;
  const closeDetail = () => choosing().selection.closeDetail();
  const updateFollowStatus = createFollowStatus(context);

  function nameView(name = data.meta.name): void {
    const line = document.getElementById('view-name');
    if (line) line.textContent = name;
  }
  const followTargetPosition = () => follow.target?.position() ?? null;
  const nameAirportView = (name: string) => nameView(`${data.meta.name} · ${name}`);

  /** Ends everything that moves the camera by itself, except following. */
  function takeCamera({ keepLocationFollow = false } = {}): void {
    controls.cancelInteraction();
    if (!keepLocationFollow) layers.deviceLocation?.pauseFollow();
    overview.cancel();
    intro.cancel();
  }

  function travel(position: Vector3, target: Vector3, duration?: number): void {
    session.cameraTween = {
      start: performance.now(),
      from: camera.position.clone(),
      targetFrom: controls.target.clone(),
      to: position,
      targetTo: target,
      ...(duration && { duration }),
    };
  }

  function setFar(far: number): void {
    camera.far = far;
    camera.updateProjectionMatrix();
  }

  function beginFollow(thing?: SceneEntity): void {
    takeCamera();
    follow.stop();
    session.cameraTween = null;
    if (thing) {
      follow.start(thing);
      nameView(thing.followName()); // or it would go on naming what was seen before
    }
    session.towerPlayer?.refresh();
  }

  function stopFollow(): void {
    follow.stop();
    session.cameraTween = null;
    session.towerPlayer?.refresh();
    updateFollowStatus();
  }

  const moveCamera: CameraMotion['moveCamera'] = (
    [x, y, z],
    distance = 1000,
    keepFollow = false,
    keepLocationFollow = false,
    seenFrom = undefined,
  ) => {
    takeCamera({ keepLocationFollow });
    const point = new Vector3(x, y, z);
    const followed = followTargetPosition();
    const isAtTarget = followed !== null && followed.distanceTo(point) <= AT_TARGET_M;
    if (follow.target && !keepFollow && !isAtTarget) stopFollow();

    const direction = seenFrom ? new Vector3(...seenFrom) : camera.position.clone().sub(controls.target);
    direction.normalize();
    const aircraft = (isAtTarget && follow.target?.aircraft?.()) || null;
    const views = layers.aircraftViews;
    if (aircraft && views?.airport) {
      const pose = views.airportPose();
      if (!pose) return;
      setTopView(session, false);
      travel(pose.position.clone(), pose.target.clone(), AIRCRAFT_TURN_MS);
      session.cameraTween!.airportView = true;
      return;
    }
    if (aircraft && views) {
      const { kind, id } = follow.target!;
      const candidate = listFollowCandidates().find((entry) => entry.kind === kind && entry.id === id);
      direction.copy(views.direction(aircraft, { candidate, fallback: direction, key: `${kind}:${id}` }));
      if (!views.free) setTopView(session, views.top);
    } else if (direction.y < LOW_VIEW.below) {
      direction.setY(LOW_VIEW.raisedTo).normalize();
    }

    const fitted = fitCameraDistance(aircraft, {
      direction,
      target: point,
      viewport,
      fraction: AIRCRAFT_FILL,
      fov: camera.fov,
    });
    allowDistance(fitted);
    const away = fitted ?? distance;
    if (model.city) {
      controls.maxDistance = Math.max(controls.maxDistance, away * REACH.maxDistance);
      setFar(Math.max(camera.far, away * REACH.far));
    }
    const position = point.clone().addScaledVector(direction, away);
    travel(position, point);
    if (follow.target && isAtTarget) follow.rememberView(position, point, session.topView);
  };

  /** An aircraft may be looked at from nearer than anything else. */
  function allowDistance(toAircraft: number | null): void {
    if (toAircraft !== null) {
      session.savedMinDistance ??= controls.minDistance;
      const min = Math.max(MIN_DISTANCE_M.closest, toAircraft * 0.5);
      controls.minDistance = Math.min(session.savedMinDistance, min);
    } else if (session.savedMinDistance !== null) {
      controls.minDistance = session.savedMinDistance;
      session.savedMinDistance = null;
    }
  }

  function applyCameraView({ position, target, fov, name = '全區視角', minDistance }: CameraView): void {
    const { usual, closest } = MIN_DISTANCE_M;
    if (traits.viewsLimitNearness) {
      controls.minDistance = Number.isFinite(minDistance) ? Math.min(Math.max(minDistance!, closest), usual) : usual;
    }
    gestures.cancel();
    takeCamera();
    nameAirportView(name);
    stopFollow();
    closeDetail();
    setTopView(session, false);
    const to = new Vector3(...position);
    const targetTo = new Vector3(...target);
    const away = to.distanceTo(targetTo);
    camera.fov = fov;
    setFar(Math.max(camera.far, away * REACH.far));
    travel(to, targetTo, SAVED_VIEW_MS);
    const current = camera.position.distanceTo(controls.target);
    controls.maxDistance = Math.max(REACH.minMaxDistanceM, current, away * REACH.maxDistance);
  }

  /** Turns the camera round the followed aircraft to the angle that the user has chosen. */
  function applyAircraftView(): void {
    const place = followTargetPosition();
    if (!place) return;
    const before = session.cameraTween;
    moveCamera(place.toArray(), AIRCRAFT_DISTANCE_M, true);
    const tween = session.cameraTween;
    if (!tween || tween === before || tween.airportView) return;
    const from = new Spherical().setFromVector3(tween.from.clone().sub(tween.targetFrom));
    const to = new Spherical().setFromVector3(tween.to.clone().sub(tween.targetTo));
    const turn = to.theta - from.theta;
    tween.aircraftOrbit = { from, to, turn: Math.atan2(Math.sin(turn), Math.cos(turn)) };
    tween.duration = AIRCRAFT_TURN_MS;
    follow.rememberView(tween.to, tween.targetTo, session.topView, true);
  }

  function showAirportOverview(mode: OverviewMode, animate = true): void {
    gestures.cancel();
    layers.deviceLocation?.pauseFollow();
    intro.cancel(true);
    stopFollow();
    closeDetail();
    overview.go(mode, performance.now(), animate);
    setTopView(session, mode === 'top');
    nameAirportView(mode === 'top' ? '俯視全區' : '全區視角');
  }

  function leaveEmptySky(): void {
    if (controls.target.y > SKY_FROM_M) showAirportOverview('perspective');
  }

  function restoreFollowView(): void {
    const view = follow.restoreView();
    if (!view) return;
    gestures.cancel();
    takeCamera();
    setTopView(session, view.topView);
    travel(view.position, view.target);
  }

  function listFollowCandidates(): FollowCandidate[] {
    return [
      ...(layers.traffic?.followCandidates() ?? []),
      ...(layers.observations?.followCandidates() ?? []),
      ...(layers.simulation?.followCandidates() ?? []),
      ...(layers.apronContext?.followCandidates?.() ?? []),
      ...(layers.apronEstimates?.followCandidates() ?? []),
      ...AIRPORT_OVERVIEW_CANDIDATES,
    ];
  }

  function selectFollowCandidate({ kind, id, view }: FollowCandidate): boolean {
    if (kind === 'airport-overview') {
      choosing().entitySelection.clearSelection();
      showAirportOverview(view === 'top' ? 'top' : 'perspective');
      return true;
    }
    const thing = findEntity(entitySources, { kind: kind as EntityKind, id });
    const place = thing?.position()?.toArray();
    if (!place) return false;
    const position = camera.position.clone();
    const target = controls.target.clone();
    beginFollow(thing);
    choosing().entitySelection.clearSelection();
    closeDetail();
    camera.position.copy(position); // following has brought it to the aircraft, but it is to travel there
    controls.target.copy(target);
    moveCamera(place, AIRCRAFT_DISTANCE_M, true);
    updateFollowStatus();
    return true;
  }

  function asRuntimeChange<Result>(action: () => Result): Result {
    const before = session.runtimeChange;
    session.runtimeChange = true;
    try {
      return action();
    } finally {
      session.runtimeChange = before;
    }
  }

  return {
    get followed() {
      return follow.target;
    },
    nameView,
    moveCamera,
    applyCameraView,
    applyAircraftView,
    showAirportOverview,
    beginFollow,
    stopFollow,
    restoreFollowView,
    leaveEmptySky,
    updateFollowStatus,
    listFollowCandidates,
    selectCarouselCandidate: (candidate) => asRuntimeChange(() => selectFollowCandidate(candidate)),
    asRuntimeChange,
  };
}
