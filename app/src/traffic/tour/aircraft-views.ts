import { MathUtils, type Object3D, type PerspectiveCamera, Quaternion, Vector3 } from 'three';
import { wrapAngle } from '../../aircraft/motion/motion-units';
import { isStorageReadable, readStored, writeStored } from '../../runtime/settings/storage';
import { findAircraftProfile, fitCameraDistance } from '../../scene/camera/framing';
import type { SceneControls } from '../../scene/camera/orbit-controls';
import type { FollowCandidate } from '../../scene/contracts/follow-candidate';
import { addAircraftViewPanel } from './aircraft-view-panel';
import {
  AIRCRAFT_VIEW_PRESETS,
  type AircraftViewMode,
  autoViewAngles,
  PRESET_VIEW_ANGLES,
  type ViewAngles,
  writeNoseDirection,
  writeViewDirection,
} from './view-angles';

type ViewPose = { position: Vector3; target: Vector3 };

type ViewDirectionOptions = {
  candidate?: FollowCandidate | undefined;
  /** The present direction from the aircraft to the camera. */
  fallback: Vector3;
  /** Identifies the followed aircraft. */
  key: string;
};

export type AircraftViewPresets = {
  /** Returns the direction from the aircraft to the camera. Views without fixed angles keep the present direction. */
  direction(aircraft: Object3D, options: ViewDirectionOptions): Vector3;
  /** Call this when the user has moved the camera. */
  manual(): void;
  /** Call this in every frame. With `busy`, an animation is moving the camera, which is then left alone. */
  update(dt: number, state: { busy: boolean }): void;
  /** Shows the present state in the panel. */
  sync(): void;
  dispose(): void;
  /**
   * Returns the camera's pose for the view in which the followed aircraft is in front and the airport behind it.
   * Returns null if no aircraft is followed. The next call overwrites the pose.
   */
  airportPose(): ViewPose | null;
  readonly top: boolean;
  readonly free: boolean;
  readonly airport: boolean;
  readonly airportCentre: Vector3;
};

type AircraftViewOptions = {
  camera: PerspectiveCamera;
  controls: SceneControls;
  airportCentre?: readonly [number, number, number];
  viewport(): { width: number; height: number };
  getTarget(): { kind: string; id: string } | null;
  getAircraft(): Object3D | null;
  /** Moves the camera to the chosen angles. */
  apply(): void;
  /** Moves the camera to the view towards the airport. */
  applyAirport(pose: ViewPose): void;
  /**
   * Called when the free view or the view towards the airport begins. Must stop a running camera animation. With
   * `manual`, the user is already moving the camera, and must not be interrupted.
   */
  onFree(change: { manual: boolean }): void;
};

const STORAGE_KEY = 'airport-aircraft-view-v1';
const MAX_TURN_PER_S = MathUtils.degToRad(20);
const MAX_STEP_S = 0.1;
const MIN_TURN = 1e-8; // radians
const AIRPORT_VIEW = {
  fill: 0.45, // part of the viewport's shorter side that the followed aircraft takes up
  minDistanceM: 12,
  maxPolarAngle: Math.PI / 2 - 0.0001, // just above the horizon
  // Limits for zooming out and for drawing, as multiples of the camera's distance from the airport's centre.
  maxDistanceFactor: 1.2,
  farFactor: 2.5,
};
/** Assumed size of an unknown aircraft, metres. */
const DEFAULT_SIZE_M = { length: 40, span: 40, height: 12 };
/**
 * The camera's distance is kept as long as the aircraft is seen from almost the same side: the cosine of the angle
 * between the old and the new direction is at least `minDirectionDot`, and the aircraft has turned by at most `maxTurn`
 * radians.
 */
const SAME_VIEW = { minDirectionDot: 0.999, maxTurn: 0.045 };
const UP = new Vector3(0, 1, 0);

type ControlLimits = Pick<SceneControls, 'minDistance' | 'maxPolarAngle'>;

