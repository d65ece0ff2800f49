/** All aircraft pictures, by their file names without extension. */
export const illustrationKeys = [
  '737-700',
  '737-800',
  '737-MAX-8',
  '737-MAX-9',
  '747-400',
  '747-400F',
  '747-400LCF-Dreamlifter',
  '747-8F',
  '747-8I',
  '767-300F',
  '777-300ER',
  '777F',
  '787-8',
  '787-9',
  'A300-600ST-Beluga',
  'A319',
  'A320ceo',
  'A320neo',
  'A321ceo',
  'A321neo',
  'A330-200',
  'A330-300',
  'A330-743L-BelugaXL',
  'A330-900neo',
  'A340-200',
  'A340-300',
  'A340-500',
  'A340-600',
  'A350-1000',
  'A350-900',
  'ATR-72-600',
  'An-124-Ruslan',
  'C-130H-Hercules',
  'DHC-6-Twin-Otter',
  'E190',
  'MD-11F',
  'A380-800',
  '757-200',
  '757-300',
  '757-200PF',
  '757-200SF',
  '757-200PCF',
  '757-200M',
  '767-200',
  '767-200ER',
  '767-300',
  '767-300ER',
  '767-400ER',
  '767-200BDSF',
  '767-300BDSF',
  '767-300BCF',
] as const;

/**
 * Union of the literal texts above, which exists only because the list is declared `as const`;
 * otherwise this would be plain `string`. It lets the compiler reject a misspelt key in the tables
 * below. It does not prove that the catalog has measurements for a key: `aircraftIllustrationFor`
 * looks that up at run time and returns null if the entry is missing.
 */
export type IllustrationKey = (typeof illustrationKeys)[number];

/** The names of an aircraft type, with its ICAO designator. */
export type ModelNames = {
  /**
   * Decides whether two fields of a record agree: `commonPictureOf` gives no picture if the codes
   * differ. It is also the key into `modelSeries` and `freighters`. Several entries may share a
   * code, as B763 does for the 767-300, 767-300F and 767-300ER, so a code alone does not identify
   * a picture.
   */
  code: string;
  /** Null if there is no picture. */
  key: IllustrationKey | null;
  /**
   * Written in readable form, because the registry passes them through `normalizeModelText`:
   * "An-124 Ruslan" is stored as AN124RUSLAN. Names that begin with a Boeing number are also
   * stored with a B in front, so listing both "737-800" and "B737-800" is harmless. A normalized
   * name must not occur in two entries with different pictures, since the later one would replace
   * the earlier.
   */
  names: readonly string[];
  /** Whether the names leave the exact variant open. The picture may then show a similar one. */
  generic?: boolean;
};

/**
 * Types with several variants are split: a generic entry holds the designator and the open names,
 * and further entries hold the exact variants. The registry marks the picture of a generic entry
 * as representative, even where it shows the same type, as for "757-200". On a cargo flight such a
 * model takes its picture from `freighters`, while an exact "767-300ER" keeps its own. A null key
 * still makes the type known, so "MD-11" gets no picture instead of the fallback for unknown
 * types. Adding names changes the registry size that the test expects.
 */
