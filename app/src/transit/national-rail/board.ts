// Not built yet: the departures of a railway station. The board stays empty.
import type { AirportCode } from '../../core/capabilities';
import type { SceneFeature } from '../../scene/contracts/scene-data';
import type { NationalRailModel } from './layer';

export type NationalRailBoard = { tick(nowMs: number, dt: number): void; close(): void };

export function openNationalRailBoard(
  _container: HTMLElement,
  _airport: AirportCode,
  _station: SceneFeature,
  _rail: NationalRailModel,
): NationalRailBoard {
  return { tick() {}, close() {} };
}
