// Terminal coordinates are metres: x runs lengthwise through both terminals, from the domestic one (negative) through
// the international one to its forecourt. z runs from the apron (negative) to the road, y up.

import type { PlanPoint, Polyline } from '../../../core/plan';
/**
 * `terminal_appearance` of the airport data. All values are estimates, and `appearance-checks.ts` checks their limits.
 */
export type TerminalAppearance = TerminalPlacement & {
  status: string;
  surveyed: boolean;
  traffic_eligible: boolean;
  terrain_accepted: boolean;
  scale: number;
  vertical_offset_m: number;
  source_date: string;
  complex: ComplexRecord;
  international: InternationalRecord;
};
export type TerminalPlacement = { translation_xz: PlanPoint; yaw_radians: number };

export type StudyFlags = {
  airport: string;
  status: string;
  georeferenced: boolean;
  integrated_into_airport: boolean;
  dimensions_status: string;
};

export type ComplexRecord = StudyFlags & {
  alignment_basis: string;
  /** The line on which the terminals meet: its end on the apron side, then that on the road side. */
  join_edge_m: Polyline;
  domestic: DomesticRecord;
  domestic_extension: DomesticExtension;
};

export type DomesticRecord = {
  id: string;
  /** Height of the ridges. */
  height: number;
  height_status: string;
  /**
   * Corners in this order: far and near end of the apron side, near and far end of the road side. "Near" is next to the
   * international terminal.
   */
  points: Polyline;
  roof_study: Record<
    'axis_degrees' | 'bays' | 'segments_per_bay' | 'eave_height_m' | 'facade_glass_bottom_m' | 'facade_glass_top_m',
    number
  > & { kind: string; status: string };
};

export type DomesticExtension = { status: string } & Record<
  'north_x_m' | 'apron_z_m' | 'road_z_m' | 'window_bottom_m' | 'window_top_m' | 'eave_height_m' | 'roof_rise_m',
  number
>;

export type InternationalRecord = StudyFlags & { estimated_parameters: TerminalParameters };

/**
 * Names of lines across the roof. `TerminalParameters` has two x for each line: at the road edge and at the apron edge.
 */
type RoofCut = 'rear_deck' | 'roof_start' | 'roof_seam' | 'roof_end';

export type TerminalParameters = Record<
  | `${'length' | 'width' | 'eave_height' | 'column_spacing' | 'rear_deck_height' | 'approach_start_x'}_m`
  | `${'length' | 'width'}_segments`
  | `roof_${'rise' | 'longitudinal_rise' | 'seam_drop' | 'airside_lift' | 'shell_thickness' | 'plan_width'}_m`
  | `roof_${'split_ratio' | 'crown_v'}`
  | `${RoofCut}_${'road' | 'apron'}_m`
  | `canopy_${'depth_m' | 'height_m' | 'count'}`
  | `annex_${'length' | 'width' | 'height' | 'z_offset' | 'chamfer' | 'point_depth'}_m`
  | `annex_${'clearance' | 'arcade_depth' | 'upper_overhang' | 'lower_setback'}_m`
  | `forecourt_${'lane_width' | 'loop_radius' | 'straight_half' | 'island_inset'}_m`
  | `${'parking_ramp_depth' | 'pedestrian_ramp_rise' | 'elevated_entry_height' | 'elevated_entry_rise_length'}_m`,
  number
>;

/** Returns the conversions between terminal coordinates and the scene. */
export function terminalFrame({ translation_xz: [tx, tz], yaw_radians: yaw }: TerminalPlacement) {
  const [cos, sin] = [Math.cos(yaw), Math.sin(yaw)];
  return {
    toScene: ([x, z]: readonly number[]): PlanPoint => [tx + x * cos - z * sin, tz + x * sin + z * cos],
    toTerminal: ([x, z]: readonly number[]): PlanPoint => [
      (x - tx) * cos + (z - tz) * sin,
      (z - tz) * cos - (x - tx) * sin,
    ],
    /** Direction in the scene from the apron to the road. */
    towardsRoad: [-sin, cos] as PlanPoint,
  };
}

/** Returns the x at which the sides of the annex end and its pointed front begins. */
export const annexEndX = (parameters: TerminalParameters): number =>
  parameters.length_m / 2 + parameters.annex_length_m;

/** Returns the z of each entrance canopy, which is also that of the bus bay in front of it. */
export const canopyCentreZs = ({
  canopy_count: count,
  annex_z_offset_m,
  annex_width_m,
}: TerminalParameters): number[] =>
  Array.from({ length: count }, (_, i) => annex_z_offset_m + ((i + 0.5 - count / 2) * annex_width_m) / count);
