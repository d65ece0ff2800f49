import { beforeEach } from 'vitest';
import { deviceClock } from '../app/src/runtime/page/device-clock';

// A test may fake an earlier date than the previous test. Without a restart, the page's clock would take that for a
// device clock that was set back.
beforeEach(() => deviceClock.restart());
