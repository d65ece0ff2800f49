import type { SourceLink } from '../../app/src/core/capabilities';
import { mapRecord } from '../lib/airport-map';
import { sourceLinks, stateOf } from '../lib/credits';

const AIRFIELD = mapRecord('RCTP', 'airfield.json');

/** What the map data of every airport is made from, as the sources dialog lists it. */
export const MAP_SOURCES: SourceLink[] = sourceLinks(AIRFIELD);
/** How old the map is, for the notes about it. */
export const MAP_STATE = stateOf(AIRFIELD);

/** The hills round the airports. */
export const [TERRAIN_SOURCE] = sourceLinks('terrain/rctp-30m.pack');
