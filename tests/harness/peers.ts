import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { TestContext } from 'vitest';
import { inProject } from './project.ts';

/** The file of an outside program that the test needs. Without it the test is skipped, and the run says so. */
export function needPeer(test: Pick<TestContext, 'skip'>, program: string): string {
  const name = process.platform === 'win32' ? `${program}.exe` : program;
  const files = (process.env.PATH ?? '').split(delimiter).map((folder) => join(folder, name));
  return files.find(existsSync) ?? test.skip(`${program} is missing; "npm run peers" fetches it`);
}

/** The server of llama.cpp. It is not on the path, where the application would find it in every test. */
export function needLlama(test: Pick<TestContext, 'skip'>): string {
  const file = inProject('.peers', 'llama', 'llama-server');
  return existsSync(file) ? file : test.skip('llama-server is missing; "npm run peers" builds it');
}
