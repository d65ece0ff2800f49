import { vi } from 'vitest';

const MAX_DURATION_MS = 60_000;

// By default `vi.waitFor` gives up after one second. On a busy machine, even loading a module may take longer.
const { waitFor } = vi;
vi.waitFor = (callback, options) => waitFor(callback, options ?? MAX_DURATION_MS);
