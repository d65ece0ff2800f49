// Not built yet: sharing a picture of the scene, or a link to the airport.
import type { AppConfig } from './app-config';
import type { MapPackagesPlugin } from './map-packages';

export function installShareButton(_options: { airport: string; config: AppConfig; maps: MapPackagesPlugin }): void {}
