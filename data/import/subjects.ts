import { boardsSubject } from './boards';
import { busesSubject } from './buses';
import { calendarSubject } from './calendar';
import { citySubject } from './city';
import { flightsSubject } from './flights';
import type { Subject } from './importer';
import { islandSubject } from './island';
import { mapSubject } from './map';
import { railSubject } from './rail/rail';
import { terrainSubject } from './terrain';
import { worldSubject } from './world';

/** All subjects of the regular import. Each writes its records to `data/records/NAME`. */
export const subjects: readonly Subject[] = [
  mapSubject,
  citySubject,
  flightsSubject,
  islandSubject,
  terrainSubject,
  railSubject,
  calendarSubject,
  busesSubject,
  worldSubject,
];

/** Parts of the import that run only if the command line names them: their source files are kept separately. */
export const subjectsOnRequest: readonly Subject[] = [boardsSubject];
