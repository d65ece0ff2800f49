import { expect, test, vi } from 'vitest';
import { readArguments } from './arguments';

test.each([
  [['--wheather', 'rain'], "Unknown option '--wheather'. The options are --frames, --weather."],
  [['--frames', 'many'], '--frames is a number such as 120, not many'],
  [['now'], "Unexpected argument 'now'. The options are --frames, --weather."],
])('%j ends a command with one line', (args, line) => {
  const exit = vi.spyOn(process, 'exit').mockImplementation(() => {
    throw new Error('ended');
  });
  const told = vi.spyOn(console, 'error').mockImplementation(() => {});
  const options = { frames: { type: 'string', default: '120' }, weather: { type: 'string' } } as const;
  expect(() => readArguments({ args, options })).toThrow('ended');
  expect(exit).toHaveBeenCalledWith(1);
  expect(told).toHaveBeenCalledExactlyOnceWith(line);
  vi.restoreAllMocks();
});
