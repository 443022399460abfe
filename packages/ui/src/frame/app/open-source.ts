import { tx } from '@lumivane/core/i18n';
import { foldName, parentOf, type SetEntry, type Vault } from '@lumivane/core/library';
import { useAppStore } from './app-store.ts';
import { cleanErrorText } from './error-text.ts';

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

/** The source that a link names: one of this set before those of the others, and of several the one that lies nearest. */
function findSource(
  vault: Vault,
  set: string,
  path: string,
  from: string,
): { set: string; source: string } | undefined {
  const name = foldName(lastSegment(path));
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

  const named = path.includes('/') ? vault.sets.get(path.split('/', 1)[0]!) : undefined;
  for (const entry of [named, vault.sets.get(set), ...vault.sets.values()]) {
    const source = sourceIn(entry);
    if (entry && source !== undefined) return { set: entry.id, source };
  }
  return undefined;
}

/**
 * Opens the source that a link names, as `name`, `set/name` or by its path, which may begin at the source `from` that
 * holds the link: one of this set before those of the others. Of several with that name the path decides, then what lies
 * beside `from`. Says so when there is none.
 */
export function openSourceByName(set: string, target: string, from = 'sources/'): void {
  const { vault, openSet, openSource, showToast } = useAppStore.getState();
  if (!vault) return;
  const path = target.split('#', 1)[0] ?? '';
  const open = (): boolean => {
    const found = findSource(vault, set, path, from);
    if (!found) return false;
    if (found.set !== set) openSet(found.set);
    openSource(found.source);
    return true;
  };
  const sayMissing = () => {
    const shown = lastSegment(path);
    const others = [
      ...vault.known.allCards().map(({ title }) => title),
      ...[...vault.sets.values()].map(({ meta }) => meta.name),
    ];
    const isThere = others.some((other) => foldName(other ?? '') === foldName(shown));
    showToast(
      isThere ? tx('「{v0}」不是原文，链接只打开原文', { v0: shown }) : tx('书库里没有「{v0}」', { v0: shown }),
    );
  };
  if (open()) return;
  vault.read().then(
    () => open() || sayMissing(),
    (error) => showToast(cleanErrorText(error)),
  );
}
