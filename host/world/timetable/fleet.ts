import { aircraftProfileFor } from '../../../app/src/aircraft/types/profiles';
import { readKnownAircraft } from '../../../data/lib/flight-tables';
import { memoize } from '../../../data/lib/once';
import { AIRLINES, kilometresBetween, PLACES } from '../places';
import { pick, seededRandom, seedOf } from '../random';
import { FLEETS, FREIGHTERS, ISLAND_FLEETS, REGISTERS, USUAL_FLEET } from './fleet-table';
import type { Service } from './timetable';

export type Aircraft = {
  /** Address that the aircraft's transponder sends: six hexadecimal digits in lower case. */
  address: string;
  registration?: string;
  /** ICAO type code, or the model name of a cargo aircraft. */
  type: string;
  airline: string;
};

/** Dimensions and speeds of an aircraft type, in metres, seconds and m/s. */
export type AircraftSpecs = {
  turboprop: boolean;
  heavy: boolean;
  length: number;
  span: number;
  cruiseSpeed: number;
  cruiseHeight: number;
  approachSpeed: number;
  liftOffSpeed: number;
  /** How fast the aircraft climbs near the ground. */
  climbRate: number;
};

const SPEEDS = {
  turboprop: { cruiseSpeed: 140, cruiseHeight: 4900, approachSpeed: 56, liftOffSpeed: 58, climbRate: 7 },
  narrow: { cruiseSpeed: 230, cruiseHeight: 10_700, approachSpeed: 69, liftOffSpeed: 76, climbRate: 13 },
  heavy: { cruiseSpeed: 245, cruiseHeight: 11_300, approachSpeed: 73, liftOffSpeed: 82, climbRate: 11 },
};
const MIN_HEAVY_SPAN_M = 45;

const SMALLEST_TYPE = 'AT76';
const COMMON_TYPES = ['A333', 'A321', 'B738', SMALLEST_TYPE]; // from large to small

/** Returns the specs of an aircraft type. They are always the same object, so that it can be the key of a map. */
export const aircraftSpecsOf = memoize((type: string): AircraftSpecs => {
  const { length, span, turboprop = false } = aircraftProfileFor(type);
  const heavy = span > MIN_HEAVY_SPAN_M;
  const jetSpeeds = heavy ? SPEEDS.heavy : SPEEDS.narrow;
  const speeds = turboprop ? SPEEDS.turboprop : jetSpeeds;
  return { turboprop, heavy, length, span, ...speeds };
});

/**
 * Returns the aircraft type for a flight: the one on the recorded board, or else one that the airline usually uses.
 * The latter is the same for all its flights between two places on a day, so that one aircraft can fly there and back.
 * `isUsableType` tells whether the airports have stands for a type. If they have none, another type is chosen.
 */
export function chooseAircraftType(service: Service, date: string, isUsableType: (type: string) => boolean): string {
  const places = [service.from, service.to].sort();
  const seed = seedOf(date, service.airline, ...places, service.kind);
  const distanceKm = kilometresBetween(PLACES.get(places[0])!, PLACES.get(places[1])!);
  const usualTypes = usualTypesOf(service, distanceKm);
  const preferredType = service.type ?? pick(usualTypes, seed);
  return [preferredType, ...usualTypes, ...COMMON_TYPES].find(isUsableType) ?? SMALLEST_TYPE;
}

function usualTypesOf({ airline, kind }: Service, distanceKm: number): readonly string[] {
  if (kind === 'cargo') return FREIGHTERS[airline] ?? ['B777F'];
  if (kind === 'domestic') return [ISLAND_FLEETS[airline] ?? 'AT76'];
  const typesByDistance = FLEETS[airline] ?? USUAL_FLEET;
  const [, ...types] = typesByDistance.find(([reachKm]) => distanceKm <= reachKm)!;
  return types;
}

const KNOWN_AIRCRAFT = readKnownAircraft();
const KNOWN_REGISTRATIONS = new Set(KNOWN_AIRCRAFT.map(({ registration }) => registration));

/**
 * Returns a function that provides the aircraft for one day. It uses real aircraft first. When they are all in use, it
 * invents registrations.
 */
export function createFleet(date: string) {
  /** Addresses and registrations of the aircraft that are in use. */
  const usedIds = new Set<string>();
  // Days are planned separately, so an aircraft could be in two places around the change of the day. To prevent that,
  // aircraft with even numbers are only used on even days, and the others on odd days.
  const dayParity = Math.round(Date.parse(date) / 86_400_000) % 2;

  function findRealAircraft(airline: string, type: string): Aircraft | undefined {
    const icao = AIRLINES.get(airline)!.icao;
    const found = KNOWN_AIRCRAFT.find((known, index) => {
      const isForThisDay = index % 2 === dayParity;
      return isForThisDay && known.airline === icao && known.type === type && !usedIds.has(known.address);
    });
    return found && { address: found.address, registration: found.registration, type, airline };
  }

  function inventAircraft(airline: string, type: string): Aircraft {
    for (let attempt = 0; ; attempt++) {
      const aircraft = createRandomAircraft(airline, type, seedOf(date, airline, type, attempt), dayParity);
      const { address, registration = '' } = aircraft;
      const isUsed = usedIds.has(address) || usedIds.has(registration) || KNOWN_REGISTRATIONS.has(registration);
      if (!isUsed) return aircraft;
    }
  }

  return (airline: string, type: string): Aircraft => {
    const aircraft = findRealAircraft(airline, type) ?? inventAircraft(airline, type);
    usedIds.add(aircraft.address);
    if (aircraft.registration) usedIds.add(aircraft.registration);
    return aircraft;
  };
}

/**
 * Each country has a block of transponder addresses. Random aircraft get addresses from this part of it, counted from
 * the start of the block.
 */
const RANDOM_ADDRESSES = { first: 0x400, count: 0xb00 };
// first address and prefix for airlines that are not in `REGISTERS`: their aircraft have no registration
const UNKNOWN_REGISTER = [0x8f0000, ''] as const;
const REGISTRATION_NUMBERS = 1000; // registrations end in a number from 000 to 999

/**
 * Creates an aircraft with a random address and registration. Both are even on even days and odd on the others, so that
 * two successive days never use the same aircraft.
 */
function createRandomAircraft(airline: string, type: string, seed: number, dayParity: number): Aircraft {
  const [firstAddress, registrationPrefix] = REGISTERS[airline] ?? UNKNOWN_REGISTER;
  const randomNumberForDay = (max: number, index: number) =>
    2 * Math.floor(seededRandom(seed, index) * (max / 2)) + dayParity;
  const addressOffset = RANDOM_ADDRESSES.first + randomNumberForDay(RANDOM_ADDRESSES.count, 0);
  const address = (firstAddress + addressOffset).toString(16);
  if (!registrationPrefix) return { address, type, airline };
  const number = randomNumberForDay(REGISTRATION_NUMBERS, 1);
  return { address, registration: `${registrationPrefix}${String(number).padStart(3, '0')}`, type, airline };
}
