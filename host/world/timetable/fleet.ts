import { aircraftProfileFor } from '../../../app/src/aircraft/types/profiles';
import { readKnownAircraft } from '../../../data/lib/flight-tables';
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
export type Performance = {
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

const performances = new Map<string, Performance>();
export function performanceOf(type: string): Performance {
  let found = performances.get(type);
  if (!found) {
    const { length, span, turboprop = false } = aircraftProfileFor(type);
    const heavy = span > 45;
    found = {
      turboprop,
      heavy,
      length,
      span,
      cruiseSpeed: turboprop ? 140 : heavy ? 245 : 230,
      cruiseHeight: turboprop ? 4900 : heavy ? 11_300 : 10_700,
      approachSpeed: turboprop ? 56 : heavy ? 73 : 69,
      liftOffSpeed: turboprop ? 58 : heavy ? 82 : 76,
      climbRate: turboprop ? 7 : heavy ? 11 : 13,
    };
    performances.set(type, found);
  }
  return found;
}

/**
 * Returns the aircraft type for a flight, if no recorded board names it. On the same day, all flights of an airline
 * between two places have the same type, so that one aircraft can fly there and back.
 */
export function chooseType(service: Service, date: string, fits: (type: string) => boolean): string {
  const places = [service.from, service.to].sort();
  const seed = seedOf(date, service.airline, ...places, service.kind);
  const distance = kilometresBetween(PLACES.get(places[0])!, PLACES.get(places[1])!);
  const types = usualTypesOf(service, distance);
  const wanted = service.type ?? pick(types, seed);
  return [wanted, ...types, 'A333', 'A321', 'B738', 'AT76'].find(fits) ?? 'AT76';
}

function usualTypesOf({ airline, kind }: Service, distance: number): readonly string[] {
  if (kind === 'cargo') return FREIGHTERS[airline] ?? ['B777F'];
  if (kind === 'domestic') return [ISLAND_FLEETS[airline] ?? 'AT76'];
  const row = (FLEETS[airline] ?? USUAL_FLEET).find(([reach]) => distance <= reach)!;
  return row.slice(1).map(String);
}

const KNOWN_AIRCRAFT = readKnownAircraft();
const KNOWN_REGISTRATIONS = new Set(KNOWN_AIRCRAFT.map(({ registration }) => registration));

/**
 * Returns a function that provides the aircraft for one day. It uses real aircraft first. When they are all in use, it
 * invents registrations.
 */
export function createFleet(date: string) {
  const usedIds = new Set<string>();
  // each aircraft is only used every other day, so that it cannot be in two places when one day follows the other
  const parity = Math.round(Date.parse(date) / 86_400_000) % 2;

  return (airline: string, type: string): Aircraft => {
    const icao = AIRLINES.get(airline)!.icao;
    const known = KNOWN_AIRCRAFT.find(
      (row, index) => index % 2 === parity && row.airline === icao && row.type === type && !usedIds.has(row.address),
    );
    if (known) {
      const address = known.address;
      usedIds.add(address);
      return { address, registration: known.registration, type, airline };
    }
    const [firstAddress, prefix] = REGISTERS[airline] ?? [0x8f0000, ''];
    for (let attempt = 0; ; attempt++) {
      const seed = seedOf(date, airline, type, attempt);
      const address = (firstAddress + 0x400 + 2 * Math.floor(seededRandom(seed) * 0x580) + parity).toString(16);
      const number = 2 * Math.floor(seededRandom(seed, 1) * 500) + parity;
      const registration = prefix && prefix + String(number).padStart(3, '0');
      if (usedIds.has(address)) continue;
      if (registration && (usedIds.has(registration) || KNOWN_REGISTRATIONS.has(registration))) continue;
      usedIds.add(address).add(registration);
      return { address, ...(registration && { registration }), type, airline };
    }
  };
}
