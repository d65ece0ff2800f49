import type { PlanPoint } from '../../../core/plan';
import { type FrameRectangle, sceneToFrame } from './detail-frame';
import type { FacadeDimensions, TerminalDetail } from './records';

export type HallDetail = TerminalDetail & { rear_roof_v?: number; skylight_front_v?: number };
export type HallDimensions = { detail: HallDetail; revision?: FacadeDimensions };

export const ROUNDED_FRONT = 'flat-roof-rounded-nose';

/** Widths of the upper hall and of the lower roofs beside it, as shares of the upper hall's depth. */
const WIDTH_SHARES = { upperHall: 3 / 4, shoulder: 2 / 3 }; // estimated from photographs
const SKYLIGHTS = { atShares: [0.3, 0.7], widthM: 3, fromEndM: 2 };

/** Returns the v at which the hall's roof ends towards the runway. */
export function rearRoofV(detail: HallDetail): number {
  const { upper_v_min: upperHallRearV, rear_roof_v: connectorEdgeV, hall_split_v: lowerHallRearV } = detail;
  return Math.min(upperHallRearV, connectorEdgeV ?? lowerHallRearV);
}

/**
 * Returns the dimensions with which the hall is drawn. Photographs of the hall with the rounded nose show only its
 * proportions, so there the widths are computed from the depth.
 */
export function resolveHallDimensions(
  mappedDetail: TerminalDetail,
  facadeFromPhotos: FacadeDimensions | undefined,
  connectorRearV: number | undefined,
): HallDimensions {
  const detail = { ...mappedDetail, rear_roof_v: connectorRearV };
  if (facadeFromPhotos?.upper_profile !== ROUNDED_FRONT) return { detail, revision: facadeFromPhotos };
  const upperHallDepth = facadeFromPhotos.upper_front_v - rearRoofV(detail);
  const upperHallWidth = WIDTH_SHARES.upperHall * upperHallDepth;
  const shoulderWidth = WIDTH_SHARES.shoulder * upperHallDepth;
  const middle = (detail.upper_u_min + detail.upper_u_max) / 2;
  const upperHall = { upper_u_min: middle - upperHallWidth / 2, upper_u_max: middle + upperHallWidth / 2 };
  const shoulders = facadeFromPhotos.regions.map((shoulder) => {
    const u_min = shoulder.side === 'left' ? upperHall.upper_u_min - shoulderWidth : upperHall.upper_u_max;
    return { ...shoulder, u_min, u_max: u_min + shoulderWidth };
  });
  const revision = { ...facadeFromPhotos, ...upperHall, regions: shoulders };
  return { detail: { ...detail, ...upperHall }, revision }; // both contain the ends of the upper hall
}

export function hallSkylightRects(detail: HallDetail): FrameRectangle[] {
  const { atShares, widthM, fromEndM } = SKYLIGHTS;
  const [v_min, v_max] = [rearRoofV(detail) + fromEndM, (detail.skylight_front_v ?? detail.upper_v_min) - fromEndM];
  return atShares.map((share) => {
    const u = detail.upper_u_min + (detail.upper_u_max - detail.upper_u_min) * share;
    return { u_min: u - widthM / 2, u_max: u + widthM / 2, v_min, v_max };
  });
}

/** Returns both ends of the hall's front as (u, v), moved by `southM` metres along the scene's +z. */
export function frontageEnds({ frame, frontage }: TerminalDetail, southM = 0): PlanPoint[] {
  return frontage.map(([x, z]) => sceneToFrame(frame, [x, z + southM]));
}
