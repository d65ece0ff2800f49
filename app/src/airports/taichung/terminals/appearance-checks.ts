/*
 * Validates the estimated terminal record: its placement, the joined complex, the domestic roof
 * and the international terminal's parameters. Each exported check returns nothing and throws at
 * the first failed assertion, so the checks belong before any code that builds geometry from the
 * record. They build on each other: the complex is compared with the international parameters,
 * whose own ranges are tested separately, and the domestic roof check expects a record that
 * exists. Within a condition, the `&&` order matters too, since early terms prove that later ones
 * can read their values.
 */
import { isPlanPoint } from '../../../core/plan';
import type {
  ComplexRecord,
  DomesticRecord,
  InternationalRecord,
  StudyFlags,
  TerminalAppearance,
  TerminalParameters,
} from './appearance';

// The record is read from a downloaded file, so any member may be missing or have the wrong type. The checks below
// throw errors whose messages are shown to the user. They also reject missing numbers, because comparisons with
// undefined are always false.

const isWithin = (value: number, min: number, max: number) => Number.isFinite(value) && value >= min && value <= max;
/**
 * Used for counts of segments, bays and canopies, where a fraction such as 4.5 would be in range
 * but could not be built.
 */
const isIntegerWithin = (value: number, min: number, max: number) =>
  Number.isInteger(value) && isWithin(value, min, max);
/** Whether each value is less than the next. */
const isIncreasing = (...values: number[]) =>
  values.every((value, i) => Number.isFinite(value) && (i === 0 || values[i - 1] < value));

/**
 * Accepts `unknown`, because many conditions are `&&` chains that end in undefined or an object
 * instead of a boolean. Any falsy result throws. The signature does not narrow types for the
 * compiler.
 */
function assert(condition: unknown, message: string): void {
  if (!condition) throw new Error(message);
}

/**
 * Throws unless the record is marked as an estimated placement, and the placement changes neither the size nor the
 * height of the terminals.
 */
export function checkIsEstimatedPlacement(record: TerminalAppearance): void {
  // The flags are compared with false below, not just tested for being falsy. A record that omits
  // one of them is therefore rejected: it has to say explicitly that it is not a measured
  // placement.
  const flagsOfMeasuredPlacements = [record.surveyed, record.traffic_eligible, record.terrain_accepted];
  const isMarkedAsEstimate =
    record.status === 'approximate-visual-placement-v1' && flagsOfMeasuredPlacements.every((flag) => flag === false);
  const keepsSizeAndHeight = record.scale === 1 && record.vertical_offset_m === 0;
  // `isPlanPoint` has to come before `every`, which would fail with a different error on a missing
  // translation. Each coordinate must stay less than 10 km from the origin.
  assert(
    isMarkedAsEstimate &&
      keepsSizeAndHeight &&
      isWithin(record.yaw_radians, -Math.PI, Math.PI) &&
      isPlanPoint(record.translation_xz) &&
      record.translation_xz.every((metres) => Math.abs(metres) < 10_000) &&
      /^\d{4}-\d{2}-\d{2}$/.test(record.source_date),
    '航廈落位必須是未實測的剛性預覽',
  );
}

/**
 * Shared by the complex and the international record. A missing record gives false here, so the
 * callers' assertions can report it with their own message.
 */
const isEstimateWithoutMapPosition = (record: StudyFlags | undefined) =>
  record?.airport === 'RCMQ' &&
  record.status === 'local-appearance-study' &&
  record.georeferenced === false &&
  record.integrated_into_airport === false &&
  record.dimensions_status === 'visual-estimate';