export const modelNames: readonly ModelNames[] = [
  { code: 'A319', key: 'A319', names: ['A319', 'A319-100'] },
  { code: 'A320', key: 'A320ceo', names: ['A320', 'A320ceo', 'A320-200'] },
  { code: 'A20N', key: 'A320neo', names: ['A20N', 'A320neo'] },
  { code: 'A321', key: 'A321ceo', names: ['A321', 'A321ceo', 'A321-100', 'A321-200'] },
  { code: 'A21N', key: 'A321neo', names: ['A21N', 'A321neo'] },
  { code: 'A332', key: 'A330-200', names: ['A332', 'A330-200'] },
  { code: 'A333', key: 'A330-300', names: ['A333', 'A330-300'] },
  { code: 'A339', key: 'A330-900neo', names: ['A339', 'A330-900neo', 'A330-900'] },
  { code: 'A342', key: 'A340-200', names: ['A342', 'A340-200'] },
  { code: 'A343', key: 'A340-300', names: ['A343', 'A340-300', 'A340313'] },
  { code: 'A345', key: 'A340-500', names: ['A345', 'A340-500'] },
  { code: 'A346', key: 'A340-600', names: ['A346', 'A340-600'] },
  { code: 'A359', key: 'A350-900', names: ['A359', 'A350-900'] },
  { code: 'A35K', key: 'A350-1000', names: ['A35K', 'A350-1000', 'A350-100'] },
  {
    code: 'A388',
    key: 'A380-800',
    names: ['A388', 'A380', 'A380-800', 'A380-841', 'A380-842', 'A380-861', '380', '388'],
  },
  { code: 'B737', key: '737-700', names: ['B737', '737-700', 'B737-700'] },
  { code: 'B738', key: '737-800', names: ['B738', '737-800', 'B737-800'] },
  { code: 'B38M', key: '737-MAX-8', names: ['B38M', '737-MAX-8', 'B737-MAX-8', '737-8MAX', '737-8'] },
  { code: 'B39M', key: '737-MAX-9', names: ['B39M', '737-MAX-9', 'B737-MAX-9', '737-9MAX', '737-9'] },
  { code: 'B77W', key: '777-300ER', names: ['B77W', '777-300ER', 'B777-300ER'] },
  { code: 'B788', key: '787-8', names: ['B788', '787-8', 'B787-8', '787-8 Dreamliner'] },
  { code: 'B789', key: '787-9', names: ['B789', '787-9', 'B787-9', '787-9 Dreamliner'] },
  { code: 'AT76', key: 'ATR-72-600', names: ['AT76', 'ATR-72-600', 'ATR72-600'] },
  { code: 'DHC6', key: 'DHC-6-Twin-Otter', names: ['DHC6', 'DHC-6', 'DHC-6 Twin Otter', 'Twin Otter'] },
  { code: 'E190', key: 'E190', names: ['E190', 'ERJ190', 'E190-100'] },
  {
    code: 'BLCF',
    key: '747-400LCF-Dreamlifter',
    names: ['BLCF', '747-400LCF', '747-400LCF Dreamlifter', 'Dreamlifter'],
  },
  { code: 'A124', key: 'An-124-Ruslan', names: ['A124', 'An-124', 'An-124 Ruslan', 'An-124-100'] },
  { code: 'A3ST', key: 'A300-600ST-Beluga', names: ['A3ST', 'A300-600ST', 'A300-600ST Beluga', 'BelugaST'] },
  { code: 'A337', key: 'A330-743L-BelugaXL', names: ['A337', 'A330-743L', 'A330-743L BelugaXL', 'BelugaXL'] },
  { code: 'B744', key: '747-400', names: ['B744', '747-400', 'B747-400', '747-400 Passenger', '747-400 PAX'] },
  { code: 'B736', key: '737-700', names: ['B736', '737-600'], generic: true },
  { code: 'B739', key: '737-800', names: ['B739', '737-900', '737-900ER'], generic: true },
  { code: 'B748', key: '747-8I', names: ['B748', '747-8'], generic: true },
  { code: 'B772', key: '777-300ER', names: ['B772', '777-200', '777-200ER'], generic: true },
  { code: 'B773', key: '777-300ER', names: ['B773', '777-300'], generic: true },
  { code: 'B77L', key: '777-300ER', names: ['B77L', '777-200LR'], generic: true },
  { code: 'B78X', key: '787-9', names: ['B78X', '787-10', '787-10 Dreamliner'], generic: true },
  { code: 'B752', key: '757-200', names: ['B752', '757-200', 'B757-200'], generic: true },
  { code: 'B753', key: '757-300', names: ['B753', '757-300', 'B757-300'], generic: true },
  { code: 'B762', key: '767-200', names: ['B762', '767-200', 'B767-200'], generic: true },
  { code: 'B763', key: '767-300', names: ['B763', '767-300', 'B767-300'], generic: true },
  { code: 'B764', key: '767-400ER', names: ['B764', '767-400'], generic: true },
  { code: 'MD11', key: null, names: ['MD11', 'MD-11'] },
  { code: 'C130', key: null, names: ['C130', 'C-130', 'Hercules'] },

  // Exact variants with pictures of their own
  { code: 'B744', key: '747-400F', names: ['747-400F', '747-400ERF', 'B747-400F'] },
  { code: 'B748', key: '747-8I', names: ['747-8I', 'B747-8I'] },
  { code: 'B748', key: '747-8F', names: ['747-8F', 'B747-8F'] },
  { code: 'B77L', key: '777F', names: ['777F', '777-200F', 'B777F'] },
  { code: 'B763', key: '767-300F', names: ['767-300F', 'B767-300F'] },
  { code: 'B752', key: '757-200PF', names: ['757-200PF'] },
  { code: 'B752', key: '757-200SF', names: ['757-200SF'] },
  { code: 'B752', key: '757-200PCF', names: ['757-200PCF'] },
  { code: 'B752', key: '757-200M', names: ['757-200M'] },
  { code: 'B762', key: '767-200ER', names: ['767-200ER'] },
  { code: 'B762', key: '767-200BDSF', names: ['767-200BDSF'] },
  { code: 'B763', key: '767-300ER', names: ['767-300ER'] },
  { code: 'B763', key: '767-300BDSF', names: ['767-300BDSF'] },
  { code: 'B763', key: '767-300BCF', names: ['767-300BCF'] },
  { code: 'B764', key: '767-400ER', names: ['767-400ER'] },
  { code: 'MD11', key: 'MD-11F', names: ['MD-11F'] },
  { code: 'C130', key: 'C-130H-Hercules', names: ['C-130H', 'C-130H Hercules'] },
];

