import type { TransportPartFactories } from './page/parts';

export { bindTransportPage } from './page/transport-page';
export { searchTransportPlaces } from './planner/place-search';

// Not built yet: both guidances, the planner's journeys mode, the bus and road preview cards and the native map.
export const transportParts: TransportPartFactories = {};
