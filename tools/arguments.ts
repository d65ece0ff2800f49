import { type ParseArgsConfig, parseArgs } from 'node:util';

/** Prints one line and ends the command with exit code 1. A mistyped option needs no stack trace. */
export function exitWithError(message: string): never {
  console.error(message);
  process.exit(1);
}

/** Returns the result of `read`. If it throws, prints the error's message and ends the command. */
export function resultOrExit<Result>(read: () => Result): Result {
  try {
    return read();
  } catch (error) {
    return exitWithError((error as Error).message);
  }
}

/**
 * Like `parseArgs`, but an unknown option ends the command with a list of the known ones. So does `--help`, unless the
 * command defines that option itself.
 */
export function readArguments<const Config extends ParseArgsConfig>(config: Config) {
  const options = Object.entries(config.options ?? {});
  const knownOptions = `The options are ${options.map(([name]) => `--${name}`).join(', ')}.`;
  if (!config.options?.['help'] && (config.args ?? process.argv).includes('--help')) {
    console.log(knownOptions);
    process.exit(0);
  }
  return resultOrExit(() => {
    const parsed = parseOrListOptions();
    for (const [name, { default: defaultValue }] of options) {
      const value = (parsed.values as Record<string, unknown>)[name];
      if (isNumber(defaultValue) && !isNumber(value))
        throw new Error(`--${name} is a number such as ${defaultValue}, not ${value}`);
    }
    return parsed;
  });

  function parseOrListOptions() {
    try {
      return parseArgs(config);
    } catch (error) {
      const [reason] = (error as Error).message.split('. ', 1); // leaves out Node's hint on how to escape hyphens
      throw new Error(`${reason}. ${knownOptions}`);
    }
  }
}

/** Reads a size such as 412x915. Throws if the text has another form. */
export function readSize(text: string): { width: number; height: number } {
  const [, width, height] = /^(\d+)x(\d+)$/.exec(text) ?? [];
  if (!width) throw new Error(`A size has the form 412x915, not ${text}`);
  return { width: Number(width), height: Number(height) };
}

const isNumber = (text: unknown) => typeof text === 'string' && text.trim() !== '' && Number.isFinite(Number(text));
