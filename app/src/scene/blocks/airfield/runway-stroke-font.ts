type GlyphStroke = readonly [x1: number, y1: number, x2: number, y2: number];

/**
 * The characters painted on runways, as strokes in a box 1 wide and 2 high. As a landing pilot sees them, x runs to the
 * right and y away from the threshold.
 */
// biome-ignore format: one glyph a line
export const runwayStrokeFont: Readonly<Record<string, readonly GlyphStroke[]>> = {
  0: [[0, 0, 1, 0], [1, 0, 1, 2], [1, 2, 0, 2], [0, 2, 0, 0]],
  1: [[0.25, 1.65, 0.5, 2], [0.5, 2, 0.5, 0]],
  2: [[0, 2, 1, 2], [1, 2, 1, 1], [1, 1, 0, 1], [0, 1, 0, 0], [0, 0, 1, 0]],
  3: [[0, 2, 1, 2], [1, 2, 1, 0], [0, 1, 1, 1], [0, 0, 1, 0]],
  4: [[0, 2, 0, 1], [0, 1, 1, 1], [1, 2, 1, 0]],
  5: [[1, 2, 0, 2], [0, 2, 0, 1], [0, 1, 1, 1], [1, 1, 1, 0], [1, 0, 0, 0]],
  6: [[1, 2, 0, 2], [0, 2, 0, 0], [0, 0, 1, 0], [1, 0, 1, 1], [1, 1, 0, 1]],
  7: [[0, 2, 1, 2], [1, 2, 0.25, 0]],
  8: [[0, 0, 1, 0], [1, 0, 1, 2], [1, 2, 0, 2], [0, 2, 0, 0], [0, 1, 1, 1]],
  9: [[1, 0, 1, 2], [1, 2, 0, 2], [0, 2, 0, 1], [0, 1, 1, 1]],
  L: [[0, 2, 0, 0], [0, 0, 1, 0]],
  R: [[0, 0, 0, 2], [0, 2, 1, 2], [1, 2, 1, 1], [1, 1, 0, 1], [0.4, 1, 1, 0]],
  C: [[1, 2, 0, 2], [0, 2, 0, 0], [0, 0, 1, 0]],
};
