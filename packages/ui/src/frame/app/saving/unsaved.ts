import type { Card } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { Vault } from '@lumivane/core/library';
import { useEffect, useLayoutEffect, useRef } from 'react';
import { create } from 'zustand';
import { endTypingAhead, saveAfter } from '../../../kit/controls/index.ts';
import { cleanErrorText } from '../error-text.ts';

/** A text file of the library with what has been typed into it. */
export interface TypedFile {
  /** `SET/PATH` */
  key: string;
  /** The text that was typed into. */
  before: string;
  after: string;
}

/** Words of the user's that are in no file yet. */
export interface Unsaved {
  /** Rejects when they could not be saved. */
  save(): Promise<unknown>;
  /** For the user to see and copy while saving fails. */
  text(): string;
  /** The same for what is no text. */
  file?(): { name: string; bytes: Uint8Array };
  /**
   * Their card with them in it; `now` gives cards as they are. A phone that ends its page without a line loses all words but
   * these, the library's own edits, what its calls to the bots save, and what `unwritten-ink`, `unwritten-events` and the
   * unsent messages keep.
   */
  inCard?(vault: Vault, now: (key: string) => Card | undefined): Card | undefined;
  /** The same for words in a text file. */
  inFile?(): TypedFile | undefined;
  /** They become steps of the library's history once they are saved. */
  undoable?: boolean;
  /** More of them comes by itself, as while an answer streams. */
  growing?: boolean;
  /** What they were written in is gone: once the user has copied them, they may go too. */
  isHomeless?(): boolean;
}

interface Entry extends Unsaved {
  /** Why the last try failed. */
  failure?: string;
}

const RETRY = 5000;

/** What this window has not saved, by an id of the editor's choice. While there is any, it asks before it closes. */
export const useUnsaved = create<ReadonlyMap<string, Entry>>(() => new Map());

function put(id: string, entry?: Entry): void {
  const all = new Map(useUnsaved.getState());
  if (entry) all.set(id, entry);
  else all.delete(id);
  useUnsaved.setState(all, true);
}

/** Notes words that their editor will save soon with `keepSaving`. They replace earlier ones of that id. */
export function noteUnsaved(id: string, words: Unsaved): void {
  const { failure } = useUnsaved.getState().get(id) ?? {};
  put(id, { ...words, failure });
}

/**
 * Saves the words now. When that fails, the window says so, keeps them and tries again until it works or newer ones of
 * that id replace them. Never rejects.
 */
export async function keepSaving(id: string, words: Unsaved): Promise<void> {
  noteUnsaved(id, words);
  const entry = useUnsaved.getState().get(id);
  const isLatest = (tried: Entry | undefined) => useUnsaved.getState().get(id) === tried;
  try {
    await words.save();
    if (isLatest(entry)) put(id);
  } catch (error) {
    const failed = { ...(useUnsaved.getState().get(id) ?? words), failure: cleanErrorText(error) };
    put(id, failed);
    setTimeout(() => isLatest(failed) && keepSaving(id, failed), RETRY);
  }
}

let changes = 0;

/**
 * Has the window wait for a change that is on its way to the disk. Whoever made it hears how it ends. Other changes don't
 * wait for a `growing` one.
 */
export function awaitChange<Result>(change: Promise<Result>, growing = false): Promise<Result> {
  const id = `change ${++changes}`;
  const end = () => put(id);
  noteUnsaved(id, { save: () => change.catch(() => {}), text: () => '', growing });
  change.then(end, end);
  return change;
}

/** Asks whether its words may go; false keeps the window. */
type Guard = () => Promise<boolean>;

/** Words in this window that only the user can save, such as those in a form on a web page. */
export const useGuards = create<ReadonlyMap<unknown, Guard>>(() => new Map());

/** Before the window goes, `guard` is asked; null takes it away again. */
export function noteGuard(key: unknown, guard: Guard | null): void {
  const guards = new Map(useGuards.getState());
  if (guard) guards.set(key, guard);
  else if (!guards.delete(key)) return;
  useGuards.setState(guards, true);
}

/** Asks one after the other, until one says no. They are not asked again when all have agreed. */
export async function guardsLetGo(): Promise<boolean> {
  for (const guard of useGuards.getState().values()) if (!(await guard())) return false;
  useGuards.setState(new Map(), true);
  return true;
}

/** All that is unsaved, for the user to copy. */
export const unsavedText = (): string =>
  [...useUnsaved.getState().values()]
    .map(({ text }) => text())
    .filter(Boolean)
    .join('\n\n');

/** What is unsaved and no text. */
export const unsavedFiles = (): NonNullable<Unsaved['file']>[] =>
  [...useUnsaved.getState().values()].flatMap(({ file }) => file ?? []);

