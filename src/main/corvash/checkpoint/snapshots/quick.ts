// The short way to a snapshot: `git status` finds what has changed, one `git fast-import` writes it.
import { createHash } from 'node:crypto';
import { readlink, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { type GitCtx, git, gitOk, splitZ, text } from '../../../git/index.ts';
import { readRegular } from '../../../regular-files/index.ts';
import type { Base, Entry } from './base.ts';
import type { Repo } from './repo.ts';
import { listChanges, respelled, type Scan } from './scan.ts';
import { inBatches } from './serial.ts';
import { infoOf, LSTAT_BATCH } from './temp-index.ts';
import { keepMessage } from './unknown.ts';

/** With more, a new index is soon worth its time. */
const MAX_CHANGES = 100;
const MAX_BYTES = 8 * 2 ** 20;
const COMMITTER = 'lumivane <checkpoints@lumivane.invalid>';
/** The objects end up one by one, as on the long way, and so the pack that brings them needs no flush. */
const STORE_SETTINGS = ['fastimport.unpackLimit=10000', 'core.fsync=none'];

export interface Since extends Scan {
  isTracked(path: string): boolean;
}

type Content = Required<Pick<Entry, 'id' | 'mode'>> & { bytes: Buffer };

/** Null when it is no file any more, or a large one. */
async function contentOf(file: string, idLength: number): Promise<Content | null> {
  const info = await infoOf(file);
  if (!info || info.size > MAX_BYTES) return null;
  const isLink = info.isSymbolicLink();
  if (!isLink && !info.isFile()) return null;
  const bytes = isLink ? await readlink(file, 'buffer') : await readRegular(file);
  const hash = createHash(idLength === 40 ? 'sha1' : 'sha256').update(`blob ${bytes.length}\0`);
  const fileMode = info.mode & 0o100 ? '100755' : '100644';
  return { mode: isLink ? '120000' : fileMode, id: hash.update(bytes).digest('hex'), bytes };
}

/** What has changed since the chat's last capture. Null when only the long way can tell. */
export async function scanSince(repo: Repo, ctx: GitCtx, base: Base, timeout: number): Promise<Since | null> {
  const listing = await listChanges(repo, ctx, timeout);
  if (!listing || listing.changed.length + listing.deleted.length > MAX_CHANGES) return null;
  const changed = new Set(listing.changed);
  const deleted = new Set(listing.deleted);
  const untracked = new Set(listing.untracked);
  for (const [path, last] of base.changes) {
    const file = join(repo.real, path);
    if (!last.id) {
      if (!deleted.delete(path)) return null;
    } else if (changed.has(path)) {
      const now = await contentOf(file, base.tree.length);
      if (!now) return null;
      untracked.delete(path);
      if (now.id === last.id && now.mode === last.mode) changed.delete(path);
    } else if (!last.isTracked) {
      // It is gone, or git ignores it by now.
      if (await infoOf(file)) return null;
      deleted.add(path);
    } else if (!deleted.has(path)) return null;
  }
  const fresh = [...untracked].filter((path) => !base.untracked.includes(path));
  if (fresh.length > 0) {
    const tracked = splitZ(await gitOk(ctx, ['ls-files', '-z']));
    if ((await respelled(repo.real, tracked, fresh)).length > 0) return null;
  }
  const hasUntracked = new Set(listing.untracked);
  return {
    changed: [...changed],
    deleted: [...deleted],
    untracked: [...untracked],
    ignored: listing.ignored,
    submodules: base.submodules,
    hasFlags: false,
    isTracked: (path) => base.changes.get(path)?.isTracked ?? !hasUntracked.has(path),
  };
}

const quoted = (path: string) => `"${path.replace(/["\\]/g, '\\$&').replaceAll('\n', '\\n')}"`;

const data = (content: string | Buffer) => {
  const bytes = Buffer.from(content);
  return [`data ${bytes.length}\n`, bytes, '\n'];
};

/** Adds these changes to the last capture's tree. Null when it can't, and then the long way still can. */
export async function storeSince(
  { real, prefix, stateDir }: Repo,
  ctx: GitCtx,
  ref: string,
  base: Base,
  since: Since,
  { added, removed, message }: { added: string[]; removed: string[]; message: string },
): Promise<Base | null> {
  const contents = await inBatches(added, LSTAT_BATCH, (path) => contentOf(join(real, path), base.tree.length));
  const taken = contents.flatMap((content, at) => (content ? [{ ...content, path: added[at]! }] : []));
  const size = taken.reduce((sum, { bytes }) => sum + bytes.length, 0);
  if (taken.length < added.length || size > MAX_BYTES) return null;

  const input = [
    // A snapshot has no parent, also where its name was in use.
    `reset ${ref}\n\ncommit ${ref}\nmark :1\n`,
    `committer ${COMMITTER} ${Math.floor(Date.now() / 1000)} +0000\n`,
    ...data(message),
    `M 040000 ${base.tree} \n`,
    // A file can take the place of a folder only when that is gone.
    ...removed.map((path) => `D ${quoted(prefix + path)}\n`),
    ...taken.flatMap(({ path, mode, bytes }) => [`M ${mode} inline ${quoted(prefix + path)}\n`, ...data(bytes)]),
    '\nget-mark :1\nls :1 ""\ndone\n',
  ].map((part) => Buffer.from(part));
  const writing = { ...ctx, settings: [...(ctx.settings ?? []), ...STORE_SETTINGS] };
  const result = await git(writing, ['fast-import', '--quiet', '--force', '--done'], { input: Buffer.concat(input) });
  const [, commit, tree] = /^(\w+)\n040000 tree (\w+)\t\n$/.exec(text(result)) ?? [];
  if (result.code !== 0 || !commit || !tree) {
    const [report] = /\bfast_import_crash_\d+$/m.exec(result.err) ?? [];
    if (report) await rm(join(dirname(stateDir), report), { force: true });
    return null;
  }

  keepMessage(commit, message);

  const changes = new Map(base.changes);
  for (const path of removed) {
    if (since.isTracked(path)) changes.set(path, { mode: '0', isTracked: true });
    else changes.delete(path);
  }
  for (const { path, mode, id } of taken) changes.set(path, { mode, id, isTracked: since.isTracked(path) });
  return { ...base, ref, commit, tree, changes, untracked: since.untracked };
}
