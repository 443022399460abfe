import { accessSync, constants } from 'node:fs';
import { basename, delimiter, dirname, isAbsolute, join } from 'node:path';
import { hasDisplay } from '../browser/index.ts';
import { powershell, quoted, run } from '../shell/index.ts';
import type { FileFilter, OpenDialog, SaveDialog } from '../types.ts';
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
async function runWithLetters(program: string, args: string[]): Promise<string> {
  const letters = await run('locale', ['charmap']).catch(() => '');
  const env = letters.trim() === 'UTF-8' ? process.env : { ...process.env, LC_ALL: 'C.UTF-8' };
  return run(program, args, undefined, env);
}

const zenityArgs = (options: OpenDialog & SaveDialog, saving: boolean): string[] => [
  '--file-selection',
  '--separator=\n',
  // Without one it shows its own name.
  `--title=${options.title ?? options.button ?? (saving ? dialogTexts().save : dialogTexts().open)}`,
  ...(options.defaultPath ? [`--filename=${options.defaultPath}`] : []),
  ...(options.multiple ? ['--multiple'] : []),
  ...(options.folders ? ['--directory'] : []),
  ...(saving ? ['--save'] : []),
  ...(options.filters ?? []).map(({ name, extensions }) => `--file-filter=${name} | ${patterns(extensions).join(' ')}`),
];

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
  open: (options) => chosen(runWithLetters('zenity', zenityArgs(options, false))),
  async save(options) {
    // Older versions replace a file without a question unless they are told to ask; newer ones always ask.
    const ask = '--confirm-overwrite';
    const known = await run('zenity', ['--help-file-selection']).catch(() => '');
    return first(
      chosen(runWithLetters('zenity', [...zenityArgs(options, true), ...(known.includes(ask) ? [ask] : [])])),
    );
  },
};

const kdialog: SystemDialogs = {
  open: (options) => chosen(runWithLetters('kdialog', kdialogArgs(options, false))),
  save: (options) => first(chosen(runWithLetters('kdialog', kdialogArgs(options, true)))),
};

const script = (text: string) => JSON.stringify(text);

const mac: SystemDialogs = {
  open({ title, multiple, folders, filters, defaultPath }) {
    const types = (filters ?? []).flatMap(({ extensions }) => extensions.map(script)).join(', ');
    const command = [
      folders ? 'choose folder' : 'choose file',
      title && `with prompt ${script(title)}`,
      !folders && types && `of type {${types}}`,
      defaultPath && `default location POSIX file ${script(defaultPath)}`,
      multiple && 'with multiple selections allowed',
    ].filter(Boolean);
    const each =
      'set found to ""\nrepeat with one in chosen\nset found to found & POSIX path of one & linefeed\nend repeat';
    return chosen(run('osascript', ['-e', `set chosen to (${command.join(' ')}) as list\n${each}\nreturn found`]));
  },
  save({ title, defaultPath = '' }) {
    const prompt = title ? ` with prompt ${script(title)}` : '';
    const name = script(basename(defaultPath));
    const place = isAbsolute(defaultPath) ? ` default location POSIX file ${script(dirname(defaultPath))}` : '';
    return first(
      chosen(run('osascript', ['-e', `POSIX path of (choose file name${prompt} default name ${name}${place})`])),
    );
  },
};

const windowsFilter = (filters: FileFilter[] = []) =>
  [...filters.map(({ name, extensions }) => `${name}|${patterns(extensions).join(';')}`), '*.*|*.*'].join('|');

const windowsDialog = (type: string, fields: Record<string, string | boolean | undefined>, result: string) => {
  const set = Object.entries(fields)
    .filter(([, value]) => value !== undefined)
    .map(([name, value]) => `$d.${name}=${typeof value === 'string' ? quoted(value) : `$${value}`}`);
  const show = `if ($d.ShowDialog() -eq 'OK') { ${result} }`;
  const prepare = '[Console]::OutputEncoding=[Text.Encoding]::UTF8; Add-Type -AssemblyName System.Windows.Forms';
  // No answer is a cancelled dialog here, and an error is one.
  return powershell([prepare, `$d=New-Object System.Windows.Forms.${type}`, ...set, show].join('; ')).then(lines);
};

const windows: SystemDialogs = {
  open({ title, multiple, folders, filters, defaultPath, create }) {
    if (folders) {
      const fields = { Description: title, SelectedPath: defaultPath, ShowNewFolderButton: create };
      return windowsDialog('FolderBrowserDialog', fields, '$d.SelectedPath');
    }
    const fields = { Title: title, Multiselect: multiple, Filter: windowsFilter(filters), FileName: defaultPath };
    return windowsDialog('OpenFileDialog', fields, '$d.FileNames');
  },
  save: ({ title, filters, defaultPath }) =>
    first(
      windowsDialog(
        'SaveFileDialog',
        { Title: title, Filter: windowsFilter(filters), FileName: defaultPath },
        '$d.FileName',
      ),
    ),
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

/** Null where only the application's own dialogs can be shown. */
export function systemDialogs(): SystemDialogs | null {
  if (!hasDisplay()) return null;
  if (process.platform === 'darwin') return mac;
  if (process.platform === 'win32') return windows;
  if (isInstalled('zenity')) return zenity;
  return isInstalled('kdialog') ? kdialog : null;
}
