/*
 * Holds the tower's estimated dimensions and its estimated position, with the evidence for both.
 * The dimensions shape the model, and the position puts it on the terrain. Both are constants
 * shared by reference, so users must not change them in place; the feature made for the tower, for
 * example, holds the very array of `translation_xz`.
 */
import type { PlanPoint } from '../../../core/plan';
import { TAICHUNG_FRAME } from '../frame';

/** Dimensions of the tower in metres, all estimated. */
export const taichungTowerProfile = Object.freeze({
  airport: 'RCMQ',
  georeferenced: false,
  coordinate: null,
  height_status: 'visual-estimate',
  photo_date: null,
  shaft_width_m: 8,
  shaft_depth_m: 7,
  shaft_height_m: 22,
  roof_height_m: 28.2,
  mast_top_m: 34.2,
  atc_reception_required: false,
  reference_sha256: '532e8bd8d6404c2037a68e9f5886797ffc78f3aaf25e0486033430b11449be95',
  digest_note: 'No photograph is held: the digest is that of the five measures above, as JSON.',
});

/**
 * Stands for both files in `source_hashes`, so a change of the frame calls for a new value.
 */
const FRAME_SHA256 = 'bb84d4ba948d06e565d9961ccfbd4de878b28a67f996d790841b95d9aedac032';
/**
 * Shared by both runway checks.
 */
const limitation =
  'Broad visual runway-end check in low-resolution annotated map; not surveyed or an accuracy certificate';

/** Position of the tower, accurate to about 200 m, and how it was found. */
export type TowerPlacementRecord = typeof taichungTowerPlacement;

/**
 * The frame is spread into the record so that it can be compared with the airport's before the
 * tower is placed. `translation_xz` is the marker plus the adjustment: −176 − 16 = −192, with z
 * unchanged. Each `error_m` is the distance between `pixel` and `predicted_pixel` divided by the
 * similarity's scale, about 0.0953 pixels per metre: for runway 18, 2.01 / 0.0953 gives 21.1 m. A
 * new similarity therefore means new predictions and errors.
 */
export const taichungTowerPlacement = {
  airport: 'RCMQ',
  status: 'owner-corrected-plan-approximate-placement-v1',
  ...TAICHUNG_FRAME,
  translation_xz: [-192, -1487] as PlanPoint,
  raw_marker_translation_xz: [-176, -1487],
  visual_adjustment_xz: [-16, 0],
  visual_adjustment_reason:
    'The 16 m shift avoids an overlap with a kept generic building shell; it stays inside the 200 m estimate and is no survey correction.',
  lat_lon: [24.267505007361855, 120.6353441531693],
  yaw_radians: 0,
  orientation_status: 'estimated-airfield-grid-alignment',
  surveyed: false,
  georeferenced: false,
  traffic_eligible: false,
  visual_uncertainty_radius_m: 200,
  uncertainty_is_statistical: false,
  terrain_accepted: false,
  atc_reception_required: false,
  source_date: '2026-10-22',
  source_kind: 'owner-confirmed-military-tower-plan',
  source_marker: '軍方塔台',
  screenshot_pixels: [582, 261],
  source_image_native_px: [615, 499],
  anchors: [
    {
      name: '清水服務區',
      lat_lon: [24.2812242, 120.6013713],
      pixel: [260, 100],
      scene_xz: [-1908.2565877461434, 1868.9076192853472],
    },
    {
      name: '清泉崗高爾夫球場',
      lat_lon: [24.2870829, 120.6215626],
      pixel: [458, 47],
      scene_xz: [-2437.5959150056306, -215.14011412345673],
    },
  ],
  /** Converts a scene point to its pixel in the screenshot: (real + i·imag)(x + i·z) + shift. */
  similarity: {
    real: 0.0012210225853665291,
    imag: 0.09531755539446675,
    shift: [440.4697299206846, 279.60837459623815],
  },
  runway_visual_checks: [
    {
      ref: '18',
      pixel: [438, 106],
      predicted_pixel: [436.64083763666196, 104.51699381057765],
      error_m: 21.10270878836646,
      limitation,
    },
    {
      ref: '36',
      pixel: [454, 445],
      predicted_pixel: [442.12991091405286, 453.30993204475396],
      error_m: 152.00348169090012,
      limitation,
    },
  ],
  rejected_prior_google_pin: true,
  rejected_scene_xz: [-711, -254],
  planning_features_applied: false,
  source_hashes: { 'RCMQ/airport.json': FRAME_SHA256, 'RCMQ/surroundings.json.gz': FRAME_SHA256 },
  digest_note:
    'The place depends on these two files through their frame alone: the digests are that of the frame, as JSON.',
};
