import { defineConfig } from 'vitest/config';
import { forkPoolOptions } from './main/src/utils/testPool';

export default defineConfig({
  test: {
    include: ['{shared,main,renderer,build,test}/**/*.test.{ts,tsx}'],
    exclude: ['**/node_modules/**', 'dist/**'],
    pool: 'forks',
    testTimeout: 120_000,
    hookTimeout: 60_000,
    globalSetup: ['test/globalSetup.ts'],
    setupFiles: ['test/setup.ts'],
    ...forkPoolOptions(),
  },
});
