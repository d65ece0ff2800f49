// Positions are in the station's frame: x along the line, z across it, metres. They were estimated from photographs.

export const FACADE_COLOURS: Record<string, number> = {
  dayuan: 0xb49328,
  hengshan: 0xaeb54e,
  linghang: 0x8c9595,
  taoyuan: 0x8e3236,
  'sports-park': 0x31628d,
};
export const NAME_BOARD_COLOUR = 0xa42d38;
/** Length of the name board on each facade, in metres. */
export const NAME_BOARDS_M: Record<string, number> = { hengshan: 8, 'sports-park': 8, taoyuan: 13 };
export const TALL_PANEL_FACADES = ['sports-park', 'hengshan'];

/** Positions of stairs to the street. Stations that are missing here get default stairs. */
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

/** Gaps in the wall of a concourse where it is level with the ground outside. */
export const CONCOURSE_DOORS: Record<string, { x: number; side: number }> = {
  A10: { x: 0, side: -1 },
  A15: { x: -30, side: 1 },
  A16: { x: 0, side: -1 },
  A17: { x: 0, side: 1 },
};

export const HIGH_SPEED_LINK = 'THSR-B1';
/** Position of the high-speed rail station in Taoyuan's scene. */
export const HIGH_SPEED_STATION = { x: -5668.75, z: 4645.67 };
/** The station with a glazed hall that reaches from the ground up to the platforms. */
export const GLAZED_BASE_STATION = 'BR16';
