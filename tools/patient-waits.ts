import { vi } from 'vitest';

const MAX_DURATION_MS = 60_000;

// `vi.waitFor` gives up after a second of its own accord, in which a busy machine may not even load a module.
const { waitFor } = vi;
vi.waitFor = (callback, options) => waitFor(callback, options ?? MAX_DURATION_MS);
