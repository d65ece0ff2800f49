// Not built yet: corrections of data that older map packages carry.

export type PackageContext = { airport: string; rendererContract: string };

export async function isKnownOutdatedMetroNetwork(_network: unknown): Promise<boolean> {
  return false;
}

export function patchKaohsiungGroundCapability<Data>(data: Data, _context: PackageContext): Data {
  return data;
}

export function patchPackagedAirport<Data>(data: Data, _context: PackageContext): Data {
  return data;
}
