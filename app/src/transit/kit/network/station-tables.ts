// Places are in a station's frame, metres: along the line, then across it. By eye, from photographs.

export const FACADE_COLOURS: Record<string, number> = {
  dayuan: 0xb49328,
  hengshan: 0xaeb54e,
  linghang: 0x8c9595,
  taoyuan: 0x8e3236,
  'sports-park': 0x31628d,
};
export const NAME_BOARD_COLOUR = 0xa42d38;
/** Lengths of the name boards, by facade. */
export const NAME_BOARDS_M: Record<string, number> = { hengshan: 8, 'sports-park': 8, taoyuan: 13 };
export const TALL_PANEL_FACADES = ['sports-park', 'hengshan'];

/** A station that is listed has these stairs to the street and no others. */
export const ENTRANCE_STAIRS: Record<string, [x: number, z: number][]> = {
  A10: [],
  A11: [[37, -19]],
  A15: [],
  A16: [],
  A17: [],
  A18: [
    [0, -28],
    [0, 22],
  ],
  A19: [[0, 13]],
};

/** Where a concourse meets the ground; its wall is open there. */
export const CONCOURSE_DOORS: Record<string, { x: number; side: number }> = {
  A10: { x: 0, side: -1 },
  A15: { x: -30, side: 1 },
  A16: { x: 0, side: -1 },
  A17: { x: 0, side: 1 },
};

export const HIGH_SPEED_LINK = 'THSR-B1';
/** In Taoyuan's scene. */
export const HIGH_SPEED_STATION = { x: -5668.75, z: 4645.67 };
/** Its hall stands on the ground and reaches up to the platforms. */
export const GLAZED_BASE_STATION = 'BR16';
