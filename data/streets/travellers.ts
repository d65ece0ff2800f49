import { BY_CAR, ON_FOOT, type StreetKind } from './graph';

/** How somebody gets along the streets. Speeds include waiting at lights and are estimates. */
export type Traveller = {
  use: number;
  /** A kind of street without a speed is not used. */
  kmh: Partial<Record<StreetKind, number>>;
  /** Seconds lost in a right-angled turn at a junction; sharper ones cost more. */
  turnS: number;
};

export const WALKING_KMH = 4.5;

export const WALKER: Traveller = {
  use: ON_FOOT,
  kmh: {
    ...{ primary: WALKING_KMH, secondary: WALKING_KMH, tertiary: WALKING_KMH, street: WALKING_KMH },
    ...{ service: WALKING_KMH, lane: WALKING_KMH, path: WALKING_KMH, steps: 2.2 },
  },
  turnS: 4,
};

export const TAXI: Traveller = {
  use: BY_CAR,
  kmh: {
    motorway: 85,
    trunk: 60,
    ramp: 45,
    primary: 36,
    secondary: 32,
    tertiary: 28,
    street: 20,
    service: 14,
    lane: 8,
  },
  turnS: 10,
};

export const COACH: Traveller = {
  use: BY_CAR,
  kmh: {
    motorway: 80,
    trunk: 55,
    ramp: 40,
    primary: 36,
    secondary: 32,
    tertiary: 28,
    street: 14,
    service: 12,
    lane: 2,
  },
  turnS: 15,
};
