import { beforeEach } from 'vitest';
import { deviceClock } from '../app/src/runtime/page/device-clock';

// A test may fake an earlier date than the previous test. The page's clock, which all tests share, would take this for
// a device clock that was set back. So it starts anew before each test.
beforeEach(() => deviceClock.restart());
