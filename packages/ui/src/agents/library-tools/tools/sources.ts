/*
 * Imports, moves, renames and deletes a set's sources and arranges their folders. References are
 * resolved first, then the work is handed to fileStep as actions that each return their own
 * inverse. Callbacks record the names and paths that the library really gave, and the answer is
 * built from those. Moving to another set is the exception: it calls the library directly, one
 * source at a time.
 */
import { mt, tx } from '@lumivane/core/i18n';
import { cleanName, joinPath, type SourceEntry } from '@lumivane/core/library';
import { type ImportFile, importSourceFile } from '../../../library/cards/index.ts';
import { isReadable } from '../../../library/sources/index.ts';
import { type Action, fileStep, partlyDone } from '../file-steps.ts';
import { type Args, library, setName, setOf } from '../library.ts';
import { folderArg, givenSet, resolveFolderRef, resolveSetRef, resolveSourceRef } from '../lookups.ts';
import { requireInside } from '../source-text.ts';
import { lines, listed, requiredArg, requiredList, textArg } from '../wording.ts';
import {
  dissolveFolder,
  makeFolder,
  nameFolder,
  nameSource,
  placeFolder,
  placeSource,
  trashSource,
  trashUnchanged,
} from './source-actions.ts';

/**
 * Only the leading folder goes: sources/birds/owls.md is shown as birds/owls.md.
 */
