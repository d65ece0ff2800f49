import type { AirportCode } from '../app/src/core/capabilities';
import { geoToScene, type SceneGeoFrame } from '../app/src/core/geo-frame';
import type { PlanPoint } from '../app/src/scene/contracts/scene-data';

export type AirportFrame = {
  coordinate_frame: 'legacy-equirectangular-v1' | 'wgs84-enu-surface-v1';
  origin: { lat: number; lon: number; elevation_m?: number };
  bearing: number;
};

/** Every position that the app ships for an airport, in data or in code, is measured in this frame. */
export const FRAMES: Record<AirportCode, AirportFrame> = {
  RCTP: { coordinate_frame: 'legacy-equirectangular-v1', origin: { lat: 25.077, lon: 121.232 }, bearing: 53 },
  RCSS: { coordinate_frame: 'legacy-equirectangular-v1', origin: { lat: 25.06972222, lon: 121.5525 }, bearing: 90 },
  RCKH: { coordinate_frame: 'legacy-equirectangular-v1', origin: { lat: 22.57694444, lon: 120.35027778 }, bearing: 90 },
  RCMQ: {
    coordinate_frame: 'wgs84-enu-surface-v1',
    origin: { lat: 24.265, lon: 120.62083333333332, elevation_m: 202.692 },
    bearing: 176.69,
  },
};

/** Turns map positions [longitude, latitude] into scene metres [x, z] of an airport, unrounded. */
export type Projector = (position: readonly number[]) => PlanPoint;

export function projectorOf(icao: AirportCode): Projector {
  const frame: SceneGeoFrame = { icao, ...FRAMES[icao] };
  return ([longitude, latitude]) => geoToScene({ latitude, longitude }, frame);
}
