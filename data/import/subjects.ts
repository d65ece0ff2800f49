import { calendarSubject } from './calendar';
import { citySubject } from './city';
import type { Subject } from './importer';
import { islandSubject } from './island';
import { railSubject } from './rail/rail';
import { terrainSubject } from './terrain';
import { worldSubject } from './world';

/** Each writes the folder of its name below data/records. */
export const subjects: readonly Subject[] = [
  citySubject,
  islandSubject,
  terrainSubject,
  railSubject,
  calendarSubject,
  worldSubject,
];
