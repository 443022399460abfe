import { baseName, extOf, joinPath, parentOf } from '../library/index.ts';

export const CONFLICTS = '.conflicts';
export const SYNC_TRASH = '.sync/deleted';

/** What belongs to this device alone. The list of projects names folders of this computer. */
const OWN = /^(?:\.trash|\.sync|\.bots-local|\.vibe\/(?:\.ai\/chats|files|projects\.json))(?:\/|$)/i;

/** A repository that is merged file by file breaks, and another device must not finish a rename of this one. */
const NAMES =
  /(?:^|\/)(?:node_modules|bower_components|\.pnpm-store|\.venv|__pycache__|\.git|\.moving\.json|\.DS_Store|Thumbs\.db|desktop\.ini|\._[^/]*|\.[^/]+\.icloud|[^/]*\.partial)(?:\/|$)/i;

/**
 * What office programs and editors put beside a document while it is open. Elsewhere it would seem to be open for ever.
 * Collections and documents may have signs such as `~` in their names.
 */
const OPEN_MARKS =
  /\/(?:~\$[^/]*\.~?(?:do[ct]|xl|pp[st]|pot|vs[dst]|pub|rtf|od)[a-z]*|\.~[^/]+|~[^/]+\.(?:tmp|idlk)|[^/]+\.laccdb|\.[^/]+\.(?:sw[a-p]|kate-swp)|#[^/]+\.[a-z][a-z\d]{0,7}#|[^/]+\.[a-z][a-z\d]{0,7}~)$/i;

/** Whether a file, or a folder with all in it, stays out of the sync. In any case: some disks know no difference. */
export const ignored = (path: string): boolean => OWN.test(path) || NAMES.test(path) || OPEN_MARKS.test(path);

/** Whether a path from a remote stays below the folder that it is joined to. */
export const isConfined = (path: string): boolean => !/(?:^|\/)\.{0,2}(?:\/|$)|\0/.test(path);

/** A library path within a text for people, between signs that nobody sees: a page can say there what they call the file. */
export const inText = (path: string): string => `\u2068${path}\u2069`;

export const namedInText = (text: string, nameOf: (path: string) => string): string =>
  text.replace(/\u2068([^\u2069]*)\u2069/g, (_, path) => nameOf(path));

/** Prose, and logs with a record on each line. Merging the lines of one JSON document could break it. */
const TEXTS = new Set(['md', 'markdown', 'mdx', 'txt', 'text', 'tex', 'bib', 'org', 'rst', 'jsonl']);

export const textMergeable = (path: string): boolean => TEXTS.has(extOf(path));

/** The search index can be made again: no copy of it is worth keeping. */
export const isShard = (path: string): boolean => path.includes('/.semantic/');

export const isSong = (path: string): boolean => /\.tessik\.json$/i.test(path);

/** A song's steps of undo fit only the version of the song that they were written with. */
export const isSongHistory = (path: string): boolean => /\.tessik\.history\.json$/i.test(path);

/** Two devices never write one such file, and some of them change all day long: a former version is worth nothing. */
export const hasOneWriter = (path: string): boolean =>
  isShard(path) || isSongHistory(path) || path.startsWith('.browser/');

export const isConflictCopy = (path: string): boolean => path.startsWith(`${CONFLICTS}/`);

/**
 * Under which a file is recorded, however each side spells it. Conflict copies have names that no other file gets: the
 * letters of their folders, which some disks keep from an earlier copy, say nothing.
 */
export function keyOf(path: string): string {
  const key = path.normalize('NFC');
  return isConflictCopy(key) ? key.toLowerCase() : key;
}

const WITH_CONTENT =
  /\/(?:cards\/[^/]+\.md|maps\/[^/]+\.map\.json|\.set\.json)$|\.(?:tessik\.json|ink(?:book|canvas)|pdf|epub|docx|xlsx|pptx|zip|png|jpe?g|gif|webp|mp[34]|m4[av]|mov|webm|mkv|wav)$/i;

/** Files that only a crash or a full disk leaves empty. What is written over a source may be undone to nothing. */
export const isNeverEmpty = (path: string): boolean => WITH_CONTENT.test(path);

/** The folder at the library's top that a path lies in; empty for a file there. */
export const topOf = (path: string): string => path.slice(0, Math.max(0, path.indexOf('/')));

export const isCanvas = (path: string): boolean => extOf(path) === 'inkcanvas';

const timeName = (time: number): string => new Date(time).toISOString().replace(/[:.]/g, '-');

/** Where a file goes that a run deletes or replaces at this time. */
export const syncTrashPath = (path: string, time: number): string => `${SYNC_TRASH}/${timeName(time)}/${path}`;

/** Milliseconds since an entry of the sync trash was made; 0 for a name that says nothing. */
export function syncTrashAge(name: string, now: number): number {
  const time = Date.parse(name.replace(/^(\d{4}-\d\d-\d\dT\d\d)-(\d\d)-(\d\d)-(\d{3}Z)$/, '$1:$2:$3.$4'));
  return Number.isFinite(time) && timeName(time) === name ? now - time : 0;
}

/**
 * The same version always gets the same name, so a repeated run makes no second copy; `count` is for one that is needed
 * all the same. A song's stays beside it, where it finds its sounds and is listed.
 */
export function conflictPath(path: string, mtime: number, hash: string, count = 1): string {
  const name = baseName(path);
  const extension = /(?<=.)(?:\.tessik)?\.\w{1,12}$/i.exec(name)?.[0] ?? '';
  const stem = [...name.slice(0, name.length - extension.length)].slice(0, 50).join('');
  const copy = `${stem} (${timeName(mtime).slice(0, 10)} ${hash.slice(0, 8)}${count > 1 ? ` ${count}` : ''})${extension}`;
  return joinPath(isConflictCopy(path) || isSong(path) ? '' : CONFLICTS, parentOf(path), copy);
}
