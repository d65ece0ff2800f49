/** The area that Taichung's first view shows, scene metres. */
const FIRST_VIEW = { minX: -2400, maxX: 2400, minZ: -2000, maxZ: 2900 };

/** Returns the corners of the area that the first view shows. */
export function taichungContextFramePoints(): [number, number, number][] {
  const { minX, maxX, minZ, maxZ } = FIRST_VIEW;
  return [
    [minX, 0, minZ],
    [maxX, 0, minZ],
    [maxX, 0, maxZ],
    [minX, 0, maxZ],
  ];
}
