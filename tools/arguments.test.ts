import { expect, test, vi } from 'vitest';
import { readArguments } from './arguments';

test.each([
  [['--help'], 'The options are --frames, --weather.', 0],
  [['--wheather', 'rain'], "Unknown option '--wheather'. The options are --frames, --weather.", 1],
  [['--frames', 'many'], '--frames is a number such as 120, not many', 1],
  [['now'], "Unexpected argument 'now'. The options are --frames, --weather.", 1],
])('%j prints one line and ends the command', (args, output, exitCode) => {
  const exit = vi.spyOn(process, 'exit').mockImplementation(() => {
    throw new Error('ended');
  });
  const print = vi.spyOn(console, exitCode ? 'error' : 'log').mockImplementation(() => {});
  const options = { frames: { type: 'string', default: '120' }, weather: { type: 'string' } } as const;
  expect(() => readArguments({ args, options })).toThrow('ended');
  expect(exit).toHaveBeenCalledWith(exitCode);
  expect(print).toHaveBeenCalledExactlyOnceWith(output);
  vi.restoreAllMocks();
});
