/** How many aircraft landed, parked, were pushed back and took off. */
export type MovementCounts = { landed: number; parked: number; pushedBack: number; tookOff: number };

type Visit = { wasOnGround: boolean; forwardM: number; backwardM: number; stationaryS: number };

const MAX_STATIONARY_MPS = 0.1;
const PARKED = { afterM: 60, stationaryS: 15, fromStandM: 45 };
// maximum distance from the stands, because movements at a neighbouring airport are visible, too
const AIRPORT_RADIUS_M = 5000;
const MIN_PUSHBACK_M = 15;

/** Counts landings, parking, pushbacks and take-offs. They are recognised only by how the models move. */
export function createMovementCounter(stands: readonly (readonly number[])[]) {
  const visits = new WeakMap<object, Visit>();
  const counts: MovementCounts = { landed: 0, parked: 0, pushedBack: 0, tookOff: 0 };
  const isNear = (x: number, z: number, metres: number) =>
    stands.some((stand) => Math.hypot(stand[0] - x, stand[1] - z) < metres);

  /** `forwardMps` is the speed in the direction of the model's nose over the last `seconds`, m/s. */
  function update(
    model: object,
    { x, z }: { x: number; z: number },
    isOnGround: boolean,
    forwardMps: number,
    seconds: number,
  ) {
    const visit = visits.get(model) ?? { wasOnGround: isOnGround, forwardM: 0, backwardM: 0, stationaryS: 0 };
    visits.set(model, visit);
    if (isOnGround !== visit.wasOnGround && isNear(x, z, AIRPORT_RADIUS_M))
      counts[isOnGround ? 'landed' : 'tookOff'] += 1;
    visit.wasOnGround = isOnGround;
    if (!isOnGround) return;

    visit.stationaryS = Math.abs(forwardMps) < MAX_STATIONARY_MPS ? visit.stationaryS + seconds : 0;
    visit.forwardM += Math.max(0, forwardMps) * seconds;
    const backwardM = forwardMps > 1 ? 0 : visit.backwardM + Math.max(0, -forwardMps) * seconds;
    if (visit.backwardM < MIN_PUSHBACK_M && backwardM >= MIN_PUSHBACK_M) counts.pushedBack += 1;
    visit.backwardM = backwardM;
    if (visit.forwardM < PARKED.afterM || visit.stationaryS < PARKED.stationaryS || !isNear(x, z, PARKED.fromStandM))
      return;
    counts.parked += 1;
    visit.forwardM = 0;
  }

  return { update, counts };
}
