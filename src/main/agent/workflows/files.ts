/*
 * Keeps the journal of each run as a file of JSON lines in the user data folder, and finds saved
 * workflow scripts in the project and the library. Appends to one journal go through a queue for
 * its path, while reads do not wait for it. For scripts, the order of folders decides which of two
 * equal names wins.
 */
import { appendFile, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { type JournalLine, parseJournal } from '@lumivane/ai/workflows';
import { getFolder } from '@lumivane/runtime';
import { currentVaultRoot } from '../../library/index.ts';
import { inOrder, makeFolder } from '../../save/index.ts';
import { namesIn, readDefinition } from '../subagents/index.ts';

/**
 * Characters outside letters, digits, `_` and `-` become `_`, so `a/b` is kept as `a_b.jsonl` and
 * cannot lead out of the folder.
 */
const journalPath = (run: string) => join(getFolder('userData'), 'vibe-runs', `${run.replace(/[^\w-]/g, '_')}.jsonl`);

/** Undefined when there is no journal, or it can't be read. */
export const readRun = (run: string): Promise<JournalLine[] | undefined> =>
  readFile(journalPath(run), 'utf8').then(parseJournal, () => undefined);

export function appendToRun(run: string, line: JournalLine): Promise<void> {
  const path = journalPath(run);
  // The attempt before may have ended in half a line.
  const text = `${line.k === 'run' ? '\n' : ''}${JSON.stringify(line)}\n`;
  const append = () => inOrder([path], () => appendFile(path, text, { mode: 0o600 }));
  // The folder is made only for a `run` line, so that line has to come before the others of a new
  // journal.
  return line.k === 'run' ? makeFolder(dirname(path)).then(append) : append();
}

/** The project's come first. */
function savedFolders(root: string): string[] {
  const library = currentVaultRoot();
  return [...(root ? [join(root, '.lumivane', 'workflows')] : []), ...(library ? [join(library, 'workflows')] : [])];
}

export async function savedNames(root: string): Promise<string[]> {
  const lists = await Promise.all(savedFolders(root).map((folder) => namesIn(folder, '.js')));
  // The set drops a name that both folders have.
  return [...new Set(lists.flat())];
}

export async function savedScript(root: string, name: string): Promise<string | undefined> {
  // A separator in the name could lead out of the folders.
  if (/[/\\]/.test(name)) return undefined;
  const texts = await Promise.all(savedFolders(root).map((folder) => readDefinition(join(folder, `${name}.js`))));
  return texts.find((text) => text !== undefined);
}
