/*
 * Sets up the separate process that does the heavy work, and words its errors in both languages;
 * one code serves both for a task that fails and for a process that ends.
 */
import { refusal } from '../engine/index.ts';
import { NetworkProcess } from '../networks/index.ts';
import type { Tasks } from './tasks.ts';

export const FAILED = 'separate.failed';

export type Separator = NetworkProcess<Tasks>;

export const newSeparator = (): Separator =>
  new NetworkProcess({
    file: new URL('./separator.ts', import.meta.url),
    title: 'Lumivane Separation',
    code: FAILED,
    failed: (message) => refusal(FAILED, `分离失败：${message}`, `The separation failed: ${message}`),
    died: (reason) =>
      refusal(
        FAILED,
        `分离失败：它的进程意外结束了（${reason}）`,
        `The separation failed: its process has ended (${reason})`,
      ),
  });
