import type { Group } from 'three';
import type { FrameMember, Sheet } from '../sheets';
import type { TerminalParameters } from './appearance';
import type { TerminalMaterials } from './materials';

/** The international terminal under construction, in the study frame. */
export type TerminalBuild = {
  root: Group;
  parameters: TerminalParameters;
  materials: TerminalMaterials;
  /** All upright faces of one material end as one mesh. */
  walls: Record<'wall' | 'glazing' | 'annexGlazing', Sheet>;
  /** Dark bars, and the pale braces of the canopies. */
  members: FrameMember[];
  braces: FrameMember[];
};
