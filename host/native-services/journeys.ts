import { join } from 'node:path';
import type { HostRouter } from '../server/router';
import { createJsonFileStore } from './json-file';
import { Refusal, readJsonObject, respondWithJson } from './refusal';

type RevisionedRecord = { revision?: unknown };

/**
 * Adds the endpoints that load and save the user's journeys. The host does not interpret the data. It only rejects a
 * change that is not based on the latest revision.
 */
export function mount(router: HostRouter): void {
  const record = createJsonFileStore<RevisionedRecord | null>(join(router.folders.state, 'journeys.json'), () => null);
  router.get(
    '/__host/journeys',
    respondWithJson(() => record.read()),
  );
  router.put(
    '/__host/journeys',
    respondWithJson(({ body }) => {
      const next: RevisionedRecord = readJsonObject(body);
      const latestRevision = Number(record.read()?.revision ?? 0);
      if (next.revision !== latestRevision + 1)
        throw new Refusal('行程剛由另一個頁面更改，請再試一次。', 409, 'CONFLICT');
      return record.write(next);
    }),
  );
}
