/*
 * Plain data for the paved pads beyond both ends of two runways, one record for each end. A pad is
 * tied to its runway by `runway_id` and `end_index` together, since the id alone fits two records.
 */
import type { PlanPoint } from '../../../core/plan';
export type RunwayEndPad = {
  runway_id: string;
  /** Index of the runway's point at which the pad begins. */
  end_index: 0 | 1;
  /**
   * Names the threshold at this end, which need not match the runway's id: on RWY-05L, index 1 is
   * 05L and index 0 is 23R.
   */
  threshold_ref: string;
  /** Length of the pad beyond the runway's end, metres. */
  length: number;
  width: number;
  source_way: number;
  /** Longitude and latitude of both ends of the pad, as mapped. */
  mapped_points: readonly [PlanPoint, PlanPoint];
};

export const taoyuanRunwayEndPads: {
  readonly provenance: { file: string; sha256: string; note: string };
  /**
   * In these records the first mapped point is the outer end and the second the one nearer the
   * runway. Keep `length` as its own value: the first pad's points lie about 125 m apart, against
   * a length of 119.24.
   */
  readonly pads: readonly RunwayEndPad[];
} = {
  provenance: {
    file: 'data/records/map/rctp/airfield.json',
    sha256: '67f9d1b06dcecfe55bdfa069e9f2de022cf7d637092d109ff6c31a15f0aacd0a',
    note: 'Mapped stopway lines, drawn as approximate paving; no declared stopway and no operational use.',
  },
  pads: [
    {
      runway_id: 'RWY-05L',
      end_index: 1,
      threshold_ref: '05L',
      length: 119.24,
      width: 60,
      source_way: 9847796,
      mapped_points: [
        [121.215076, 25.072189],
        [121.216015, 25.072923],
      ],
    },
    {
      runway_id: 'RWY-05L',
      end_index: 0,
      threshold_ref: '23R',
      length: 118.88,
      width: 60,
      source_way: 678331645,
      mapped_points: [
        [121.244302, 25.095208],
        [121.243395, 25.094494],
      ],
    },
    {
      runway_id: 'RWY-05R',
      end_index: 1,
      threshold_ref: '05R',
      length: 121.43,
      width: 60,
      source_way: 678331796,
      mapped_points: [
        [121.222587, 25.060119],
        [121.22352, 25.060848],
      ],
    },
    {
      runway_id: 'RWY-05R',
      end_index: 0,
      threshold_ref: '23L',
      length: 115.82,
      width: 60,
      source_way: 865345940,
      mapped_points: [
        [121.252847, 25.083971],
        [121.252086, 25.083369],
      ],
    },
  ],
};
