import { accessSync, constants } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { hasDisplay } from '../browser/index.ts';
import { run } from '../shell/index.ts';
import type { OpenDialog, SaveDialog } from '../types.ts';
import { dialogTexts } from './texts.ts';

/** File dialogs of the system, where a program shows them. They reject when it can't. */
export interface SystemDialogs {
  open(options: OpenDialog): Promise<string[]>;
  save(options: SaveDialog): Promise<string | null>;
}

const lines = (text: string) => text.split(/\r?\n/).filter(Boolean);
/** These programs end with the code 1 when the user cancels. */
const chosen = (answer: Promise<string>) =>
  answer.then(lines, (error) => {
    if (error.code === 1) return [];
    throw error;
  });
const first = async (answer: Promise<string[]>) => (await answer)[0] ?? null;

/**
 * Where the system's locale is not installed, these programs refuse a title with other letters than English ones, and
 * garble the names of files.
 */
export async function runWithLetters(program: string, args: string[], signal?: AbortSignal): Promise<string> {
  const letters = await run('locale', ['charmap']).catch(() => '');
  const env = letters.trim() === 'UTF-8' ? process.env : { ...process.env, LC_ALL: 'C.UTF-8' };
  return run(program, args, undefined, { env, signal });
}

/** A file dialog that outlived the application would take a choice of which nobody hears. */
const ended = new AbortController();
process.once('exit', () => ended.abort());
const ask = (program: string, args: string[]) => chosen(runWithLetters(program, args, ended.signal));

function zenityArgs(options: OpenDialog & SaveDialog, saving: boolean): string[] {
  // Without a place it begins with the recent files, among which no folder can be chosen.
  const place = options.defaultPath ?? (options.folders ? `${homedir()}/` : undefined);
  return [
    '--file-selection',
    '--separator=\n',
    // Without one it shows its own name.
    `--title=${options.title ?? options.button ?? (saving ? dialogTexts().save : dialogTexts().open)}`,
    ...(place ? [`--filename=${place}`] : []),
    ...(options.multiple ? ['--multiple'] : []),
    ...(options.folders ? ['--directory'] : []),
    ...(saving ? ['--save'] : []),
    ...(options.filters ?? []).map(
      ({ name, extensions }) => `--file-filter=${name} | ${patterns(extensions).join(' ')}`,
    ),
  ];
}

const patterns = (extensions: string[]) => extensions.map((extension) => `*.${extension}`);

function kdialogArgs(options: OpenDialog & SaveDialog, saving: boolean): string[] {
  const kind = saving ? '--getsavefilename' : options.folders ? '--getexistingdirectory' : '--getopenfilename';
  const filter = (options.filters ?? []).map(({ name, extensions }) => `${name} (${patterns(extensions).join(' ')})`);
  return [
    ...(options.title ? ['--title', options.title] : []),
    ...(options.multiple ? ['--multiple', '--separate-output'] : []),
    kind,
    options.defaultPath ?? '.',
    ...(filter.length > 0 ? [filter.join('\n')] : []),
  ];
}

const zenity: SystemDialogs = {
  open: (options) => ask('zenity', zenityArgs(options, false)),
  async save(options) {
    // Older versions replace a file without a question unless they are told to ask; newer ones always ask.
    const confirm = '--confirm-overwrite';
    const known = await run('zenity', ['--help-file-selection']).catch(() => '');
    return first(ask('zenity', [...zenityArgs(options, true), ...(known.includes(confirm) ? [confirm] : [])]));
  },
};

const kdialog: SystemDialogs = {
  open: (options) => ask('kdialog', kdialogArgs(options, false)),
  save: (options) => first(ask('kdialog', kdialogArgs(options, true))),
};

function isInstalled(program: string): boolean {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, program), constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}

/**
 * Null where the application shows its own. On macOS and Windows a dialog of another program would open behind the window,
 * or without the keyboard.
 */
export function systemDialogs(): SystemDialogs | null {
  if (!hasDisplay() || process.platform !== 'linux') return null;
  if (isInstalled('zenity')) return zenity;
  return isInstalled('kdialog') ? kdialog : null;
}
