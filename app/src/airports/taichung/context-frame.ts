/** The corners of the land that belongs in Taichung's first view, scene metres. */
export const taichungContextFramePoints = (_surroundings: unknown): [number, number, number][] => [
  [-2400, 0, -2000],
  [2400, 0, -2000],
  [2400, 0, 2900],
  [-2400, 0, 2900],
];
