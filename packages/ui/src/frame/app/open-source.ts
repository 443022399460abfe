import { tx } from '@lumivane/core/i18n';
import { foldName, type SetEntry } from '@lumivane/core/library';
import { useAppStore } from './app-store.ts';
import { cleanErrorText } from './error-text.ts';
import { loadDeferredLibrary } from './open-library.ts';

const lastSegment = (path: string): string => path.split('/').at(-1) ?? path;
const withoutExtension = (name: string): string => name.replace(/(?!^)\.[^.]*$/, '');

/**
 * Opens the source that a link names, as `name` or `set/name`: one of this set before those of the others. Says so when
 * there is none.
 */
export function openSourceByName(set: string, target: string): void {
  const { vault, localReadingDeferred, openSet, openSource, showToast } = useAppStore.getState();
  if (!vault) return;
  if (localReadingDeferred) {
    loadDeferredLibrary().then(
      () => openSourceByName(set, target),
      (error) => showToast(cleanErrorText(error)),
    );
    return;
  }
  const shown = lastSegment(target.split('#', 1)[0] ?? '');
  const name = foldName(shown);
  // The better one first: "a.pdf" means the PDF, also when a text "a.md" lies beside it.
  const tests: ((file: string) => boolean)[] = [
    (file) => file === name,
    (file) => withoutExtension(file) === name,
    (file) => withoutExtension(file) === withoutExtension(name),
  ];
  const sourceIn = (entry: SetEntry | undefined): string | undefined => {
    const files = entry?.sources.map(({ path }) => ({ path, file: foldName(lastSegment(path)) })) ?? [];
    return tests.flatMap((test) => files.find(({ file }) => test(file)) ?? []).at(0)?.path;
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
