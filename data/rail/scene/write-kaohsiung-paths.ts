/*
 * Generates a complete TypeScript module as one template string and overwrites the file at `FILE`
 * with it. The points and the digests are computed in the same run, so regenerating updates both
 * together.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { REPOSITORY } from '../../lib/sources';
import { kaohsiungLinePaths } from './kaohsiung';
import { hashKaohsiungRailData } from './kaohsiung-paths-origin';

// Updates the table of line paths in Kaohsiung's scene: npx tsx data/rail/scene/write-kaohsiung-paths.ts. A test fails
// when the table is out of date.
const FILE = 'app/src/transit/kaohsiung-metro/line-paths.ts';
const POINTS_A_ROW = 4;

const lines = Object.entries(kaohsiungLinePaths()).map(([line, points]) => {
  // Indexes 0, 4, 8 and so on have remainder 0 and open a new indented row. The other points
  // follow on the same row after a space.
  const cells = points.map((point, index) => `${index % POINTS_A_ROW ? ' ' : '\n    '}[${point.join(', ')}],`);
  return `  ${line}: [${cells.join('')}\n  ],`;
});

// The text is written as it stands, without a formatter, so the indentation built above is final.
writeFileSync(
  join(REPOSITORY, FILE),
  `import type { TrackPoint } from '../kit/network-data';

/**
 * The centre line of each line from its first station to its last, with estimated heights above the ground.
 * © OpenStreetMap contributors (ODbL) and TDX; written by data/rail/scene/write-kaohsiung-paths.ts.
 */
// biome-ignore format: three long lists of points
export const kaohsiungLinePaths: Record<'R' | 'O' | 'C', TrackPoint[]> = {
${lines.join('\n')}
};

/** SHA-256 digests of the lines above, and of the package files with the same railway lines. */
// biome-ignore format: generated
export const kaohsiungPathsOrigin = ${JSON.stringify(hashKaohsiungRailData(), null, 2)};
`,
);
