import { MathUtils, type Object3D, type PerspectiveCamera, Quaternion, Vector3 } from 'three';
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

export type AircraftViewPresets = {
  /** From the aircraft towards the camera. */
  direction(
    aircraft: Object3D,
    options: { candidate?: FollowCandidate | undefined; fallback: Vector3; key: string },
  ): Vector3;
  /** The user moved the camera. */
  manual(): void;
  update(dt: number, state: { busy: boolean }): void;
  sync(): void;
  dispose(): void;
  /** The view across the aircraft to the airport, while something is followed; valid until the next question. */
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
  apply(): void;
  applyAirport(pose: ViewPose): void;
  onFree(change: { manual: boolean }): void;
};

const KEY = 'airport-aircraft-view-v1';
const TURN_PER_S = MathUtils.degToRad(20);
const MAX_STEP_S = 0.1;
const MIN_TURN = 1e-8; // radians
const AIRPORT_VIEW = {
  fill: 0.45, // of the view's shorter side
  minDistanceM: 12,
  maxPolarAngle: Math.PI / 2 - 0.0001, // just above the horizon
  maxDistance: 1.2, // of the camera's distance from the airport's centre
  far: 2.5,
};
/** What an unknown aircraft measures, metres. */
const USUAL_M = { length: 40, span: 40, height: 12 };
/** A fitted distance holds while the aircraft is seen from nearly the same side. */
const SAME_SIDE = { directionDot: 0.999, turn: 0.045 };
const UP = new Vector3(0, 1, 0);

const isMode = (value: string | null): value is AircraftViewMode =>
  AIRCRAFT_VIEW_PRESETS.some(({ id }) => id === value);

