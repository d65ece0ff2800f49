import { beforeEach } from 'vitest';
import { deviceClock } from '../app/src/runtime/page/device-clock';

// All tests share `deviceClock`. If a test uses an earlier date than the previous test, `deviceClock` would react as if
// the user had set the phone's clock back. It is therefore restarted before each test.
beforeEach(() => deviceClock.restart());
