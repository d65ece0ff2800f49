import { Spherical, Vector3 } from 'three';
import { wrapAngle } from '../../aircraft/motion/motion-units';
import { type EntityKind, findEntity, type SceneEntity } from '../contracts/entity';
import { AIRPORT_OVERVIEW_CANDIDATES, type FollowCandidate } from '../contracts/follow-candidate';
import type { EntitySelection } from '../selection/entity-selection';
import type { SelectionOperations } from '../selection/selection';
import type { SceneBeforeMotion, SceneSession } from '../start/scene-context';
import { createFollowStatus } from './follow-status';
import { fitCameraDistance } from './framing';
import type { OverviewMode } from './overview';
import type { CameraTween } from './tween';

export type CameraView = {
  position: readonly [number, number, number];
  target: readonly [number, number, number];
  /** Vertical field of view, degrees. */
  fov: number;
  name?: string;
  /** Taichung only: minimum distance between camera and target, metres. */
  minDistance?: number;
};

/** All camera movements that the user does not make by dragging. */
export type CameraMotion = {
  /**
   * Moves the camera towards a point. If the camera follows an entity elsewhere, it stops following, unless
   * `keepFollow` is set.
   */
  moveCamera(
    point: readonly [number, number, number],
    distance?: number,
    keepFollow?: boolean,
    keepLocationFollow?: boolean,
    /** Direction from the point to the camera. By default the camera keeps its bearing. */
    viewDirection?: readonly [number, number, number],
  ): void;
  applyCameraView(view: CameraView): void;
  applyAircraftView(): void;
  showAirportOverview(mode: OverviewMode, animate?: boolean): void;
  readonly followed: SceneEntity | null;
  /** Follows an entity. Without one, it only ends the current following. */
  beginFollow(entity?: SceneEntity): void;
  stopFollow(): void;
  restoreFollowView(): void;
  /** Shows the whole airport if the camera is still high up, after the aircraft that it followed has gone. */
  returnToAirport(): void;
  updateFollowStatus(): void;
  /** Writes the name of the view into the top bar. Defaults to the airport's name. */
  setViewName(name?: string): void;
  listFollowCandidates(): FollowCandidate[];
  selectCarouselCandidate(candidate: FollowCandidate): boolean;
  /**
   * Runs an action that moves the camera automatically. Otherwise its movements would count as the user's and pause the
   * automatic tour.
   */
  asRuntimeChange<Result>(action: () => Result): Result;
};

const AT_TARGET_M = 5; // a point this close to the followed entity counts as the entity itself
const AIRCRAFT_FILL = 0.5; // share of the view's shorter side
const AIRCRAFT_DISTANCE_M = 350; // for aircraft of unknown size
const AIRCRAFT_TURN_MS = 1200;
const SAVED_VIEW_MS = 600;
// height of the unit vector towards the camera: 0 is level, 1 vertical; lower views are raised
const LOW_VIEW_HEIGHT = { below: 0.3, raisedTo: 0.55 };
const LIMIT_FACTORS = { maxDistance: 1.8, far: 2.5 }; // multiples of a view's distance
const MIN_MAX_DISTANCE_M = 12_000;
const SKY_HEIGHT_M = 500; // above this height there are only aircraft
const MIN_DISTANCE_M = { usual: 90, closest: 12 };

export function setTopView(session: SceneSession, on: boolean): void {
  session.topView = on;
  document.getElementById('top-view')?.classList.toggle('active', on);
}

/** Camera movements also change the selection. Its operations are created later, so they are passed as a function. */
type SelectionParts = { selection: SelectionOperations; entitySelection: EntitySelection };

