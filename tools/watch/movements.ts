/** How many aircraft landed, parked, were pushed back and took off. */
export type MovementCounts = { landed: number; parked: number; pushedBack: number; tookOff: number };

type Visit = { wasOnGround: boolean; ahead: number; back: number; stoodS: number };

const STANDS_MPS = 0.1;
const PARKED = { afterM: 60, stoodS: 15, fromStandM: 45 };
// maximum distance from the stands, because movements at a neighbouring airport are visible, too
const OWN_RUNWAYS_M = 5000;
const PUSHED_M = 15;

/** Counts landings, parking, pushbacks and take-offs. It recognises them only by how the models move. */
export function createMovementCount(stands: readonly (readonly number[])[]) {
  const visits = new WeakMap<object, Visit>();
  const counts: MovementCounts = { landed: 0, parked: 0, pushedBack: 0, tookOff: 0 };
  const isNear = (x: number, z: number, metres: number) =>
    stands.some((stand) => Math.hypot(stand[0] - x, stand[1] - z) < metres);

  /** `forward` is the speed in the direction of the model's nose over the last `seconds`, m/s. */
  function note(
    model: object,
    { x, z }: { x: number; z: number },
    isOnGround: boolean,
    forward: number,
    seconds: number,
  ) {
    const visit = visits.get(model) ?? { wasOnGround: isOnGround, ahead: 0, back: 0, stoodS: 0 };
    visits.set(model, visit);
    if (isOnGround !== visit.wasOnGround && isNear(x, z, OWN_RUNWAYS_M)) counts[isOnGround ? 'landed' : 'tookOff'] += 1;
    visit.wasOnGround = isOnGround;
    if (!isOnGround) return;

    visit.stoodS = Math.abs(forward) < STANDS_MPS ? visit.stoodS + seconds : 0;
    visit.ahead += Math.max(0, forward) * seconds;
    const back = forward > 1 ? 0 : visit.back + Math.max(0, -forward) * seconds;
    if (visit.back < PUSHED_M && back >= PUSHED_M) counts.pushedBack += 1;
    visit.back = back;
    if (visit.ahead < PARKED.afterM || visit.stoodS < PARKED.stoodS || !isNear(x, z, PARKED.fromStandM)) return;
    counts.parked += 1;
    visit.ahead = 0;
  }

  return { note, counts };
}