const shown = ({ path }: SourceEntry): string => path.replace(/^sources\//, '');
const bulleted = (sources: SourceEntry[]): string[] => sources.map((source) => `- ${shown(source)}`);

/** All are looked up before any is touched. */
const sourcesArg = (set: string, references: unknown): SourceEntry[] => [
  ...new Set(requiredList(references, 'sources').map((reference) => resolveSourceRef(set, reference, 'change'))),
];

/**
 * An empty reference is not looked up but returned as the empty path, which stands for the top
 * level.
 */
const optionalFolder = (set: string, reference: unknown): string =>
  folderArg(reference) && resolveFolderRef(set, reference);

/** A path that the disk takes and no scan passes over as hidden. */
const newFolderPath = (reference: unknown): string =>
  folderArg(reference).split('/').map(cleanName).filter(Boolean).join('/');

/** The folder of this name, or the path of a new one. */
function folderToFill(set: string, reference: unknown): string {
  try {
    return optionalFolder(set, reference);
  } catch {
    // A failed lookup is taken to mean a folder that does not exist yet, so the cleaned path is
    // used instead. Parts left empty by the cleaning are dropped.
    return newFolderPath(reference);
  }
}

function cardsFrom(set: string, sources: SourceEntry[]): number {
  const paths = new Set(sources.map(({ path }) => path));
  // A card belongs to a source when its own source field equals the path, so the entries must
  // carry the paths that the cards hold at the time of the call.
  return library()
    .known.cardsOf(set)
    .filter(({ source = '' }) => paths.has(source)).length;
}

/**
 * Needs the target set and the entries returned by the move, since the cards are looked for under
 * their new paths.
 */
function cardsBrought(set: string, sources: SourceEntry[]): string | false {
  const n = cardsFrom(set, sources);
  return n > 0 && mt(`从中摘出的 ${n} 张卡片也一起过去了。`, `${n} card(s) taken from them went along.`);
}

/**
 * Counts by the paths the sources had before they were deleted, which the cards still name.
 */
function cardsLeftBehind(set: string, sources: SourceEntry[]): string | false {
  const n = cardsFrom(set, sources);
  return (
    n > 0 &&
    mt(
      `从中摘出的 ${n} 张卡片留在「${setName(set)}」里，但跳不回原文了。`,
      `${n} card(s) taken from them stay in "${setName(set)}" but can no longer jump to their source.`,
    )
  );
}

export async function importSource(args: Args): Promise<string> {
  const set = resolveSetRef(args.set, 'change');
  const folder = folderToFill(set, args.folder);
  await requireInside(joinPath(set, 'sources', folder));
  const files = requiredList(args.files, 'paths') as ImportFile[];
  const unreadable = files.map(({ name }) => name).filter((name) => !isReadable(name));
  // Checked before the first file is written, so one unreadable name refuses the whole import.
  if (unreadable.length > 0) throw new Error(tx('暂不支持的格式：{name}', { name: listed(unreadable) }));

  const imported: SourceEntry[] = [];
  await fileStep(
    tx('导入原文'),
    files.map((file) => async () => {
      const source = await importSourceFile(set, { ...file, fromAgent: true }, folder || undefined);
      imported.push(source);
      // The inverse of the import: it trashes the source only while its change times are still
      // those taken here, so later writing is kept.
      return trashUnchanged(source);
    }),
  );
  const [n, name] = [imported.length, setName(set)];
  return lines(
    mt(`已把 ${n} 份文件导入集合「${name}」：`, `Imported ${n} file(s) into "${name}":`),
    ...bulleted(imported),
  );
}

export async function sourceFolder(args: Args): Promise<string> {
  const set = resolveSetRef(args.set, 'change');
  // A folder to create may be new, while the other actions need one that exists.
  let path = args.action === 'create' ? newFolderPath(args.folder) : resolveFolderRef(set, args.folder);
  if (!path) throw new Error(tx('需要 folder（文件夹路径）'));
  await requireInside(joinPath(set, 'sources', path));
  // Renaming or moving changes the path, and the answer should name the folder where it now is.
  const report = (now: string) => {
    path = now;
  };
  // Functions, so that only the chosen action checks its arguments: a missing name matters to
  // rename alone. An unknown action finds no entry and is refused below before anything is
  // changed.
  const actions = new Map<unknown, () => Action>([
    ['create', () => makeFolder(set, path, report)],
    ['rename', () => nameFolder(set, path, requiredArg(args.name, 'name'), report)],
    ['move', () => placeFolder(set, path, optionalFolder(set, args.parent), report)],
    ['delete', () => dissolveFolder(set, path)],
  ]);
  const action = actions.get(args.action)?.();
  if (!action)
    throw new Error(mt('action 要是 create、rename、move 或 delete', 'action must be create, rename, move or delete'));
  await fileStep(tx('整理原文文件夹'), [action]);

  const { folders } = setOf(set);
  const now = mt(`现有的文件夹：${listed(folders)}`, `Folders now: ${listed(folders)}`);
  if (args.action !== 'delete') return lines(mt(`已完成：${path}`, `Done: ${path}`), now);
  // Read after the step: dissolving puts up with a folder that could not be emptied, so only its
  // absence from the list proves success. The error below comes after the other contents have
  // moved and takes nothing back.
  if (!folders.includes(path))
    return lines(
      mt(`已解散 ${path}，里面的东西移到了上一层。`, `Dissolved ${path}; what it held has moved up one level.`),
      now,
    );
  throw new Error(
    mt(
      `${path} 还在：里面有东西和上一层的重名，没能移出来；其余的已经移到上一层。`,
      `${path} is still there: something in it has a name that is taken one level up. Everything else has moved up.`,
    ),
  );
}

export async function moveSources(args: Args): Promise<string> {
  const set = resolveSetRef(args.set, 'change');
  const sources = sourcesArg(set, args.sources);
  const target = givenSet(args.to_set, 'change') ?? set;
  // Looked up in the target set, which need not have the folders of the set the sources come from.
  const folder = optionalFolder(target, args.folder);
  const moved: SourceEntry[] = [];
  if (target === set)
    await fileStep(
      tx('移动原文'),
      sources.map((source) => placeSource(source, folder, (now) => moved.push(now))),
    );
  // Each is a step of the library's own, since cards go along.
  else
    for (const { path } of sources)
      try {
        moved.push(await library().moveSourceToSet(set, path, target, folder, 'ai'));
      } catch (error) {
        // If the first move fails, its error goes on as it is. If the third of five fails,
        // partlyDone gets 2 and 5, because the first two have already moved and the loop stops
        // here.
        throw moved.length === 0 ? error : partlyDone(moved.length, sources.length, error);
      }
  return lines(
    mt(`已移动，现在在集合「${setName(target)}」里：`, `Moved; now in "${setName(target)}":`),
    ...bulleted(moved),
    target !== set && cardsBrought(target, moved),
  );
}

export async function renameSource(args: Args): Promise<string> {
  const source = resolveSourceRef(resolveSetRef(args.set, 'change'), args.source, 'change');
  let { name } = source;
  // The callback takes the name from the renamed entry, which may differ from the one asked for.
  await fileStep(tx('给原文改名'), [nameSource(source, textArg(args.name), (now) => (name = now.name))]);
  return mt(`「${source.name}」已改名为「${name}」`, `Renamed "${source.name}" to "${name}"`);
}

export async function deleteSources(args: Args): Promise<string> {
  const set = resolveSetRef(args.set, 'change');
  const sources = sourcesArg(set, args.sources);
  // trashSource only builds the actions here; files are touched when fileStep runs them.
  await fileStep(tx('删除原文「{name}」', { name: listed(sources.map(({ name }) => name)) }), sources.map(trashSource));
  return lines(
    mt('已移到书库的回收站：', "Moved to the library's trash:"),
    ...bulleted(sources),
    cardsLeftBehind(set, sources),
  );
}
