import { homeMapStep } from './home-map/home-map-step';
import type { DataStep } from './lib/steps';

/** In the order in which they run. */
export const steps: readonly DataStep[] = [homeMapStep];
