/*
 * Handles the keys of the instrument list: they move a cursor over the rows, open and close packs,
 * and install, audition or use what the cursor stands on. Escape is dealt with first; other keys
 * reach the list only in the browse view with no details open. The cursor lives in the shared
 * browser store as a pack with an optional entry, and the returned boolean tells the caller
 * whether the key was used.
 */
import { matchShortcut } from '../../kit/shortcuts/index.ts';
import { assignInstrument, unusable } from './assign.ts';
import { stopAudition, toggleAudition } from './audition.ts';
import { instrumentAt, type Spot, useInstrumentBrowser } from './browser.ts';
import { installPack } from './install.ts';
import { flattenLibraryRows, rowKey } from './rows.ts';

const { getState: get, setState: set } = useInstrumentBrowser;

export function toggleExpanded(pack: string, open = !get().expanded.has(pack)): void {
  set(({ expanded }) => {
    const next = new Set(expanded);
    if (open) next.add(pack);
    else next.delete(pack);
    return { expanded: next };
  });
}

export function moveLibraryCursor(step: number): void {
  const rows = flattenLibraryRows(get()).rows.filter(({ kind }) => kind !== 'wait');
  if (rows.length === 0) return;
  const { cursor } = get();
  const at = cursor ? rows.findIndex((row) => rowKey(row) === rowKey(cursor)) : -1;
  // Without a cursor, or when its row is gone, either direction lands on the first row. Otherwise
  // the step is clamped: in 5 rows, +1 from index 4 stays at 4.
  const { pack, entry } = rows[at < 0 ? 0 : Math.min(Math.max(at + step, 0), rows.length - 1)];
  set({ cursor: { pack, ...(entry !== undefined && { entry }) } });
}

/** Uses what a place in the list stands for; what can't be used shows its details. */
export function applySpot(spot: Spot): void {
  const instrument = instrumentAt(get(), spot);
  if (instrument && unusable(instrument) === null) void assignInstrument(instrument, 'auto');
  else set({ detail: spot });
}

function takeInList(event: KeyboardEvent): boolean {
  const { cursor } = get();
  // Tested before the modifier keys are turned away, so this shortcut may contain one; the
  // shortcuts further down can't.
  if (cursor && matchShortcut(event, 'music.lib.install')) void installPack(cursor);
  else if (event.ctrlKey || event.metaKey || event.altKey) return false;
  else if (event.key === 'ArrowDown') moveLibraryCursor(1);
  else if (event.key === 'ArrowUp') moveLibraryCursor(-1);
  else if (!cursor) return false;
  else if (event.key === 'ArrowRight' && cursor.entry === undefined) toggleExpanded(cursor.pack, true);
  else if (event.key === 'ArrowLeft') {
    // On an instrument the key first goes up to its pack; pressed again, it closes the pack.
    if (cursor.entry === undefined) toggleExpanded(cursor.pack, false);
    else set({ cursor: { pack: cursor.pack } });
  } else if (matchShortcut(event, 'music.lib.use')) applySpot(cursor);
  else if (matchShortcut(event, 'music.lib.audition')) {
    const instrument = instrumentAt(get(), cursor);
    if (!instrument?.preview.available) return false;
    void toggleAudition(instrument);
  } else if (matchShortcut(event, 'music.lib.detail')) set({ detail: cursor });
  else return false;
  return true;
}

/** Keys while the library has the keyboard. */
export function libraryKeyDown(event: KeyboardEvent): boolean {
  const { auditioning, detail, view } = get();
  if (event.key === 'Escape') {
    if (auditioning) stopAudition();
    else if (detail) set({ detail: null });
    else document.querySelector<HTMLElement>('.mu-heads')?.focus({ preventScroll: true });
    return true;
  }
  return view === 'browse' && !detail && takeInList(event);
}
