import type { DataStep } from './lib/steps';

/** In the order in which they run. */
export const steps: readonly DataStep[] = [];
