import { createMixedGuidance } from './guidance/mixed/mixed-guidance';
import { createRailGuidance } from './guidance/rail/rail-guidance';
import { createNativeTransportMap } from './native/native-map';
import type { TransportPartFactories } from './page/parts';
import { createJourneysMode } from './planner/journeys-mode';
import { createBusRoutePreview } from './previews/bus-card';
import { createRoadRoutePreview } from './previews/road-card';

export { bindTransportPage } from './page/transport-page';
export { searchTransportPlaces } from './planner/place-search';

export const transportParts: TransportPartFactories = {
  createRailGuidance,
  createMixedGuidance,
  createJourneysMode,
  createBusRoutePreview,
  createRoadRoutePreview,
  createNativeTransportMap,
};
