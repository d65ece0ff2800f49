import { defineConfig } from 'vitest/config';

// Tests run in plain Node; a test that needs a document starts with "// @vitest-environment happy-dom".
export default defineConfig({
  test: {
    include: ['app/src/**/*.test.ts', 'host/**/*.test.ts', 'data/**/*.test.ts', 'tools/**/*.test.ts'],
    // generous: a busy machine is slow, and a hanging test still ends
    testTimeout: 60_000,
    hookTimeout: 60_000,
  },
});
