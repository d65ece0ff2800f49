import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/**
 * A JSON record on the device's disk, replaced as a whole at every change. Another host may use the same folder, so
 * nothing is remembered, and nothing waits: between a read and the write that follows it at once comes no other answer
 * of this host, and one of another host only when it hits the same millisecond.
 */
export function createDeviceRecord<Value>(file: string, initial: () => Value) {
  function read(): Value {
    try {
      return JSON.parse(readFileSync(file, 'utf8')) as Value;
    } catch (error) {
      // a broken record must not be written over: someone may want to mend it
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT')
        throw new Error(`${file} cannot be read`, { cause: error });
      return initial();
    }
  }

  function write(next: Value): void {
    const draft = `${file}.${process.pid}`; // a host that ends while it writes leaves the record as it was
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(draft, JSON.stringify(next), { mode: 0o600 });
    renameSync(draft, file);
  }

  return { read, write };
}
