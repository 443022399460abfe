import { spawn } from 'node:child_process';
import type { WindowHits } from '@lumivane/ai/desktop';
import { mt } from '@lumivane/core/i18n';
import { powershellPath } from '@lumivane/runtime';
import type { Point } from '../rects.ts';
import { createResident } from '../resident.ts';
import { killTree, psArgs, psError } from './powershell.ts';
import { WINDOW_AT_PS } from './window-at-query.ts';

export interface WindowAtOptions {
  /** Runs in PowerShell's place. */
  bin?: string;
  /** For one answer. */
  timeoutMs?: number;
  startMs?: number;
  idleMs?: number;
}

const gone = () => mt('PowerShell 退出了（查屏幕上的窗口）', 'PowerShell exited (looking up the window at a point)');

/** Tells which windows lie at a point. PowerShell takes seconds to get ready for that, so it stays for a while. */
export function createWinWindowAt(options: WindowAtOptions = {}) {
  const { bin, timeoutMs = 3000, startMs = 20_000, idleMs = 20_000 } = options;
  const resident = createResident({
    launch: () => spawn(bin ?? powershellPath(), psArgs(WINDOW_AT_PS), { windowsHide: true }),
    ...{ startMs, idleMs },
    endsWhenLate: true,
    force: [{ afterMs: 2000, end: killTree }],
    errors: {
      refused: ({ message = 'windowAt failed' } = {}) => new Error(message),
      exited: ({ code, said, failure }) =>
        failure ?? new Error(psError(said) || (code ? `PowerShell exit ${code}` : gone())),
      unready: () =>
        new Error(
          mt(
            'PowerShell 没能及时准备好（查屏幕上的窗口）',
            'PowerShell was not ready in time (to look up the window at a point)',
          ),
        ),
    },
  });
  const late = () => {
    const seconds = timeoutMs / 1000;
    return new Error(
      mt(
        `PowerShell 没有在 ${seconds} 秒里答出这个点上是谁的窗口`,
        `PowerShell did not tell the window at this point within ${seconds} s`,
      ),
    );
  };

  return {
    /** In physical pixels. Windows of programs below `skip` are our own. */
    async windowAt(x: number, y: number, skip?: string): Promise<WindowHits> {
      const question = { x: Math.round(x), y: Math.round(y), ...(skip && { skip }) };
      const hits = await resident.ask(question, timeoutMs, late);
      if (typeof hits !== 'object' || hits === null) throw new Error('windowAt failed');
      return hits as WindowHits;
    },
    /** In physical pixels. Null while the process does not run: another way is faster then. */
    cursor: async (): Promise<Point | null> =>
      resident.running() ? ((await resident.ask({ cursor: true }, timeoutMs, late)) as Point | null) : null,
    running: resident.running,
    stop: resident.stop,
  };
}

export type WinPointQuery = ReturnType<typeof createWinWindowAt>;
