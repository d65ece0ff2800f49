export type WorldAirport = { lat: number; lon: number; country: string; icao: string; name: string };
export type WorldAirports = Record<'source' | 'download' | 'retrieved' | 'sha256' | 'license', string> & {
  /** By IATA code. */
  airports: Record<string, WorldAirport>;
};
/** Closed rings of [longitude, latitude]. */
export type WorldLand = Record<'source' | 'url' | 'license', string> & { polygons: number[][][] };
export type World = { worldAirports: WorldAirports; worldLand: WorldLand };

/**
 * Loads the airports and coasts of the world, which data/world/write-world.ts creates. They are large, and only needed
 * for the route map on a flight's detail page.
 */
export async function loadWorld(): Promise<World> {
  const [airports, land] = await Promise.all([import('./world-airports.json'), import('./world-land.json')]);
  return { worldAirports: airports.default, worldLand: land.default };
}