export function createCameraMotion(context: SceneBeforeMotion, getSelectionParts: () => SelectionParts): CameraMotion {
  const { traits, data, model, camera, controls, viewport, layers, session, gestures, intro, overview } = context;
  const { follow, entitySources } = context;
  const closeDetail = () => getSelectionParts().selection.closeDetail();
  const updateFollowStatus = createFollowStatus(context);

  function setViewName(name = data.meta.name): void {
    const line = document.getElementById('view-name');
    if (line) line.textContent = name;
  }
  const followTargetPosition = () => follow.target?.position() ?? null;
  const setAirportViewName = (name: string) => setViewName(`${data.meta.name} · ${name}`);

  /** Ends all automatic camera movements except following. */
  function stopAutomaticMovements({ keepLocationFollow = false } = {}): void {
    controls.cancelInteraction();
    if (!keepLocationFollow) layers.deviceLocation?.pauseFollow();
    overview.cancel();
    intro.cancel();
  }

  function startTween(position: Vector3, target: Vector3, duration?: number): void {
    session.cameraTween = {
      start: performance.now(),
      from: camera.position.clone(),
      targetFrom: controls.target.clone(),
      to: position,
      targetTo: target,
      ...(duration && { duration }),
    };
  }

  function setFarPlane(far: number): void {
    camera.far = far;
    camera.updateProjectionMatrix();
  }

  function beginFollow(entity?: SceneEntity): void {
    stopAutomaticMovements();
    follow.stop();
    session.cameraTween = null;
    if (entity) {
      follow.start(entity);
      setViewName(entity.followName()); // otherwise the top bar would still name the previous view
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
    viewDirection = undefined,
  ) => {
    stopAutomaticMovements({ keepLocationFollow });
    const point = new Vector3(x, y, z);
    const followed = followTargetPosition();
    const isAtTarget = followed !== null && followed.distanceTo(point) <= AT_TARGET_M;
    if (follow.target && !keepFollow && !isAtTarget) stopFollow();

    const direction = viewDirection ? new Vector3(...viewDirection) : camera.position.clone().sub(controls.target);
    direction.normalize();
    const aircraft = (isAtTarget && follow.target?.aircraft?.()) || null;
    const views = layers.aircraftViews;
    if (aircraft && views?.airport) {
      const pose = views.airportPose();
      if (!pose) return;
      setTopView(session, false);
      startTween(pose.position.clone(), pose.target.clone(), AIRCRAFT_TURN_MS);
      session.cameraTween!.airportView = true;
      return;
    }
    if (aircraft && views) {
      const { kind, id } = follow.target!;
      const candidate = listFollowCandidates().find((entry) => entry.kind === kind && entry.id === id);
      direction.copy(views.direction(aircraft, { candidate, fallback: direction, key: `${kind}:${id}` }));
      if (!views.free) setTopView(session, views.top);
    } else if (direction.y < LOW_VIEW_HEIGHT.below) {
      direction.setY(LOW_VIEW_HEIGHT.raisedTo).normalize();
    }

    const fitted = fitCameraDistance(aircraft, {
      direction,
      target: point,
      viewport,
      fraction: AIRCRAFT_FILL,
      fov: camera.fov,
    });
    setMinDistance(fitted);
    const distanceM = fitted ?? distance;
    if (model.city) {
      controls.maxDistance = Math.max(controls.maxDistance, distanceM * LIMIT_FACTORS.maxDistance);
      setFarPlane(Math.max(camera.far, distanceM * LIMIT_FACTORS.far));
    }
    const position = point.clone().addScaledVector(direction, distanceM);
    startTween(position, point);
    if (follow.target && isAtTarget) follow.rememberView(position, point, session.topView);
  };

  /** Allows the camera closer to an aircraft than to anything else. */
  function setMinDistance(aircraftDistance: number | null): void {
    if (aircraftDistance !== null) {
      session.savedMinDistance ??= controls.minDistance;
      const min = Math.max(MIN_DISTANCE_M.closest, aircraftDistance * 0.5);
      controls.minDistance = Math.min(session.savedMinDistance, min);
    } else if (session.savedMinDistance !== null) {
      controls.minDistance = session.savedMinDistance;
      session.savedMinDistance = null;
    }
  }

  function applyCameraView({ position, target, fov, name = '全區視角', minDistance }: CameraView): void {
    const { usual, closest } = MIN_DISTANCE_M;
    if (traits.viewsSetMinDistance) {
      controls.minDistance = Number.isFinite(minDistance) ? Math.min(Math.max(minDistance!, closest), usual) : usual;
    }
    gestures.cancel();
    stopAutomaticMovements();
    setAirportViewName(name);
    stopFollow();
    closeDetail();
    setTopView(session, false);
    const to = new Vector3(...position);
    const targetTo = new Vector3(...target);
    const distanceM = to.distanceTo(targetTo);
    camera.fov = fov;
    setFarPlane(Math.max(camera.far, distanceM * LIMIT_FACTORS.far));
    startTween(to, targetTo, SAVED_VIEW_MS);
    const current = camera.position.distanceTo(controls.target);
    controls.maxDistance = Math.max(MIN_MAX_DISTANCE_M, current, distanceM * LIMIT_FACTORS.maxDistance);
  }

  /** Moves the camera around the followed aircraft to the angle that the user has chosen. */
  function applyAircraftView(): void {
    const aircraftPosition = followTargetPosition();
    if (!aircraftPosition) return;
    const previousTween = session.cameraTween;
    const keepFollow = true;
    moveCamera(aircraftPosition.toArray(), AIRCRAFT_DISTANCE_M, keepFollow);
    const tween = session.cameraTween;
    const hasMovementBegun = tween !== previousTween;
    if (!tween || !hasMovementBegun || tween.airportView) return;
    leadAroundTarget(tween);
    tween.duration = AIRCRAFT_TURN_MS;
    const replace = true;
    follow.rememberView(tween.to, tween.targetTo, session.topView, replace);
  }

  /** Makes a camera movement follow a curve around its target instead of a straight line. */
  function leadAroundTarget(tween: CameraTween): void {
    const from = new Spherical().setFromVector3(tween.from.clone().sub(tween.targetFrom));
    const to = new Spherical().setFromVector3(tween.to.clone().sub(tween.targetTo));
    const turn = wrapAngle(to.theta - from.theta);
    tween.aircraftOrbit = { from, to, turn };
  }

  function showAirportOverview(mode: OverviewMode, animate = true): void {
    gestures.cancel();
    layers.deviceLocation?.pauseFollow();
    intro.cancel(true);
    stopFollow();
    closeDetail();
    overview.show(mode, performance.now(), animate);
    setTopView(session, mode === 'top');
    setAirportViewName(mode === 'top' ? '俯視全區' : '全區視角');
  }

  function returnToAirport(): void {
    if (controls.target.y > SKY_HEIGHT_M) showAirportOverview('perspective');
  }

  function restoreFollowView(): void {
    const view = follow.restoreView();
    if (!view) return;
    gestures.cancel();
    stopAutomaticMovements();
    setTopView(session, view.topView);
    startTween(view.position, view.target);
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
      getSelectionParts().entitySelection.clearSelection();
      showAirportOverview(view === 'top' ? 'top' : 'perspective');
      return true;
    }
    const entity = findEntity(entitySources, { kind: kind as EntityKind, id });
    const entityPosition = entity?.position()?.toArray();
    if (!entityPosition) return false;
    const startPosition = camera.position.clone();
    const startTarget = controls.target.clone();
    beginFollow(entity);
    getSelectionParts().entitySelection.clearSelection();
    closeDetail();
    camera.position.copy(startPosition); // `beginFollow` has moved the camera to the aircraft, but it should travel there
    controls.target.copy(startTarget);
    moveCamera(entityPosition, AIRCRAFT_DISTANCE_M, true);
    updateFollowStatus();
    return true;
  }

  function asRuntimeChange<Result>(action: () => Result): Result {
    const wasAutomaticAction = session.isAutomaticAction;
    session.isAutomaticAction = true;
    try {
      return action();
    } finally {
      session.isAutomaticAction = wasAutomaticAction;
    }
  }

  return {
    get followed() {
      return follow.target;
    },
    setViewName,
    moveCamera,
    applyCameraView,
    applyAircraftView,
    showAirportOverview,
    beginFollow,
    stopFollow,
    restoreFollowView,
    returnToAirport,
    updateFollowStatus,
    listFollowCandidates,
    selectCarouselCandidate: (candidate) => asRuntimeChange(() => selectFollowCandidate(candidate)),
    asRuntimeChange,
  };
}
