// Not built yet: the guide to the ways to and from an airport. Nothing opens it and no place is searched.
import type { HomeNavigation } from '../home/shell/navigation';

export function bindTransportPage(_navigation: HomeNavigation): void {}

/** `available` says whether the device can search places; the guide reads it when the page announces it. */
export const searchTransportPlaces = Object.assign(async (_query: string): Promise<readonly unknown[]> => [], {
  available: false,
});

export const createRoadHelpers = (): unknown => undefined;
