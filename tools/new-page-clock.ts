import { beforeEach } from 'vitest';
import { deviceClock } from '../app/src/runtime/page/device-clock';

// A test's fake day may lie before that of the last one. On one page, that would be a clock that was set back.
beforeEach(() => deviceClock.restart());
