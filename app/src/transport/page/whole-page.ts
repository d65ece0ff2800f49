/*
 * Gathers the factories for guidance, trip planning, previews and the native map into one object,
 * then passes them to `bindTransportPage` together with the caller's map tile option.
 */
import { createMixedGuidance } from '../guidance/mixed/mixed-guidance';
import { createRailGuidance } from '../guidance/rail/rail-guidance';
import { createNativeTransportMap } from '../native/native-map';
import { createMixedTripPlanner } from '../planner/mixed-trip-planner';
import { createBusRoutePreview } from '../previews/bus-card';
import { createRoadRoutePreview } from '../previews/road-card';
import type { TransportPartFactories } from './parts';
import type { PageContext } from './session';
import { bindTransportPage } from './transport-page';

/**
 * The random walk test spreads this object and replaces only `createNativeTransportMap`, to supply
 * its own plugin `api`, so a factory added here also runs in those walks.
 */
export const transportPartFactories: TransportPartFactories = {
  createRailGuidance,
  createMixedGuidance,
  createMixedTripPlanner,
  createBusRoutePreview,
  createRoadRoutePreview,
  createNativeTransportMap,
};

/** Creates the transport page with all optional parts. */
export const bindTransportPageWithAllParts = (
  navigation: PageContext['navigation'],
  options: { streetMapTiles?: string | undefined },
): void => bindTransportPage(navigation, { ...transportPartFactories, ...options });
