// Not built yet: the way into an airport. Every entry is refused and shows nothing.

export type AirportEntryOptions = {
  /** Covers the page; the token names the entry. */
  show: (icao: string, token: string) => unknown;
  hide: (token: string) => unknown;
  /** Makes the airport's package ready; `current` tells whether the entry still matters. */
  prepare: (icao: string, options: { current: () => boolean }) => Promise<boolean>;
  /** Names where the user is; an entry ends when the answer changes. */
  owner?: () => string;
  /** Settles once the overlay has been painted. */
  paint?: () => Promise<unknown>;
};

export type AirportEntry = {
  /** True when the caller may go to the airport's page. */
  (icao: string): Promise<boolean>;
  /** True when it cancelled the running entry, or the one with this token. */
  cancel(token?: string): boolean;
  checkOwner(): void;
};

export function createAirportEntryController(_options: AirportEntryOptions): AirportEntry {
  return Object.assign(async () => false, { cancel: () => false, checkOwner() {} });
}
