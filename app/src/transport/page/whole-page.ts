import { createMixedGuidance } from '../guidance/mixed/mixed-guidance';
import { createRailGuidance } from '../guidance/rail/rail-guidance';
import { createNativeTransportMap } from '../native/native-map';
import { createJourneysMode } from '../planner/journeys-mode';
import { createBusRoutePreview } from '../previews/bus-card';
import { createRoadRoutePreview } from '../previews/road-card';
import type { TransportPartFactories } from './parts';
import type { PageContext } from './session';
import { bindTransportPage } from './transport-page';

export const transportParts: TransportPartFactories = {
  createRailGuidance,
  createMixedGuidance,
  createJourneysMode,
  createBusRoutePreview,
  createRoadRoutePreview,
  createNativeTransportMap,
};

/** The page with all its parts. */
export const bindWholeTransportPage = (
  navigation: PageContext['navigation'],
  options: { streetMapTiles?: string | undefined },
): void => bindTransportPage(navigation, { ...transportParts, ...options });
