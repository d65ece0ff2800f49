export type TransportCategory = 'public' | 'drive' | 'taxi';
export type GuideSource = { label: string; url: string };

/** `aliases` are the terminal's names in the official schedule. Upper and lower case don't matter. */
export type TransportTerminal = { id: string; name: string; aliases: readonly string[] };

/** A car park. `query` is the text with which a map app finds it. */
export type TransportPlace = {
  id: string;
  terminals: readonly string[];
  name: string;
  query: string;
  location: string;
};

export type TransportGuideItem = {
  id: 'rail' | 'bus' | 'drive' | 'taxi';
  category: TransportCategory;
  icon: 'train' | 'bus' | 'parking' | 'car';
  title: string;
  summary: string;
  points: readonly string[];
  /** Tells where to board or park. `locations` has a text for each terminal, `location` one for all terminals. */
  locations?: Readonly<Record<string, string>>;
  location?: string;
  /** What a map app must search for to find the place. `targets` has a text for each terminal, `target` one for all. */
  targets?: Readonly<Record<string, string>>;
  target?: string;
  places?: readonly TransportPlace[];
  travel_mode?: 'transit' | 'driving';
  fee_note?: string;
  source: GuideSource;
  extra_sources?: readonly GuideSource[];
};

export type TransportGuideAirport = {
  iata: string;
  name: string;
  terminals: readonly TransportTerminal[];
  items: readonly TransportGuideItem[];
};

export type AirportTransportGuide = { verified_at: string; airports: Readonly<Record<string, TransportGuideAirport>> };
