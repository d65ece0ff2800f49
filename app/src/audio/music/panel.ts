// Not built yet: the airport's playlist. The page has no music button.
import type { AppConfig } from '../../runtime/app-config';

export function bindAirportMusicPanel(_options: { airport: string; config: AppConfig }): void {}
