import { MathUtils } from 'three';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import type { TerminalParameters } from './appearance';

/** The roof has two parts. They meet at a seam across the hall, where the roof steps down. */
export type RoofPart = 'beforeSeam' | 'afterSeam';
export type RoofShape = ReturnType<typeof createRoofShape>;

/** Values of `across` at the edges of the roof. */
export const [APRON_SIDE, ROAD_SIDE] = [0, 1];

/** Distance between the facades, as a share of the roof's width. */
export const FACADE_SHARE = 0.96;
const SHELL_OVERLAP_M = 0.03;
/** Height of the arch as a share of its height at the seam. */
const CROWN_RISE_SHARES = { atStart: 0.62, growthToSeam: 0.38, growthAfterSeam: 0.08 };

/**
 * Returns the shape of the international terminal's roof, and of the walls below it. `partShare` runs
 * along a part of the roof from 0 to 1, `across` from the apron edge (0) to the road edge (1).
 */
export function createRoofShape(parameters: TerminalParameters) {
  const { roof_shell_thickness_m: shell, roof_crown_v: crown, roof_split_ratio: split } = parameters;
  const { roof_longitudinal_rise_m: risePerPart, roof_seam_drop_m: seamDrop } = parameters;
  const endWallX = parameters.length_m / 2;
  /** The lines across the roof at which its parts begin and end, by their x on both sides. */
  const lines = {
    start: { apronX: parameters.roof_start_apron_m, roadX: parameters.roof_start_road_m },
    seam: { apronX: parameters.roof_seam_apron_m, roadX: parameters.roof_seam_road_m },
    end: { apronX: parameters.roof_end_apron_m, roadX: parameters.roof_end_road_m },
  };
  const xOnLine = ({ apronX, roadX }: typeof lines.start, across: number) => MathUtils.lerp(apronX, roadX, across);
  /** Converts a share of the distance between the facades to one of the roof's width. */
  const toRoofAcross = (acrossFacades: number) => 0.5 + (acrossFacades - 0.5) * FACADE_SHARE;

  /** Returns the height of the roof without its arch. Each part rises evenly, and the roof steps down at the seam. */
  function baseHeightAt(part: RoofPart, partShare: number): number {
    const riseBeforePart = part === 'beforeSeam' ? 0 : risePerPart - seamDrop;
    return parameters.eave_height_m + riseBeforePart + risePerPart * partShare;
  }
  /** Returns the height of the arch at its crown. */
  function crownRiseAt(part: RoofPart, partShare: number): number {
    const { atStart, growthToSeam, growthAfterSeam } = CROWN_RISE_SHARES;
    const share =
      part === 'beforeSeam'
        ? atStart + growthToSeam * Math.sin((Math.PI * partShare) / 2)
        : 1 + growthAfterSeam * partShare;
    return parameters.roof_rise_m * share;
  }
  /** Returns the height of the arch as a share of its height at the crown. */
  function archShareAt(across: number): number {
    const shareOfWayToCrown = across <= crown ? across / crown : (1 - across) / (1 - crown);
    return Math.sin((Math.PI / 2) * shareOfWayToCrown);
  }

  function internationalRoofPoint(part: RoofPart, partShare: number, across: number): Point {
    const [from, to] = part === 'beforeSeam' ? [lines.start, lines.seam] : [lines.seam, lines.end];
    const x = MathUtils.lerp(xOnLine(from, across), xOnLine(to, across), partShare);
    const archHeight = crownRiseAt(part, partShare) * archShareAt(across);
    const apronSideLift = parameters.roof_airside_lift_m * (1 - across);
    const z = (across - 0.5) * parameters.roof_plan_width_m;
    return [x, baseHeightAt(part, partShare) + archHeight + apronSideLift, z];
  }

  /** Returns a point on the top of a facade. The facades end at the end wall, and the roof overhangs it. */
  function facadeTop(part: RoofPart, partShare: number, across: number): Point {
    const [roofX, , roofZ] = internationalRoofPoint(part, partShare, across);
    const [, roofYAboveFacade] = internationalRoofPoint(part, partShare, toRoofAcross(across));
    const overhangAtEnd = xOnLine(lines.end, across) - endWallX;
    const overhang = part === 'afterSeam' ? overhangAtEnd * partShare ** 4 : 0; // grows from the seam to the end
    return [roofX - overhang, roofYAboveFacade - shell + SHELL_OVERLAP_M, roofZ * FACADE_SHARE];
  }

  /** Returns the height of the roof's underside after the seam. */
  function underside(x: number, across: number): number {
    const partShare = MathUtils.inverseLerp(xOnLine(lines.seam, across), xOnLine(lines.end, across), x);
    return internationalRoofPoint('afterSeam', MathUtils.clamp(partShare, 0, 1), across)[1] - shell;
  }

  const stepsBeforeSeam = Math.round(parameters.length_segments * split);
  return {
    endWallX,
    parts: [
      { part: 'beforeSeam', steps: stepsBeforeSeam, firstU: 0.02 },
      { part: 'afterSeam', steps: parameters.length_segments - stepsBeforeSeam, firstU: 0.52 },
    ] as const,
    roofPoint: internationalRoofPoint,
    facadeTop,
    underside,
    /** Returns a point on the top of a facade, at a share of the whole roof's length. */
    facadeTopAlong: (share: number, across: number): Point =>
      share <= split
        ? facadeTop('beforeSeam', share / split, across)
        : facadeTop('afterSeam', (share - split) / (1 - split), across),
    endWallTop: (across: number): Point => [
      endWallX,
      underside(endWallX, toRoofAcross(across)),
      facadeTop('afterSeam', 1, across)[2],
    ],
    /** Whether the end wall stands on the annex's roof at this z. */
    isOverAnnex: (z: number) => Math.abs(z - parameters.annex_z_offset_m) <= parameters.annex_width_m / 2,
  };
}