export function checkComplex(complex: ComplexRecord, international: InternationalRecord): void {
  // The optional chaining looks needless for these types, but it lets missing parts arrive as
  // undefined, so that the assertion below fails with its message. There, `p` is tested before its
  // members are read, and the join edge must start and end at exactly the x values of the rear
  // deck, apron side first.
  const p = international?.estimated_parameters;
  const [edge, points] = [complex?.join_edge_m, complex?.domestic?.points];
  assert(
    isEstimateWithoutMapPosition(complex) &&
      complex.alignment_basis === 'user-annotated-parallel-sides-v2' &&
      p &&
      Array.isArray(edge) &&
      edge.length === 2 &&
      edge[0]?.[0] === p.rear_deck_apron_m &&
      edge[1]?.[0] === p.rear_deck_road_m &&
      Array.isArray(points) &&
      isWithin(points.length, 3, 100) &&
      points.every((point) => isPlanPoint(point) && isWithin(point[0], -450, 0) && Math.abs(point[1]) < 100),
    'Terminal assembly requires bounded unlocated domestic geometry',
  );

  // Takes `status` out so that `end` holds only numbers and can be tested as a whole; any
  // additional member that is not a finite number is rejected too. The empty default turns a
  // missing extension into an undefined status, which fails the next assertion.
  const { status, ...end } = complex.domestic_extension ?? {};
  // The z limits work together: the road side must be below 0 and at least 15 m from the apron
  // side. With the apron side at -20, the road side may lie from -5 up to just below 0. The
  // increasing list also forces a positive roof rise and keeps the ridge under 11 m.
  assert(
    status === 'visual-estimate' &&
      Object.values(end).every(Number.isFinite) &&
      end.north_x_m >= -380 &&
      end.north_x_m < -300 &&
      end.apron_z_m >= -27.28 &&
      end.road_z_m < 0 &&
      end.road_z_m - end.apron_z_m >= 15 &&
      isIncreasing(
        0,
        end.window_bottom_m,
        end.window_top_m,
        end.eave_height_m,
        end.eave_height_m + end.roof_rise_m,
        11,
      ) &&
      // The extension ends at the wall between points 0 and 3. These two points must differ in z, because the code that
      // finds a point on the wall divides by the difference.
      points.length > 3 &&
      points[0][1] !== points[3][1],
    'Invalid domestic end extension estimate',
  );
}

/**
 * Destructures its argument at once, so the record must exist; `checkComplex` proves that by
 * requiring its points. The number of bays later divides the length of the apron side, so its
 * lower limit also prevents a division by zero.
 */
export function checkDomesticRoof({ id, height, height_status, roof_study: roof, points }: DomesticRecord): void {
  assert(
    id === 'RCMQ-DOM' &&
      height_status === 'visual-estimate' &&
      points?.length >= 3 &&
      roof?.kind === 'curved-shed-study-v1' &&
      roof.status === 'visual-estimate' &&
      isWithin(roof.axis_degrees, -180, 180) &&
      isIntegerWithin(roof.bays, 2, 6) &&
      isIntegerWithin(roof.segments_per_bay, 8, 24) &&
      isIncreasing(0, roof.facade_glass_bottom_m, roof.facade_glass_top_m, roof.eave_height_m, height) &&
      height <= 40,
    'Domestic roof requires explicit bounded model estimates',
  );
}

/**
 * A constant because it serves twice: as the key of the first rule, and as the message when the
 * record's flags or parameters are missing.
 */
const INVALID_ESTIMATES = 'International appearance requires bounded unlocated model estimates';
const ANNEX = ['annex_length_m', 'annex_width_m', 'annex_height_m', 'annex_chamfer_m'];
const ARCADE = [
  'annex_clearance_m',
  'annex_arcade_depth_m',
  'forecourt_lane_width_m',
  'forecourt_loop_radius_m',
  'forecourt_straight_half_m',
  'forecourt_island_inset_m',
];
/**
 * Tests whether the key is present, whatever its value. A single name from a group is enough to
 * make that group's whole rule apply.
 */
const hasAny = (p: TerminalParameters, names: string[]) => names.some((name) => name in p);

