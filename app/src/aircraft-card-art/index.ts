import { aircraftFamilyOf, type FlightRecord, isDomesticFlight } from '../aircraft/types/families';
import { isCargoFlight } from '../flights/flight-status-text';
import measuredCatalog from './catalog.json';
import { airbusCustomerCodes, familyNames, freighters, type IllustrationKey, modelNames, modelSeries } from './table';
import './index.css';

/** A side view with the nose to the left. All sizes are pixels of the file, measured by the script that creates it. */
export type AircraftIllustration = {
  file: string;
  width: number;
  height: number;
  /** Distance from the left edge of the picture to the nose. */
  nose: number;
  airframeWidth: number;
  /** The front of the aircraft, to which flight cards frame the picture: width from the nose, top edge and height. */
  frontWidth: number;
  frontTop: number;
  frontHeight: number;
  inputBytes?: number;
  bytes?: number;
  sourceSha256?: string;
  supplemental?: boolean;
  source?: string;
  sourceType?: string;
  sourcePath?: string;
};

export type AircraftIllustrationCatalog = {
  generated?: string;
  sourceArchiveSha256?: string;
  description?: string;
  inputBytes?: number;
  outputBytes?: number;
  images: Readonly<Partial<Record<string, AircraftIllustration>>>;
};

/** All pictures with their measurements, from the script that creates them. */
const shippedCatalog: AircraftIllustrationCatalog = measuredCatalog;

export type AircraftModel = {
  /** ICAO type designator. */
  code: string;
  key: IllustrationKey | null;
  /** Whether the source names only the family, such as "A320", and not the exact variant. */
  generic: boolean;
  /** Whether the picture shows a similar variant instead of this one. */
  representative?: boolean;
};

export type AircraftRecord = FlightRecord & {
  model?: string;
  source_model?: string;
  aircraft_model?: string;
  is_cargo?: boolean;
  IsCargo?: boolean;
};

// ── Names of aircraft types ──

const MANUFACTURER =
  /^(?:AIRBUS|BOEING|EMBRAER|DEHAVILLANDCANADA|VIKING|LOCKHEEDMARTIN|LOCKHEED|ANTONOV|MCDONNELLDOUGLAS)/;

/** Keeps only letters and digits, and removes the manufacturer's name: "Boeing 737-800" and "737 800" become equal. */
const normalizeModelText = (text: string | null | undefined): string =>
  (text ?? '')
    .normalize('NFKC')
    .toUpperCase()
    .replace(/[^A-Z\d]/g, '')
    .replace(MANUFACTURER, '');

/** All known type names in normalized form. */
export const aircraftModelRegistry = createModelRegistry();

function createModelRegistry(): ReadonlyMap<string, AircraftModel> {
  const registry = new Map<string, AircraftModel>();
  const addModel = (name: string, model: AircraftModel) => {
    registry.set(name, model);
    const isBoeing = /^7\d\d/.test(name);
    if (isBoeing) registry.set(`B${name}`, model); // Some sources write a B before the number.
  };
  for (const { code, key, names, generic = false } of modelNames) {
    const model: AircraftModel = { code, key, generic, ...(generic && { representative: true }) };
    for (const name of names) addModel(normalizeModelText(name), model);
  }
  for (const { family, numbers, endings, code, key } of airbusCustomerCodes)
    for (const number of numbers)
      for (const ending of endings) addModel(`${family}${number}${ending}`, { code, key, generic: false });
  return registry;
}

const findModel = (name: string): AircraftModel | undefined => aircraftModelRegistry.get(name);

const CODES_777: Record<string, string> = { '3ER': 'B77W', '3': 'B773', '2LR': 'B77L', '2ER': 'B772', '2': 'B772' };

const FREIGHTERS_767: Record<string, AircraftModel> = {
  F: { code: 'B763', key: '767-300F', generic: false },
  ERF: { code: 'B763', key: '767-300F', generic: false, representative: true },
  SF: { code: 'B763', key: '767-300F', generic: false, representative: true },
  BCF: { code: 'B763', key: '767-300BCF', generic: false },
  BDSF: { code: 'B763', key: '767-300BDSF', generic: false },
};

/**
 * Patterns for Boeing types with a customer code, such as 737-8AS or 767-338ER, in normalized form. The first that
 * matches is used.
 */
const CUSTOMER_CODES: readonly [RegExp, (match: RegExpExecArray) => AircraftModel | undefined][] = [
  [/^B?737([6-9])[A-Z\d]{2}(?:ER|WL)?$/, ([, size]) => findModel(`B73${size}`)],
  [/^B?777([23])[A-Z\d]{2}(ER|LR)?$/, ([, size, range = '']) => findModel(CODES_777[size + range])],
  [/^B?787([89])[A-Z\d]{2}(?:DREAMLINER)?$/, ([, size]) => findModel(`B78${size}`)],
  [/^B?7673\d\d(ERF|F|BCF|BDSF|SF)$/, ([, ending]) => FREIGHTERS_767[ending]],
  [/^B?757([23])\d\d$/, ([, size]) => findModel(`B75${size}`)],
  [/^B?767([23])\d\d(ER)?$/, ([, size, range]) => findModel(range ? `767${size}00ER` : `B76${size}`)],
  [/^B?7674\d\d(?:ER)?$/, () => findModel('B764')],
  [/^B?777F(?:REIGHTER)?$/, () => findModel('777F')],
  [
    /^B?7474[A-Z\d]{2}(?:(ERF|F|BCF|BDSF|SF)|ER|D)?$/,
    ([, freighter]) => (freighter ? findModel('747400F') : { code: 'B744', key: '747-400', generic: true }),
  ],
];

