import { BY_CAR, ON_FOOT, type StreetKind } from './graph';

/** How fast one kind of traveller gets along the streets. */
export type Traveller = {
  mode: number;
  /** Estimated average speeds, including waits at traffic lights. Kinds of street without a speed are not used. */
  kmh: Partial<Record<StreetKind, number>>;
  /** Seconds lost in a right-angled turn at a junction. Sharper turns cost more. */
  turnS: number;
};

export const WALKING_KMH = 4.5;

export const WALKER: Traveller = {
  mode: ON_FOOT,
  kmh: {
    ...{ primary: WALKING_KMH, secondary: WALKING_KMH, tertiary: WALKING_KMH, street: WALKING_KMH },
    ...{ service: WALKING_KMH, lane: WALKING_KMH, path: WALKING_KMH, steps: 2.2 },
  },
  turnS: 4,
};

export const TAXI: Traveller = {
  mode: BY_CAR,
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
  mode: BY_CAR,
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
