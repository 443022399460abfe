/*
 * Walks a folder for files whose names mark them as models or tables, and looks for an installed
 * program in its usual places. `searchFolder` goes down in order of names and sorts each hit into
 * one of two lists, while `findProgram` stops at the first place that has a `models` folder.
 */
import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';

/**
 * The named folder has depth 0, so folders up to five levels below it are read.
 */
const DEEPEST = 5;
/**
 * Counts models alone, but once it is reached, tables and folders are passed over too.
 */
const MOST_FILES = 2000;
const MODEL = /\.(onnx|pth|ckpt|th)$/i;
const TABLE = /^(mdx_)?model_data\.json$|^(model_)?name_mapper\.json$/i;

export interface FoundFiles {
  models: string[];
  /** Tables of parameters that lie beside them. */
  tables: string[];
}

/**
 * `stat` follows links, so a link to a model file counts. A linked folder isn't entered, as its
 * entry is no directory.
 */
const isFile = (path: string): Promise<boolean> =>
  stat(path).then(
    (found) => found.isFile(),
    () => false,
  );

/** Model files in a folder and those below it. Rejects when it can't be read. */
export async function searchFolder(folder: string): Promise<FoundFiles> {
  const found: FoundFiles = { models: [], tables: [] };
  const visit = async (place: string, depth: number): Promise<void> => {
    const entries = await readdir(place, { withFileTypes: true });
    for (const entry of entries.sort((a, b) => (a.name < b.name ? -1 : 1))) {
      const { name } = entry;
      const path = join(place, name);
      if (name.startsWith('.') || found.models.length >= MOST_FILES) continue;
      if (entry.isDirectory()) {
        // Only the named folder itself may fail the search; one below it that can't be read is
        // left out.
        if (depth < DEEPEST) await visit(path, depth + 1).catch(() => undefined);
        continue;
      }
      const files = MODEL.test(name) ? found.models : TABLE.test(name) ? found.tables : undefined;
      // Whoever opens a pipe or a device may wait forever.
      if (files && (await isFile(path))) files.push(path);
    }
  };
  await visit(folder, 0);
  return found;
}

/** Where UVR lies when its own installer has put it there. */
const PROGRAM_PLACES = (): string[] => {
  const { LOCALAPPDATA } = process.env;
  if (process.platform === 'win32')
    return LOCALAPPDATA ? [join(LOCALAPPDATA, 'Programs', 'Ultimate Vocal Remover')] : [];
  const own = join(homedir(), 'ultimatevocalremovergui');
  return process.platform === 'darwin'
    ? [
        '/Applications/Ultimate Vocal Remover.app/Contents/Frameworks',
        '/Applications/Ultimate Vocal Remover.app/Contents/Resources',
        own,
      ]
    : [own];
};

export async function findProgram(): Promise<{ uvrDir?: string; searched: string[] }> {
  const searched = PROGRAM_PLACES();
  for (const place of searched) {
    const models = await stat(join(place, 'models')).catch(() => undefined);
    if (models?.isDirectory()) return { uvrDir: place, searched };
  }
  return { searched };
}
