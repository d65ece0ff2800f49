// Not built yet: the departures of a railway station. The board stays empty.
import type { AirportCode } from '../scene/capabilities';
import type { SceneFeature } from '../scene/scene-data';
import type { NationalRailModel } from './national-rail';

export type NationalRailBoard = { tick(nowMs: number, dt: number): void; close(): void };

export function openNationalRailBoard(
  _container: HTMLElement,
  _airport: AirportCode,
  _station: SceneFeature,
  _rail: NationalRailModel,
): NationalRailBoard {
  return { tick() {}, close() {} };
}
