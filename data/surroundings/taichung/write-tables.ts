import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { readGrounds } from '../../airports/grounds';
import { buildTaichungData } from '../../airports/taichung/taichung';
import { REPOSITORY } from '../../lib/sources';
import { paveLargestApronGap } from './apron-join';
import { planFrontage } from './frontage';
import { outlineGolfCourse } from './golf';
import { patchRoads } from './road-patch';
import { readSurroundingRoads } from './roads';
import { prepareStreet } from './street-roads';
import { planWall } from './wall';

// npx tsx data/surroundings/taichung/write-tables.ts: regenerates the tables in the code of the Taichung scene. Run it
// after the map records have changed. A test fails while the tables are out of date.
const grounds = readGrounds('RCMQ');
const roads = readSurroundingRoads(grounds);
const SCENE = '../../../scene/blocks';

writeConstantModule(
  'surroundings/golf-course.ts',
  'taichungGolfCourse',
  'GolfCourseOutline',
  './golf',
  outlineGolfCourse(),
);
writeConstantModule(
  'airfield/perimeter-plan.ts',
  'taichungPerimeterPlan',
  'PerimeterPlan',
  `${SCENE}/airfield/perimeter-wall`,
  planWall(grounds, roads),
);
writeConstantModule(
  'surroundings/road-patch.ts',
  'taichungRoadPatch',
  'RoadPatch',
  `${SCENE}/roads/surfaces`,
  patchRoads(roads),
);
writeConstantModule(
  'frontage/frontage-geometry.ts',
  'taichungFrontageGeometry',
  'FrontageGeometry',
  './street',
  planFrontage(prepareStreet(roads)).geometry,
);
writeConstantModule(
  '../../simulation/timetable/apron-join.ts',
  'apronJoinPolygons',
  'EstimatedPaving',
  './estimated-paving',
  paveLargestApronGap(buildTaichungData().data),
);

function writeConstantModule(
  file: string,
  constantName: string,
  type: string,
  typeModule: string,
  content: object,
): void {
  const isPoint = (value: unknown) => Array.isArray(value) && typeof value[0] === 'number';
  const toSource = (value: unknown) => {
    const isListOfShapes = Array.isArray(value) && typeof value[0] === 'object' && !isPoint(value[0]);
    if (!isListOfShapes) return JSON.stringify(value);
    return `[\n${value.map((shape) => `    ${JSON.stringify(shape)},\n`).join('')}  ]`;
  };
  const members = Object.entries(content).map(([member, value]) => `  ${member}: ${toSource(value)},\n`);
  writeFileSync(
    join(REPOSITORY, 'app/src/airports/taichung', file),
    `import type { ${type} } from '${typeModule}';

// Written by data/surroundings/taichung/write-tables.ts.
// biome-ignore format: one shape a line
export const ${constantName}: ${type} = {
${members.join('')}};
`,
  );
}