/** The rules by their error messages, in the order in which they are checked. */
const PARAMETER_RULES: Record<string, (p: TerminalParameters) => boolean> = {
  // Has to stay first. It proves that every parameter present is a finite number and that the main
  // dimensions are in range, and later rules derive their limits from these dimensions.
  [INVALID_ESTIMATES]: (p) =>
    Object.values(p).every(Number.isFinite) &&
    isWithin(p.length_m, 100, 400) &&
    isWithin(p.width_m, 30, 100) &&
    isWithin(p.eave_height_m, 8, 25) &&
    isWithin(p.roof_rise_m, 2, 15) &&
    isIntegerWithin(p.length_segments, 12, 80) &&
    isIntegerWithin(p.width_segments, 8, 40) &&
    isWithin(p.column_spacing_m, 5, 20) &&
    isWithin(p.canopy_depth_m, 4, 20) &&
    p.canopy_height_m >= 3 &&
    p.canopy_height_m < p.eave_height_m,
  'Invalid shallow roof form estimate': (p) =>
    isWithin(p.roof_longitudinal_rise_m, 0, 3) &&
    isWithin(p.roof_seam_drop_m, 0.4, 2) &&
    isWithin(p.roof_airside_lift_m, 0, 2) &&
    isWithin(p.roof_split_ratio, 0.6, 0.8),
  'Invalid photo-relative roof or shelter estimate': (p) =>
    isWithin(p.roof_crown_v, 0.5, 0.7) &&
    isWithin(p.roof_shell_thickness_m, 0.15, 0.5) &&
    isIntegerWithin(p.canopy_count, 4, 8),
  'Invalid annotated roof cuts or exposed deck': (p) =>
    isWithin(p.roof_plan_width_m, 40, p.width_m) &&
    p.rear_deck_height_m >= 5 &&
    p.rear_deck_height_m < p.eave_height_m - 2 &&
    (['road', 'apron'] as const).every((edge) => {
      // Along each edge the order is deck, start, seam, end. For a length of 200 m, a deck at -120
      // allows a start between -110 and 0. With the start at -100, the seam must lie beyond -20,
      // and the end between 104 and 160 and more than 30 m past the seam.
      const [deck, start] = [p[`rear_deck_${edge}_m`], p[`roof_start_${edge}_m`]];
      const [seam, end] = [p[`roof_seam_${edge}_m`], p[`roof_end_${edge}_m`]];
      const half = p.length_m / 2;
      return (
        -p.length_m < deck &&
        isIncreasing(deck + 10, start, 0) &&
        start + 80 < seam &&
        seam + 30 < end &&
        isIncreasing(half + 4, end, half + 60)
      );
    }),
  'Invalid lower annex model estimate': (p) =>
    !hasAny(p, ANNEX) ||
    (isWithin(p.annex_length_m, 8, 0.25 * p.length_m) &&
      p.annex_width_m >= 0.45 * p.roof_plan_width_m &&
      p.annex_width_m < 0.88 * p.width_m &&
      isIncreasing(p.canopy_height_m + 0.5, p.annex_height_m, p.eave_height_m) &&
      Math.abs(p.annex_z_offset_m) + p.annex_width_m / 2 <= 0.44 * p.width_m &&
      p.annex_chamfer_m === 0 &&
      isWithin(p.annex_point_depth_m, 8, 25)),
  'Invalid open arcade or photo-relative driveway estimate': (p) => {
    // The factor 0.64 repeats `LEVEL_SHARES.underside` in `annex.ts`, so change both together. It
    // keeps the clearance below the upper block: an annex 12.5 m high has its underside at 8 m, so
    // the clearance must be less than 7.6 m. A 6 m lane needs an arcade at least 9 m deep and an
    // island inset of at least 4.5 m.
    const { forecourt_lane_width_m: lane, forecourt_loop_radius_m: radius, forecourt_straight_half_m: straight } = p;
    return (
      !hasAny(p, ARCADE) ||
      (p.annex_clearance_m >= 3 &&
        p.annex_clearance_m + 0.4 < 0.64 * p.annex_height_m &&
        isWithin(lane, 4, 8) &&
        isWithin(p.annex_arcade_depth_m, lane + 3, p.annex_length_m / 2) &&
        isWithin(radius, 20, 40) &&
        isWithin(straight, 6, 18) &&
        p.annex_z_offset_m + p.annex_width_m / 2 < straight + radius - lane / 2 - 1 &&
        p.forecourt_island_inset_m >= lane / 2 + 1.5 &&
        p.forecourt_island_inset_m < radius / 2)
    );
  },
  'Invalid estimated entrance ramp levels': (p) =>
    p.approach_start_x_m >= -450 &&
    p.approach_start_x_m < -p.length_m / 2 &&
    isWithin(p.parking_ramp_depth_m, 2, 4.5) &&
    isWithin(p.pedestrian_ramp_rise_m, 0.3, 1.5) &&
    isWithin(p.elevated_entry_height_m, 4, 5.2) &&
    p.elevated_entry_height_m + 0.025 + 3 < p.annex_clearance_m &&
    isWithin(p.elevated_entry_rise_length_m, 40, 65) &&
    isWithin(p.annex_upper_overhang_m, 1, 5) &&
    isWithin(p.annex_lower_setback_m, 2, 6),
};

export function checkInternationalTerminal(record: InternationalRecord): void {
  // Must precede the loop, because the rules read the parameters without checking that they exist.
  assert(isEstimateWithoutMapPosition(record) && record.estimated_parameters, INVALID_ESTIMATES);
  for (const [message, isValid] of Object.entries(PARAMETER_RULES))
    assert(isValid(record.estimated_parameters), message);
}
