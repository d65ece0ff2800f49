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

/** Each writes the folder of its name below data/records. */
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

/** Lie apart from the other open data, so they are only taken in when they are named. */
export const subjectsOnRequest: readonly Subject[] = [boardsSubject];
