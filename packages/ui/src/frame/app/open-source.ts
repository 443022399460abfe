import { tx } from '@lumivane/core/i18n';
import { cleanName, foldName, parentOf, type SetEntry, type Vault } from '@lumivane/core/library';
import { useAppStore } from './app-store.ts';
import { cleanErrorText } from './error-text.ts';

const lastSegment = (path: string): string => path.split('/').at(-1) ?? path;
/** An import replaces signs such as "?" in a name; links to it keep them. */
const foldImported = (name: string): string => foldName(cleanName(name));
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

/** A link without the heading that it names; names of sources may have a "#" too. */
function withoutHeading(vault: Vault, target: string): string {
  const [first = '', ...others] = target.split('#');
  const files = [...vault.sets.values()].flatMap(({ sources }) => sources.map(({ path }) => foldName(path)));
  const whole = others
    .map((_, at) => [first, ...others.slice(0, at + 1)].join('#'))
    .findLast((path) => {
      const ending = foldName(`/${path.replace(/^(?:\.*\/)+/, '')}`);
      return files.some((file) => file.endsWith(ending) || withoutExtension(file).endsWith(ending));
    });
  return whole ?? first;
}

/** The source that a link names: one of this set before those of the others, and of several the one that lies nearest. */
function findSource(
  vault: Vault,
  set: string,
  path: string,
  from: string,
): { set: string; source: string } | undefined {
  const spelt = lastSegment(path);
  const name = foldImported(spelt);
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
  const isSpelt = (file: string): boolean => [file, withoutExtension(file)].includes(spelt);
  const sourceIn = (entry: SetEntry | undefined): string | undefined => {
    const files = entry?.sources.map(({ path }) => ({ path, file: foldImported(lastSegment(path)) })) ?? [];
    const named = tests.map((test) => files.filter(({ file }) => test(file))).find(({ length }) => length > 0) ?? [];
    const order = ({ path }: { path: string }) => distance(path) * 2 + (isSpelt(lastSegment(path)) ? 0 : 1);
    return named.toSorted((a, b) => order(a) - order(b)).at(0)?.path;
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
  const open = (): boolean => {
    const found = findSource(vault, set, withoutHeading(vault, target), from);
    if (!found) return false;
    if (found.set !== set) openSet(found.set);
    openSource(found.source);
    return true;
  };
  const sayMissing = () => {
    const shown = lastSegment(withoutHeading(vault, target));
    // It names a heading of its own text.
    if (shown === '') return;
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
