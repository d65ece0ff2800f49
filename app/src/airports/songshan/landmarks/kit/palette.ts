/**
 * Describes how each named surface looks, as plain data from which the kit makes one shared
 * material per entry. The entry's key becomes the material's name and is also what models pass to
 * the shape builder to choose a surface. Entries with a `windowUse` are also registered for window
 * lighting, so their windows follow the city's lighting. A changed entry therefore affects every
 * shape that uses this surface.
 */
export type SurfaceLook = {
  color: number;
  /**
   * Glass gets a roughness of 0.38 instead of 0.79, and metal a metalness of 0.25 instead of 0.
   * Without a finish, a surface is rough and not metallic.
   */
  finish?: 'glass' | 'metal';
  /** The kind of use. The number of lit windows in the evening depends on it. */
  windowUse?: number;
  /**
   * Makes the material 89 % opaque and visible from both sides. It doesn't write depth, so that
   * what lies behind it can still be drawn.
   */
  seeThrough?: boolean;
};

// Kinds of use, which are indices of `CityLightingState.windows`.
const [OFFICES, SHOPS] = [1, 2];
/**
 * If the city's lighting gives no window shares, this index selects 0.09, which is multiplied by
 * the darkness: at 0.5, 4.5 % of hotel windows are lit.
 */
export const HOTELS = 3;

/** The surfaces of Taipei's landmarks. `steel` is painted reddish brown, and so has no metallic finish. */
export const taipeiLandmarkPalette = {
  postBrick: { color: 0xba9975 },
  postTrim: { color: 0xdcc4a6 },
  postSash: { color: 0x514439 },
  postGlass: { color: 0x718088, finish: 'glass', windowUse: OFFICES },
  limestone: { color: 0xd3c8b6 },
  white: { color: 0xe1e0d9 },
  warmWhite: { color: 0xe0d0ad },
  stone: { color: 0x9a9387 },
  darkStone: { color: 0x626b6a },
  concrete: { color: 0xbcc0bc },
  tile: { color: 0x425e68 },
  slate: { color: 0x527482 },
  brick: { color: 0x96503d },
  red: { color: 0xa02c27 },
  vermilion: { color: 0xb76137 },
  amber: { color: 0xc58132 },
  memorialTile: { color: 0x264979 },
  memorialTrim: { color: 0x426fa1 },
  wannianTile: { color: 0x97a26e },
  greenTile: { color: 0x3c6856 },
  gold: { color: 0xbd9754 },
  silver: { color: 0xaeb9bf, finish: 'metal' },
  seam: { color: 0x849399, finish: 'metal' },
  glass: { color: 0x537282, finish: 'glass', windowUse: OFFICES },
  darkGlass: { color: 0x304a55, finish: 'glass', windowUse: OFFICES },
  paleGlass: { color: 0x8bafb5, finish: 'glass', windowUse: OFFICES },
  greenGlass: { color: 0x5b847a, finish: 'glass', windowUse: OFFICES },
  shade: { color: 0x282e2c },
  steel: { color: 0x985e44 },
  lawn: { color: 0x6e8464 },
  turf: { color: 0x5f813e },
  track: { color: 0x375e92 },
  seats: { color: 0x526994 },
  pool: { color: 0x659596 },
  pinkStone: { color: 0xba8d82 },
  roseTrim: { color: 0xa0776f },
  warmConcrete: { color: 0xc1b59a },
  mallGlass: { color: 0x57847e, finish: 'glass', windowUse: SHOPS },
  skySilver: { color: 0xa1afb0, finish: 'glass', windowUse: OFFICES },
  roofSteel: { color: 0x818f9a, finish: 'metal' },
  titanium: { color: 0xb6bbbd, finish: 'metal' },
  titaniumSeam: { color: 0xaeb4b7, finish: 'metal' },
  tileJoint: { color: 0xb18077 },
  oxidizedRoof: { color: 0x6e8981 },
  atriumGlass: { color: 0x374a59, finish: 'glass', seeThrough: true },
  skylightFrame: { color: 0x75868b },
  hotelStone: { color: 0xbd9b8b },
  hotelGlass: { color: 0x3b4650, finish: 'glass', windowUse: HOTELS },
  podiumMetal: { color: 0x727f84 },
  curtainBlue: { color: 0x476a82, finish: 'glass', windowUse: OFFICES },
  curtainLight: { color: 0x72a1ad, finish: 'glass', windowUse: OFFICES },
  curtainRose: { color: 0xb77d87, finish: 'glass', windowUse: OFFICES },
} satisfies Record<string, SurfaceLook>;

/**
 * The palette uses `satisfies` instead of a type annotation, so its exact keys survive and a
 * misspelt surface name fails to compile.
 */
export type Surface = keyof typeof taipeiLandmarkPalette;
