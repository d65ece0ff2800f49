import { type ParseArgsConfig, parseArgs } from 'node:util';

/** Prints one line and ends the command with exit code 1. A mistyped option needs no stack trace. */
export function refuse(line: string): never {
  console.error(line);
  process.exit(1);
}

/** Returns the result of `read`. If it throws, prints the error's message and ends the command. */
export function accept<Result>(read: () => Result): Result {
  try {
    return read();
  } catch (error) {
    return refuse((error as Error).message);
  }
}

/**
 * Like `parseArgs`, but an unknown option ends the command with a list of the known ones. So does `--help`, unless the
 * command defines that option itself.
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
      const [what] = (error as Error).message.split('. ', 1); // leaves out Node's hint on how to escape hyphens
      throw new Error(`${what}. ${known}`);
    }
  }
}

/** Reads a size such as 412x915. Throws if the text has another form. */
export function readSize(text: string): { width: number; height: number } {
  const [, width, height] = /^(\d+)x(\d+)$/.exec(text) ?? [];
  if (!width) throw new Error(`A size is written 412x915, not ${text}`);
  return { width: Number(width), height: Number(height) };
}

const isNumber = (text: unknown) => typeof text === 'string' && text.trim() !== '' && Number.isFinite(Number(text));