/** From which side the camera watches the aircraft that it follows. The choice is kept on the device. */
export function createAircraftViewPresets({
  camera,
  controls,
  airportCentre = [0, 0, 0],
  viewport,
  getTarget,
  getAircraft,
  apply,
  applyAirport,
  onFree,
}: AircraftViewOptions): AircraftViewPresets {
  const centre = new Vector3(...airportCentre);
  const kept = readStored(KEY);
  let mode: AircraftViewMode = isMode(kept) ? kept : 'auto';
  let stored = isStorageReadable();
  let disposed = false;

  /** The angles in use, and for whom they were chosen. */
  let chosen: { angles: ViewAngles; key: string; aircraft: Object3D } | null = null;
  /** What the panel last told of. */
  const told = { kind: '', id: '', mode: '' };
  /** Limits of the controls as they were before the view towards the airport. */
  let limits: { minDistance: number; maxPolarAngle: number } | null = null;

  const panel = addAircraftViewPanel({ onChoose: choose, onOpen: sync });

  function sync(): void {
    panel.show({ mode, stored, following: getAircraft() !== null });
  }

  function store(): void {
    stored = writeStored(KEY, mode);
  }

  function direction(
    aircraft: Object3D,
    { candidate, fallback, key }: { candidate?: FollowCandidate | undefined; fallback: Vector3; key: string },
  ): Vector3 {
    if (mode === 'free' || mode === 'airport') return fallback;
    if (chosen?.key !== key || chosen.aircraft !== aircraft) {
      chosen = { angles: PRESET_VIEW_ANGLES[mode] ?? autoViewAngles(candidate), key, aircraft };
      sync();
    }
    return writeViewDirection(aircraft, chosen.angles, new Vector3());
  }

  function choose(next: AircraftViewMode): void {
    if (next !== 'airport') restoreLimits({ keepPose: next === 'free' });
    mode = next;
    chosen = null;
    store();
    if (mode === 'free' || mode === 'airport') onFree({ manual: false });
    if (mode === 'airport') {
      const pose = airportPose();
      if (pose) applyAirport(pose);
    } else if (mode !== 'free' && getAircraft()) apply();
    sync();
    if (getAircraft()) panel.closeIfNarrow();
  }

  function manual(): void {
    if (disposed || mode === 'free' || !getAircraft()) return;
    restoreLimits({ keepPose: true });
    mode = 'free';
    chosen = null;
    onFree({ manual: true });
    store();
    sync();
  }

  // ── Every frame ──

  const nose = new Vector3();
  const offset = new Vector3();

  function update(dt: number, { busy }: { busy: boolean }): void {
    if (disposed) return;
    const target = getTarget();
    const kind = target?.kind ?? '';
    const id = target?.id ?? '';
    if (kind !== told.kind || id !== told.id || mode !== told.mode) {
      Object.assign(told, { kind, id, mode });
      sync();
    }
    const aircraft = target && getAircraft();
    if (!aircraft) {
      if (limits) restoreLimits({ keepPose: false });
      chosen = null;
      return;
    }
    if (busy) return;
    if (mode === 'airport') {
      const { position, target: viewed } = airportPose()!;
      camera.position.copy(position);
      controls.target.copy(viewed);
    } else if (chosen?.aircraft === aircraft) followNose(aircraft, chosen.angles, dt);
  }

  /** Only the bearing: height and distance stay the user's. */
  function followNose(aircraft: Object3D, [turn]: ViewAngles, dt: number): void {
    offset.subVectors(camera.position, controls.target);
    if (Math.hypot(offset.x, offset.z) < 1e-4) return;
    writeNoseDirection(aircraft, nose);
    const missing = Math.atan2(-nose.z, nose.x) + MathUtils.degToRad(turn) - Math.atan2(-offset.z, offset.x);
    const step = MathUtils.clamp(dt, 0, MAX_STEP_S);
    const eased = Math.atan2(Math.sin(missing), Math.cos(missing)) * (1 - Math.exp(-step));
    const angle = MathUtils.clamp(eased, -TURN_PER_S * step, TURN_PER_S * step);
    if (Math.abs(angle) < MIN_TURN) return;
    camera.position.copy(controls.target).add(offset.applyAxisAngle(UP, angle));
  }

  // ── The view across the aircraft to the airport ──

  const pose: ViewPose = { position: new Vector3(), target: new Vector3() };
  const outwards = new Vector3();
  const place = new Vector3();
  const orientation = new Quaternion();
  const fitted = {
    aircraft: null as Object3D | null,
    width: 0,
    height: 0,
    fov: 0,
    direction: new Vector3(),
    orientation: new Quaternion(),
    distance: 0,
  };

  function airportPose(): ViewPose | null {
    const aircraft = getAircraft();
    if (!aircraft) return null;
    aircraft.getWorldPosition(place);
    outwards.subVectors(place, centre);
    if (outwards.length() < 1) writeNoseDirection(aircraft, outwards);
    outwards.normalize();

    const { height = USUAL_M.height, span = USUAL_M.span } = findAircraftProfile(aircraft) ?? {};
    pose.position.copy(place).addScaledVector(outwards, fittingDistance(aircraft));
    pose.position.y += Math.max(4, 0.5 * height, 0.2 * span);
    pose.target.copy(centre);
    allowAirportView(pose.position.distanceTo(centre));
    return pose;
  }

  /** From `outwards`; measured anew only when the aircraft shows another side. */
  function fittingDistance(aircraft: Object3D): number {
    const { width, height } = viewport();
    const fov = camera.getEffectiveFOV(); // with the zoom
    aircraft.getWorldQuaternion(orientation);
    const isSame =
      fitted.aircraft === aircraft &&
      fitted.width === width &&
      fitted.height === height &&
      fitted.fov === fov &&
      fitted.direction.dot(outwards) >= SAME_SIDE.directionDot &&
      fitted.orientation.angleTo(orientation) <= SAME_SIDE.turn;
    if (isSame) return fitted.distance;
    Object.assign(fitted, { aircraft, width, height, fov });
    fitted.direction.copy(outwards);
    fitted.orientation.copy(orientation);
    const seen = { direction: outwards, target: place, viewport: { width, height }, fraction: AIRPORT_VIEW.fill, fov };
    const { length, span } = findAircraftProfile(aircraft) ?? USUAL_M;
    fitted.distance = fitCameraDistance(aircraft, seen) ?? Math.max(length, span) * 4;
    return fitted.distance;
  }

  function allowAirportView(distance: number): void {
    limits ??= { minDistance: controls.minDistance, maxPolarAngle: controls.maxPolarAngle };
    controls.minDistance = AIRPORT_VIEW.minDistanceM;
    controls.maxPolarAngle = AIRPORT_VIEW.maxPolarAngle;
    controls.maxDistance = Math.max(controls.maxDistance, distance * AIRPORT_VIEW.maxDistance);
    const far = distance * AIRPORT_VIEW.far;
    if (camera.far >= far) return;
    camera.far = far;
    camera.updateProjectionMatrix();
  }

  /** With `keepPose` the picture stays as it is; the limits come back when the aircraft is lost. */
  function restoreLimits({ keepPose }: { keepPose: boolean }): void {
    if (!limits) return;
    if (!keepPose) {
      Object.assign(controls, limits);
      limits = null;
      return;
    }
    if (mode === 'airport') aimAtAircraft();
    offset.subVectors(camera.position, controls.target);
    const distance = offset.length();
    const polarAngle = Math.acos(MathUtils.clamp(offset.y / (distance || 1), -1, 1));
    controls.minDistance = Math.min(limits.minDistance, distance);
    controls.maxPolarAngle = Math.max(limits.maxPolarAngle, polarAngle);
  }

  /** Turning and zooming are to work round the aircraft, not round the airport behind it. */
  function aimAtAircraft(): void {
    const aircraft = getAircraft();
    offset.subVectors(controls.target, camera.position).normalize();
    const depth = aircraft ? aircraft.getWorldPosition(place).sub(camera.position).dot(offset) : 0;
    if (depth > 0) controls.target.copy(camera.position).addScaledVector(offset, depth);
    controls.clearMotion();
  }

  function dispose(): void {
    if (disposed) return;
    disposed = true;
    window.removeEventListener('pagehide', onPageHide);
    restoreLimits({ keepPose: false });
    panel.dispose();
  }
  function onPageHide({ persisted }: PageTransitionEvent): void {
    if (!persisted) dispose();
  }
  window.addEventListener('pagehide', onPageHide);
  sync();

  return {
    direction,
    manual,
    update,
    sync,
    dispose,
    airportPose,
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
      return centre.clone();
    },
  };
}
