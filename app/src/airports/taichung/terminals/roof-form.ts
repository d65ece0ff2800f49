import { MathUtils } from 'three';
import type { Point } from '../../../scene/blocks/geometry/merged-shapes';
import type { RoofCut, TerminalParameters } from './appearance';

/** The roof has two parts. The first ends at the seam, where the second continues a step lower to the swept end. */
export type RoofPart = 'first' | 'second';
export type RoofForm = ReturnType<typeof createRoofForm>;

/** Distance between the facades, as a share of the roof's width. */
export const FACADE_SHARE = 0.96;
const SHELL_OVERLAP_M = 0.03;

/**
 * Returns the shape of the international terminal's roof, and of the walls below it. `t` runs along a part of the roof
 * from 0 to 1, `across` from the apron edge (0) to the road edge (1).
 */
export function createRoofForm(parameters: TerminalParameters) {
  const { roof_shell_thickness_m: shell, roof_crown_v: crown, roof_split_ratio: split } = parameters;
  const endWallX = parameters.length_m / 2;
  const cutX = (line: RoofCut, across: number) =>
    MathUtils.lerp(parameters[`${line}_apron_m`], parameters[`${line}_road_m`], across);
  const facadeAcross = (across: number) => 0.5 + (across - 0.5) * FACADE_SHARE;

  function internationalRoofPoint(part: RoofPart, t: number, across: number): Point {
    const isFirst = part === 'first';
    const [startCut, endCut]: RoofCut[] = isFirst ? ['roof_start', 'roof_seam'] : ['roof_seam', 'roof_end'];
    const x = MathUtils.lerp(cutX(startCut, across), cutX(endCut, across), t);
    const startHeight =
      parameters.eave_height_m + (isFirst ? 0 : parameters.roof_longitudinal_rise_m - parameters.roof_seam_drop_m);
    const crownRise = parameters.roof_rise_m * (isFirst ? 0.62 + 0.38 * Math.sin((Math.PI * t) / 2) : 1 + 0.08 * t);
    const shareOfCrownRise = Math.sin((Math.PI / 2) * (across <= crown ? across / crown : (1 - across) / (1 - crown)));
    const y =
      startHeight +
      parameters.roof_longitudinal_rise_m * t +
      crownRise * shareOfCrownRise +
      parameters.roof_airside_lift_m * (1 - across);
    return [x, y, (across - 0.5) * parameters.roof_plan_width_m];
  }

  /** Returns a point on the top of a facade. The facades bend back to the end wall, while the roof sweeps on. */
  function facadeTop(part: RoofPart, t: number, across: number): Point {
    const [roofX, , roofZ] = internationalRoofPoint(part, t, across);
    const [, roofY] = internationalRoofPoint(part, t, facadeAcross(across));
    const distanceFromRoofEnd = part === 'second' ? (cutX('roof_end', across) - endWallX) * t ** 4 : 0;
    return [roofX - distanceFromRoofEnd, roofY - shell + SHELL_OVERLAP_M, roofZ * FACADE_SHARE];
  }

  /** Returns the height of the underside of the roof's second part. */
  function underside(x: number, across: number): number {
    const t = MathUtils.inverseLerp(cutX('roof_seam', across), cutX('roof_end', across), x);
    return internationalRoofPoint('second', MathUtils.clamp(t, 0, 1), across)[1] - shell;
  }

  const firstSteps = Math.round(parameters.length_segments * split);
  return {
    endWallX,
    parts: [
      { part: 'first', steps: firstSteps, firstU: 0.02 },
      { part: 'second', steps: parameters.length_segments - firstSteps, firstU: 0.52 },
    ] as const,
    roofPoint: internationalRoofPoint,
    facadeTop,
    underside,
    /** Returns a point on the top of a facade, at a share of the whole roof's length. */
    facadeTopAlong: (share: number, across: number): Point =>
      share <= split
        ? facadeTop('first', share / split, across)
        : facadeTop('second', (share - split) / (1 - split), across),
    endWallTop: (across: number): Point => [
      endWallX,
      underside(endWallX, facadeAcross(across)),
      facadeTop('second', 1, across)[2],
    ],
    /** Whether the end wall stands on the annex's roof at this z. */
    isOverAnnex: (z: number) => Math.abs(z - parameters.annex_z_offset_m) <= parameters.annex_width_m / 2,
  };
}
