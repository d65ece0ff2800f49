import { BufferAttribute, type Object3D } from 'three';
import { clampTimeStep } from '../../../aircraft/motion/motion-units';
import { distance, isPlanPoint, type PlanPoint, type Polyline } from '../../../core/plan';
import { addShaderPatch } from '../geometry/shader-patch';
import { createSoftLights, type SoftLightSource, type SoftLights } from './soft-lights';

export type LitRunway = {
  points?: Polyline;
  width?: number;
  /** The designators of both ends, joined by a slash. */
  name?: string;
  thresholds?: readonly { ref: string; point: PlanPoint }[];
};

export type RunwayFlasherLights = {
  thresholdRef: string;
  night(on: boolean): void;
  update(dt: number): void;
};
export type ApproachLights = RunwayFlasherLights & { bars: SoftLights; sequence: SoftLights; length: number };
export type ThresholdFlashers = RunwayFlasherLights & { points: SoftLights };

type FlasherOptions = { thresholdRef: string; height?(x: number, z: number): number; name?: string };

const STATION_SPACING_M = 30;
const BARRETTE = { offsetsM: [-3, -1.5, 0, 1.5, 3], liftM: 0.65, color: 0xfff5e5, flashColor: 0xeaf4ff };
const IDENTIFICATION_LIGHTS = { beyondEdgeM: 4, liftM: 0.7 };
const STEADY_LOOK = { size: 5.5, minPixels: 2.5, maxPixels: 9, brightness: 1.8 };
const SEQUENCE_LOOK = { size: 7, minPixels: 3, maxPixels: 11, brightness: 2.2 };
const IDENTIFICATION_LOOK = { size: 8, minPixels: 4, maxPixels: 13, brightness: 2.3 };
/** Flashes per second, and the duration of a flash as a share of the time from one to the next, as GLSL literals. */
const FLASH = { perSecond: '2.0', durationShare: '0.12' };
const CLOCK = { maxStepS: 1, wrapS: 30 }; // wraps after a whole number of flashes, so that none is cut short

/**
 * Adds approach lights on the extended centre line: steady bars, and a flash that runs towards the threshold twice a
 * second. They are hidden until `night(true)`.
 */
export function buildApproachLights(
  group: Object3D,
  runway: LitRunway,
  {
    thresholdRef,
    length = 720,
    height = () => 0,
    name = 'Sequenced approach lights',
  }: FlasherOptions & { length?: number },
): ApproachLights | null {
  const threshold = createThresholdCoordinates(runway, thresholdRef);
  if (!threshold || !Number.isFinite(length) || length < STATION_SPACING_M) return null;
  const steady: SoftLightSource[] = [];
  const flashing: SoftLightSource[] = [];
  const phases: number[] = [];
  for (let station = STATION_SPACING_M; station <= length; station += STATION_SPACING_M) {
    const y = height(...threshold.positionAt(station, 0)) + BARRETTE.liftM;
    for (const offset of BARRETTE.offsetsM) steady.push(threshold.createLight(station, offset, y, BARRETTE.color));
    flashing.push(threshold.createLight(station, 0, y, BARRETTE.flashColor));
    phases.push((length - station) / Math.max(1, length - STATION_SPACING_M));
  }
  const bars = createSoftLights(steady, STEADY_LOOK);
  bars.name = `${name} steady barrettes`;
  const sequence = createSoftLights(flashing, SEQUENCE_LOOK);
  sequence.name = `${name} sequenced flashers`;
  return { thresholdRef, bars, sequence, length, ...addFlashersAndSteadyLights(group, sequence, phases, [bars]) };
}

/** Adds two white lights beside a threshold, which flash together. They are hidden until `night(true)`. */
export function buildThresholdFlashers(
  group: Object3D,
  runway: LitRunway,
  { thresholdRef, height = () => 0, name = 'Runway threshold identification lights' }: FlasherOptions,
): ThresholdFlashers | null {
  const threshold = createThresholdCoordinates(runway, thresholdRef);
  if (!threshold) return null;
  const halfSpacing = (runway.width ?? 0) / 2 + IDENTIFICATION_LIGHTS.beyondEdgeM;
  const points = createSoftLights(
    [-halfSpacing, halfSpacing].map((offset) =>
      threshold.createLight(
        0,
        offset,
        height(...threshold.positionAt(0, offset)) + IDENTIFICATION_LIGHTS.liftM,
        0xffffff,
      ),
    ),
    IDENTIFICATION_LOOK,
  );
  points.name = name;
  const phases = [0, 0]; // both flash at the same time
  return { thresholdRef, points, ...addFlashersAndSteadyLights(group, points, phases) };
}

