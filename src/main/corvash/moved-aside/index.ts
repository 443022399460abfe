// npm moves a package and its links aside before it downloads the next version, and heeds no request to end until the
// download is over. Killed meanwhile, it leaves the user without the shell. `folder` is the package's, in a prefix.
import { lstatSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { readRecord, writeRecord } from '../../records/index.ts';
import { hubPath } from '../folder/index.ts';

function asideOf(path: string): string | undefined {
  const name = readdirSync(dirname(path)).find((name) => name.slice(0, -8) === `.${basename(path)}-`);
  return name && join(dirname(path), name);
}

/**
 * Whether there was something to put back. Only while the links are missing is the new version surely unfinished and
 * the old one whole. `stop` must end an npm that still runs.
 */
export function putBack(folder: string, stop?: () => void): boolean {
  try {
    const old = asideOf(folder);
    const bin = `${folder.slice(0, folder.indexOf('/lib/node_modules/'))}/bin`;
    const links = Object.keys((old && readRecord(join(old, 'package.json'))?.bin) || {}).map((name) => join(bin, name));
    const isGone = (link: string) => !lstatSync(link, { throwIfNoEntry: false }) && asideOf(link);
    if (!old || links.length === 0 || !links.every(isGone)) return false;
    stop?.();
    rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
    renameSync(old, folder);
    for (const link of links) renameSync(asideOf(link)!, link);
    return true;
  } catch {
    return false;
  }
}

const notes = () => hubPath('updating.json');

/** Tells the next start what is being updated, should this one be killed. */
export function noteUpdating(folders: string[]): void {
  try {
    if (folders.length > 0) writeRecord(notes(), { folders });
    else rmSync(notes(), { force: true });
  } catch {
    // The update itself needs no note.
  }
}

export function putBackAfterCrash(): void {
  const { folders } = readRecord(notes()) ?? {};
  if (!Array.isArray(folders)) return;
  for (const folder of folders) putBack(folder);
  noteUpdating([]);
}
