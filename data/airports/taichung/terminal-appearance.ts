import { type TerminalAppearance, terminalFrame } from '../../../app/src/airports/taichung/terminals/appearance';
import type { PlanBounds, PlanPoint, Polyline } from '../../../app/src/core/plan';
import { isWithin } from '../../lib/core-bounds';
import { roundPoint } from '../../lib/plan';

const STUDY = {
  airport: 'RCMQ',
  status: 'local-appearance-study',
  georeferenced: false,
  integrated_into_airport: false,
  dimensions_status: 'visual-estimate',
};
const HALF_WIDTH_M = 27.28;
const JOIN_X = -105;

/**
 * Parameters of both terminals' models. All numbers are estimates. The position was chosen so that the end of the
 * elevated road is on the near carriageway of the mapped street.
 */
export const TERMINAL_APPEARANCE: TerminalAppearance = {
  status: 'approximate-visual-placement-v1',
  surveyed: false,
  traffic_eligible: false,
  terrain_accepted: false,
  scale: 1,
  vertical_offset_m: 0,
  translation_xz: [1089.8, 2216.7],
  yaw_radians: 0.4937,
  source_date: '2021-10-01',
  complex: {
    ...STUDY,
    alignment_basis: 'user-annotated-parallel-sides-v2',
    join_edge_m: [
      [JOIN_X, -HALF_WIDTH_M],
      [JOIN_X, HALF_WIDTH_M],
    ],
    domestic: {
      id: 'RCMQ-DOM',
      height: 14,
      height_status: 'visual-estimate',
      points: [
        [-305, -HALF_WIDTH_M],
        [JOIN_X, -HALF_WIDTH_M],
        [JOIN_X, HALF_WIDTH_M],
        [-305, HALF_WIDTH_M],
      ],
      roof_study: {
        kind: 'curved-shed-study-v1',
        status: 'visual-estimate',
        axis_degrees: 0,
        bays: 4,
        segments_per_bay: 12,
        eave_height_m: 10,
        facade_glass_bottom_m: 1,
        facade_glass_top_m: 8,
      },
    },
    domestic_extension: {
      status: 'visual-estimate',
      north_x_m: -330,
      apron_z_m: -HALF_WIDTH_M,
      road_z_m: -8,
      window_bottom_m: 1,
      window_top_m: 4,
      eave_height_m: 6,
      roof_rise_m: 2,
    },
  },
  international: {
    ...STUDY,
    estimated_parameters: {
      length_m: 240,
      width_m: 62,
      eave_height_m: 15,
      roof_rise_m: 6,
      length_segments: 40,
      width_segments: 16,
      column_spacing_m: 12,
      canopy_depth_m: 8,
      canopy_height_m: 4.5,
      canopy_count: 5,

      roof_longitudinal_rise_m: 1,
      roof_seam_drop_m: 1,
      roof_airside_lift_m: 1,
      roof_split_ratio: 0.7,
      roof_crown_v: 0.6,
      roof_shell_thickness_m: 0.3,
      roof_plan_width_m: 2 * HALF_WIDTH_M,
      rear_deck_height_m: 8,
      rear_deck_road_m: JOIN_X,
      rear_deck_apron_m: JOIN_X,
      roof_start_road_m: -75,
      roof_start_apron_m: -90,
      roof_seam_road_m: 70,
      roof_seam_apron_m: 60,
      roof_end_road_m: 140,
      roof_end_apron_m: 130,

      annex_length_m: 60,
      annex_width_m: 40,
      annex_height_m: 13.5,
      annex_z_offset_m: -7,
      annex_chamfer_m: 0,
      annex_point_depth_m: 12,
      annex_clearance_m: 8,
      annex_arcade_depth_m: 10,
      annex_upper_overhang_m: 3,
      annex_lower_setback_m: 4,

      forecourt_lane_width_m: 4,
      forecourt_loop_radius_m: 22,
      forecourt_straight_half_m: 12,
      forecourt_island_inset_m: 4,
      approach_start_x_m: -300,
      parking_ramp_depth_m: 3,
      pedestrian_ramp_rise_m: 0.8,
      elevated_entry_height_m: 4.6,
      elevated_entry_rise_length_m: 50,
    },
  },
};

export const TERMINALS_FRAME = terminalFrame(TERMINAL_APPEARANCE);
export const terminalsToScene = (point: readonly number[]): PlanPoint => roundPoint(TERMINALS_FRAME.toScene(point));

/**
 * Ground covered by each terminal, including the domestic terminal's end wing and the international terminal's annex.
 */
// biome-ignore format: round the outlines
export const TERMINAL_OUTLINES: Record<string, PlanPoint[]> = {
  'RCMQ-DOM': [[-330, -HALF_WIDTH_M], [JOIN_X, -HALF_WIDTH_M], [JOIN_X, HALF_WIDTH_M], [-305, HALF_WIDTH_M], [-305, -8], [-330, -8]].map(terminalsToScene),
  'RCMQ-INT': [
    [JOIN_X, -HALF_WIDTH_M], [183, -HALF_WIDTH_M], [195, -7], [183, 13], [120, 13], [120, HALF_WIDTH_M], [JOIN_X, HALF_WIDTH_M]
  ].map(terminalsToScene)
};

/** The site of the terminals, the forecourt and the ramps, in the terminals' own coordinates. */
const TERMINAL_SITE: PlanBounds = [-335, 250, -50, 40];

/**
 * Whether a mapped object is on the site of the terminals. The map is older than the forecourt, so these objects are
 * gone or drawn by the page.
 */
export const isOnTerminalSite = (points: Polyline): boolean =>
  points.some((point) => isWithin(TERMINALS_FRAME.toTerminal(point), TERMINAL_SITE));
