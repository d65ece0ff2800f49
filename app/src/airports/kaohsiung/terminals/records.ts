// Details of the two terminals in the airport's data. Heights are metres above the ground. u and v are metres in the
// coordinates of the international terminal, which the builders of the model call x and z.

import type { PlanPoint } from '../../../core/plan';
/** The point (u, v) lies at origin + u · u_axis + v · v_axis. u points east, and v towards the road. */
export type DetailFrame = { origin: PlanPoint; u_axis: PlanPoint; v_axis: PlanPoint };

/** A wing of the concourse, with gates on both sides. Its width lies along u, its length along v. */
export type ConcourseWing = {
  name: string;
  u_min: number;
  u_max: number;
  v_min: number;
  v_max: number;
  eaves_height: number;
  roof_rise: number;
  roof_profile: string;
  roof_bays: number;
  mullion_spacing: number;
  glazing_bottom: number;
  glazing_height: number;
};

export type ConcourseDetail = { status: string; frame: DetailFrame; wings: ConcourseWing[] };

/** A part of a wing, as shares of its length from the northern end. */
export type WingInterval = [from: number, to: number];

export type WingShellDimensions = {
  status: string;
  profile: string;
  eaves_height: number;
  roof_rise: number;
  glass_intervals: WingInterval[];
  roof_glass_intervals: WingInterval[];
  mullion_spacing: number;
  frame_width: number;
  porthole_height: number;
  porthole_spacing: number;
  porthole_radius: number;
};

export type ConnectorDimensions = {
  status: string;
  profile: string;
  u_min: number;
  u_max: number;
  v_min: number;
  v_max: number;
  spring_height: number;
  roof_rise: number;
  frame_width: number;
  rib_spacing: number;
  window_bottom: number;
  end_inset: number;
};

export type TerminalDetail = {
  status: string;
  frame: DetailFrame;
  hall_height: number;
  upper_height: number;
  upper_u_min: number;
  upper_u_max: number;
  upper_v_min: number;
  upper_v_max: number;
  hall_split_v: number;
  connector_height: number;
  upper_louver_spacing: number;
  upper_fin_spacing: number;
  connector_glazing: { u_min: number; u_max: number; v: number; bottom: number; top: number };
  /** Both ends of the wall that faces the road, in scene coordinates. The western end comes first. */
  frontage: [PlanPoint, PlanPoint];
  frontage_glazing: { bottom: number; top: number }[];
  frieze_u_min: number;
  frieze_u_max: number;
  frieze_v: number;
  frieze_height: number;
  frieze_bays: number;
};

/** The cladding on one side of the upper hall, with `count` triangular windows. */
export type FacadeRegion = {
  side: 'left' | 'right';
  u_min: number;
  u_max: number;
  v: number;
  bottom: number;
  top: number;
  count: number;
  window_bottom: number;
  window_top: number;
};

export type FacadeDimensions = {
  status: string;
  face: string;
  profile: string;
  frame_width: number;
  face_offset?: number;
  upper_profile: string;
  upper_front_v: number;
  rounded_front_depth: number;
  side_roof_rise?: number;
  crown_rise?: number;
  front_bow?: number;
  louver_spacing: number;
  fin_spacing: number;
  canopy_bow: number;
  louver_rows: number;
  blade_height: number;
  blade_projection: number;
  central_canopy_height: number;
  side_canopy_height: number;
  /** From left to right, as seen from the road. */
  regions: FacadeRegion[];
};

export type DomesticDetail = {
  status: string;
  profile: string;
  /** Both ends of the wall that faces the road, in scene coordinates. The eastern end comes first. */
  frontage: [PlanPoint, PlanPoint];
  bay_spacing: number;
  glass_bottom: number;
  glass_top: number;
  clerestory_bottom: number;
  clerestory_top: number;
  frame_width: number;
  canopy_projection: number;
  canopy_top: number;
  canopy_thickness: number;
};
