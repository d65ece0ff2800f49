import type { Group } from 'three';
import type { FrameMember, Sheet } from '../sheets';
import type { TerminalParameters } from './appearance';
import type { TerminalMaterials } from './materials';

/** The international terminal while it is being built, in terminal coordinates. */
export type TerminalBuild = {
  root: Group;
  parameters: TerminalParameters;
  materials: TerminalMaterials;
  /** Vertical faces, which are merged into one mesh for each material. */
  walls: Record<'wall' | 'glazing' | 'annexGlazing', Sheet>;
  /** Dark columns, beams and mullions. */
  members: FrameMember[];
  /** Pale braces of the canopies. */
  braces: FrameMember[];
};
