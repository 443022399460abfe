// macOS tells programs apart by their bundle. Run from the installed one, our browser would get the links that are meant for
// the user's own, and that one's place in the Dock would lead to ours.
import { cp, glob, mkdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';

export interface BundlePorts {
  /** Runs a command of the system; rejects when it fails. */
  run(command: string, args: string[]): Promise<unknown>;
  /** Whether this browser shows pages. */
  works(program: string): Promise<boolean>;
}

/** Raised when clones are made otherwise, so that all are made anew. */
const FORM = 1;
const NAME = 'Lumivane';

const texts = {
  CFBundleIdentifier: 'lumivane.browser',
  CFBundleName: NAME,
  CFBundleDisplayName: NAME,
  CFBundleIconFile: 'lumivane.icns',
};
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
    // Fails where there is no such entry.
    ...dropped.map((key): [string[], boolean] => [['-remove', key, info], true]),
  ];
}

async function make(installed: string, clone: string, { run }: BundlePorts): Promise<void> {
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
  // They hold the names in all languages, which come before those above.
  for await (const file of glob(join(contents, 'Resources', '*.lproj', 'InfoPlist.strings'))) await rm(file);
  await cp(join(import.meta.dirname, 'icon.icns'), join(contents, 'Resources', texts.CFBundleIconFile));
  // Whatever came from the network is checked anew at its first start, and the check fails after these changes.
  await run('xattr', ['-c', '-r', clone]);
  await run('codesign', ['--force', '--deep', '--sign', '-', clone]);
}

interface Note {
  of: string;
  works: boolean;
}

/**
 * The program file of a clone of the installed browser with a bundle of its own, made when there is none of this version
 * yet. Null when there can't be one, which is remembered until the browser changes.
 */
export async function ownBundle(program: string, folder: string, ports: BundlePorts): Promise<string | null> {
  const [, installed] = /^(.+\.app)\/Contents\/MacOS\/[^/]+$/.exec(program) ?? [];
  if (!installed) return null;
  const { size, mtimeMs } = await stat(join(installed, 'Contents', 'Info.plist'));
  const of = [FORM, installed, size, mtimeMs].join(' ');
  const note = join(folder, 'made.json');
  const app = join(folder, `${NAME}.app`);
  const own = join(app, 'Contents', 'MacOS', basename(program));
  const known: Note | null = await readFile(note, 'utf8')
    .then(JSON.parse)
    .catch(() => null);
  if (known?.of === of) return known.works ? own : null;

  // Without its note no clone is ever started, and the note comes last.
  await rm(folder, { recursive: true, force: true });
  const begun = join(folder, 'new');
  await mkdir(begun, { recursive: true });
  const clone = join(begun, `${NAME}.app`);
  let works = false;
  try {
    await make(installed, clone, ports);
    works = await ports.works(join(clone, 'Contents', 'MacOS', basename(program)));
    if (works) await rename(clone, app);
  } catch (error) {
    console.error('The browser could not get a bundle of its own:', (error as Error).message);
  }
  await rm(begun, { recursive: true, force: true });
  await writeNote(note, { of, works });
  return works ? own : null;
}

async function writeNote(file: string, note: Note): Promise<void> {
  await writeFile(`${file}.new`, JSON.stringify(note));
  await rename(`${file}.new`, file);
}

/** Has the installed browser used from now on, until it changes. */
export async function giveUpBundle(folder: string): Promise<void> {
  const file = join(folder, 'made.json');
  const note: Note = JSON.parse(await readFile(file, 'utf8'));
  await writeNote(file, { ...note, works: false });
}