/** Returns the direction of a horizontal vector as an angle around the vertical axis, in radians. */
const yawOf = ({ x, z }: Vector3): number => Math.atan2(-z, x);

const isMode = (value: string | null): value is AircraftViewMode =>
  AIRCRAFT_VIEW_PRESETS.some(({ id }) => id === value);

/** Manages from which side the camera shows the followed aircraft. The user's choice is stored on the device. */
export function createAircraftViewPresets({
  camera,
  controls,
  airportCentre: airportPoint = [0, 0, 0],
  viewport,
  getTarget,
  getAircraft,
  apply: moveCameraToPreset,
  applyAirport: moveCameraToAirportView,
  onFree: stopCameraMotion,
}: AircraftViewOptions): AircraftViewPresets {
  const airportCentre = new Vector3(...airportPoint);
  const storedMode = readStored(STORAGE_KEY);
  let mode: AircraftViewMode = isMode(storedMode) ? storedMode : 'auto';
  let isStored = isStorageReadable();
  let disposed = false;

  /** The angles in use, and for which aircraft they were chosen. */
  let angleChoice: { angles: ViewAngles; key: string; aircraft: Object3D } | null = null;
  /** The followed aircraft and the mode that the panel shows now. */
  let shownState: { kind?: string | undefined; id?: string | undefined; mode?: AircraftViewMode } = {};
  /** The limits of the camera controls before the view towards the airport changed them. */
  let limitsBeforeAirportView: ControlLimits | null = null;

  const panel = addAircraftViewPanel({ onChoose: chooseMode, onOpen: updatePanel });

  function updatePanel(): void {
    panel.show({ mode, stored: isStored, following: getAircraft() !== null });
  }

  function chooseViewDirection(
    aircraft: Object3D,
    { candidate: followedFlight, fallback: presentDirection, key: followedFlightKey }: ViewDirectionOptions,
  ): Vector3 {
    const hasNoAngles = mode === 'free' || mode === 'airport';
    if (hasNoAngles) return presentDirection;
    const isNewAircraft = angleChoice?.key !== followedFlightKey || angleChoice.aircraft !== aircraft;
    if (isNewAircraft) {
      // These angles stay until another aircraft is followed, also if this one begins to taxi, for example.
      const angles = PRESET_VIEW_ANGLES[mode] ?? autoViewAngles(followedFlight);
      angleChoice = { angles, key: followedFlightKey, aircraft };
      updatePanel();
    }
    return writeViewDirection(aircraft, angleChoice!.angles, new Vector3());
  }

  // ── Changing the view ──

  function chooseMode(next: AircraftViewMode): void {
    if (next === 'free') startFreeView({ isMovedByUser: false });
    else if (next === 'airport') startAirportView();
    else startPresetView(next);
    updatePanel();
    if (getAircraft()) panel.closeIfNarrow();
  }

  function onCameraMovedByUser(): void {
    if (disposed || mode === 'free' || !getAircraft()) return;
    startFreeView({ isMovedByUser: true });
    updatePanel();
  }

  function startFreeView({ isMovedByUser }: { isMovedByUser: boolean }): void {
    if (limitsBeforeAirportView) {
      if (mode === 'airport') moveOrbitCentreToAircraftDepth();
      restoreLimitsKeepingView(limitsBeforeAirportView);
    }
    setMode('free');
    stopCameraMotion({ manual: isMovedByUser });
  }

  function startAirportView(): void {
    setMode('airport');
    stopCameraMotion({ manual: false });
    const pose = prepareAirportPose();
    if (pose) moveCameraToAirportView(pose);
  }

  function startPresetView(next: AircraftViewMode): void {
    restoreLimits();
    setMode(next);
    if (getAircraft()) moveCameraToPreset();
  }

  function setMode(next: AircraftViewMode): void {
    mode = next;
    angleChoice = null;
    isStored = writeStored(STORAGE_KEY, mode);
  }

  // ── Every frame ──

  const nose = new Vector3();
  const offset = new Vector3();

  function update(dt: number, { busy: isCameraAnimated }: { busy: boolean }): void {
    if (disposed) return;
    const selected = getTarget();
    updatePanelIfChanged(selected?.kind, selected?.id);
    const aircraft = selected && getAircraft();
    if (!aircraft) {
      restoreLimits();
      angleChoice = null;
      return;
    }
    if (isCameraAnimated) return;
    if (mode === 'airport') {
      const { position, target } = prepareAirportPose()!;
      camera.position.copy(position);
      controls.target.copy(target);
    } else if (angleChoice?.aircraft === aircraft) turnCameraWithNose(aircraft, angleChoice.angles, dt);
  }

  function updatePanelIfChanged(kind: string | undefined, id: string | undefined): void {
    if (kind === shownState.kind && id === shownState.id && mode === shownState.mode) return;
    shownState = { kind, id, mode };
    updatePanel();
  }

  /** Turns the camera together with the aircraft's nose. Height and distance stay as the user has set them. */
  function turnCameraWithNose(aircraft: Object3D, [turn]: ViewAngles, dt: number): void {
    offset.subVectors(camera.position, controls.target);
    if (Math.hypot(offset.x, offset.z) < 1e-4) return;
    writeNoseDirection(aircraft, nose);
    const wantedYaw = yawOf(nose) + MathUtils.degToRad(turn);
    const remainingTurn = wrapAngle(wantedYaw - yawOf(offset));
    const stepS = MathUtils.clamp(dt, 0, MAX_STEP_S);
    const easedTurn = remainingTurn * (1 - Math.exp(-stepS));
    const maxTurn = MAX_TURN_PER_S * stepS;
    const turnNow = MathUtils.clamp(easedTurn, -maxTurn, maxTurn);
    if (Math.abs(turnNow) < MIN_TURN) return;
    camera.position.copy(controls.target).add(offset.applyAxisAngle(UP, turnNow));
  }

  // ── The view across the aircraft to the airport ──

  const pose: ViewPose = { position: new Vector3(), target: new Vector3() };
  const directionFromAirport = new Vector3();
  const aircraftPosition = new Vector3();
  const orientation = new Quaternion();
  const lastFit = {
    aircraft: null as Object3D | null,
    width: 0,
    height: 0,
    fov: 0,
    direction: new Vector3(),
    orientation: new Quaternion(),
    distance: 0,
  };

  /**
   * Returns the camera's pose for the view towards the airport. Also widens the limits of the camera controls, so that
   * they allow that view.
   */
  function prepareAirportPose(): ViewPose | null {
    const aircraft = getAircraft();
    if (!aircraft) return null;
    writeCameraPoseTowardsAirport(aircraft);
    widenCameraLimits(pose.position.distanceTo(airportCentre));
    return pose;
  }

  function writeCameraPoseTowardsAirport(aircraft: Object3D): void {
    aircraft.getWorldPosition(aircraftPosition);
    directionFromAirport.subVectors(aircraftPosition, airportCentre);
    if (directionFromAirport.length() < 1) writeNoseDirection(aircraft, directionFromAirport);
    directionFromAirport.normalize();

    const { height = DEFAULT_SIZE_M.height, span = DEFAULT_SIZE_M.span } = findAircraftProfile(aircraft) ?? {};
    pose.position
      .copy(aircraftPosition)
      .addScaledVector(directionFromAirport, cameraDistanceFor(aircraft, directionFromAirport));
    const heightAboveAircraftM = Math.max(4, 0.5 * height, 0.2 * span); // so that it does not hide the airport
    pose.position.y += heightAboveAircraftM;
    pose.target.copy(airportCentre);
  }

  /**
   * Returns how far from the aircraft the camera must be, so that the aircraft takes up `AIRPORT_VIEW.fill` of the
   * viewport. Computed again only when the aircraft is seen from another side.
   */
  function cameraDistanceFor(aircraft: Object3D, directionToCamera: Vector3): number {
    const { width, height } = viewport();
    const fov = camera.getEffectiveFOV(); // includes the zoom
    aircraft.getWorldQuaternion(orientation);
    const isSameView =
      lastFit.aircraft === aircraft &&
      lastFit.width === width &&
      lastFit.height === height &&
      lastFit.fov === fov &&
      lastFit.direction.dot(directionToCamera) >= SAME_VIEW.minDirectionDot &&
      lastFit.orientation.angleTo(orientation) <= SAME_VIEW.maxTurn;
    if (isSameView) return lastFit.distance;
    Object.assign(lastFit, { aircraft, width, height, fov });
    lastFit.direction.copy(directionToCamera);
    lastFit.orientation.copy(orientation);
    const view = {
      direction: directionToCamera,
      target: aircraft.getWorldPosition(aircraftPosition),
      viewport: { width, height },
      fraction: AIRPORT_VIEW.fill,
      fov,
    };
    const { length, span } = findAircraftProfile(aircraft) ?? DEFAULT_SIZE_M;
    lastFit.distance = fitCameraDistance(aircraft, view) ?? Math.max(length, span) * 4;
    return lastFit.distance;
  }

  function widenCameraLimits(distance: number): void {
    limitsBeforeAirportView ??= { minDistance: controls.minDistance, maxPolarAngle: controls.maxPolarAngle };
    controls.minDistance = AIRPORT_VIEW.minDistanceM;
    controls.maxPolarAngle = AIRPORT_VIEW.maxPolarAngle;
    controls.maxDistance = Math.max(controls.maxDistance, distance * AIRPORT_VIEW.maxDistanceFactor);
    const far = distance * AIRPORT_VIEW.farFactor;
    if (camera.far >= far) return;
    camera.far = far;
    camera.updateProjectionMatrix();
  }

  /** Restores the limits that the camera controls had before the view towards the airport changed them. */
  function restoreLimits(): void {
    if (!limitsBeforeAirportView) return;
    Object.assign(controls, limitsBeforeAirportView);
    limitsBeforeAirportView = null;
  }

  /**
   * Restores the limits of the camera controls, but widens them to include the present view. Otherwise the controls
   * would move the camera.
   */
  function restoreLimitsKeepingView({ minDistance, maxPolarAngle }: ControlLimits): void {
    offset.subVectors(camera.position, controls.target);
    const distance = offset.length();
    const polarAngle = Math.acos(MathUtils.clamp(offset.y / (distance || 1), -1, 1));
    controls.minDistance = Math.min(minDistance, distance);
    controls.maxPolarAngle = Math.max(maxPolarAngle, polarAngle);
  }

  /**
   * Makes the camera turn around a point in the centre of the view, as far away as the aircraft. Before, it turned
   * around the airport behind the aircraft.
   */
  function moveOrbitCentreToAircraftDepth(): void {
    const aircraft = getAircraft();
    const viewDirection = offset.subVectors(controls.target, camera.position).normalize();
    const depth = aircraft ? aircraft.getWorldPosition(aircraftPosition).sub(camera.position).dot(viewDirection) : 0;
    if (depth > 0) controls.target.copy(camera.position).addScaledVector(viewDirection, depth);
    controls.clearMotion();
  }

  function dispose(): void {
    if (disposed) return;
    disposed = true;
    window.removeEventListener('pagehide', onPageHide);
    restoreLimits();
    panel.dispose();
  }
  function onPageHide({ persisted }: PageTransitionEvent): void {
    if (!persisted) dispose();
  }
  window.addEventListener('pagehide', onPageHide);
  updatePanel();

  return {
    direction: chooseViewDirection,
    manual: onCameraMovedByUser,
    update,
    sync: updatePanel,
    dispose,
    airportPose: prepareAirportPose,
    get top() {
      return mode === 'top';
    },
    get free() {
      return mode === 'free';
    },
    get airport() {
      return mode === 'airport';
    },
    get airportCentre() {
      return airportCentre.clone();
    },
  };
}
