/*
 * Creates the page's appearance object on load and publishes it globally.
 */
import { createPageAppearance } from './page-appearance';

globalThis.airportAppAppearance = createPageAppearance();
