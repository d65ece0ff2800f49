import { gearLayoutFor } from '../../aircraft/gear/layout';
import { aircraftPlanforms } from '../../aircraft/types/planforms';
import type { AircraftProfile } from '../../aircraft/types/profiles';
import { aircraftFamilyOfProfile } from '../routing/aircraft-clearance';

/** A place at an aircraft: metres ahead of the aircraft's middle, and metres to its right. */
export type AircraftSpot = readonly [ahead: number, right: number];

/** Where vehicles and people stand around an aircraft of one type. The first free place is used. */
type ServiceSpots = {
  /** Position of the nose gear, metres ahead of the aircraft's middle. */
  noseGearAheadM: number;
  marshal: readonly AircraftSpot[];
  wing: readonly AircraftSpot[];
  /**
   * The places of the fuel truck and the baggage train. `fleet` is for airports whose vehicles drive to the aircraft
   * from their bays. `pools` is for all others, where the vehicles appear beside the aircraft.
   */
  pools: Record<'fuel' | 'baggage', readonly AircraftSpot[]>;
  fleet: Record<'fuel' | 'baggage', readonly AircraftSpot[]>;
};

export const TOW_BAR_M = 5.8;
/** Distance of the nose gear from the aircraft's middle, as a share of the length. For types without known gear. */
const USUAL_NOSE_GEAR = 0.34;
const BEFORE_NOSE_M = 9;
const NEARER_AT_WALL_M = 1; // if a wall is in the way, the marshaller stands this much nearer to the nose
const BESIDE_M = { fuselage: 4.4, engine: 2.25, wingTipOnFoot: 3, wingTip: 3.5 };

/** Positions along an aircraft, measured forwards from its middle. The unit is the length of the aircraft. */
const ALONG = { wingTip: -0.12, truck: [-0.05, 0.18, -0.25], behindWing: -0.145, frontHold: 0.35, beforeWing: 0.2 };
/** Distance of a fuel truck under the wing from the aircraft's axis, as a share of the span. */
const UNDER_WING = 0.38;
const ROOM_M = { underWing: 4, behindWing: 4, frontHold: 2 };
const spotsByProfile = new WeakMap<AircraftProfile, ServiceSpots>();

export function serviceSpotsOf(profile: AircraftProfile): ServiceSpots {
  const knownSpots = spotsByProfile.get(profile);
  if (knownSpots) return knownSpots;
  const spots = listSpots(profile);
  spotsByProfile.set(profile, spots);
  return spots;
}

/** Returns the distance from the aircraft's axis at which a baggage train passes all engines. */
export function clearOfEnginesOffset(profile: AircraftProfile): number {
  const { width: fuselageWidth, engine: engineRadius } = profile;
  const family = aircraftFamilyOfProfile(profile);
  let metresFromAxis = fuselageWidth / 2 + BESIDE_M.fuselage;
  if (!family) return metresFromAxis;
  for (const [, engineFromAxis] of aircraftPlanforms[family].engines) {
    metresFromAxis = Math.max(metresFromAxis, engineFromAxis + engineRadius + BESIDE_M.engine);
  }
  return metresFromAxis;
}

function listSpots(profile: AircraftProfile): ServiceSpots {
  const { length, span, width } = profile;
  const family = aircraftFamilyOfProfile(profile);
  const combineSpots = (aheads: number[], rights: number[]) =>
    rights.flatMap((right) => aheads.map((ahead) => [ahead, right] as const));
  const beforeNose = length / 2 + BEFORE_NOSE_M;
  const walkerAside = span / 2 + BESIDE_M.wingTipOnFoot;
  const truckAside = span / 2 + BESIDE_M.wingTip;
  const underWing = UNDER_WING * span + ROOM_M.underWing;
  const trainAside = clearOfEnginesOffset(profile);
  const behindWing = ALONG.behindWing * length - ROOM_M.behindWing;
  const frontHold = ALONG.frontHold * length + ROOM_M.frontHold;
  return {
    // `USUAL_NOSE_GEAR` is only a rough value. With it, the tug would touch the nose gear of a long aircraft.
    noseGearAheadM: family ? gearLayoutFor(profile, family)[0].x : USUAL_NOSE_GEAR * length,
    marshal: combineSpots([beforeNose, beforeNose - NEARER_AT_WALL_M], [0, 5, -5]),
    wing: [
      ...combineSpots([ALONG.wingTip * length], [-walkerAside, walkerAside]),
      ...combineSpots([beforeNose], [-4, 4]),
    ],
    pools: { fuel: [[ALONG.truck[0] * length, underWing]], baggage: [[frontHold, width / 2 + BESIDE_M.fuselage]] },
    fleet: {
      fuel: combineSpots(
        ALONG.truck.map((share) => share * length),
        [truckAside, -truckAside, underWing],
      ),
      baggage: [
        ...combineSpots([frontHold, ALONG.beforeWing * length], [trainAside, -trainAside]),
        // A baggage train does not fit under a low wing. These places are behind the wing and beside its tip.
        ...combineSpots([behindWing], [trainAside, -trainAside]),
        ...combineSpots([0], [truckAside, -truckAside]),
      ],
    },
  };
}
