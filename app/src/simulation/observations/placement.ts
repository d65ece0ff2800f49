import { MathUtils } from 'three';
import type { ScenePoint } from '../../aircraft/motion/aircraft-pose';
import { geoToScene } from '../../core/geo-frame';
import type { PlanPoint, WritablePoint } from '../../core/plan';
import type { AirportSceneData } from '../../scene/contracts/scene-data';
import type { GroundHeight } from '../../scene/contracts/scene-model';
import type { ObservationRow } from '../../traffic/feed/taichung-observations';
import { distanceAlong, RUNWAY_REFS, type RunwayPaths } from '../timetable/runway-paths';
import { MAX_ALTITUDE_M, PRESSURE_ALTITUDE } from './rows';
import type { SurfaceAt, SurfaceKind } from './surfaces';

const IN_LINE = { minCosine: Math.cos(MathUtils.degToRad(20)), maxOffsetM: 100, beforeM: 6500, beyondM: 1600 };
/**
 * Flying aircraft that are less than `minHeightM` above the ground are drawn only over the runway. Reports from more
 * than `maxDepthM` below the ground are ignored.
 */
const LOW = { minHeightM: 2, maxDepthM: 15 };
const KNOWN_ALTITUDE_REFERENCES: readonly unknown[] = [PRESSURE_ALTITUDE, '幾何高度 AMSL'];
const LINE_SAMPLES = 4;

/** Decides where aircraft can be: on the ground only on pavement, and at low height only in line with the runway. */
export function createPlacement(routes: RunwayPaths, surfaceAt: SurfaceAt, terrainHeight: GroundHeight) {
  const reusedPoint: WritablePoint = [0, 0];

  function surfaceKindAt(x: number, z: number): SurfaceKind | null {
    reusedPoint[0] = x;
    reusedPoint[1] = z;
    return surfaceAt(reusedPoint);
  }

  /**
   * Returns how far along a runway an aircraft is, in metres from the runway's start. Undefined if it is not in line
   * with any runway.
   */
  function distanceAlongRunway(x: number, z: number, yaw: number): number | undefined {
    for (const ref of RUNWAY_REFS) {
      const { a: start, u: direction, length } = routes[ref];
      const along = distanceAlong(routes[ref], x, z);
      const offset = Math.abs((x - start[0]) * direction[1] - (z - start[1]) * direction[0]);
      const isNearAxis = offset < IN_LINE.maxOffsetM && along > -IN_LINE.beforeM && along < length + IN_LINE.beyondM;
      const isAligned = Math.cos(yaw) * direction[0] - Math.sin(yaw) * direction[1] > IN_LINE.minCosine;
      if (isNearAxis && isAligned) return along;
    }
    return undefined;
  }

  /** Height at which an aircraft in the air is drawn. NaN if no aircraft flies that low there. */
  function plausibleFlyingHeight(x: number, y: number, z: number, yaw: number): number {
    const ground = terrainHeight(x, z);
    if (y > ground + LOW.minHeightM) return y;
    const isInLineWithRunway = distanceAlongRunway(x, z, yaw) !== undefined;
    const canFlyLow = isInLineWithRunway && surfaceKindAt(x, z) !== null;
    return canFlyLow ? Math.max(y, ground) : Number.NaN;
  }

  return {
    surfaceKindAt,
    distanceAlongRunway,
    plausibleFlyingHeight,
    /** Whether the straight line between two points is paved. The first point may be off the pavement. */
    isPavedBetween(from: ScenePoint, to: ScenePoint): boolean {
      for (let step = 1; step <= LINE_SAMPLES; step++) {
        const share = step / LINE_SAMPLES;
        if (!surfaceKindAt(MathUtils.lerp(from[0], to[0], share), MathUtils.lerp(from[2], to[2], share))) return false;
      }
      return true;
    },
    /**
     * Returns where to draw a reported position. Null if no aircraft can be there. On the ground, the terrain's height
     * replaces `y`.
     */
    positionOfFix([x, y, z]: ScenePoint, yaw: number, onGround: boolean): ScenePoint | null {
      const ground = terrainHeight(x, z);
      if (!Number.isFinite(ground)) return null;
      if (onGround) return surfaceKindAt(x, z) ? [x, ground, z] : null;
      if (!(y <= MAX_ALTITUDE_M && y >= ground - LOW.maxDepthM)) return null;
      const height = plausibleFlyingHeight(x, y, z, yaw);
      return Number.isNaN(height) ? null : [x, height, z];
    },
  };
}

function horizontalPosition(row: ObservationRow, frame: AirportSceneData['meta']): PlanPoint {
  const { horizontal_position: exactPosition, candidate_position: estimatedPosition } = row;
  if (exactPosition) return exactPosition;
  return estimatedPosition ? [estimatedPosition[0], estimatedPosition[2]] : geoToScene(row, frame);
}

/** Returns the reported position. `y` is NaN if the altitude is missing or its reference is unknown. */
export function reportedPosition(row: ObservationRow, frame: AirportSceneData['meta']): ScenePoint {
  const { reported_altitude_m: altitudeM = Number.NaN, nominal_origin_m: altitudeOfSceneZeroM = Number.NaN } = row;
  const [x, z] = horizontalPosition(row, frame);
  const isReferenceKnown = KNOWN_ALTITUDE_REFERENCES.includes(row.reported_altitude_reference);
  return [x, isReferenceKnown ? altitudeM - altitudeOfSceneZeroM : Number.NaN, z];
}
