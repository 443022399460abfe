// The work screen on Windows: a display of the Virtual Display Driver.
import { tmpdir } from 'node:os';
import { win32 } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { mt } from '@lumivane/core/i18n';
import { windowsFolder } from '@lumivane/runtime';
import { desktopPlatform } from '../paths.ts';
import type { ScreenDriver } from '../ports.ts';
import { createWinScreen, type WinWorkScreen } from './control.ts';
import { VDD_PIPE } from './pipe.ts';
import { runPowerShell } from './powershell.ts';
import { createWinWindowAt, type WinPointQuery } from './window-at.ts';

export { openReasonText } from './texts.ts';

const winWorkScreen = createWinScreen({
  platform: desktopPlatform(),
  pipe: VDD_PIPE,
  ps: (script, timeoutMs) => runPowerShell(script, { timeoutMs }),
  tmpdir: tmpdir(),
  logs: win32.join(windowsFolder(), 'Logs'),
  sleep,
});

const winWindowAt = createWinWindowAt();

/** Which window lies at a point can be asked without the display's driver, too. */
export function winDriver(
  control: WinWorkScreen = winWorkScreen,
  { windowAt, cursor }: Pick<WinPointQuery, 'windowAt' | 'cursor'> = winWindowAt,
): ScreenDriver {
  return {
    windowAt,
    cursor,
    async probe() {
      const { driver, error } = await control.status();
      return { supported: driver === 'installed', driver, ...(error && { error }) };
    },
    /** The driver's own settings say how large the display is. */
    async open(_, displays) {
      const result = await control.open(displays);
      if ('display' in result) return result.display;
      const { error, reason, detail = '' } = result;
      throw Object.assign(new Error(error || mt('开不了工作屏', 'The work screen could not be opened')), {
        reason,
        detail,
      });
    },
    close: control.close,
    install: control.install,
  };
}