/** Airbus names its variants by numbers: A320-214, A321-271NX. Each entry lists the numbers that share a picture. */
export const airbusCustomerCodes: readonly {
  /**
   * Joined with number and ending as it stands, without normalization, so it has to be upper case
   * and free of hyphens: A320, 271 and N become A320271N, which is what "A320-271N" is normalized
   * to.
   */
  family: string;
  /**
   * Numbers have a meaning only together with the family: 941 is an A330-900neo under A330 but an
   * A350-900 under A350. No pattern covers Airbus numbers that are absent here. "A320-217", for
   * example, is not resolved, and nothing is inferred from its first digit.
   */
  numbers: readonly number[];
  /**
   * Each ending is combined with each number of the entry, so 5 numbers with 3 endings give 15
   * names. Endings that exist for some numbers only need an entry of their own. That is why NY
   * stands apart: "A321-271NY" is found, but "A321-251NY" is not.
   */
  endings: readonly string[];
  /**
   * Has to be the code that `modelNames` uses for the same type. One field may say "A321neo" and
   * another "A321-271NX"; both give A21N and therefore agree. With different codes the record
   * would seem to contradict itself and show no picture.
   */
  code: string;
  /**
   * Cannot be null, unlike the key in `ModelNames`. The registry stores these models as exact and
   * not as representative, so they prevail over a family name of the same series: "A320" together
   * with "A320-271N" shows the A320neo.
   */
  key: IllustrationKey;
}[] = [
  { family: 'A319', numbers: [111, 112, 113, 114, 115, 131, 132, 133], endings: [''], code: 'A319', key: 'A319' },
  { family: 'A320', numbers: [211, 212, 214, 215, 216, 231, 232, 233], endings: [''], code: 'A320', key: 'A320ceo' },
  { family: 'A321', numbers: [111, 112, 131, 211, 212, 213, 231, 232], endings: [''], code: 'A321', key: 'A321ceo' },
  { family: 'A320', numbers: [251, 252, 253, 271, 272, 273], endings: ['', 'N'], code: 'A20N', key: 'A320neo' },
  { family: 'A321', numbers: [251, 252, 253, 271, 272], endings: ['', 'N', 'NX'], code: 'A21N', key: 'A321neo' },
  { family: 'A321', numbers: [253, 271], endings: ['NY'], code: 'A21N', key: 'A321neo' },
  { family: 'A330', numbers: [201, 202, 203, 223, 243], endings: [''], code: 'A332', key: 'A330-200' },
  {
    family: 'A330',
    numbers: [301, 302, 303, 321, 322, 323, 341, 342, 343],
    endings: [''],
    code: 'A333',
    key: 'A330-300',
  },
  { family: 'A330', numbers: [941], endings: [''], code: 'A339', key: 'A330-900neo' },
  { family: 'A350', numbers: [941], endings: [''], code: 'A359', key: 'A350-900' },
  { family: 'A350', numbers: [1041], endings: [''], code: 'A35K', key: 'A350-1000' },
];

/** Normalized names that stand for a whole family and leave the variant open. */
export const familyNames: ReadonlySet<string> = new Set(['A320', 'A321', 'B744', '747400', 'B747400']);

/**
 * The family of each aircraft type, by ICAO designator. For the same flight, one source may name only the family and
 * another the exact variant.
 */
export const modelSeries: Readonly<Record<string, string>> = {
  A320: 'A320',
  A20N: 'A320',
  A321: 'A321',
  A21N: 'A321',
  B772: 'B777',
  B773: 'B777',
  B77L: 'B777',
  B77W: 'B777',
  B788: 'B787',
  B789: 'B787',
  B78X: 'B787',
};

/** The cargo version of each aircraft type, by ICAO designator. For cargo flights whose sources name no variant. */
export const freighters: Readonly<Record<string, { key: IllustrationKey; representative?: boolean }>> = {
  B744: { key: '747-400F' },
  B748: { key: '747-8F' },
  B77L: { key: '777F' },
  B752: { key: '757-200PF', representative: true },
  B762: { key: '767-200BDSF', representative: true },
  B763: { key: '767-300F', representative: true },
};
