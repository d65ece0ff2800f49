import { readFileSync } from 'node:fs';
import { mkdir, rename, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';

/** A JSON record on the device's disk, read at the first use and replaced as a whole at every change. */
export function createDeviceRecord<Value>(file: string, initial: () => Value) {
  let value: Value | undefined;
  let writing: Promise<void> = Promise.resolve();

  function read(): Value {
    if (value !== undefined) return value;
    try {
      value = JSON.parse(readFileSync(file, 'utf8')) as Value;
    } catch (error) {
      // a broken record must not be written over: someone may want to mend it
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT')
        throw new Error(`${file} cannot be read`, { cause: error });
      value = initial();
    }
    return value;
  }

  /** Done when the record is on the disk. */
  function write(next: Value): Promise<void> {
    value = next;
    const text = JSON.stringify(next);
    const written = writing.then(async () => {
      await mkdir(dirname(file), { recursive: true });
      await writeFile(`${file}.new`, text, { mode: 0o600 });
      await rename(`${file}.new`, file);
    });
    writing = written.catch(() => undefined); // this caller hears of it; the next one tries again
    return written;
  }

  return { read, write };
}
