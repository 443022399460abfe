import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { TestContext } from 'vitest';

/** The file of an outside program that the test needs. Without it the test is skipped, and the run says so. */
export function needPeer(test: Pick<TestContext, 'skip'>, program: string): string {
  const name = process.platform === 'win32' ? `${program}.exe` : program;
  const files = (process.env.PATH ?? '').split(delimiter).map((folder) => join(folder, name));
  return files.find(existsSync) ?? test.skip(`${program} is missing; "npm run peers" fetches it`);
}
