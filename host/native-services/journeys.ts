import { join } from 'node:path';
import type { HostRouter } from '../server/router';
import { createDeviceRecord } from './device-record';
import { answering, recordOf } from './refusal';

/** Keeps the record of the trips plugin, which alone knows what is in it. */
export function mount(router: HostRouter): void {
  const record = createDeviceRecord<unknown>(join(router.folders.state, 'journeys.json'), () => null);
  router.get(
    '/__host/journeys',
    answering(() => record.read()),
  );
  router.put(
    '/__host/journeys',
    answering(({ body }) => record.write(recordOf(body))),
  );
}
