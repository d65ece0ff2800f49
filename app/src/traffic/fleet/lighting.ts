import { type Camera, Group, type Object3D, SpotLight } from 'three';
import { assignSpotlights, updateAircraftLights } from '../../aircraft/aircraft-lights';
import type { AircraftModel } from '../../aircraft/aircraft-model';
import { updateAircraftEngines } from '../../aircraft/engines/fans';
import { updateThrustReversers } from '../../aircraft/engines/reversers';
import { POSE_GROUND_Y } from '../../aircraft/motion/aircraft-pose';
import { isGoAroundActive } from '../../aircraft/motion/runway/go-around';
import type { ApronTest } from '../../aircraft/placement/apron-test';
import type { ParkedAircraft } from '../stands/boarding-stands';
import { drawnSpeed, isOnGround, type TrafficAircraft } from './traffic-aircraft';

/**
 * Light beams of the aircraft closest to the camera. They are real lights, and each of them slows down drawing. Two
 * ATRs, one of them taking off, need ten lights.
 */
const BEAMS = { maxAircraft: 2, lightCount: 10, reachM: 1400 };
const STANDING_KMH = 1;
const MIN_MOVE_M = 0.1;
const ENGINE_START_S = 120; // before the departure

type AircraftLightingOptions = {
  camera: Camera;
  /** The light sources of the aircraft's beams are added to this object. It uses scene coordinates. */
  nightLights: Object3D;
  /** Whether reported aircraft are drawn at this airport. */
  hasTraffic: boolean;
  isOnApron: ApronTest;
  isNight(): boolean;
  isLightingEnabled(): boolean;
};

type LightingFrame = { dt: number; monotonicS: number };

export type AircraftLighting = ReturnType<typeof createAircraftLighting>;

/**
 * Updates thrust reversers, engines and lights of all aircraft. At night, the nearest aircraft also light the ground.
 */
