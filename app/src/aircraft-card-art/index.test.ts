/*
 * Checks which picture a record gets and how a flight card frames it. `pictureOf` shortens each
 * result to a key, so that whole tables of type names can be compared with short texts. An
 * artificial catalog gives all keys the same measurements, which keeps the results independent of
 * the shipped one.
 */
import { expect, test } from 'vitest';
import {
  type AircraftRecord,
  aircraftArtMarkup,
  aircraftIllustrationFor,
  aircraftModelRegistry,
  resolveAircraftModel,
} from './index';
import { airbusCustomerCodes, illustrationKeys, modelNames } from './table';

const A320 = {
  width: 1600,
  height: 533,
  nose: 15,
  airframeWidth: 1564,
  frontWidth: 469,
  frontTop: 229,
  frontHeight: 267,
};
const images = Object.fromEntries(illustrationKeys.map((key) => [key, { file: `${key}.webp`, ...A320 }]));

/** The key of the picture, with ~ if it shows a related type. */
const pictureOf = (record: AircraftRecord) => {
  const found = aircraftIllustrationFor(record, { images });
  return found && found.key + (found.representative ? '~' : '');
};

// Two near misses give null: 777-3H6LR leads to "3LR", which `CODES_777` lacks, and 767-3Y0ER has
// a letter where the 767 pattern takes only digits.
test.each<[string, string | null, string?]>([
  ['Boeing 737-800', '737-800'],
  ['B737-8AS', '737-800'],
  ['737 MAX 8', '737-MAX-8'],
  ['737-8 MAX', '737-MAX-8'],
  ['Ａ３２０ｎｅｏ', 'A320neo'],
  ['A321-271NY', 'A321neo'],
  ['A350-100', 'A350-1000'],
  ['777-3H6ER', '777-300ER'],
  ['777-2H6ER', '777-300ER~'],
  ['777-3H6LR', null],
  ['787-10', '787-9~'],
  ['767-316ERF', '767-300F~'],
  ['767-316BCF', '767-300BCF'],
  ['767-338ER', '767-300ER'],
  ['767-3Y0ER', null],
  ['747-409', '747-400', '747-400F'],
  ['B748', '747-8I~', '747-8F'],
  ['B763', '767-300~', '767-300F~'],
  ['747-412F', '747-400F', '747-400F'],
  ['MD-11', null],
  ['MD-11F', 'MD-11F'],
  ['C-130', null],
  ['De Havilland Canada DHC-6 Twin Otter', 'DHC-6-Twin-Otter'],
  ['AT72', null],
])('shows %s as %s', (model, passenger, cargo) => {
  expect(pictureOf({ model })).toBe(passenger);
  if (cargo) expect(pictureOf({ model, is_cargo: true })).toBe(cargo);
});

// "A320" and "A320-271N" belong to the same series, so the family name is dropped. A320 and B738
// do not, so both stay and their codes differ.
test.each<[string, AircraftRecord, string | null]>([
  ['a family gives way to the exact type', { model: 'A320', source_model: 'A320-271N' }, 'A320neo'],
  ['a related type too', { model: 'B77W', source_model: '777-200' }, '777-300ER'],
  ['two types contradict each other', { model: 'A320', source_model: 'B738' }, null],
  ['a related name without a picture', { model: 'MD-11', source_model: 'MD-11F' }, 'MD-11F'],
  ['no type at home', { route_type: 'domestic' }, 'ATR-72-600~'],
  ['no type abroad', {}, 'A320ceo~'],
])('%s', (_name, record, key) => {
  expect(pictureOf(record)).toBe(key);
});

test('uses every picture, and reads no name in two ways', () => {
  const texts = modelNames.flatMap(({ code, key, names }) => names.map((text) => ({ text, code, key })));
  // A later entry overwrites an earlier one with the same normalized name, so a clash shows up
  // here as a wrong code or key.
  for (const { text, code, key } of texts) expect(resolveAircraftModel(text), text).toMatchObject({ code, key });
  const reached = new Set([...modelNames, ...airbusCustomerCodes].map(({ key }) => key).filter(Boolean));
  expect([aircraftModelRegistry.size, illustrationKeys.length, reached.size]).toEqual([260, 51, 51]);
});

test('shows the front of the aircraft, and nothing if there is no picture', () => {
  // The left margin is 6% of 469, rounded to 28, so the frame is 28 + 15 + 469 = 512 wide. It
  // reaches from 229 - 12 = 217 down to 229 + 267 + 8 = 504, which makes it 287 high.
  expect(aircraftArtMarkup({ model: 'A320ceo' }, { images })).toContain(
    '--aircraft-image-width:312.5000%;--aircraft-image-left:5.4688%;--aircraft-image-y:-40.7129%;--aircraft-front-ratio:512/287',
  );
  expect(aircraftArtMarkup({ model: 'A320ceo' }, { images: {} })).toBe('');
});