/** Lets go of words that can have no place any more. */
export function dropHomeless(): void {
  for (const [id, { failure, isHomeless }] of useUnsaved.getState()) if (failure && isHomeless?.()) put(id);
}

async function saveThose(isMeant: (words: Unsaved) => boolean): Promise<boolean> {
  const unsaved = () => [...useUnsaved.getState()].filter(([, words]) => isMeant(words));
  const failed = () => unsaved().some(([, { failure }]) => failure);
  // A field hands its words on as a new entry, which the next round waits for.
  do await Promise.all(unsaved().map(([id, words]) => keepSaving(id, words)));
  while (unsaved().length > 0 && !failed());
  return !failed();
}

/** Saves all that is unsaved, and tells whether nothing is left. */
export const saveAll = (): Promise<boolean> => saveThose(() => true);

async function requireThose(isMeant: (words: Unsaved) => boolean): Promise<void> {
  if (!(await saveThose(isMeant)))
    throw new Error(tx('还有文字没能保存。请先让它保存下来，或者复制文字后关闭这个窗口。'));
}

/** Call it before anything that unsaved words would not survive. Rejects, with what to do, while they can't be saved. */
export const requireSaved = (): Promise<void> => requireThose(() => true);

/**
 * The same before a change of the library that takes what the user has just typed along. It waits for no answer, and for
 * no words whose card is gone.
 */
export const requireTypedSaved = (): Promise<void> =>
  requireThose(({ growing, isHomeless }) => !growing && !isHomeless?.());

/** Completes the library's history. Rejects with the reason while its latest steps can't be saved. */
export async function saveUndoable(): Promise<void> {
  const undoable = () => [...useUnsaved.getState()].filter(([, entry]) => entry.undoable);
  await Promise.all(undoable().map(([id, words]) => keepSaving(id, words)));
  const failure = undoable().find(([, entry]) => entry.failure)?.[1].failure;
  if (failure) throw new Error(failure);
}

/** Whether something was typed into the field that has the focus. Most fields save it when they are left. */
export const useIsTyping = create(() => false);

/**
 * Has the field that is typed into take its text, as when the user leaves it. Call it before its view or its window goes:
 * a field that is taken away hears nothing of that.
 */
export function leaveField(): void {
  endTypingAhead();
  if (useIsTyping.getState()) (document.activeElement as HTMLElement | null)?.blur();
  useIsTyping.setState(false, true);
}

/** Notes when fields are typed into, and has them left with the page. Gives the function that ends this. */
export function followTyping(): () => void {
  const end = new AbortController();
  const options = { capture: true, signal: end.signal };
  document.addEventListener('input', () => useIsTyping.setState(true, true), options);
  // After the field's own handler. That of a window that is left for another one stays the one that is typed into.
  const left = ({ target }: FocusEvent) => target === document.activeElement || useIsTyping.setState(false, true);
  window.addEventListener('focusout', left, { signal: end.signal });
  window.addEventListener('pagehide', leaveField, options);
  return () => end.abort();
}

const FIELD = 'field ';
let fields = 0;

/** Has all fields hand over what is typed into them, while they stay as they are. */
export function saveFields(): void {
  for (const [id, { save }] of useUnsaved.getState()) if (id.startsWith(FIELD)) void save();
}

/**
 * For a field that saves when it is left: `save` is also called when the field or its window goes, since neither takes
 * the focus away first. Call the result whenever something is typed.
 */
export function useSaveOnLeaving(save: () => void): () => void {
  const latest = useRef(save);
  latest.current = save;
  const typed = useRef(() => {});
  // Its cleanup still finds the field.
  useLayoutEffect(() => {
    const id = `${FIELD}${++fields}`;
    const leave = () => {
      if (!useUnsaved.getState().has(id)) return;
      latest.current();
      put(id);
    };
    typed.current = () =>
      useUnsaved.getState().has(id) || noteUnsaved(id, { save: async () => leave(), text: () => '' });
    window.addEventListener('pagehide', leave);
    return () => {
      window.removeEventListener('pagehide', leave);
      leave();
    };
  }, []);
  return () => typed.current();
}

/** Milliseconds without a key. */
const REST = 3000;

/**
 * For a field that saves when it is left: `save` is also called when the typing rests, so that a crash takes only the
 * last words. Call the result whenever something is typed.
 */
export function useSaveAtRest(save: () => void): () => void {
  const latest = useRef(save);
  latest.current = save;
  const rest = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(
    () => () => {
      clearTimeout(rest.current);
      rest.current = undefined;
    },
    [],
  );
  return () => {
    clearTimeout(rest.current);
    const timer = saveAfter(REST, () => {
      if (rest.current === timer) latest.current();
    });
    rest.current = timer;
  };
}