export function createAircraftLighting({
  camera,
  nightLights,
  hasTraffic,
  isOnApron,
  isNight,
  isLightingEnabled,
}: AircraftLightingOptions) {
  const apronLookups = new WeakMap<AircraftModel, { x: number; z: number; onApron: boolean }>();
  const point: [number, number, number] = [0, 0, 0];

  // These records are reused for each aircraft, so that a frame allocates nothing.
  const reversers = { dt: 0, lost: false, goAround: false };
  const engines = {
    ground: true,
    speed: 0,
    onApron: false,
    inferredParked: false,
    engineRunning: undefined as boolean | undefined,
    dt: 0,
  };
  const lights = {
    enabled: true,
    night: false,
    ground: true,
    speed: 0,
    height: 0,
    inferred: false,
    time: 0,
    project: false,
    engineRunning: undefined as boolean | undefined,
    phase: undefined as string | undefined,
    groundDispatch: undefined as object | null | undefined,
  };

  /** Whether the aircraft is on an apron. Checked again only after the aircraft has moved. */
  function isAircraftOnApron(object: AircraftModel): boolean {
    const { x, y, z } = object.position;
    const lastLookup = apronLookups.get(object);
    const hasStayed = lastLookup && Math.abs(lastLookup.x - x) < MIN_MOVE_M && Math.abs(lastLookup.z - z) < MIN_MOVE_M;
    if (hasStayed) return lastLookup.onApron;

    const lookup = lastLookup ?? { x, z, onApron: false };
    apronLookups.set(object, lookup);
    lookup.x = x;
    lookup.z = z;
    point[0] = x;
    point[1] = y;
    point[2] = z;
    lookup.onApron = isOnApron(point);
    return lookup.onApron;
  }

  // ── Aircraft that light the ground at night ──

  /** The aircraft that light the ground, the nearest one first. An unused slot has no model. */
  const beamSlots = Array.from({ length: BEAMS.maxAircraft }, () => ({
    object: null as AircraftModel | null,
    distance: BEAMS.reachM,
  }));

  function clearBeamSlots(): void {
    for (const slot of beamSlots) {
      slot.object = null;
      slot.distance = BEAMS.reachM;
    }
  }

  /** Replaces the farthest aircraft in `beamSlots` if this aircraft is nearer to the camera. */
  function addIfNearer(object: AircraftModel): void {
    const isShownAsMarker = (object.userData as { modelOccluded?: boolean }).modelOccluded;
    if (!object.visible || isShownAsMarker) return;
    const distance = object.position.distanceTo(camera.position);
    let index = BEAMS.maxAircraft - 1;
    const slot = beamSlots[index];
    if (distance >= slot.distance) return;
    slot.object = object;
    slot.distance = distance;
    // moves the slot forwards, past those that are farther away
    for (; index > 0 && distance < beamSlots[index - 1].distance; index -= 1) {
      beamSlots[index] = beamSlots[index - 1];
      beamSlots[index - 1] = slot;
    }
  }

  function hasBeams(object: AircraftModel): boolean {
    for (const slot of beamSlots) if (slot.object === object) return true;
    return false;
  }

  const beamGroup = new Group();
  beamGroup.name = 'Beams of the nearest aircraft';
  const beams = Array.from({ length: hasTraffic ? BEAMS.lightCount : 0 }, () => new SpotLight(0xffffff, 0));
  for (const light of beams) beamGroup.add(light, light.target);
  nightLights.add(beamGroup);

  function chooseAircraftWithBeams(flights: Iterable<TrafficAircraft>, parked: Iterable<ParkedAircraft>): void {
    clearBeamSlots();
    if (!isNight()) return;
    for (const { object } of flights) addIfNearer(object);
    for (const { object } of parked) addIfNearer(object);
  }

  /** Call this after all aircraft were updated. Unused lights stay in the scene, with intensity 0. */
  function updateBeams(): void {
    let usedBeamCount = 0;
    for (const { object } of beamSlots) {
      if (object) usedBeamCount = assignSpotlights(object, beams, usedBeamCount);
    }
    for (let unused = usedBeamCount; unused < beams.length; unused += 1) beams[unused].intensity = 0;
  }

  // ── Engines and lights of one aircraft ──

  function updateFlight(aircraft: TrafficAircraft, { dt, monotonicS }: LightingFrame): void {
    const { object, renderState, visibility, modelOccluded: isShownAsMarker } = aircraft;
    const { lost: haveReportsEnded } = visibility;
    const ground = isOnGround(aircraft);
    const speed = drawnSpeed(aircraft);
    if (renderState) {
      reversers.dt = dt;
      reversers.lost = haveReportsEnded;
      reversers.goAround = isGoAroundActive(aircraft);
      updateThrustReversers(object, renderState, reversers);
    }
    if (!haveReportsEnded) {
      engines.ground = ground;
      engines.speed = speed;
      engines.onApron = ground && speed < STANDING_KMH && isAircraftOnApron(object);
      engines.inferredParked = false;
      engines.engineRunning = undefined;
      engines.dt = dt;
      updateAircraftEngines(object, engines);
    }
    lights.enabled = isLightingEnabled() && !haveReportsEnded && !isShownAsMarker;
    lights.night = isNight();
    lights.ground = ground;
    lights.speed = speed;
    lights.height = Math.max(0, (renderState?.position[1] ?? object.position.y) - POSE_GROUND_Y);
    lights.inferred = false;
    lights.time = monotonicS;
    lights.project = hasBeams(object);
    lights.engineRunning = undefined;
    lights.phase = renderState?.phase;
    lights.groundDispatch = renderState?.groundDispatch;
    updateAircraftLights(object, lights);
  }

  function updateParked(parked: ParkedAircraft, now: number, { dt, monotonicS }: LightingFrame): void {
    const { object, flight, syncedAt, groundHold: hasDeparted, groundPlan, departurePlan } = parked;
    const speed = groundPlan?.speed ?? 0;
    const secondsLeft = (flight.seconds ?? Infinity) - (now - syncedAt);
    const isDeparting = Boolean(departurePlan);
    const isStationary = !isDeparting || groundPlan?.holding === true;
    const startsSoon = secondsLeft <= ENGINE_START_S;
    engines.ground = true;
    engines.speed = speed;
    engines.onApron = isAircraftOnApron(object);
    engines.engineRunning = !hasDeparted && (isDeparting || startsSoon);
    engines.inferredParked = isStationary && !engines.engineRunning;
    engines.dt = dt;
    updateAircraftEngines(object, engines);

    lights.enabled = isLightingEnabled();
    lights.night = isNight();
    lights.ground = true;
    lights.speed = speed;
    lights.height = 0;
    lights.inferred = isStationary;
    lights.time = monotonicS;
    lights.project = hasBeams(object);
    lights.engineRunning = !hasDeparted && (isDeparting || (!groundPlan?.holding && startsSoon));
    lights.phase = groundPlan?.phase;
    lights.groundDispatch = groundPlan?.groundDispatch;
    updateAircraftLights(object, lights);
  }

  return { chooseAircraftWithBeams, updateFlight, updateParked, updateBeams };
}
