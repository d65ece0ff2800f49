import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/**
 * A JSON record in the device's folder. It is read again each time, because another host may use the same folder.
 * Reading and writing are synchronous: if a handler writes right after it reads, no other request of this host can come
 * in between.
 */
export function createDeviceRecord<Value>(file: string, initial: () => Value) {
  function read(): Value {
    try {
      return JSON.parse(readFileSync(file, 'utf8')) as Value;
    } catch (error) {
      // a broken record is never overwritten, so that it can be repaired
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT')
        throw new Error(`${file} cannot be read`, { cause: error });
      return initial();
    }
  }

  function write(next: Value): void {
    const draft = `${file}.${process.pid}`; // a host that ends while it writes leaves the previous record intact
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(draft, JSON.stringify(next), { mode: 0o600 });
    renameSync(draft, file);
  }

  return { read, write };
}
