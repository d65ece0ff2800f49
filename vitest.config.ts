import { defineConfig } from 'vitest/config';

/** Only against hanging: no test has a limit of its own, and a busy machine may take its time. */
const LIMIT_MS = 900_000;

// Tests run in plain Node; a test that needs a document starts with "// @vitest-environment happy-dom".
export default defineConfig({
  test: {
    include: ['app/src/**/*.test.ts', 'host/**/*.test.ts', 'data/**/*.test.ts', 'tools/**/*.test.ts'],
    testTimeout: LIMIT_MS,
    hookTimeout: LIMIT_MS,
    setupFiles: ['tools/patient-waits.ts'],
  },
});
