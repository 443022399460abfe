import { useAppStore } from '../../frame/app/index.ts';

/** Notes in each set when it was opened last; the shelf is ordered by that. Gives the function that ends this. */
export const rememberOpened = (): (() => void) =>
  useAppStore.subscribe(({ vault, screen, set }, before) => {
    if (screen !== 'set' || set === null || (before.screen === 'set' && before.set === set)) return;
    const entry = vault?.sets.get(set);
    if (!vault || !entry) return;
    // A set that can't be written to still opens.
    vault.writeMeta(set, { ...entry.meta, opened: new Date().toISOString() }).catch(() => {});
  });
