import { updateAircraftLights } from '../../aircraft/aircraft-lights';
import { type AircraftModel, buildAircraftModel } from '../../aircraft/aircraft-model';
import { updateAircraftEngines } from '../../aircraft/engines/fans';
import { settleAircraftOnGround } from '../../aircraft/placement/model-placement';
import { markAsPickableOverlay, PAVEMENT_HEIGHT_M, setModelAttitude } from '../overlay-aircraft';
import type { FlightPlan } from './flight-plans';
import { areEnginesRunning, type SimulationState } from './simulation-state';
import { simulationPitch } from './timeline';

/** The simulated flight that the scene shows now. */
export type ShownFlight = {
  plan: FlightPlan;
  model: AircraftModel;
  /** Seconds into the flight's timeline. Falls behind the timetable while the flight has to wait. */
  elapsed: number;
  state: SimulationState;
  /** Phase text for cards and lists. */
  phase: string;
  /** Whether the flight is hidden and stopped, because an observed aircraft is near. */
  isNearObservedAircraft: boolean;
  /** Whether the flight is stopped, because its crew cannot take the next positions. */
  isBlockedByCrew: boolean;
};

/** What all simulated aircraft need to know about a frame. Times are in seconds. */
type AircraftFrame = { dt: number; time: number; night: boolean; areLightsEnabled: boolean };

const MOVES_ABOVE_KMH = 0.1;
const FIN_COLOR = 0x64879c; // no airline's colour, because the real aircraft is unknown

export function buildSimulatedAircraft({
  flight: { key, code, service_date: date },
  equipment,
}: FlightPlan): AircraftModel {
  const model = buildAircraftModel(equipment.model, FIN_COLOR, { inferred: true });
  markAsPickableOverlay(model, 'taichungSimulation', true);
  const timetableFlight = { key, code, date, equipment_basis: equipment.basis };
  Object.assign(model.userData, { positionKind: 'model_estimated', timetableFlight });
  return model;
}

// Reused in each frame, so that drawing allocates nothing
const engineInput = { ground: true, speed: 0, dt: 0, inferredParked: false, engineRunning: false };
const lightInput = {
  enabled: true,
  night: false,
  ground: true,
  speed: 0,
  height: 0,
  engineRunning: false,
  phase: '',
  groundDispatch: null as object | null,
  time: 0,
  project: false,
};

export function drawSimulatedAircraft({ model, plan, state, elapsed }: ShownFlight, frame: AircraftFrame): void {
  setModelAttitude(
    model,
    state.yaw,
    simulationPitch(state, plan.flight.direction, plan.equipment.model, elapsed),
    frame.dt,
  );
  model.position.set(state.position[0], 0, state.position[2]);
  settleAircraftOnGround(model, PAVEMENT_HEIGHT_M);
  model.position.y += state.height;

  const { ground, speed } = state;
  const enginesRun = areEnginesRunning(state);
  const hasStopped = ground && speed <= MOVES_ABOVE_KMH;
  engineInput.ground = ground;
  engineInput.speed = speed;
  engineInput.engineRunning = enginesRun;
  engineInput.inferredParked = hasStopped && !enginesRun;
  engineInput.dt = frame.dt;
  updateAircraftEngines(model, engineInput);
  lightInput.ground = ground;
  lightInput.speed = speed;
  lightInput.engineRunning = enginesRun;
  lightInput.enabled = frame.areLightsEnabled;
  lightInput.night = frame.night;
  lightInput.time = frame.time;
  lightInput.height = state.height;
  lightInput.phase = state.phase;
  lightInput.groundDispatch = state.groundDispatch;
  updateAircraftLights(model, lightInput);
}
