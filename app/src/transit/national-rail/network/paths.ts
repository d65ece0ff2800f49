import { MathUtils } from 'three';
import { distance, lerpPlanPoint, type PlanPoint, type Polyline, resample, smoothstep } from '../../../core/plan';
import { addRidges } from '../../../scene/blocks/geometry/ridges';
import type { GroundHeight } from '../../../scene/contracts/scene-model';
import type { TrackPoint } from '../../kit/network-data';
import { createTrackPath, type TrackPath } from '../../kit/track-path';
import type { NationalRailData, NationalTrack, RailSystem, TrackLevel } from '../rail-data';

export type RailPath = TrackPath<{
  points: TrackPoint[];
  system: RailSystem;
  level: TrackLevel;
  piers?: readonly number[];
}>;

const LEVEL_M: Record<TrackLevel, number> = { surface: 0.35, bridge: 9, tunnel: -13 };
const STEP_M = { usual: 30, ramp: 10 };
const MAX_IGNORED_RIDGE_M = 0.3; // lower ridges of the terrain do not cover the rails
const PORTAL = { nearStationM: 3000, rampM: 570 };
/**
 * At Nangang, the high-speed tunnel lies above that of the conventional railway. `fromM` and `toM` are distances from
 * the station.
 */
const NANGANG = { name: '南港', liftM: 4.8, fromM: 370, toM: 760 };

const levelOf = ({ level }: NationalTrack): TrackLevel =>
  level === 'bridge' || level === 'tunnel' ? level : 'surface';
const isHighSpeed = (track: NationalTrack, level: TrackLevel) => track.system === 'THSR' && levelOf(track) === level;
const endsOf = ({ points }: NationalTrack) => [points[0], points.at(-1)!];

const extraHeightNearNangang = (distanceM: number): number =>
  NANGANG.liftM * (1 - smoothstep(NANGANG.fromM, NANGANG.toM, distanceM));

/** Adds a point to a line wherever a ridge of the terrain would otherwise cover the rails. */
const addPointsOnRidges = (line: Polyline, terrainHeight: GroundHeight): PlanPoint[] =>
  line.flatMap((point, index): PlanPoint[] => {
    if (index === 0) return [point];
    const previous = line[index - 1];
    const ridgeShares: number[] = [];
    addRidges(ridgeShares, previous, point, MAX_IGNORED_RIDGE_M, terrainHeight);
    return [...ridgeShares.map((share) => lerpPlanPoint(previous, point, share)), point];
  });

/**
 * Returns `buildPath`, which turns a track into a path with heights, and `hasPortals`, which is true if a high-speed
 * tunnel has a portal near a station.
 */
export function createPathBuilder({ airport, tracks, stations }: NationalRailData, terrainHeight: GroundHeight) {
  const highSpeedStops = stations.filter(({ system }) => system === 'THSR');
  const surfaceEnds = airport === 'RCTP' ? tracks.filter((track) => isHighSpeed(track, 'surface')).flatMap(endsOf) : [];
  const nangangStation = airport === 'RCSS' ? highSpeedStops.find(({ name }) => name === NANGANG.name) : undefined;
  const isHighSpeedPortal = (end: PlanPoint) =>
    surfaceEnds.some((surfaceEnd) => distance(surfaceEnd, end) === 0) &&
    highSpeedStops.some(({ point }) => distance(point, end) <= PORTAL.nearStationM);
  const surfaceTracks = tracks.filter((track) => levelOf(track) === 'surface');
  const meetsSurfaceTrack = (end: PlanPoint, system: RailSystem) =>
    surfaceTracks.some((track) => track.system === system && endsOf(track).some((other) => distance(other, end) === 0));

  /** Returns points along a track in plan, close enough together to follow its ramps and the terrain. */
  function resampleTrack(level: TrackLevel, line: Polyline, isSteep: boolean): PlanPoint[] {
    const points = resample(line, isSteep ? STEP_M.ramp : STEP_M.usual);
    return level === 'surface' ? addPointsOnRidges(points, terrainHeight) : points;
  }

  function buildPath(track: NationalTrack, line = track.points): RailPath {
    const level = levelOf(track);
    const isHighSpeedTunnel = isHighSpeed(track, 'tunnel');
    // Where a viaduct or a tunnel meets a surface track, it has a ramp. Otherwise trains would jump up or down there.
    const [hasRampAtStart, hasRampAtEnd] = endsOf(track).map(
      (end) => level !== 'surface' && meetsSurfaceTrack(end, track.system),
    );
    const isSteep = isHighSpeedTunnel && (hasRampAtStart || hasRampAtEnd);
    const points = resampleTrack(level, line, isSteep).map(([x, z]): TrackPoint => [x, 0, z]);
    const path = createTrackPath({ points, system: track.system, level, piers: track.piers });

    function heightAboveTerrain(along: number, place: PlanPoint): number {
      const fromStartM = hasRampAtStart ? along : Infinity;
      const toEndM = hasRampAtEnd ? path.length - along : Infinity;
      const rampShare = 1 - smoothstep(0, PORTAL.rampM, Math.min(fromStartM, toEndM));
      const height = MathUtils.lerp(LEVEL_M[level], LEVEL_M.surface, rampShare);
      return isHighSpeedTunnel && nangangStation
        ? height + extraHeightNearNangang(distance(nangangStation.point, place))
        : height;
    }
    for (const [index, point] of points.entries()) {
      const [x, , z] = point;
      point[1] = terrainHeight(x, z) + heightAboveTerrain(path.distances[index], [x, z]);
    }
    return path;
  }

  return {
    buildPath,
    hasPortals: tracks.some((track) => isHighSpeed(track, 'tunnel') && endsOf(track).some(isHighSpeedPortal)),
  };
}

/**
 * Returns the horizontal direction from one point of a path to another, as a unit vector. `from` and `to` are distances
 * along the path.
 */
export function headingOf(path: TrackPath, from: number, to: number): PlanPoint {
  const [fromX, , fromZ] = path.sample(from);
  const [toX, , toZ] = path.sample(to);
  const length = Math.hypot(toX - fromX, toZ - fromZ) || 1;
  return [(toX - fromX) / length, (toZ - fromZ) / length];
}
