import type { SourceLink } from '../../app/src/core/capabilities';
import { mapRecordPath } from '../lib/airport-map';
import { sourceDateOf, sourceLinks } from '../lib/credits';

const AIRFIELD = mapRecordPath('RCTP', 'airfield.json');

/** Sources of the airports' map data, as the sources dialog lists them. */
export const MAP_SOURCES: SourceLink[] = sourceLinks(AIRFIELD);
/** Date of the map data, for the texts that name the source to the user. */
export const MAP_STATE = sourceDateOf(AIRFIELD);

/** Source of the terrain around the airports. */
export const [TERRAIN_SOURCE] = sourceLinks('terrain/rctp-30m.pack');
