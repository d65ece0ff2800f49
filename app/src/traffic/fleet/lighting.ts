import { type Camera, Group, type Object3D, SpotLight } from 'three';
import { lendSpotlights, updateAircraftLights } from '../../aircraft/aircraft-lights';
import type { AircraftModel } from '../../aircraft/aircraft-model';
import { updateAircraftEngines } from '../../aircraft/engines/fans';
import { updateThrustReversers } from '../../aircraft/engines/reversers';
import { POSE_GROUND_Y } from '../../aircraft/motion/aircraft-pose';
import { isGoAroundActive } from '../../aircraft/motion/runway/go-around';
import type { ApronTest } from '../../aircraft/placement/apron-test';
import type { ParkedAircraft } from '../stands/boarding-stands';
import { drawnSpeed, isOnGround, type TrafficAircraft } from './traffic-aircraft';

/** Beams are real lights, which every surface of the scene pays for. Two ATRs, of which one takes off, throw ten. */
const BEAMS = { aircraft: 2, lights: 10, reachM: 1400 };
const STANDING_KMH = 1;
const SAME_PLACE_M = 0.1;
const ENGINES_START_S = 120; // before departure

type AircraftLightingOptions = {
  camera: Camera;
  /** Takes the real lights of the beams; in the scene's frame. */
  nightLights: Object3D;
  /** Whether aircraft ever come here. */
  hasTraffic: boolean;
  isOnApron: ApronTest;
  isNight(): boolean;
  isLightingEnabled(): boolean;
};

type LightingFrame = { dt: number; wallSeconds: number };

export type AircraftLighting = ReturnType<typeof createAircraftLighting>;

/** Runs reversers, engines and lights of all aircraft, and picks those whose lamps light the ground. */
export function createAircraftLighting({
  camera,
  nightLights,
  hasTraffic,
  isOnApron,
  isNight,
  isLightingEnabled,
}: AircraftLightingOptions) {
  const aprons = new WeakMap<AircraftModel, { x: number; z: number; onApron: boolean }>();
  const point: [number, number, number] = [0, 0, 0];

  // Filled anew for each aircraft, so that a frame allocates nothing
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

  /** A place is looked up again only when the aircraft has moved away from it. */
  function standsOnApron(object: AircraftModel): boolean {
    const { x, y, z } = object.position;
    let known = aprons.get(object);
    if (!known) {
      known = { x: Number.NaN, z: Number.NaN, onApron: false };
      aprons.set(object, known);
    }
    if (!(Math.abs(known.x - x) < SAME_PLACE_M && Math.abs(known.z - z) < SAME_PLACE_M)) {
      known.x = point[0] = x;
      known.z = point[2] = z;
      point[1] = y;
      known.onApron = isOnApron(point);
    }
    return known.onApron;
  }

  // ── The nearest aircraft at night ──

  const projecting: (AircraftModel | null)[] = new Array(BEAMS.aircraft).fill(null);
  const distances: number[] = new Array(BEAMS.aircraft).fill(Infinity);

  function consider(object: AircraftModel): void {
    const { visible, position, userData } = object;
    if (!visible || (userData as { modelOccluded?: boolean }).modelOccluded) return;
    const distance = position.distanceTo(camera.position);
    if (distance >= BEAMS.reachM) return;
    let rank = BEAMS.aircraft;
    while (rank > 0 && distance < distances[rank - 1]) rank -= 1;
    for (let index = BEAMS.aircraft - 1; index > rank; index -= 1) {
      projecting[index] = projecting[index - 1];
      distances[index] = distances[index - 1];
    }
    if (rank === BEAMS.aircraft) return;
    projecting[rank] = object;
    distances[rank] = distance;
  }

  const lent = new Group();
  lent.name = 'Beams of the nearest aircraft';
  const beams = Array.from({ length: hasTraffic ? BEAMS.lights : 0 }, () => new SpotLight(0xffffff, 0));
  for (const light of beams) lent.add(light, light.target);
  nightLights.add(lent);

  function choose(flights: Iterable<TrafficAircraft>, parked: Iterable<ParkedAircraft>): void {
    projecting.fill(null);
    distances.fill(Infinity);
    if (!isNight()) return;
    for (const { object } of flights) consider(object);
    for (const { object } of parked) consider(object);
  }

  /** Once all aircraft are lit. Lights that nobody needs stay in the scene, dark. */
  function project(): void {
    let next = 0;
    for (const object of projecting) if (object) next = lendSpotlights(object, beams, next);
    for (; next < beams.length; next += 1) beams[next].intensity = 0;
  }

  // ── One aircraft ──

  function updateFlight(aircraft: TrafficAircraft, { dt, wallSeconds }: LightingFrame): void {
    const { object, renderState, visibility, modelOccluded } = aircraft;
    const { lost } = visibility;
    const ground = isOnGround(aircraft);
    const speed = drawnSpeed(aircraft);
    if (renderState) {
      reversers.dt = dt;
      reversers.lost = lost;
      reversers.goAround = isGoAroundActive(aircraft);
      updateThrustReversers(object, renderState, reversers);
    }
    if (!lost) {
      engines.ground = ground;
      engines.speed = speed;
      engines.onApron = ground && speed < STANDING_KMH && standsOnApron(object);
      engines.inferredParked = false;
      engines.engineRunning = undefined;
      engines.dt = dt;
      updateAircraftEngines(object, engines);
    }
    lights.enabled = isLightingEnabled() && !lost && !modelOccluded; // a marker carries no lights
    lights.night = isNight();
    lights.ground = ground;
    lights.speed = speed;
    lights.height = Math.max(0, (renderState?.position[1] ?? object.position.y) - POSE_GROUND_Y);
    lights.inferred = false;
    lights.time = wallSeconds;
    lights.project = projecting.includes(object);
    lights.engineRunning = undefined;
    lights.phase = renderState?.phase;
    lights.groundDispatch = renderState?.groundDispatch;
    updateAircraftLights(object, lights);
  }

  function updateParked(parked: ParkedAircraft, now: number, { dt, wallSeconds }: LightingFrame): void {
    const { object, flight, syncedAt, groundHold, groundPlan, departurePlan } = parked;
    const speed = groundPlan?.speed ?? 0;
    const secondsLeft = (flight.seconds ?? Infinity) - (now - syncedAt);
    const leaves = Boolean(departurePlan);
    const rests = !leaves || groundPlan?.holding === true;
    const startsSoon = secondsLeft <= ENGINES_START_S;
    engines.ground = true;
    engines.speed = speed;
    engines.onApron = standsOnApron(object);
    engines.engineRunning = !groundHold && (leaves || startsSoon);
    engines.inferredParked = rests && !engines.engineRunning;
    engines.dt = dt;
    updateAircraftEngines(object, engines);

    lights.enabled = isLightingEnabled();
    lights.night = isNight();
    lights.ground = true;
    lights.speed = speed;
    lights.height = 0;
    lights.inferred = rests;
    lights.time = wallSeconds;
    lights.project = projecting.includes(object);
    lights.engineRunning = !groundHold && (leaves || (!groundPlan?.holding && startsSoon));
    lights.phase = groundPlan?.phase;
    lights.groundDispatch = groundPlan?.groundDispatch;
    updateAircraftLights(object, lights);
  }

  return { choose, updateFlight, updateParked, project };
}
