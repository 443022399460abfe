import { tx } from '@lumivane/core/i18n';
import { foldName, parentOf, type SetEntry } from '@lumivane/core/library';
import { useAppStore } from './app-store.ts';
import { cleanErrorText } from './error-text.ts';
import { loadDeferredLibrary } from './open-library.ts';

const lastSegment = (path: string): string => path.split('/').at(-1) ?? path;
const withoutExtension = (name: string): string => name.replace(/(?!^)\.[^.]*$/, '');

/** The folder to which a link's own folders lead from that of the source which holds it. */
function folderFrom(folder: string, steps: string[]): string {
  const parts = folder.split('/');
  for (const step of steps) {
    if (step === '..') parts.pop();
    else if (step !== '.') parts.push(step);
  }
  return parts.join('/');
}

/**
 * Opens the source that a link names, as `name`, `set/name` or by its path, which may begin at the source `from` that
 * holds the link: one of this set before those of the others. Of several with that name the path decides, then what lies
 * beside `from`. Says so when there is none.
 */
export function openSourceByName(set: string, target: string, from = 'sources/'): void {
  const { vault, localReadingDeferred, openSet, openSource, showToast } = useAppStore.getState();
  if (!vault) return;
  if (localReadingDeferred) {
    loadDeferredLibrary().then(
      () => openSourceByName(set, target, from),
      (error) => showToast(cleanErrorText(error)),
    );
    return;
  }
  const path = target.split('#', 1)[0] ?? '';
  const shown = lastSegment(path);
  const name = foldName(shown);
  // The better one first: "a.pdf" means the PDF, also when a text "a.md" lies beside it.
  const tests: ((file: string) => boolean)[] = [
    (file) => file === name,
    (file) => withoutExtension(file) === name,
    (file) => withoutExtension(file) === withoutExtension(name),
  ];
  const steps = path.split('/').slice(0, -1);
  const folder = foldName(folderFrom(parentOf(from), steps));
  const ending = foldName(`/${steps.filter((step) => !/^\.*$/.test(step)).join('/')}`);
  const distance = (file: string): number => {
    const own = foldName(parentOf(file));
    return own === folder ? 0 : own.endsWith(ending) ? 1 : 2;
  };
  const sourceIn = (entry: SetEntry | undefined): string | undefined => {
    const files = entry?.sources.map(({ path }) => ({ path, file: foldName(lastSegment(path)) })) ?? [];
    const named = tests.map((test) => files.filter(({ file }) => test(file))).find(({ length }) => length > 0) ?? [];
    return named.toSorted((a, b) => distance(a.path) - distance(b.path)).at(0)?.path;
  };

  const named = target.includes('/') ? vault.sets.get(target.split('/', 1)[0]!) : undefined;
  const entry = [named, vault.sets.get(set), ...vault.sets.values()].find((one) => sourceIn(one) !== undefined);
  const source = sourceIn(entry);
  if (!entry || source === undefined) {
    const others = [
      ...vault.allCards().map(({ title }) => title),
      ...[...vault.sets.values()].map(({ meta }) => meta.name),
    ];
    const isThere = others.some((other) => foldName(other ?? '') === name);
    showToast(
      isThere ? tx('「{v0}」不是原文，链接只打开原文', { v0: shown }) : tx('书库里没有「{v0}」', { v0: shown }),
    );
    return;
  }
  if (entry.id !== set) openSet(entry.id);
  openSource(source);
}
