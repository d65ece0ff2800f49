// Not built yet: the panel of bus stops and arrivals. The page has no bus button.
import type { AirportCode } from '../../core/capabilities';
import type { SceneFeature } from '../../scene/contracts/scene-data';
import type { BusNetwork } from './stops';

export type BusPanelOptions = {
  airport: AirportCode;
  tools: HTMLElement | null;
  network: BusNetwork;
  stops: readonly SceneFeature[];
  onSelect(stopId: string): void;
  onRefresh(): Promise<void>;
};

export function bindBusPanel(_options: BusPanelOptions): { button: HTMLElement; panel: HTMLElement } | undefined {
  return undefined;
}

/** Where a stop is, its live arrivals, routes, notice and sources. */
export const busStopDetailMarkup = (_stop: SceneFeature, _network: BusNetwork): string => '';
