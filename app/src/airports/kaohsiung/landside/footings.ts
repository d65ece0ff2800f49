import { type PlanPoint, pointInPolygonSet, series } from '../../../core/plan';
import { SIGNS } from '../kit/profiles';
import { kaohsiungLandsideLayout } from './layout-table';

const STEP_M = 0.5;

/**
 * The place nearest to the one where a pier is due, metres along its road, at which no foot stands in a lane below; none
 * where lanes fill the whole stretch. Feet are squares along the scene's axes.
 */
export function placeBesideLanes(
  due: number,
  [from, to]: readonly [from: number, to: number],
  footM: number,
  feetAt: (along: number) => readonly PlanPoint[],
): number | undefined {
  return series(0, to - from, STEP_M)
    .flatMap((shift) => [due + shift, due - shift])
    .find((along) => along >= from && along <= to && feetAt(along).every((foot) => standsBesideLanes(foot, footM / 2)));
}

const standsBesideLanes = ([x, z]: PlanPoint, reach: number): boolean =>
  SIGNS.every((aside) =>
    SIGNS.every((ahead) => !pointInPolygonSet(kaohsiungLandsideLayout.asphalt, x + aside * reach, z + ahead * reach)),
  );
