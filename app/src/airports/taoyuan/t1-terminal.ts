// Not built yet: the body of Terminal 1; the profile of its roof is complete.
import { Group } from 'three';
import { placeInTerminalFrame } from './terminal-frames';

/** The roof's height at a distance from its centre line: a hanging roof up to 43 m, falling canopies beyond. */
export function t1RoofHeight(x: number): number {
  const t = Math.abs(x);
  if (t <= 43) return 19.5 + (11.8 * (Math.cosh((1.2 * t) / 43) - 1)) / (Math.cosh(1.2) - 1);
  return 8.2 + 23.1 * Math.max(0, 1 - (t - 43) / 43) ** 2.1;
}

export function buildT1Terminal(featureId: string): Group {
  const root = new Group();
  root.userData.terminalId = featureId;
  return placeInTerminalFrame(root, 'T1');
}
