/*
 * Sets up the separate process in which voices are inspected and converted. A failing task and a
 * dying process become refusals with one code, so a caller can treat both alike.
 */
import { refusal } from '../engine/index.ts';
import { NetworkProcess } from '../networks/index.ts';
import { VOICE_FAILED } from './problems.ts';
import type { Tasks } from './tasks.ts';

export const newConverter = (): NetworkProcess<Tasks> =>
  new NetworkProcess({
    file: new URL('./converter.ts', import.meta.url),
    title: 'Lumivane Voices',
    code: VOICE_FAILED,
    failed: (message) => refusal(VOICE_FAILED, `换声失败：${message}`, `The voice could not be changed: ${message}`),
    died: (reason) =>
      refusal(
        VOICE_FAILED,
        `换声失败：它的进程意外结束了（${reason}）`,
        `The voice could not be changed: its process has ended (${reason})`,
      ),
  });
