import { MathUtils } from 'three';
import type { ScenePoint } from '../../aircraft/motion/aircraft-pose';
import { geoToScene } from '../../core/geo-frame';
import type { WritablePoint } from '../../core/plan';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { GroundHeight } from '../../scene/contracts/scene-model';
import type { ObservationRow } from '../../traffic/feed/taichung-observations';
import { RUNWAY_REFS, type RunwayPaths } from '../timetable/runway-paths';
import { MAX_HEIGHT_M, PRESSURE_ALTITUDE } from './rows';
import type { SurfaceAt } from './surfaces';

const IN_LINE = { cosine: Math.cos(MathUtils.degToRad(20)), besideM: 100, beforeM: 6500, beyondM: 1600 };
/** Lower than `minM` aircraft fly only over the runway; a report that says much less is not believed at all. */
const LOW = { minM: 2, belowGroundM: 15 };
const REFERENCES: readonly unknown[] = [PRESSURE_ALTITUDE, '幾何高度 AMSL'];
const WAY_SAMPLES = 4;

/** Where an aircraft can be at all: on the ground only on pavement, and low only in line with the runway. */
export function createPlacement(routes: RunwayPaths, surface: SurfaceAt, terrainHeight: GroundHeight) {
  const probe: WritablePoint = [0, 0];

  function surfaceAt(x: number, z: number) {
    probe[0] = x;
    probe[1] = z;
    return surface(probe);
  }

  /** Metres from the start of the runway that the aircraft is in line with; NaN when there is none. */
  function alongRunway(x: number, z: number, yaw: number): number {
    for (const ref of RUNWAY_REFS) {
      const { a, u, length } = routes[ref];
      const along = (x - a[0]) * u[0] + (z - a[1]) * u[1];
      const beside = Math.abs((x - a[0]) * u[1] - (z - a[1]) * u[0]);
      const isHeaded = Math.cos(yaw) * u[0] - Math.sin(yaw) * u[1] > IN_LINE.cosine;
      if (isHeaded && beside < IN_LINE.besideM && along > -IN_LINE.beforeM && along < length + IN_LINE.beyondM)
        return along;
    }
    return Number.NaN;
  }

  /** The height at which something in the air is drawn; NaN where nothing flies so low. */
  function flyingHeight(x: number, y: number, z: number, yaw: number): number {
    const ground = terrainHeight(x, z);
    if (y > ground + LOW.minM) return y;
    return Number.isNaN(alongRunway(x, z, yaw)) || !surfaceAt(x, z) ? Number.NaN : Math.max(y, ground);
  }

  return {
    surfaceAt,
    alongRunway,
    flyingHeight,
    /** Whether the straight way to a place, and the place, are paved. */
    isPavedWay(from: ScenePoint, to: ScenePoint): boolean {
      for (let step = 1; step <= WAY_SAMPLES; step++) {
        const share = step / WAY_SAMPLES;
        if (!surfaceAt(MathUtils.lerp(from[0], to[0], share), MathUtils.lerp(from[2], to[2], share))) return false;
      }
      return true;
    },
    /** Where a fix enters the track; null when it adds nothing. `y` counts only in the air. */
    placeFix([x, y, z]: ScenePoint, yaw: number, onGround: boolean): ScenePoint | null {
      const ground = terrainHeight(x, z);
      if (!Number.isFinite(ground)) return null;
      if (onGround) return surfaceAt(x, z) ? [x, ground, z] : null;
      if (!(y <= MAX_HEIGHT_M && y >= ground - LOW.belowGroundM)) return null;
      const height = flyingHeight(x, y, z, yaw);
      return Number.isNaN(height) ? null : [x, height, z];
    },
  };
}

/** As a row tells it; y is NaN where its altitude is missing or of an unknown reference. */
export function reportedPlace(row: ObservationRow, frame: AirportSceneData['meta']): ScenePoint {
  const { candidate_position: candidate, reported_altitude_reference: reference } = row;
  const [x, z] = row.horizontal_position ?? (candidate ? [candidate[0], candidate[2]] : geoToScene(row, frame));
  const altitude = REFERENCES.includes(reference) ? row.reported_altitude_m : undefined;
  return [x, (altitude ?? Number.NaN) - (row.nominal_origin_m ?? Number.NaN), z];
}
