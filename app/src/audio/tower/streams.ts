// Not built yet: live sound from the control towers. No airport has a stream.
import type { AirportCode } from '../../core/capabilities';

export type TowerStream = { name: string; featureId: string; videoId: string };

export const ATC_STREAMS: Readonly<Partial<Record<AirportCode, TowerStream>>> = Object.freeze({});
