import { createMixedGuidance } from './guidance/mixed/mixed-guidance';
import { createRailGuidance } from './guidance/rail/rail-guidance';
import type { TransportPartFactories } from './page/parts';
import { createJourneysMode } from './planner/journeys-mode';

export { bindTransportPage } from './page/transport-page';
export { searchTransportPlaces } from './planner/place-search';

// Not built yet: the bus and road preview cards and the native map.
export const transportParts: TransportPartFactories = { createRailGuidance, createMixedGuidance, createJourneysMode };
