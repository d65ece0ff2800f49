import { type FeaturePart, VISUAL_ESTIMATE } from '../scene-data';
import type { FacadeDimensions } from './records';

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

const SOUTH_FACADE_WITH_CENTRAL_ARCH = { face: 'S', profile: 'central-arch-four-per-side' };

/**
 * Whether the facade is the international terminal's southern one, with an arch in the middle and four windows on each
 * side. If so, the upper hall is built after photographs, and not as a plain volume with a frieze.
 */
export function hasCentralArchFacade(facade: FacadeDimensions | undefined): facade is FacadeDimensions {
  const { face, profile } = SOUTH_FACADE_WITH_CENTRAL_ARCH;
  return facade?.status === VISUAL_ESTIMATE && facade.face === face && facade.profile === profile;
}
