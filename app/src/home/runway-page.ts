// Not built yet: the movements on the runways.
import type { AppConfig } from '../runtime/app-config';
import type { HomeNavigation } from './navigation';

export function bindRunwaysPage(_config: AppConfig, _navigation: HomeNavigation): void {}
