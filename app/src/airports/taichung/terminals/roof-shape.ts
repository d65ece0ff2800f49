import { MathUtils } from 'three';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import type { TerminalParameters } from './appearance';

/** The roof has two parts, one before and one after a step across the hall, where the roof drops by about a metre. */
export type RoofPart = 'beforeStep' | 'afterStep';
export type RoofShape = ReturnType<typeof createRoofShape>;

/** Positions across the roof, from its edge on the apron side to its edge on the road side. */
export const [APRON_SIDE, ROAD_SIDE] = [0, 1];
/** Positions along a part of the roof. */
export const [PART_START, PART_END] = [0, 1];

/** Distance between the facades, as a share of the roof's width. */
export const FACADE_SHARE = 0.96;
const SHELL_OVERLAP_M = 0.03;
/**
 * The roof has a step, and its arch becomes higher along the hall. These are shares of the arch's height at the step:
 * its height at the start of the hall, and how much it increases up to the step and beyond it.
 */
const ARCH_HEIGHT_SHARES = { atStart: 0.62, increaseToStep: 0.38, increaseAfterStep: 0.08 };

/**
 * Returns functions that compute points of the international terminal's roof and of the walls below it. Their parameter
 * `alongPart` runs from the start of a part of the roof (0) to its end (1), and `across` from the apron side (0) to the
 * road side (1).
 */
export function createRoofShape(parameters: TerminalParameters) {
  const { roof_shell_thickness_m: shellThickness, roof_crown_v: crown, roof_split_ratio: shareBeforeStep } = parameters;
  const { roof_longitudinal_rise_m: risePerPart, roof_seam_drop_m: dropAtStep } = parameters;
  const endWallX = parameters.length_m / 2;
  /** The lines across the roof at which its parts begin and end, by their x on both sides. */
  const lines = {
    start: { apronX: parameters.roof_start_apron_m, roadX: parameters.roof_start_road_m },
    step: { apronX: parameters.roof_seam_apron_m, roadX: parameters.roof_seam_road_m },
    end: { apronX: parameters.roof_end_apron_m, roadX: parameters.roof_end_road_m },
  };
  const xOnLine = ({ apronX, roadX }: typeof lines.start, across: number) => MathUtils.lerp(apronX, roadX, across);
  /** Converts a position between the facades (0 to 1) to a position across the whole roof (0 to 1), which is wider. */
  const facadeShareToRoofShare = (facadeShare: number) => 0.5 + (facadeShare - 0.5) * FACADE_SHARE;

  /** Returns the height of the roof without its arch. Each part rises evenly, and the roof drops at the step. */
  function baseHeightAt(part: RoofPart, alongPart: number): number {
    const riseBeforePart = part === 'beforeStep' ? 0 : risePerPart - dropAtStep;
    return parameters.eave_height_m + riseBeforePart + risePerPart * alongPart;
  }
  /** Returns how far the top of the arch rises above its ends. */
  function archHeightAt(part: RoofPart, alongPart: number): number {
    const { atStart, increaseToStep, increaseAfterStep } = ARCH_HEIGHT_SHARES;
    const share =
      part === 'beforeStep'
        ? atStart + increaseToStep * Math.sin((Math.PI * alongPart) / 2)
        : 1 + increaseAfterStep * alongPart;
    return parameters.roof_rise_m * share;
  }
  /** Returns the height of a point of the arch as a share of the arch's full height. */
  function archShareAt(across: number): number {
    const shareOfWayToCrown = across <= crown ? across / crown : (1 - across) / (1 - crown);
    return Math.sin((Math.PI / 2) * shareOfWayToCrown);
  }

  function internationalRoofPoint(part: RoofPart, alongPart: number, across: number): Point {
    const [from, to] = part === 'beforeStep' ? [lines.start, lines.step] : [lines.step, lines.end];
    const x = MathUtils.lerp(xOnLine(from, across), xOnLine(to, across), alongPart);
    const heightOfArch = archHeightAt(part, alongPart) * archShareAt(across);
    const apronSideLift = parameters.roof_airside_lift_m * (1 - across);
    const z = (across - 0.5) * parameters.roof_plan_width_m;
    return [x, baseHeightAt(part, alongPart) + heightOfArch + apronSideLift, z];
  }

  /** Returns a point on the top of a facade. The facades end at the end wall, and the roof overhangs it. */
  function facadeTop(part: RoofPart, alongPart: number, across: number): Point {
    const [roofX, , roofZ] = internationalRoofPoint(part, alongPart, across);
    const [, roofYAboveFacade] = internationalRoofPoint(part, alongPart, facadeShareToRoofShare(across));
    const overhangAtEnd = xOnLine(lines.end, across) - endWallX;
    const overhang = part === 'afterStep' ? overhangAtEnd * alongPart ** 4 : 0; // grows ever faster towards the end
    return [roofX - overhang, roofYAboveFacade - shellThickness + SHELL_OVERLAP_M, roofZ * FACADE_SHARE];
  }

  /** Returns the height of the roof's underside between the step and the roof's end. */
  function underside(x: number, across: number): number {
    const alongPart = MathUtils.inverseLerp(xOnLine(lines.step, across), xOnLine(lines.end, across), x);
    return internationalRoofPoint('afterStep', MathUtils.clamp(alongPart, 0, 1), across)[1] - shellThickness;
  }

  const segmentsBeforeStep = Math.round(parameters.length_segments * shareBeforeStep);
  return {
    endWallX,
    parts: [
      { part: 'beforeStep', segments: segmentsBeforeStep, textureStart: 0.02 },
      { part: 'afterStep', segments: parameters.length_segments - segmentsBeforeStep, textureStart: 0.52 },
    ] as const,
    roofPoint: internationalRoofPoint,
    facadeTop,
    underside,
    /** Returns a point on the top of a facade, at a share of the whole roof's length. */
    facadeTopAlong: (share: number, across: number): Point =>
      share <= shareBeforeStep
        ? facadeTop('beforeStep', share / shareBeforeStep, across)
        : facadeTop('afterStep', (share - shareBeforeStep) / (1 - shareBeforeStep), across),
    endWallTop: (across: number): Point => [
      endWallX,
      underside(endWallX, facadeShareToRoofShare(across)),
      facadeTop('afterStep', PART_END, across)[2],
    ],
    /** Whether the end wall stands on the annex's roof at this z. */
    isOverAnnex: (z: number) => Math.abs(z - parameters.annex_z_offset_m) <= parameters.annex_width_m / 2,
  };
}
