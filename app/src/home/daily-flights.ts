// Not built yet: the page with every flight of the day. Nothing opens it.
import type { HomeNavigation } from './navigation';

export function bindDailyFlights(_navigation: HomeNavigation): void {}
