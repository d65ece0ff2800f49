const CORNERS_OF_FIRST_VIEW: [x: number, y: number, z: number][] = [
  [-2400, 0, -2000],
  [2400, 0, -2000],
  [2400, 0, 2900],
  [-2400, 0, 2900],
];

/** Returns the corners of the area that Taichung's first view shows, in scene metres. */
export const taichungContextFramePoints = () => CORNERS_OF_FIRST_VIEW;
