import type { SourceLink } from '../../app/src/core/capabilities';
import { mapRecordPath } from '../lib/airport-map';
import { sourceDateOf, sourceLinks } from '../lib/credits';

const AIRFIELD = mapRecordPath('RCTP', 'airfield.json');

/** What the map data of every airport is made from, as the sources dialog lists it. */
export const MAP_SOURCES: SourceLink[] = sourceLinks(AIRFIELD);
/** How old the map is, for the notes about it. */
export const MAP_STATE = sourceDateOf(AIRFIELD);

/** The hills round the airports. */
export const [TERRAIN_SOURCE] = sourceLinks('terrain/rctp-30m.pack');