/**
 * Returns two functions for positions relative to a threshold. One converts such a position into scene coordinates, the
 * other creates a light there. `outwardM` is the distance before the threshold, on the side from which aircraft arrive,
 * `acrossM` the distance from the centre line. Returns null if the runway has no length.
 */
function createThresholdCoordinates(runway: LitRunway, thresholdRef: string) {
  const { points = [] } = runway;
  if (points.length < 2) return null;
  const [start, end] = points;
  const length = distance(end, start);
  if (!Number.isFinite(length) || length < 1) return null;
  const [axisX, axisZ] = [(end[0] - start[0]) / length, (end[1] - start[1]) / length];
  const threshold = findThreshold(runway, points, thresholdRef);
  const [x, z] = threshold.point;
  const outward = threshold.isAtStart ? -1 : 1;
  const [outX, outZ] = [axisX * outward, axisZ * outward];

  const positionAt = (outwardM: number, acrossM: number): [x: number, z: number] => [
    x + outX * outwardM - axisZ * acrossM,
    z + outZ * outwardM + axisX * acrossM,
  ];
  const createLight = (outwardM: number, acrossM: number, y: number, color: number): SoftLightSource => {
    const [lightX, lightZ] = positionAt(outwardM, acrossM);
    return { position: [lightX, y, lightZ], color, direction: [outX, 0, outZ] };
  };
  return { positionAt, createLight };
}

/**
 * Finds the threshold with a designator such as "05L". If the map lacks this threshold, its end of the runway follows
 * from the order of the designators in the runway's name ("05L/23R").
 */
function findThreshold({ name = '', thresholds = [] }: LitRunway, runwayEnds: Polyline, thresholdRef: string) {
  const mappedIndex = thresholds.findIndex(({ ref }) => ref === thresholdRef);
  if (mappedIndex >= 0) {
    const { point } = thresholds[mappedIndex];
    return { point: isPlanPoint(point) ? point : runwayEnds[mappedIndex], isAtStart: mappedIndex === 0 };
  }
  const isAtStart = name.split('/')[0] === thresholdRef;
  return { point: runwayEnds[isAtStart ? 0 : 1], isAtStart };
}

/** Adds flashing lights, each with its phase in the cycle, and steady lights that are switched together with them. */
export function addFlashersAndSteadyLights(
  group: Object3D,
  flashers: SoftLights,
  phases: number[],
  steady: SoftLights[] = [],
) {
  const sequenceTime = { value: 0 };
  flashers.geometry.setAttribute('flashPhase', new BufferAttribute(new Float32Array(phases), 1));
  flashers.material.uniforms.sequenceTime = sequenceTime;
  const flash = `max(0.0, 1.0 - fract(${FLASH.perSecond} * sequenceTime - flashPhase) / ${FLASH.durationShare})`;
  // The shader of soft lights computes a light's opacity from `sector`, which depends on the direction in which the
  // light shines. Here `sector` is also multiplied by the brightness of the flash.
  addShaderPatch(flashers.material, 'sequenced-flash', (shader) => {
    shader.vertexShader = shader.vertexShader
      .replace('void main() {', 'attribute float flashPhase;\nuniform float sequenceTime;\nvoid main() {')
      .replace('vOpacity = sector', `sector *= ${flash};\n  vOpacity = sector`);
  });
  const allLights = [...steady, flashers];
  for (const lights of allLights) lights.userData.runtimeLighting = true;
  group.add(...allLights);

  function setNight(isNight: boolean): void {
    for (const lights of allLights) lights.visible = isNight;
  }
  function update(dt: number): void {
    if (flashers.visible) sequenceTime.value = (sequenceTime.value + clampTimeStep(dt, CLOCK.maxStepS)) % CLOCK.wrapS;
  }
  setNight(false);
  return { night: setNight, update };
}
