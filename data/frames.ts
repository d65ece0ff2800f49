import type { AirportCode } from '../app/src/core/capabilities';
import { geoToScene, type SceneGeoFrame } from '../app/src/core/geo-frame';
import type { PlanPoint } from '../app/src/core/plan';

export type AirportFrame = {
  coordinate_frame: 'legacy-equirectangular-v1' | 'wgs84-enu-surface-v1';
  origin: { lat: number; lon: number; elevation_m?: number };
  bearing: number;
};

/**
 * The coordinate frame of each airport's scene. All positions of the airport are in metres of this frame, in data as in
 * code.
 */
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

/** Converts [longitude, latitude] into an airport's scene metres [x, z], unrounded. */
export type Projector = (position: readonly number[]) => PlanPoint;

export function projectorOf(icao: AirportCode): Projector {
  const frame: SceneGeoFrame = { icao, ...FRAMES[icao] };
  return ([longitude, latitude]) => geoToScene({ latitude, longitude }, frame);
}

const METRES_PER_DEGREE = 111_320;
// Each round divides the remaining error by about 100. After four, even the horizon is exact to a millimetre.
const CORRECTION_ROUNDS = 4;

/** Returns the inverse of the projector, from scene metres to [longitude, latitude]. */
export function unprojectorOf(icao: AirportCode): (point: readonly number[]) => [number, number] {
  const { origin, bearing, coordinate_frame } = FRAMES[icao];
  const sin = Math.sin((bearing * Math.PI) / 180);
  const cos = Math.cos((bearing * Math.PI) / 180);
  const metresPerLongitude = METRES_PER_DEGREE * Math.cos((origin.lat * Math.PI) / 180);
  /**
   * Moves a position by `x` and `z` metres along the scene's axes. Over long distances this is exact only in
   * equirectangular frames.
   */
  const movePosition = ([longitude, latitude]: readonly number[], x: number, z: number): [number, number] => [
    longitude + (x * sin + z * cos) / metresPerLongitude,
    latitude + (x * cos - z * sin) / METRES_PER_DEGREE,
  ];
  const project = projectorOf(icao);
  const isFlat = coordinate_frame === 'legacy-equirectangular-v1';
  return ([x, z]) => {
    let position = movePosition([origin.lon, origin.lat], x, z);
    for (let round = 0; round < (isFlat ? 0 : CORRECTION_ROUNDS); round++) {
      const [reachedX, reachedZ] = project(position);
      position = movePosition(position, x - reachedX, z - reachedZ);
    }
    return position;
  };
}
