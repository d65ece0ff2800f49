/** Returns the corners of the area that Taichung's first view shows, in scene metres. */
export const taichungContextFramePoints = (): [number, number, number][] => [
  [-2400, 0, -2000],
  [2400, 0, -2000],
  [2400, 0, 2900],
  [-2400, 0, 2900],
];
