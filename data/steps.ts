import { airportsStep } from './airports/airports-step';
import type { DataStep } from './lib/steps';

/** In the order in which they run. */
export const steps: readonly DataStep[] = [airportsStep];
