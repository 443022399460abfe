// What commands change in a project. A tool's file is kept before the tool writes it; a command's changes only show in
// git afterwards. They are listed and compared, never taken back.
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { changedPaths, type Fingerprints, HEAD_KEY } from '@lumivane/ai/fingerprints';
import { filesChangedBy, readOnlyCommand } from '@lumivane/ai/guard';
import type { ChangedFile } from '@lumivane/core/channels';
import { git, gitOut, splitZ } from '../../git/index.ts';
import { disk } from '../../guard/index.ts';
import { makeFolder, saveFile } from '../../save/index.ts';
import { realOf, relativePath } from '../../workspace/index.ts';
import { readRegularFile } from '../../workspace-files/index.ts';
import { gitFingerprints } from '../worktrees/index.ts';

/** A file before the turn's first command that changed it: its bytes, or the commit that holds them, where one does. */
interface Former {
  existed: boolean;
  /** As base64. */
  content?: string;
  root?: string;
  commit?: string;
  /** No command that ran meanwhile names it. */
  meanwhile?: true;
}
type Formers = Record<string, Former>;

export interface CommandFilesPorts {
  fileOf(sid: string, turn: string): string;
  /** Of the conversation, while it has one. */
  turnOf(sid: string): string | undefined;
  /** Whether a tool of this turn has kept the file already. */
  isKept(sid: string, turn: string, path: string): Promise<boolean>;
}

/** Nobody should wait longer for git before a command, in milliseconds. */
const PATIENCE = 3000;
/** Where it took longer, it is asked again only after this time. */
const REST = 600_000;
/** More come only from another branch or a generator, and no one reads such a list. */
const MOST_FILES = 300;
/** Of the files that were changed before the command already, so many bytes are kept in all. */
const MOST_KEPT = 5_000_000;

export function createCommandFiles({ fileOf, turnOf, isKept }: CommandFilesPorts) {
  /** By project in which git takes too long, until when it is left alone. */
  const slow = new Map<string, number>();
  let storing: Promise<unknown> = Promise.resolve();

  const read = async (sid: string, turn: string): Promise<Formers> =>
    JSON.parse(await readFile(fileOf(sid, turn), 'utf8').catch(() => '{}'));

  async function look(root: string, patience: number): Promise<Fingerprints | null> {
    const late = Promise.withResolvers<null>();
    const timer = setTimeout(() => {
      slow.set(root, Date.now() + REST);
      late.resolve(null);
    }, patience);
    const seen = await Promise.race([gitFingerprints(root).catch(() => null), late.promise]);
    clearTimeout(timer);
    return seen;
  }

  /** What git can't give back: the files that differ from the last commit. */
  async function keepChanged(root: string, before: Fingerprints): Promise<Formers> {
    const formers: Formers = {};
    let room = MOST_KEPT;
    for (const [path, print] of Object.entries(before)) {
      if (path === HEAD_KEY) continue;
      const size = Number(print.split(':', 1)[0]);
      const fits = size <= room;
      const bytes = fits ? await readRegularFile(join(root, path), room).catch(() => undefined) : undefined;
      room -= bytes?.length ?? 0;
      formers[path] = { existed: print !== 'gone', ...(bytes && { content: bytes.toString('base64') }) };
    }
    return formers;
  }

  async function note(
    sid: string,
    turn: string,
    root: string,
    before: Fingerprints,
    kept: Formers,
    named: ReadonlySet<string>,
  ): Promise<void> {
    const after = await gitFingerprints(root, before[HEAD_KEY]);
    const changed = after ? changedPaths(before, after) : [];
    if (changed.length === 0 || changed.length > MOST_FILES) return;
    const commit = before[HEAD_KEY];
    const listed = commit && (await gitOut({ cwd: root }, ['ls-tree', '-r', '-z', '--name-only', commit]));
    const committed = new Set(splitZ(listed || ''));
    const formers = await read(sid, turn);
    for (const path of changed) {
      const whole = join(root, path);
      const isNamed = named.has(path);
      if (isNamed) delete formers[whole]?.meanwhile;
      if (formers[whole] || (await isKept(sid, turn, whole))) continue;
      const clean = committed.has(path) ? { existed: true, root, commit } : { existed: false };
      formers[whole] = { ...(kept[path] ?? clean), ...(!isNamed && { meanwhile: true }) };
    }
    const file = fileOf(sid, turn);
    await makeFolder(dirname(file));
    await saveFile(file, JSON.stringify(formers));
  }

  return {
    /** Call it before a command runs, and what it gives when that has ended. */
    async watch(sid: string, root: string, command: string, patience = PATIENCE): Promise<() => Promise<void>> {
      const turn = turnOf(sid);
      const before =
        turn && Date.now() > (slow.get(root) ?? 0) && !readOnlyCommand(command) ? await look(root, patience) : null;
      if (!turn || !before) return async () => {};
      const kept = await keepChanged(root, before);
      const real = realOf(root);
      const around = { root: real, home: homedir(), windows: process.platform === 'win32', disk };
      const named = new Set(filesChangedBy(command, around).map((path) => relativePath(real, path)));
      return () => {
        const noted = storing.then(() => note(sid, turn, root, before, kept, named));
        storing = noted.catch((error) => console.warn('[checkpoints]', error.message));
        return storing as Promise<void>;
      };
    },

    async changed(sid: string, turn: string): Promise<ChangedFile[]> {
      const formers = Object.entries(await read(sid, turn));
      return formers.map(([path, { existed, meanwhile }]) => ({
        ...{ path, existed, byCommand: true },
        ...(meanwhile && { meanwhile }),
      }));
    },

    /** The bytes as base64, or null for a file that was not there. Undefined when no command changed it, or nobody knows. */
    async original(sid: string, turn: string, path: string): Promise<{ content: string | null } | undefined> {
      const former = (await read(sid, turn))[path];
      if (!former) return undefined;
      const { existed, content, root, commit } = former;
      if (!existed) return { content: null };
      if (content !== undefined) return { content };
      if (!root || !commit) return undefined;
      const name = relative(root, path).replaceAll('\\', '/');
      const { code, out } = await git({ cwd: root, convertsLineEnds: true }, [
        'cat-file',
        '--filters',
        `${commit}:./${name}`,
      ]);
      return code === 0 ? { content: out.toString('base64') } : undefined;
    },
  };
}
