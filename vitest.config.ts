import { readFileSync } from 'node:fs';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import { forkPoolOptions } from './main/src/utils/testPool';

/** Tests that start the program or an agent take long, however short their files: no worker is left alone with one. */
class SlowFilesFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isSlow = ({ moduleId }: TestSpecification) =>
      /\/test\/(app|agents)\b/.test(moduleId + readFileSync(moduleId, 'utf8'));
    const bySize = await super.sort(files);
    return [...bySize.filter(isSlow), ...bySize.filter((file) => !isSlow(file))];
  }
}

export default defineConfig({
  test: {
    include: ['{shared,main,renderer,build,test}/**/*.test.{ts,tsx}'],
    exclude: ['**/node_modules/**', 'dist/**'],
    pool: 'forks',
    testTimeout: 120_000,
    hookTimeout: 60_000,
    globalSetup: ['test/globalSetup.ts'],
    setupFiles: ['test/setup.ts'],
    sequence: { sequencer: SlowFilesFirst },
    ...forkPoolOptions(),
  },
});
