import type { Vault } from '@lumivane/core/library';
import { useAppStore } from '../app-store.ts';

/** Milliseconds between two looks at what the window holds. */
const PAUSE = 60_000;
/** The first one comes earlier: all of the library has just been read. */
const AFTER_READING = 5000;

type Holder = (vault: Vault) => Iterable<string>;
const holders = new Set<Holder>();

/** Has the window keep the texts of the sets that this names, beside the open one. Gives the function that ends that. */
export function holdSets(holder: Holder): () => void {
  holders.add(holder);
  return () => void holders.delete(holder);
}

function shownSets(vault: Vault): Set<string> {
  const { set } = useAppStore.getState();
  return new Set([...(set === null ? [] : [set]), ...Array.from(holders, (holder) => [...holder(vault)]).flat()]);
}

/** Lets the window go of the texts of a large library's closed sets, until the returned function is called. */
export function letClosedSetsGo(vault: Vault): () => void {
  let timer: ReturnType<typeof setTimeout>;
  let isOver = false;
  const look = async () => {
    while (await vault.letGo(() => shownSets(vault))) await new Promise((next) => setTimeout(next));
    if (!isOver) timer = setTimeout(lookAgain, PAUSE);
  };
  const lookAgain = () => void look().catch(() => {});
  timer = setTimeout(lookAgain, PAUSE);
  const off = vault.subscribe(() => {
    if (!vault.isRead()) return;
    off();
    clearTimeout(timer);
    timer = setTimeout(lookAgain, AFTER_READING);
  });
  return () => {
    isOver = true;
    off();
    clearTimeout(timer);
  };
}
