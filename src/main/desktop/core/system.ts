// What macOS itself is asked or told about programs and their permissions.
import { execFile } from 'node:child_process';
import { mkdir, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { openOutside, showInFolder } from '@lumivane/runtime';
import { programCommand } from '../paths.ts';
import type { DesktopPaths } from '../ports.ts';

const COMPUTER_ID = 'app.lumivane.computer';
const SCREEN_ID = 'app.lumivane.screen';
const PANES = 'x-apple.systempreferences:com.apple.preference.security?';

const run = (program: string, args: string[], timeout: number): Promise<{ ok: boolean; text: string }> =>
  new Promise((resolve) => {
    execFile(program, args, { timeout }, (error, text) => resolve({ ok: !error, text: text ?? '' }));
  });

/** Whether a script stands in for the streamer, as development builds may have it. */
export const fakeScreen = (path: string): boolean => programCommand(path).length > 1;

/** The streamer's command, started so that the system asks in its own name. */
export function screenCommand({ helper, screen }: DesktopPaths, args: string[]): string[] | null {
  if (!screen) return null;
  return helper ? [...programCommand(helper), 'run', '--', screen, ...args] : [...programCommand(screen), ...args];
}

export async function askStreamer(
  paths: DesktopPaths,
  question: '--check' | '--request',
  timeout: number,
): Promise<'granted' | 'denied' | null> {
  const [program, ...args] = screenCommand(paths, [question]) ?? [];
  const answer = program ? (await run(program, args, timeout)).text.trim() : '';
  return answer === 'granted' || answer === 'denied' ? answer : null;
}

/** The file name of a program by the name that people see. */
export async function findMacApp(name: string): Promise<string | undefined> {
  if (/["\\/]/.test(name)) return undefined;
  const query = `kMDItemContentType == "com.apple.application-bundle" && kMDItemDisplayName == "${name}"cd`;
  const found = (await run('/usr/bin/mdfind', [query], 3000)).text.split('\n').filter((path) => path.endsWith('.app'));
  const usual = found.find((path) => /^(?:\/System)?\/Applications\//.test(path)) ?? found[0];
  return usual && basename(usual, '.app');
}

export const openPane = (pane: 'Accessibility' | 'ScreenCapture'): void => void openOutside(`${PANES}Privacy_${pane}`);

/** Clears what the system remembers of an earlier copy: it would go on refusing while its list says yes. */
export const forgetPermission = (service: 'Accessibility' | 'ScreenCapture', of: 'computer' | 'screen') =>
  run('/usr/bin/tccutil', ['reset', service, of === 'computer' ? COMPUTER_ID : SCREEN_ID], 10_000);

/** Shows a copy that people can drag into the system's list, which takes nothing from inside another program. */
export async function revealBundle({ bin }: DesktopPaths): Promise<void> {
  const bundle = /^(.*?\.app)\/Contents\/MacOS\//.exec(bin ?? '')?.[1];
  if (!bundle) return;
  const copy = join(homedir(), 'Applications', basename(bundle));
  const program = join('Contents', 'MacOS', 'agent-desktop');
  const isSame = await run('/usr/bin/cmp', ['-s', join(copy, program), join(bundle, program)], 10_000);
  if (!isSame.ok) {
    await mkdir(dirname(copy), { recursive: true });
    await rm(copy, { recursive: true, force: true });
    const copied = await run('/usr/bin/ditto', [bundle, copy], 60_000);
    if (!copied.ok) throw new Error(copied.text || `ditto ${copy}`);
  }
  showInFolder(copy);
}
