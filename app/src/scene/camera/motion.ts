import { type Object3D, Spherical, Vector3 } from 'three';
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

export type CameraMoveOptions = {
  /** Keeps following the followed entity, even if the camera moves to another point. */
  keepFollow?: boolean;
  /** Keeps following the position of the user's device. */
  keepLocationFollow?: boolean;
  /** Direction from the point to the camera. By default the camera keeps its bearing. */
  direction?: readonly [number, number, number] | undefined;
};

/** All camera movements that the user does not make by dragging. */
export type CameraMotion = {
  /**
   * Moves the camera to a distance from a point, 1000 m by default. If the camera follows an entity elsewhere, it stops
   * following, unless `keepFollow` is set.
   */
  moveCamera(point: readonly [number, number, number], distance?: number, options?: CameraMoveOptions): void;
  applyCameraView(view: CameraView): void;
  applyAircraftView(): void;
  showAirportOverview(mode: OverviewMode, animate?: boolean): void;
  readonly followed: SceneEntity | null;
  beginFollow(entity: SceneEntity): void;
  stopFollow(): void;
  /** Ends all automatic camera movements, including following. */
  stopAllMovements(): void;
  restoreFollowView(): void;
  /**
   * Called after the followed entity has left the scene. Shows the whole airport if the camera looks at a point high in
   * the sky. Otherwise the camera stays where it is.
   */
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

const AT_TARGET_M = 5; // the camera keeps following an entity if it is moved to a point at most this far from it
const AIRCRAFT_FILL = 0.5; // share of the view's shorter side
const AIRCRAFT_DISTANCE_M = 350; // for aircraft of unknown size
const AIRCRAFT_TURN_MS = 1200;
const SAVED_VIEW_MS = 600;
/**
 * Views flatter than `below` are raised to `raisedTo`. Both are the y of the unit vector from the target to the camera:
 * 0 is level, 1 is straight from above.
 */
const FLAT_VIEW_Y = { below: 0.3, raisedTo: 0.55 };
const LIMIT_FACTORS = { maxDistance: 1.8, far: 2.5 }; // multiples of a view's distance
const ALWAYS_ALLOWED_DISTANCE_M = 12_000; // in every saved view, the user can move the camera this far away
const SKY_HEIGHT_M = 500; // above this height there are only aircraft
const MIN_DISTANCE_M = { usual: 90, closest: 12 };

export function setTopView(session: SceneSession, on: boolean): void {
  session.topView = on;
  document.getElementById('top-view')?.classList.toggle('active', on);
}

type SelectionParts = { selection: SelectionOperations; entitySelection: EntitySelection };

/** `getSelectionParts` is a function, because the selection is created after the camera motion. */
export function createCameraMotion(context: SceneBeforeMotion, getSelectionParts: () => SelectionParts): CameraMotion {
  const { airportDefinition, data, model, camera, controls, viewport, layers, session, gestures, intro, overview } =
    context;
  const { follow, entitySources } = context;
  const closeDetail = () => getSelectionParts().selection.closeDetail();
  const updateFollowStatus = createFollowStatus(context);

  function setViewName(name = data.meta.name): void {
    const viewNameElement = document.getElementById('view-name');
    if (viewNameElement) viewNameElement.textContent = name;
  }
  const followTargetPosition = () => follow.target?.position() ?? null;
  const setAirportViewName = (name: string) => setViewName(`${data.meta.name} · ${name}`);

  /**
   * Ends all automatic camera movements, but does not stop following an entity. Also stops following the position of
   * the user's device, unless `keepLocationFollow` is true.
   */
  function stopAutomaticMovements({ keepLocationFollow = false } = {}): void {
    controls.cancelInteraction();
    if (!keepLocationFollow) layers.deviceLocation?.pauseFollow();
    overview.cancel();
    intro.cancel();
  }

  function startTween(position: Vector3, target: Vector3, duration?: number): CameraTween {
    const tween: CameraTween = {
      start: performance.now(),
      from: camera.position.clone(),
      targetFrom: controls.target.clone(),
      to: position,
      targetTo: target,
      ...(duration && { duration }),
    };
    session.cameraTween = tween;
    return tween;
  }

  function setFarPlane(far: number): void {
    camera.far = far;
    camera.updateProjectionMatrix();
  }

  function beginFollow(entity: SceneEntity): void {
    stopAutomaticMovements();
    follow.stop();
    session.cameraTween = null;
    follow.start(entity);
    setViewName(entity.followName()); // otherwise the top bar would still name the previous view
    session.towerSoundPlayer?.refresh();
  }

  function stopFollow(): void {
    follow.stop();
    session.cameraTween = null;
    session.towerSoundPlayer?.refresh();
    updateFollowStatus();
  }

  function stopAllMovements(): void {
    stopAutomaticMovements();
    stopFollow();
  }

  /** Returns the movement that it has started, if any. */
  function moveCamera(
    [x, y, z]: readonly [number, number, number],
    distance = 1000,
    { keepFollow = false, keepLocationFollow = false, direction: givenDirection }: CameraMoveOptions = {},
  ): CameraTween | undefined {
    stopAutomaticMovements({ keepLocationFollow });
    const point = new Vector3(x, y, z);
    const followed = followTargetPosition();
    const isAtTarget = followed !== null && followed.distanceTo(point) <= AT_TARGET_M;
    if (follow.target && !keepFollow && !isAtTarget) stopFollow();

    const aircraft = (isAtTarget && follow.target?.aircraft?.()) || null;
    const views = layers.aircraftViews;
    if (aircraft && views?.airport) return showAircraftWithAirport();

    const direction = chooseDirection(aircraft, givenDirection);
    if (aircraft && views && !views.free) setTopView(session, views.top);
    const aircraftDistanceM = fitCameraDistance(aircraft, {
      direction,
      target: point,
      viewport,
      fraction: AIRCRAFT_FILL,
      fov: camera.fov,
    });
    if (aircraftDistanceM === null) restoreMinDistance();
    else allowCloseView(aircraftDistanceM);
    const distanceM = aircraftDistanceM ?? distance;
    if (model.city) {
      controls.maxDistance = Math.max(controls.maxDistance, distanceM * LIMIT_FACTORS.maxDistance);
      setFarPlane(Math.max(camera.far, distanceM * LIMIT_FACTORS.far));
    }
    const position = point.clone().addScaledVector(direction, distanceM);
    const tween = startTween(position, point);
    if (follow.target && isAtTarget) follow.storeView(position, point, session.topView);
    return tween;
  }

  /**
   * Returns the direction from the camera's new target to the camera. A view of anything but the followed aircraft is
   * raised if it would be too flat.
   */
  function chooseDirection(followedAircraft: Object3D | null, givenDirection: CameraMoveOptions['direction']): Vector3 {
    const direction = givenDirection ? new Vector3(...givenDirection) : camera.position.clone().sub(controls.target);
    direction.normalize();
    if (followedAircraft && layers.aircraftViews) return getAircraftViewDirection(followedAircraft, direction);
    const isTooFlat = direction.y < FLAT_VIEW_Y.below;
    return isTooFlat ? direction.setY(FLAT_VIEW_Y.raisedTo).normalize() : direction;
  }

  /**
   * Returns the direction from the followed aircraft to the camera in the view that the user has chosen for aircraft,
   * or `fallback` if that view has no fixed direction.
   */
  function getAircraftViewDirection(followedAircraft: Object3D, fallback: Vector3): Vector3 {
    const { kind, id } = follow.target!;
    const candidate = listFollowCandidates().find((entry) => entry.kind === kind && entry.id === id);
    return layers.aircraftViews!.direction(followedAircraft, { candidate, fallback, key: `${kind}:${id}` });
  }

  /** Moves the camera to where it sees the followed aircraft with the airport behind it. */
  function showAircraftWithAirport(): CameraTween | undefined {
    const pose = layers.aircraftViews?.airportPose();
    if (!pose) return undefined;
    setTopView(session, false);
    const tween = startTween(pose.position.clone(), pose.target.clone(), AIRCRAFT_TURN_MS);
    tween.airportView = true;
    return tween;
  }

  /** Lets the user zoom in to half the distance from which the camera looks at an aircraft. */
  function allowCloseView(aircraftDistance: number): void {
    session.savedMinDistance ??= controls.minDistance;
    const minDistance = Math.max(MIN_DISTANCE_M.closest, aircraftDistance * 0.5);
    controls.minDistance = Math.min(session.savedMinDistance, minDistance);
  }

  /** Undoes `allowCloseView`. */
  function restoreMinDistance(): void {
    if (session.savedMinDistance === null) return;
    controls.minDistance = session.savedMinDistance;
    session.savedMinDistance = null;
  }

  function applyCameraView(view: CameraView): void {
    if (airportDefinition.viewsSetMinDistance) controls.minDistance = minDistanceOfView(view);
    leaveCurrentView();
    setAirportViewName(view.name ?? '全區視角');
    const position = new Vector3(...view.position);
    const target = new Vector3(...view.target);
    camera.fov = view.fov;
    allowCameraDistance(position.distanceTo(target));
    startTween(position, target, SAVED_VIEW_MS);
  }

  function minDistanceOfView({ minDistance }: CameraView): number {
    const { usual, closest } = MIN_DISTANCE_M;
    const isGiven = minDistance !== undefined && Number.isFinite(minDistance);
    return isGiven ? Math.min(Math.max(minDistance, closest), usual) : usual;
  }

  /** Ends all camera movements, including following, and closes the detail card. */
  function leaveCurrentView(): void {
    gestures.cancel();
    stopAllMovements();
    closeDetail();
    setTopView(session, false);
  }

  /** Sets the zoom range and the far plane, so that the camera can be this far away from its target. */
  function allowCameraDistance(distanceM: number): void {
    setFarPlane(Math.max(camera.far, distanceM * LIMIT_FACTORS.far));
    const currentDistanceM = camera.position.distanceTo(controls.target);
    controls.maxDistance = Math.max(ALWAYS_ALLOWED_DISTANCE_M, currentDistanceM, distanceM * LIMIT_FACTORS.maxDistance);
  }

  /** Moves the camera so that it shows the followed aircraft from the direction that the user has chosen. */
  function moveCameraToAircraftView(): void {
    const aircraftPosition = followTargetPosition();
    if (!aircraftPosition) return;
    const tween = moveCamera(aircraftPosition.toArray(), AIRCRAFT_DISTANCE_M, { keepFollow: true });
    if (!tween || tween.airportView) return; // in the airport view, the camera does not move around the aircraft
    bendTweenAroundTarget(tween);
    tween.duration = AIRCRAFT_TURN_MS;
    const replace = true;
    follow.storeView(tween.to, tween.targetTo, session.topView, replace);
  }

  /** Makes a camera movement follow a curve around its target instead of a straight line. */
  function bendTweenAroundTarget(tween: CameraTween): void {
    const from = new Spherical().setFromVector3(tween.from.clone().sub(tween.targetFrom));
    const to = new Spherical().setFromVector3(tween.to.clone().sub(tween.targetTo));
    const turn = wrapAngle(to.theta - from.theta);
    tween.aircraftOrbit = { from, to, turn };
  }

  function showAirportOverview(mode: OverviewMode, animate = true): void {
    gestures.cancel();
    layers.deviceLocation?.pauseFollow();
    const releaseCameraLimits = true;
    intro.cancel(releaseCameraLimits);
    stopFollow();
    closeDetail();
    overview.show(mode, performance.now(), animate);
    setTopView(session, mode === 'top');
    setAirportViewName(mode === 'top' ? '俯視全區' : '全區視角');
  }

  function returnToAirport(): void {
    if (controls.target.y > SKY_HEIGHT_M) showAirportOverview('perspective');
  }

  /** Moves the camera back to its stored view of the followed entity, after the user has moved it away. */
  function returnToFollowedEntity(): void {
    const view = follow.getStoredView();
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

  /**
   * Shows the whole airport or follows an entity, as the automatic tour asks for. Returns false if the entity is gone.
   */
  function selectFollowCandidate({ kind, id, view }: FollowCandidate): boolean {
    if (kind === 'airport-overview') {
      getSelectionParts().entitySelection.clearSelection();
      showAirportOverview(view === 'top' ? 'top' : 'perspective');
      return true;
    }
    const entity = findEntity(entitySources, { kind: kind as EntityKind, id });
    const entityPosition = entity?.position()?.toArray();
    if (!entity || !entityPosition) return false;
    beginFollowWithoutMoving(entity);
    getSelectionParts().entitySelection.clearSelection();
    closeDetail();
    moveCamera(entityPosition, AIRCRAFT_DISTANCE_M, { keepFollow: true });
    updateFollowStatus();
    return true;
  }

  /** Like `beginFollow`, which moves the camera to the entity at once, but leaves the camera where it is. */
  function beginFollowWithoutMoving(entity: SceneEntity): void {
    const position = camera.position.clone();
    const target = controls.target.clone();
    beginFollow(entity);
    camera.position.copy(position);
    controls.target.copy(target);
  }

  function runAsAutomaticAction<Result>(action: () => Result): Result {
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
    applyAircraftView: moveCameraToAircraftView,
    showAirportOverview,
    beginFollow,
    stopFollow,
    stopAllMovements,
    restoreFollowView: returnToFollowedEntity,
    returnToAirport,
    updateFollowStatus,
    listFollowCandidates,
    selectCarouselCandidate: (candidate) => runAsAutomaticAction(() => selectFollowCandidate(candidate)),
    asRuntimeChange: runAsAutomaticAction,
  };
}
