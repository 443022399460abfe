/*
 * Creates and renames collections and maps, and undoes or redoes steps. Changes to maps go through
 * `editLibrary`, while changes to a collection itself run as an `Action` through `fileStep`. Such
 * an action does its work and returns the action that reverses it, so undo and redo can alternate
 * without end. `revert` asks the file steps first and turns to the library's own undo list only if
 * they had nothing to offer.
 */
import { mapKey } from '@lumivane/core/formats';
import { mt, tx } from '@lumivane/core/i18n';
import { createMap as createMapIn, retitleMap } from '@lumivane/core/library';
import { cleanErrorText } from '../../../frame/app/index.ts';
import { type Action, fileStep, revertFileStep } from '../file-steps.ts';
import { type Args, editLibrary, library, mapOf, setName, setOf } from '../library.ts';
import { givenSet, resolveMapRef, resolveSetRef } from '../lookups.ts';
import { mapMention, mapOutlineText } from '../texts.ts';
import { lines, listed, requiredArg } from '../wording.ts';
import { showSet } from './looking.ts';

/** Two sets of one name could not be told apart by the next call. */
function freeSetName(given: unknown, own?: string): string {
  const name = requiredArg(given, 'name');
  // Case is ignored, so "Notes" and "notes" collide. `own` leaves out the set being renamed, which
  // may thus change just the case of its name.
  const taken = [...library().sets.keys()].some((id) => id !== own && setName(id).toLowerCase() === name.toLowerCase());
  if (!taken) return name;
  throw new Error(
    mt(
      `已经有叫「${name}」的集合了：直接用它，或者换一个名字`,
      `A collection named "${name}" exists already: use it, or choose another name`,
    ),
  );
}

/** Trashes a set that is still as empty as it was made. */
const discardSet =
  (set: string): Action =>
  async () => {
    const vault = library();
    const name = setName(set);
    // Checked when the undo runs, not when the set is made, since content may have come in
    // between. A single card still passes as empty; a second one, or any source, stops the undo.
    if (setOf(set).sources.length > 0 || vault.known.cardsOf(set).length > 1)
      throw new Error(tx('集合「{name}」里已经有内容了，没有撤销新建；可以在书架上删除它', { name }));
    const trashed = (await vault.deleteSet(set)) ?? '';
    // The redo: it brings the set back under its former id and hands out a new `discardSet`, so
    // the step can be undone again.
    return async () => {
      await vault.restoreSet(trashed, set);
      return discardSet(set);
    };
  };

export async function createSet(args: Args): Promise<string> {
  const name = freeSetName(args.name);
  // Filled in by the action below, because the id is known only once the set exists. It may be
  // read only after `fileStep` has been awaited.
  let set = '';
  await fileStep(tx('新建集合「{name}」', { name }), [
    async () => {
      set = (await library().createSet(name)).id;
      return discardSet(set);
    },
  ]);
  if (args.open === true) showSet(set);
  return lines(
    mt(`已新建集合「${name}」（set: ${set}）。`, `Created the collection "${name}" (set: ${set}).`),
    ...library()
      .mapsOf(set)
      .map((map) => mapOutlineText(mapKey(map))),
  );
}

export async function createMap(args: Args): Promise<string> {
  const set = resolveSetRef(args.set, 'change');
  const title = requiredArg(args.title, 'title');
  const map = await editLibrary(tx('新建脑图'), (overlay) => createMapIn(overlay, set, title));
  return lines(mt('已新建：', 'Created:'), mapOutlineText(mapKey(map)));
}

/**
 * Its own inverse: each run returns the same kind of action with the name it has just replaced.
 */
const nameSet =
  (set: string, name: string): Action =>
  async () => {
    // Read when the action runs, so an undo keeps other metadata changed since and swaps only the
    // name.
    const { meta } = setOf(set);
    await library().writeMeta(set, { ...meta, name });
    return nameSet(set, meta.name);
  };

export async function rename(args: Args): Promise<string> {
  if (args.target === 'map') {
    const key = resolveMapRef(args.map, givenSet(args.set, 'change'), 'change');
    const title = requiredArg(args.name, 'name');
    await editLibrary(tx('重命名脑图'), (overlay) => retitleMap(overlay, key, title));
    return mt('已改名：', 'Renamed: ') + mapMention(mapOf(key));
  }
  if (args.target !== 'set') throw new Error(mt('target 要是 set 或 map', 'target must be set or map'));
  const set = resolveSetRef(args.set, 'change');
  // The former name must be read before the step runs, as the answer mentions both.
  const [former, name] = [setName(set), freeSetName(args.name, set)];
  await fileStep(tx('把集合改名为「{name}」', { name }), [nameSet(set, name)]);
  return mt(
    `集合「${former}」已改名为「${name}」（set: ${set}）`,
    `Renamed the collection "${former}" to "${name}" (set: ${set})`,
  );
}

async function revertEdit(redo: boolean, mayBeUsers: boolean): Promise<string> {
  const vault = library();
  // An edit of the user's that is still being saved is the one that would be undone.
  await vault.settled();
  // The agent's next change would empty the redo list, and the user's words would be gone for good.
  const last = vault.undoStack.at(-1);
  // Only an undo is held back. A redo, or a call with `mayBeUsers`, goes on whoever made the step.
  if (!redo && !mayBeUsers && last?.origin === 'user')
    throw new Error(
      mt(
        `没有做：上一步「${last.label}」是用户自己做的。要收回你的改动，请用别的工具改回去；只有用户要求撤销这一步时，才传 user_edit: true。`,
        `Not done: the last step, "${last.label}", is the user's own. To take back your change, reverse it with the other tools; pass user_edit: true only if the user asked to undo that step.`,
      ),
    );
  // Asked before anything is changed, so a refusal leaves the step on its list.
  const conflicts = listed(vault.undoConflicts(redo));
  if (vault.undoConflicts(redo).length > 0)
    throw new Error(
      mt(
        `没有做：${conflicts}后来在别处改过，会被覆盖。请用户自己用撤销和重做按钮来决定。`,
        `Not done: it would overwrite later changes made elsewhere to ${conflicts}. Leave it to the user's own undo and redo buttons.`,
      ),
    );
  const step = await (redo ? vault.redo() : vault.undo());
  if (!step)
    throw new Error(
      redo
        ? mt('没有可以重做的步骤', 'There is nothing to redo')
        : mt('没有可以撤销的步骤', 'There is nothing to undo'),
    );
  return step.label + (step.origin === 'user' ? mt('（这一步是用户自己做的）', " (this was the user's own edit)") : '');
}

export async function revert(redo: boolean, args: Args = {}): Promise<string> {
  // Null or undefined means that there was no file step to revert. A failure is thrown on with a
  // warning and does not fall through to `revertEdit`, which would revert an unrelated edit.
  const fileLabel = await revertFileStep(redo).catch((error) => {
    const warning = mt(
      '这一步已经跳过；不要重试，否则动的会是另一步。',
      'This step is skipped now; do not try again, or another step would be affected.',
    );
    throw new Error(lines(cleanErrorText(error), warning));
  });
  // Only the literal `true` lifts the guard on the user's own steps; the string "true" does not.
  const label = fileLabel ?? (await revertEdit(redo, args.user_edit === true));
  return redo ? mt(`已重做：${label}`, `Redone: ${label}`) : mt(`已撤销：${label}`, `Undone: ${label}`);
}
