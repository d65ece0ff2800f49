// Not built yet: the running trains of the national railways, their labels and departure sounds.
import type { Vector3 } from 'three';
import type { AirportCode } from '../../core/capabilities';
import type { NationalRailModel, NationalTrain } from './layer';

export type NationalTrainLabels = { tick(nowMs: number): void; dispose(): void };

export function bindNationalTrainLabels(
  _airport: AirportCode,
  _rail: NationalRailModel,
  _makeLabel: (train: NationalTrain) => HTMLElement,
  _invalidate: () => void,
  _options: { audibleStation(): string | null },
): NationalTrainLabels {
  return { tick() {}, dispose() {} };
}

/** The high-speed station that is near enough to be heard. */
export function nearbyHighSpeedStation(
  _rail: NationalRailModel,
  _target: Vector3,
  _cameraPosition: Vector3,
): string | null {
  return null;
}
