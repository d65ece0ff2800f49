/** The kinds of vehicles, and two kinds of people: `marshal` is the marshaller, `wing` the wing walker. */
export type ServiceVehicleKind = 'tug' | 'fuel' | 'baggage' | 'marshal' | 'wing' | 'patrol' | 'bus' | 'stairs';

/**
 * The size of a vehicle or person, in metres. `rear` and `front` are positions along the vehicle, from its reference
 * point. `half` is half its width.
 */
type ServiceSize = { rear: number; front: number; half: number; height: number };

const PERSON = { model: '引導人員', rear: -0.4, front: 0.4, half: 0.4, height: 1.9 } as const;

export const SERVICE_KINDS = {
  tug: { model: '牽引車', rear: -2.4, front: 2.4, half: 1.3, height: 2.65 },
  fuel: { model: '燃油車', rear: -4.5, front: 4.5, half: 1.45, height: 3.3 },
  baggage: { model: '行李拖車', rear: -12, front: 1.6, half: 1.05, height: 2.3 }, // a straight train with all carts
  marshal: PERSON,
  wing: PERSON,
  patrol: { model: '巡場引導車', rear: -2.6, front: 2.6, half: 1.1, height: 2.4 },
  bus: { model: '機坪接駁車', rear: -6, front: 6, half: 1.4, height: 3.7 },
  stairs: { model: '登機梯', rear: -5, front: 5, half: 1.5, height: 8.5 },
} as const satisfies Record<ServiceVehicleKind, ServiceSize & { model: string }>;

export type ServiceModelName = (typeof SERVICE_KINDS)[ServiceVehicleKind]['model'];

const UNKNOWN_KIND: ServiceSize = { ...SERVICE_KINDS.tug, height: 3.5 };

export const serviceSizeOf = (kind: ServiceVehicleKind): ServiceSize => SERVICE_KINDS[kind] ?? UNKNOWN_KIND;

export const isCrew = (kind: ServiceVehicleKind): kind is 'marshal' | 'wing' => kind === 'marshal' || kind === 'wing';

/**
 * Height at which vehicles and people stand. It is slightly above every layer of paving and markings, so that these do
 * not cover wheels and feet.
 */
export const APRON_HEIGHT_M = 0.27;
/** Vehicles and people are hidden if they are farther away from the camera. */
export const SERVICES_VISIBLE_WITHIN_M = 1100;
