import { join } from 'node:path';
import type { HostRouter } from '../server/router';
import { createDeviceRecord } from './device-record';
import { Refusal, readJsonObject, respondWithJson } from './refusal';

type RevisionedRecord = { revision?: unknown };

/**
 * Mounts the record of the journeys plugin, which alone knows its content. Only the latest revision can be replaced.
 */
export function mount(router: HostRouter): void {
  const record = createDeviceRecord<RevisionedRecord | null>(join(router.folders.state, 'journeys.json'), () => null);
  router.get(
    '/__host/journeys',
    respondWithJson(() => record.read()),
  );
  router.put(
    '/__host/journeys',
    respondWithJson(({ body }) => {
      const next: RevisionedRecord = readJsonObject(body);
      if (next.revision !== Number(record.read()?.revision ?? 0) + 1)
        throw new Refusal(409, '行程剛由另一個頁面更改，請再試一次。', 'CONFLICT');
      return record.write(next);
    }),
  );
}