/** Returns the aircraft type that a text names, or null if it is unknown. */
export function resolveAircraftModel(value: string | null | undefined): AircraftModel | null {
  const name = normalizeModelText(value);
  const model = findModel(name);
  if (model) return { ...model, generic: model.generic || familyNames.has(name) };
  for (const [pattern, modelOf] of CUSTOMER_CODES) {
    const match = pattern.exec(name);
    if (match) return modelOf(match) ?? null;
  }
  return null;
}

// ── The picture for a flight ──

const modelSeriesOf = (code: string): string => modelSeries[code] ?? code;

/**
 * Gives an aircraft on a cargo flight the picture of its type's freighter, unless its exact variant is known and has a
 * picture of its own.
 */
const withFreighterPicture = (model: AircraftModel): AircraftModel => {
  const freighter = freighters[model.code];
  const hasExactPicture = model.key && !model.generic;
  return freighter && !hasExactPicture ? { code: model.code, generic: false, ...freighter } : model;
};

/** Returns the value that all items have, or undefined if they differ. */
const commonValue = <Value>(values: readonly Value[]): Value | undefined =>
  new Set(values).size === 1 ? values[0] : undefined;

/** Leaves out the models that name only a family, if another model names the exact variant. */
function preferExactVariants(models: readonly AircraftModel[]): AircraftModel[] {
  const exactModels = models.filter((model) => !model.generic);
  const exactSeries = new Set(exactModels.map((model) => modelSeriesOf(model.code)));
  return models.filter((model) => !model.generic || !exactSeries.has(modelSeriesOf(model.code)));
}

type PictureChoice = { picture: IllustrationKey; representative: boolean };

/** Returns the picture that all models have. Undefined if there is none, or if they are different aircraft types. */
function commonPictureOf(models: readonly AircraftModel[]): PictureChoice | undefined {
  const commonType = commonValue(models.map((model) => model.code));
  const commonPicture = commonValue(models.flatMap((model) => model.key ?? []));
  if (!commonType || !commonPicture) return undefined;
  return { picture: commonPicture, representative: models.some((model) => model.representative) };
}

function choosePicture(record: AircraftRecord): PictureChoice | undefined {
  const texts = [record.model, record.source_model, record.aircraft_model];
  const namedModels = texts.map(resolveAircraftModel).filter((model) => model !== null);
  const isTypeUnknown = !namedModels.length && texts.every((text) => aircraftFamilyOf(text) === 'Unknown');
  if (isTypeUnknown) {
    return { picture: isDomesticFlight(record) ? 'ATR-72-600' : 'A320ceo', representative: true };
  }

  const variants = preferExactVariants(namedModels);
  return commonPictureOf(isCargoFlight(record) ? variants.map(withFreighterPicture) : variants);
}

/**
 * Returns the picture of the aircraft type in a schedule row or a runway movement. Returns null if the record's fields
 * name different types, or if there is no picture of the type.
 */
export function aircraftIllustrationFor(
  record: AircraftRecord | null | undefined,
  { images }: Pick<AircraftIllustrationCatalog, 'images'> = shippedCatalog,
): (AircraftIllustration & { key: IllustrationKey; representative?: boolean }) | null {
  const choice = choosePicture(record ?? {});
  if (!choice) return null;
  const { picture, representative } = choice;
  const image = images[picture];
  return image ? { ...image, key: picture, ...(representative && { representative }) } : null;
}

/** Space that flight cards show around the front of the aircraft, in pixels of the picture. */
const MARGIN_PX = { minLeft: 16, above: 12, below: 8 };
const LEFT_MARGIN_SHARE = 0.06; // Of the width of the front.

/**
 * Returns the frame in which flight cards show a picture: the front of the aircraft, with some space around it. The
 * frame begins to the left of the picture, at the distance `addedLeftMargin`.
 */
function frameAircraftFront({ height, nose: noseX, frontWidth, frontTop, frontHeight }: AircraftIllustration) {
  const addedLeftMargin = Math.max(MARGIN_PX.minLeft, Math.round(LEFT_MARGIN_SHARE * frontWidth));
  const shownPictureWidth = noseX + frontWidth; // the nose points to the left
  const top = Math.max(0, frontTop - MARGIN_PX.above);
  const bottom = Math.min(height, frontTop + frontHeight + MARGIN_PX.below);
  return { addedLeftMargin, top, width: addedLeftMargin + shownPictureWidth, height: bottom - top };
}

const percent = (part: number, whole: number): string => `${((part / whole) * 100).toFixed(4)}%`;

/**
 * Returns the HTML of a picture that shows the front of the aircraft. It decorates an element with the class
 * `app-aircraft-card`. Returns an empty text if there is no picture.
 */
export function aircraftArtMarkup(record: AircraftRecord | null | undefined, catalog = shippedCatalog): string {
  const image = aircraftIllustrationFor(record, catalog);
  if (!image) return '';
  const { file, width, height } = image;
  const frame = frameAircraftFront(image);
  const style = [
    `--aircraft-image-width:${percent(width, frame.width)}`,
    `--aircraft-image-left:${percent(frame.addedLeftMargin, frame.width)}`,
    `--aircraft-image-y:${percent(-frame.top, height)}`,
    `--aircraft-front-ratio:${frame.width}/${frame.height}`,
  ].join(';');
  return `<span class="app-aircraft-card-art" aria-hidden="true" style="${style}"><img src="/static/app-aircraft-backgrounds/${file}" alt="" width="${width}" height="${height}" decoding="async" loading="eager" draggable="false"></span>`;
}
