/*
 * Checks how the controller admits, cancels and ends attempts to open an airport. The helper
 * replaces the overlay by two lists of tokens, so a test can compare what was shown with what was
 * hidden. Changing the owner in the returned place acts as a move to another page.
 */
import { expect, test, vi } from 'vitest';
import { createAirportEntryController } from './airport-entry';

function open(prepare: (icao: string, options: { current: () => boolean }) => Promise<boolean> = async () => true) {
  const place = { owner: 'map' };
  const shown: string[] = [];
  const hidden: string[] = [];
  const entry = createAirportEntryController({
    show: (_icao, token) => shown.push(token),
    hide: (token) => hidden.push(token),
    prepare,
    owner: () => place.owner,
    // Replaces the default, which waits for two animation frames.
    paint: async () => {},
  });
  return { entry, hidden, place, shown };
}
/**
 * Does not settle, so only a cancellation can end the attempt.
 */
const never = () => new Promise<boolean>(() => {});

test('prepares one airport at a time, and hides its overlay before the next one', async () => {
  const { entry, hidden, shown } = open();
  const first = entry('RCTP');
  // The first call registers its attempt before it waits for anything, so this one is refused
  // without showing an overlay.
  expect(await entry('RCSS')).toBe(false);
  expect(await first).toBe(true);
  expect([shown.length, hidden]).toEqual([1, shown]);
  expect(await entry('RCSS')).toBe(true);
  expect(new Set(shown).size).toBe(2);
  expect(entry.cancel()).toBe(false); // nothing to cancel, so the back button navigates
});

test('resolves at once when cancelled, and informs the download', async () => {
  let current = () => false;
  const { entry, hidden, shown } = open((_icao, options) => {
    current = options.current;
    return never();
  });
  const waiting = entry('RCTP');
  // The controller calls prepare only after the overlay is shown and painted, so the function
  // arrives a little later.
  await vi.waitFor(() => expect(current()).toBe(true));
  // A token of another attempt, such as a late event from an old overlay, must leave this one
  // running.
  expect(entry.cancel('airport-entry-1-0')).toBe(false);
  expect(current()).toBe(true);
  expect(entry.cancel(shown[0])).toBe(true);
  expect([await waiting, current()]).toEqual([false, false]);
  // Compared as sets, because a cancelled attempt hides its overlay twice: at once in cancel, and
  // again when the race settles.
  expect(new Set(hidden)).toEqual(new Set(shown));
});

test('cancels when another page is shown, but not for the same page', async () => {
  const { entry, place } = open(never);
  const waiting = entry('RCTP');
  // The owner is still 'map', so this call changes nothing; the next one finds 'flights' and
  // cancels.
  entry.checkOwner();
  place.owner = 'flights';
  entry.checkOwner();
  expect(await waiting).toBe(false);
});

test('rejects after hiding the overlay, and then accepts another airport', async () => {
  // Only the first call fails; later ones resolve with true.
  const prepare = vi.fn(async () => true).mockRejectedValueOnce(new Error('不支援的機場。'));
  const { entry, hidden } = open(prepare);
  await expect(entry('RCTP')).rejects.toThrow('不支援的機場。');
  expect(hidden).toHaveLength(1);
  // Shows that a rejection also clears the current attempt. Otherwise this call would resolve with
  // false.
  expect(await entry('RCTP')).toBe(true);
});
