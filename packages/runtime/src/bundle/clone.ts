// macOS tells programs apart by their bundle. Run from the installed one, our browser would get the links that are meant for
// the user's own, and that one's place in the Dock would lead to ours.
import { cp, mkdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';

export interface BundlePorts {
  /** Runs a command of the system; rejects when it fails. */
  run(command: string, args: string[]): Promise<unknown>;
  /** Whether this browser shows pages. */
  works(program: string): Promise<boolean>;
  /** What starts the application. */
  command: string[];
}

/** Raised when clones are made otherwise, so that all are made anew. */
const FORM = 2;
const NAME = 'Lumivane';

const texts = {
  CFBundleIdentifier: 'lumivane.browser',
  CFBundleName: NAME,
  CFBundleDisplayName: NAME,
  CFBundleIconFile: 'lumivane.icns',
  // A click on its icon in the Dock starts the application, and not a browser.
  CFBundleExecutable: NAME,
  // Whatever else may start the browser without a profile would find that of the user's own.
  CrProductDirName: 'lumivane/no-profile',
};
/** For a script the system can't tell the processor, and would ask for a translator of programs. */
const processors = JSON.stringify([process.arch === 'arm64' ? 'arm64' : 'x86_64']);
/** Its links, files and updates are the installed browser's business; its drawn icon would come before ours. */
const dropped = [
  ...['CFBundleURLTypes', 'CFBundleDocumentTypes', 'NSUserActivityTypes', 'CFBundleIconName'],
  ...['KSProductID', 'KSUpdateURL'],
];

/** The commands that give a copied bundle its own name. */
function renaming(info: string): [args: string[], mayFail: boolean][] {
  return [
    ...Object.entries(texts).map(([key, text]): [string[], boolean] => [
      ['-replace', key, '-string', text, info],
      false,
    ]),
    [['-replace', 'LSArchitecturePriority', '-json', processors, info], false],
    // Fails where there is no such entry.
    ...dropped.map((key): [string[], boolean] => [['-remove', key, info], true]),
  ];
}

const inShell = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`;

async function make(installed: string, clone: string, { run, command }: BundlePorts, sign: boolean): Promise<void> {
  await rm(clone, { recursive: true, force: true });
  // Copied this way a browser takes no room; but it can't be done from one disk to another.
  await run('cp', ['-c', '-R', installed, clone]).catch(async () => {
    await rm(clone, { recursive: true, force: true });
    await run('cp', ['-R', installed, clone]);
  });
  const contents = join(clone, 'Contents');
  for (const [args, mayFail] of renaming(join(contents, 'Info.plist'))) {
    const done = run('plutil', args);
    await (mayFail ? done.catch(() => {}) : done);
  }
  const script = `#!/bin/sh\n${command.map(inShell).join(' ')} > /dev/null 2>&1 &\n`;
  await writeFile(join(contents, 'MacOS', NAME), script, { mode: 0o755 });
  await cp(join(import.meta.dirname, 'icon.icns'), join(contents, 'Resources', texts.CFBundleIconFile));
  // Whatever came from the network is checked anew at its first start, and the check fails after these changes.
  await run('xattr', ['-c', '-r', clone]);
  if (sign) await run('codesign', ['--force', '--deep', '--sign', '-', clone]);
}

interface Note {
  /** The form, the browser's place and what starts the application: clones of another kind are never used. */
  kind: string;
  /** Changes with the browser's updates. */
  version: string;
  works: boolean;
  /** Whether it could be signed. */
  tools: boolean;
}

const readNote = (folder: string): Promise<Note | null> =>
  readFile(join(folder, 'made.json'), 'utf8')
    .then(JSON.parse)
    .catch(() => null);

async function writeNote(folder: string, note: Note): Promise<void> {
  const file = join(folder, 'made.json');
  await writeFile(`${file}.new`, JSON.stringify(note));
  await rename(`${file}.new`, file);
}

/** Without the developer tools `codesign` fails, and the system offers to install them each time. */
const hasTools = ({ run }: BundlePorts) =>
  run('xcode-select', ['-p']).then(
    () => true,
    () => false,
  );

const ownProgram = (folder: string, program: string) =>
  join(folder, `${NAME}.app`, 'Contents', 'MacOS', basename(program));

/** Fills the folder with a clone that works, or with the note that there can't be one. */
async function fill(
  folder: string,
  program: string,
  installed: string,
  note: Omit<Note, 'works'>,
  ports: BundlePorts,
): Promise<Note> {
  // Without its note no clone is ever started, and the note comes last.
  await rm(folder, { recursive: true, force: true });
  await mkdir(folder, { recursive: true });
  const clone = join(folder, `${NAME}.app`);
  let works = false;
  // Unsigned, the browser's program keeps the signature of its makers, which may do.
  for (const sign of note.tools ? [true, false] : [false]) {
    if (works) break;
    try {
      await make(installed, clone, ports, sign);
      works = await ports.works(ownProgram(folder, program));
    } catch (error) {
      console.error('The browser could not get a bundle of its own:', (error as Error).message);
    }
  }
  if (!works) await rm(clone, { recursive: true, force: true });
  await writeNote(folder, { ...note, works });
  return { ...note, works };
}

export interface OwnBundle {
  /** Null when there can't be one. */
  program: string | null;
  /** After an update of the browser the former clone serves once more; this makes the next one beside it. */
  renew?(): Promise<unknown>;
}

/**
 * The program file of a clone of the installed browser with a bundle of its own, made when there is none yet. That there
 * can't be one is remembered until the browser changes, or the developer tools come.
 */
export async function ownBundle(program: string, folder: string, ports: BundlePorts): Promise<OwnBundle> {
  const [, installed] = /^(.+\.app)\/Contents\/MacOS\/[^/]+$/.exec(program) ?? [];
  if (!installed) return { program: null };
  const { size, mtimeMs } = await stat(join(installed, 'Contents', 'Info.plist'));
  const kind = JSON.stringify([FORM, installed, ports.command]);
  const version = `${size} ${mtimeMs}`;
  const next = `${folder}-next`;
  if (await readNote(next)) {
    await rm(folder, { recursive: true, force: true });
    await rename(next, folder);
  }
  const known = await readNote(folder);
  const own = ownProgram(folder, program);
  const make = async (place: string) =>
    fill(place, program, installed, { kind, version, tools: await hasTools(ports) }, ports);
  if (known?.kind === kind) {
    if (known.works) return { program: own, ...(known.version !== version && { renew: () => make(next) }) };
    if (known.version === version && (known.tools || !(await hasTools(ports)))) return { program: null };
  }
  const { works } = await make(folder);
  return { program: works ? own : null };
}

/** Has the installed browser used from now on, until it changes. */
export async function giveUpBundle(folder: string): Promise<void> {
  const note = await readNote(folder);
  if (note) await writeNote(folder, { ...note, works: false, tools: true });
}
