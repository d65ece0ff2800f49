import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/**
 * Returns functions that read and write a JSON file in the device's folder. `read` always reads the file again, because
 * another host may use the same folder. Both are synchronous, so that no other request of this host can change the file
 * between a read and the next write.
 */
export function createJsonFileStore<Value>(file: string, initial: () => Value) {
  function read(): Value {
    try {
      return JSON.parse(readFileSync(file, 'utf8')) as Value;
    } catch (error) {
      // a file that cannot be parsed is never overwritten, so that it can be repaired by hand
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT')
        throw new Error(`${file} cannot be read`, { cause: error });
      return initial();
    }
  }

  function write(next: Value): void {
    const temporaryFile = `${file}.${process.pid}`; // a host that ends while it writes leaves the previous file intact
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(temporaryFile, JSON.stringify(next), { mode: 0o600 });
    renameSync(temporaryFile, file);
  }

  return { read, write };
}
