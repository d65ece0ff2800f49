import { common } from '../../lib/offset';
import { once } from '../../lib/once';
import { rectangle } from '../../surroundings/land-and-water';
import { readRivers } from '../rivers';
import { MODEL_WINDOW } from './roads';

/** The water inside the airport's window; the city has all beyond it. */
export const readAirportWater = once(() => common(readRivers('RCKH'), rectangle(MODEL_WINDOW)));
