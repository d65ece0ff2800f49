import { type ParseArgsConfig, parseArgs } from 'node:util';

/** Ends a command with one line: whoever mistyped a word needs no stack trace. */
export function refuse(line: string): never {
  console.error(line);
  process.exit(1);
}

/** Reads what a command was given; what `read` throws ends it. */
export function accept<Result>(read: () => Result): Result {
  try {
    return read();
  } catch (error) {
    return refuse((error as Error).message);
  }
}

/**
 * Like `parseArgs`, for people who type: words that the command does not know end it with those that it does. So does
 * `--help`, unless the command has its own.
 */
export function readArguments<const Config extends ParseArgsConfig>(config: Config) {
  const options = Object.entries(config.options ?? {});
  const known = `The options are ${options.map(([name]) => `--${name}`).join(', ')}.`;
  if (!config.options?.['help'] && (config.args ?? process.argv).includes('--help')) {
    console.log(known);
    process.exit(0);
  }
  return accept(() => {
    const given = parseWords();
    for (const [name, { default: usual }] of options) {
      const value = (given.values as Record<string, unknown>)[name];
      if (isNumber(usual) && !isNumber(value)) throw new Error(`--${name} is a number such as ${usual}, not ${value}`);
    }
    return given;
  });

  function parseWords() {
    try {
      return parseArgs(config);
    } catch (error) {
      const [what] = (error as Error).message.split('. ', 1); // how to escape a hyphen follows
      throw new Error(`${what}. ${known}`);
    }
  }
}

/** Throws on what is no size. */
export function readSize(text: string): { width: number; height: number } {
  const [, width, height] = /^(\d+)x(\d+)$/.exec(text) ?? [];
  if (!width) throw new Error(`A size is written 412x915, not ${text}`);
  return { width: Number(width), height: Number(height) };
}

const isNumber = (text: unknown) => typeof text === 'string' && text.trim() !== '' && Number.isFinite(Number(text));
