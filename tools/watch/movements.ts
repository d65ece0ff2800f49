/** How many aircraft landed, parked, were pushed back and took off. */
export type MovementCounts = { landed: number; parked: number; pushedBack: number; tookOff: number };

type GroundMovement = { wasOnGround: boolean; forwardM: number; backwardM: number; stationaryS: number };

const MAX_STATIONARY_MPS = 0.1;
const PARKED = { minForwardM: 60, minStationaryS: 15, maxFromStandM: 45 };
// maximum distance from the stands, because movements at a neighbouring airport are visible, too
const AIRPORT_RADIUS_M = 5000;
const MIN_PUSHBACK_M = 15;

/** Counts landings, parking, pushbacks and take-offs. They are recognised only by how the models move. */
export function createMovementCounter(stands: readonly (readonly number[])[]) {
  const groundMovements = new WeakMap<object, GroundMovement>();
  const counts: MovementCounts = { landed: 0, parked: 0, pushedBack: 0, tookOff: 0 };
  const isNearStand = (x: number, z: number, metres: number) =>
    stands.some((stand) => Math.hypot(stand[0] - x, stand[1] - z) < metres);

  /** `forwardMps` is the speed in the direction of the model's nose over the last `seconds`, m/s. */
  function update(
    model: object,
    { x, z }: { x: number; z: number },
    isOnGround: boolean,
    forwardMps: number,
    seconds: number,
  ) {
    const movement = groundMovements.get(model) ?? {
      wasOnGround: isOnGround,
      forwardM: 0,
      backwardM: 0,
      stationaryS: 0,
    };
    groundMovements.set(model, movement);
    if (isOnGround !== movement.wasOnGround && isNearStand(x, z, AIRPORT_RADIUS_M))
      counts[isOnGround ? 'landed' : 'tookOff'] += 1;
    movement.wasOnGround = isOnGround;
    if (!isOnGround) return;

    movement.stationaryS = Math.abs(forwardMps) < MAX_STATIONARY_MPS ? movement.stationaryS + seconds : 0;
    movement.forwardM += Math.max(0, forwardMps) * seconds;
    const isTaxiing = forwardMps > 1;
    const backwardM = isTaxiing ? 0 : movement.backwardM + Math.max(0, -forwardMps) * seconds;
    const hasJustBeenPushedBack = movement.backwardM < MIN_PUSHBACK_M && backwardM >= MIN_PUSHBACK_M;
    if (hasJustBeenPushedBack) counts.pushedBack += 1;
    movement.backwardM = backwardM;
    const hasParked =
      movement.forwardM >= PARKED.minForwardM &&
      movement.stationaryS >= PARKED.minStationaryS &&
      isNearStand(x, z, PARKED.maxFromStandM);
    if (!hasParked) return;
    counts.parked += 1;
    movement.forwardM = 0; // counts the aircraft again only after it has taxied to another stand
  }

  return { update, counts };
}
