import { type FeaturePart, VISUAL_ESTIMATE } from '../scene-data';
import type { TerminalFacadeRevision } from './records';

/** The `render_profile` of the domestic terminal's covered walkways. */
export const WALKWAY_PROFILE = 'roof-envelope-only';

export const DOMESTIC_HALL = { name: 'domestic-main-hall', heightM: 7.6 };

/**
 * Corrects the height of the domestic hall. The data has only the height of the whole building, but the hall's flat
 * roof is lower.
 */
export function withDomesticHallHeight(part: FeaturePart): FeaturePart {
  return part.name === DOMESTIC_HALL.name ? { ...part, height: DOMESTIC_HALL.heightM } : part;
}

/** Whether the revision replaces the international terminal's upper hall and frieze. */
export function hasCentralArchFacade(revision: TerminalFacadeRevision | undefined): revision is TerminalFacadeRevision {
  return (
    revision?.status === VISUAL_ESTIMATE && revision.profile === 'central-arch-four-per-side' && revision.face === 'S'
  );
}
